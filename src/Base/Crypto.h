#pragma once

#include <cstddef>
#include <iosfwd>
#include <string>

namespace Crypto {

/// Returns the digest as 128 lower-case hexadecimal digits.
std::string sha512(const void* bytes, std::size_t length);
/// Returns the digest of the rest of the stream, or an empty text when the stream cannot be read.
std::string sha512(std::istream& stream);

} // namespace Crypto

namespace Corvex {

/// A one-way id for a user or host name: the SHA-512 digest of the salt and the value. Callers keep its first
/// digits.
std::string anonymize(const std::string& value, const std::string& salt);
std::string anonymize(const std::wstring& value, const std::string& salt);

} // namespace Corvex
