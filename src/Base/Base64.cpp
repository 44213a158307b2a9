#include "Base/Base64.h"

#include <openssl/evp.h>
#include <string_view>

std::string base64_encode(const unsigned char* bytes, std::uint32_t length) {
    std::string text((std::size_t(length) + 2) / 3 * 4, '\0');
    EVP_EncodeBlock(reinterpret_cast<unsigned char*>(text.data()), bytes, static_cast<int>(length));
    return text;
}

std::string base64_decode(const std::string& text) {
    constexpr std::string_view kAlphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    // OpenSSL takes only whole groups of four digits, so the last group is filled up with zero bits.
    std::string digits = text.substr(0, text.find_first_not_of(kAlphabet));
    const size_t length = digits.size() * 3 / 4;
    digits.resize((digits.size() + 3) / 4 * 4, kAlphabet[0]);
    std::string bytes(digits.size() / 4 * 3, '\0');
    EVP_DecodeBlock(reinterpret_cast<unsigned char*>(bytes.data()),
                    reinterpret_cast<const unsigned char*>(digits.data()), static_cast<int>(digits.size()));
    bytes.resize(length);
    return bytes;
}
