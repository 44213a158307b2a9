#pragma once

#include <cstdint>
#include <string>

/// Encodes with the standard alphabet of RFC 4648, and pads with "=".
std::string base64_encode(const unsigned char* bytes, std::uint32_t length);
/// Decodes up to the first character that is not in the alphabet. A line break ends the decoding too.
std::string base64_decode(const std::string& text);
