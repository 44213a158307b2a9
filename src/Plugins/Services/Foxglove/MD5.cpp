#include "Plugins/Services/Foxglove/MD5.h"

#include <bit>
#include <cmath>

namespace {

/// The integer parts of 2^32 times the sine of 1 to 64.
std::array<uint32_t, 64> makeSines() {
    std::array<uint32_t, 64> sines;
    for (size_t i = 0; i < sines.size(); ++i)
        sines[i] =
            static_cast<uint32_t>(std::floor(std::abs(std::sin(static_cast<double>(i + 1))) * 4294967296.0));
    return sines;
}

const std::array<uint32_t, 64> kSines = makeSines();

constexpr int kRotations[4][4] = {
    {7, 12, 17, 22},
    {5, 9,  14, 20},
    {4, 11, 16, 23},
    {6, 10, 15, 21},
};

} // namespace

MD5::MD5(const std::string& text) {
    update(reinterpret_cast<const uint8_t*>(text.data()), text.size());
    finalize();
}

void MD5::update(const uint8_t* bytes, size_t count) {
    for (size_t i = 0; i < count; ++i) {
        m_block[m_length++ % m_block.size()] = bytes[i];
        if (m_length % m_block.size() == 0) transform(m_block.data());
    }
}

MD5& MD5::finalize() {
    if (m_finalized) return *this;
    const uint64_t bits = m_length * 8;
    constexpr uint8_t kEnd = 0x80;
    constexpr uint8_t kFill = 0;
    update(&kEnd, 1);
    while (m_length % m_block.size() != m_block.size() - sizeof bits)
        update(&kFill, 1);
    for (size_t i = 0; i < sizeof bits; ++i) {
        const auto byte = static_cast<uint8_t>(bits >> (8 * i));
        update(&byte, 1);
    }
    m_finalized = true;
    return *this;
}

std::string MD5::hexdigest() const {
    if (!m_finalized) return {};
    std::string digits;
    for (const uint32_t word : m_state) {
        for (int shift = 0; shift < 32; shift += 8) {
            const uint32_t byte = word >> shift;
            digits += "0123456789abcdef"[byte >> 4 & 15];
            digits += "0123456789abcdef"[byte & 15];
        }
    }
    return digits;
}

void MD5::transform(const uint8_t* block) {
    uint32_t words[16];
    for (int i = 0; i < 16; ++i)
        words[i] =
            block[4 * i] | block[4 * i + 1] << 8 | block[4 * i + 2] << 16 | uint32_t(block[4 * i + 3]) << 24;

    auto [a, b, c, d] = m_state;
    for (int i = 0; i < 64; ++i) {
        uint32_t mixed;
        int word;
        switch (i / 16) {
        case 0:
            mixed = (b & c) | (~b & d);
            word = i;
            break;
        case 1:
            mixed = (d & b) | (~d & c);
            word = 5 * i + 1;
            break;
        case 2:
            mixed = b ^ c ^ d;
            word = 3 * i + 5;
            break;
        default:
            mixed = c ^ (b | ~d);
            word = 7 * i;
            break;
        }
        const uint32_t sum = a + mixed + kSines[i] + words[word % 16];
        a = d;
        d = c;
        c = b;
        b += std::rotl(sum, kRotations[i / 16][i % 4]);
    }
    m_state[0] += a;
    m_state[1] += b;
    m_state[2] += c;
    m_state[3] += d;
}

std::string md5(const std::string& text) {
    return MD5(text).hexdigest();
}

std::wstring md5(const std::wstring& text) {
    const std::string digest = md5(std::string(text.begin(), text.end()));
    return std::wstring(digest.begin(), digest.end());
}
