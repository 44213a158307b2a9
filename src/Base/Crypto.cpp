#include "Base/Crypto.h"

#include "Base/TypeConverter.h"

#include <openssl/evp.h>

#include <cstring>
#include <istream>
#include <memory>

std::string Crypto::sha512(const void* bytes, std::size_t length) {
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned int digestLength = 0;
    EVP_Digest(bytes, length, digest, &digestLength, EVP_sha512(), nullptr);
    return bcdtostr(digest, 2 * digestLength);
}

std::string Crypto::sha512(std::istream& stream) {
    const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    EVP_DigestInit_ex(context.get(), EVP_sha512(), nullptr);
    char part[1 << 16];
    while (stream.read(part, sizeof part) || stream.gcount() > 0)
        EVP_DigestUpdate(context.get(), part, static_cast<size_t>(stream.gcount()));
    if (!stream.eof()) return {};
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned int digestLength = 0;
    EVP_DigestFinal_ex(context.get(), digest, &digestLength);
    return bcdtostr(digest, 2 * digestLength);
}

std::string Corvex::anonymize(const std::string& value, const std::string& salt) {
    const std::string text = salt + value;
    return Crypto::sha512(text.data(), std::strlen(text.c_str()));
}

std::string Corvex::anonymize(const std::wstring& value, const std::string& salt) {
    return anonymize(utf8(value), salt);
}
