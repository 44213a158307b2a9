#pragma once

#include <string>

/// Returns the key and the certificate of the HTTPS server, as the content of a PEM file. They come from the
/// installation's "cvxlocalcert.pem" when there is one that can be used. Otherwise they are the user's own,
/// which are made when there are none or when their file is damaged, and which only that user can read. When
/// they cannot be saved, they last as long as the program.
std::string findOrMakeCertificate();
