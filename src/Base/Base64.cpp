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
    std::string bytes;
    std::uint32_t bits = 0;
    int count = 0; // of the bits that are not yet part of a byte
    for (const char character : text) {
        const size_t digit = kAlphabet.find(character);
        if (digit == std::string_view::npos) break;
        bits = bits << 6 | static_cast<std::uint32_t>(digit);
        count += 6;
        if (count < 8) continue;
        count -= 8;
        bytes += static_cast<char>(bits >> count);
    }
    return bytes;
}
