#include "Utility/Crypto.h"

#include "Utility/TypeConverter.h"

#include <openssl/evp.h>

std::string Crypto::sha512(const void* bytes, std::size_t length) {
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned int digestLength = 0;
    EVP_Digest(bytes, length, digest, &digestLength, EVP_sha512(), nullptr);
    return bcdtostr(digest, 2 * digestLength);
}

std::string Corvex::anonymize(const std::string& value, const std::string& salt) {
    const std::string text = salt + value;
    return Crypto::sha512(text.data(), std::strlen(text.c_str()));
}

std::string Corvex::anonymize(const std::wstring& value, const std::string& salt) {
    return anonymize(Converter::ConvertToUTF8String(value), salt);
}
