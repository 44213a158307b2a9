#pragma once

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
    std::string m_input;
    std::string m_digest; ///< in digits; empty before `finalize`
};

std::string md5(const std::string& text);
/// Takes the low byte of each character.
std::wstring md5(const std::wstring& text);
