#pragma once

#include <cstdint>
#include <string>

/// RFC 4648, standard alphabet, filled up with "=".
std::string base64_encode(const unsigned char* bytes, std::uint32_t length);
/// Decodes up to the first character that is not of the alphabet, a line break included.
std::string base64_decode(const std::string& text);
