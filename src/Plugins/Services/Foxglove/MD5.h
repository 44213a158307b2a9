#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>

/// The MD5 digest (RFC 1321). It only makes short ids out of long texts; nothing secret rests on it.
class MD5 {
public:
    MD5() = default;
    /// Hashes the text and finalizes at once.
    explicit MD5(const std::string& text);

    void update(const uint8_t* bytes, size_t count);
    MD5& finalize();
    /// 32 lower-case digits; empty before `finalize`.
    std::string hexdigest() const;

private:
    void transform(const uint8_t* block);

    std::array<uint32_t, 4> m_state{0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476};
    std::array<uint8_t, 64> m_block{};
    uint64_t m_length = 0; ///< in bytes
    bool m_finalized = false;
};

std::string md5(const std::string& text);
/// Takes the low byte of each character.
std::wstring md5(const std::wstring& text);
