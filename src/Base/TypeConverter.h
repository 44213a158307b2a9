#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <string>
#include <type_traits>

/// Conversions between wide, narrow and UTF-8 texts and numbers. Wide texts hold code points, narrow texts
/// bytes. Nothing here keeps state or depends on the locale.
class Converter {
public:
    /// Drops every character above 127.
    static std::string ConvertToString(const std::wstring& text);
    /// Widens byte by byte with the sign, so that `ConvertToString` gives back every byte. For UTF-8 use
    /// `wide`.
    static std::wstring ConvertToWString(const std::string& text);
    /// Skips characters that are not valid code points.
    static std::string ConvertToUTF8String(const std::wstring& text);
    /// Does the same as `wide`.
    static std::wstring ConvertUTF8ToWString(const std::string& text);

    static std::string ConvertToHexFormattedStr(std::int32_t value);
    static std::string ConvertToFormattedStr(std::int32_t value);
    /// Returns an empty text for 0.
    static std::wstring ConvertToHexFormattedWStr(std::int32_t value);
    static bool ToBoolean(const unsigned char* bytes, std::uint32_t position) { return bytes[position] != 0; }
};

/// By `wide` a UTF-8 text enters a wide string, and by `utf8` it leaves. Invalid and incomplete sequences are
/// skipped, and so are characters that are no code points. `utf8` also takes the bytes that
/// `Converter::ConvertToWString` has widened.
std::wstring wide(const std::string& text);
std::string utf8(const std::wstring& text);

/// Little-endian numbers inside a byte buffer; the caller knows that the bytes exist.
class BitConverter {
public:
    static std::int16_t ToInt16(const unsigned char* bytes, std::uint32_t position);
    static std::int32_t ToInt32(const unsigned char* bytes, std::uint32_t position);
    static bool ToBoolean(const unsigned char* bytes, std::uint32_t position) { return bytes[position] != 0; }
};

/// These write a number in upper-case digits, in a base from 2 to 16; a negative value gets a "-". For 0,
/// `longtoa` and `longtowstr` give an empty text, and `longtostr` gives "0". `longtoa` returns 0, or -1 when
/// the digits and the terminator do not fit.
std::int32_t longtoa(std::int64_t value, char* buffer, std::uint32_t length, int base);
std::int32_t longtoa(std::int64_t value, wchar_t* buffer, std::uint32_t length, int base);
std::string longtostr(std::int64_t value, int base);
std::wstring longtowstr(std::int64_t value, int base);

/// These write packed digits as lower-case hexadecimal, the high half of each byte first. `count` counts
/// digits, not bytes. `bcdtoa` writes at most `maximum` digits and a terminator, and always returns 0.
std::int32_t bcdtoa(const unsigned char* bytes, std::uint32_t count, char* buffer, std::uint32_t maximum);
std::int32_t bcdtoa(const unsigned char* bytes, std::uint32_t count, wchar_t* buffer, std::uint32_t maximum);
std::string bcdtostr(const unsigned char* bytes, std::uint32_t count);
std::wstring bcdtowstr(const unsigned char* bytes, std::uint32_t count);
/// Works like `bcdtostr`, with a blank after each whole byte: "12 34 ".
std::string bcdtostr_spaced(const unsigned char* bytes, std::uint32_t count);

/// The display devices' date and time patterns; the locale does not matter.
std::wstring GetShortDateFormat(std::uint32_t localeId = 0);
std::wstring GetShortTimeFormat(std::uint32_t localeId = 0);

enum class base : std::int32_t { dec, hex, oct, none };
/// With `text` the characters are read as a number. With `raw` the text's bytes in memory are copied into the
/// number.
enum class conversion : std::int32_t { text, raw };

namespace detail {

std::wstring toWide(const std::string& text);
std::wstring toWide(const char* text);
inline std::wstring toWide(const std::wstring& text) {
    return text;
}
inline std::wstring toWide(const wchar_t* text) {
    return text;
}

/// These are defined for signed and unsigned integers of 16 and 32 bits.
template <typename Number>
Number parseNumber(const std::wstring& text, base numberBase);
template <typename Number>
std::wstring formatNumber(Number value, base numberBase);

} // namespace detail

/// `ConvertTo<T>::From(source)` makes a number out of a text, or a text out of a number or another text.
///
/// When it reads a number, it skips leading blanks and, in base 16, "0x", and stops at the first character
/// that is no digit. A text without a number gives 0, and a number that is too large gives the type's limit.
/// When it makes a text, a number gets lower-case digits without a prefix, and a text is cut after its first
/// line.
template <typename T>
class ConvertTo {
public:
    template <typename S>
    static T From(const S& source, base numberBase = base::none, conversion how = conversion::text) {
        if constexpr (std::is_integral_v<T>) {
            if (how == conversion::text) return detail::parseNumber<T>(detail::toWide(source), numberBase);
            if constexpr (!std::is_array_v<S>)
                return how == conversion::raw ? fromBytes(source) : T(0);
            else
                return detail::parseNumber<T>(detail::toWide(source), numberBase);
        } else {
            std::wstring text;
            if constexpr (std::is_integral_v<S>)
                text = detail::formatNumber(source, numberBase);
            else
                text = detail::toWide(source);
            text.resize(std::min(text.size(), text.find(L'\n')));
            if constexpr (std::is_same_v<T, std::string>)
                return s(text);
            else
                return text;
        }
    }

    static std::wstring ws(const std::string& text) { return detail::toWide(text); }
    /// Keeps each character's low byte.
    static std::string s(const std::wstring& text) { return std::string(text.begin(), text.end()); }

private:
    template <typename Text>
    static T fromBytes(const Text& text) {
        T number = 0;
        std::memcpy(&number, text.data(), std::min(sizeof number, text.size() * sizeof text[0]));
        return number;
    }
};
