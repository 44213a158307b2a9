#pragma once

#include <filesystem>

/// Returns the file with the key and the certificate of the HTTPS server. It is the installation's
/// "cvxlocalcert.pem" when there is one. Otherwise it is the user's own, which is made at the first need and
/// which only that user can read. Throws std::runtime_error when that cannot be made.
std::filesystem::path findOrMakeCertificate();
