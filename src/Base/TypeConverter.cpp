#include "Base/TypeConverter.h"

#include <boost/endian/conversion.hpp>
#include <boost/locale/encoding_utf.hpp>
#include <charconv>
#include <locale>
#include <sstream>

namespace {

/// Returns the value in upper-case digits, or an empty text for 0.
std::string digitsOf(std::int64_t value, int numberBase) {
    if (value == 0) return {};
    char buffer[1 + 64]; // a sign and the digits in base 2
    std::string digits(buffer, std::to_chars(buffer, std::end(buffer), value, numberBase).ptr);
    for (char& digit : digits)
        digit = std::toupper(digit, std::locale::classic());
    return digits;
}

template <typename Char>
std::int32_t copyDigits(std::int64_t value, Char* buffer, std::uint32_t length, int numberBase) {
    const std::string digits = digitsOf(value, numberBase);
    std::copy_n(digits.begin(), std::min<size_t>(digits.size(), length), buffer);
    if (digits.size() >= length) return -1;
    buffer[digits.size()] = 0;
    return 0;
}

char packedDigit(const unsigned char* bytes, std::uint32_t index) {
    const unsigned char byte = bytes[index / 2];
    char digit = 0;
    std::to_chars(&digit, &digit + 1, index % 2 == 0 ? byte >> 4 : byte & 0x0F, 16);
    return digit;
}

template <typename Char>
std::int32_t copyPackedDigits(const unsigned char* bytes, std::uint32_t count, Char* buffer,
                              std::uint32_t maximum) {
    const std::uint32_t written = std::min(count, maximum);
    for (std::uint32_t index = 0; index < written; ++index)
        buffer[index] = packedDigit(bytes, index);
    buffer[written] = 0;
    return 0;
}

/// A stream for numbers in the given base, whatever the program's locale.
template <typename Stream>
Stream numberStream(base numberBase) {
    Stream stream;
    stream.imbue(std::locale::classic());
    if (numberBase == base::hex) stream.setf(std::ios::hex, std::ios::basefield);
    if (numberBase == base::oct) stream.setf(std::ios::oct, std::ios::basefield);
    return stream;
}

} // namespace

std::string Converter::ConvertToString(const std::wstring& text) {
    std::string narrow;
    for (const wchar_t character : text)
        if (character <= 127) narrow += static_cast<char>(character);
    return narrow;
}

std::wstring Converter::ConvertToWString(const std::string& text) {
    return detail::toWide(text);
}

std::string Converter::ConvertToUTF8String(const std::wstring& text) {
    return boost::locale::conv::utf_to_utf<char>(text, boost::locale::conv::skip);
}

std::wstring Converter::ConvertUTF8ToWString(const std::string& text) {
    return wide(text);
}

std::string utf8(const std::wstring& text) {
    std::string bytes;
    for (const wchar_t character : text)
        bytes += character < 0 ? std::string(1, static_cast<char>(character))
                               : Converter::ConvertToUTF8String({character});
    return bytes;
}

std::wstring wide(const std::string& text) {
    // utf_to_utf would also drop the sound character that follows an incomplete sequence.
    namespace utf = boost::locale::utf;
    std::wstring characters;
    for (auto position = text.begin(); position != text.end();) {
        const auto start = position;
        const utf::code_point codePoint = utf::utf_traits<char>::decode(position, text.end());
        if (codePoint == utf::illegal || codePoint == utf::incomplete)
            position = start + 1;
        else
            characters += static_cast<wchar_t>(codePoint);
    }
    return characters;
}

std::string Converter::ConvertToHexFormattedStr(std::int32_t value) {
    return longtostr(value, 16);
}
std::string Converter::ConvertToFormattedStr(std::int32_t value) {
    return longtostr(value, 10);
}
std::wstring Converter::ConvertToHexFormattedWStr(std::int32_t value) {
    return longtowstr(value, 16);
}

std::int16_t BitConverter::ToInt16(const unsigned char* bytes, std::uint32_t position) {
    return boost::endian::load_little_s16(bytes + position);
}

std::int32_t BitConverter::ToInt32(const unsigned char* bytes, std::uint32_t position) {
    return boost::endian::load_little_s32(bytes + position);
}

std::int32_t longtoa(std::int64_t value, char* buffer, std::uint32_t length, int numberBase) {
    return copyDigits(value, buffer, length, numberBase);
}
std::int32_t longtoa(std::int64_t value, wchar_t* buffer, std::uint32_t length, int numberBase) {
    return copyDigits(value, buffer, length, numberBase);
}
std::string longtostr(std::int64_t value, int numberBase) {
    return value == 0 ? "0" : digitsOf(value, numberBase);
}
std::wstring longtowstr(std::int64_t value, int numberBase) {
    return detail::toWide(digitsOf(value, numberBase));
}

std::int32_t bcdtoa(const unsigned char* bytes, std::uint32_t count, char* buffer, std::uint32_t maximum) {
    return copyPackedDigits(bytes, count, buffer, maximum);
}
std::int32_t bcdtoa(const unsigned char* bytes, std::uint32_t count, wchar_t* buffer, std::uint32_t maximum) {
    return copyPackedDigits(bytes, count, buffer, maximum);
}
std::string bcdtostr(const unsigned char* bytes, std::uint32_t count) {
    std::string digits;
    for (std::uint32_t index = 0; index < count; ++index)
        digits += packedDigit(bytes, index);
    return digits;
}
std::wstring bcdtowstr(const unsigned char* bytes, std::uint32_t count) {
    return detail::toWide(bcdtostr(bytes, count));
}
std::string bcdtostr_spaced(const unsigned char* bytes, std::uint32_t count) {
    std::string digits;
    for (std::uint32_t index = 0; index < count; ++index) {
        digits += packedDigit(bytes, index);
        if (index % 2 == 1) digits += ' ';
    }
    return digits;
}

std::wstring GetShortDateFormat(std::uint32_t) {
    return L"M/d/yyyy";
}
std::wstring GetShortTimeFormat(std::uint32_t) {
    return L"h:mm tt";
}

std::wstring detail::toWide(const std::string& text) {
    return std::wstring(text.begin(), text.end());
}
std::wstring detail::toWide(const char* text) {
    return toWide(std::string(text));
}

template <typename Number>
Number detail::parseNumber(const std::wstring& text, base numberBase) {
    auto stream = numberStream<std::wistringstream>(numberBase);
    stream.str(text);
    Number number = 0;
    stream >> number;
    return number;
}
template std::int16_t detail::parseNumber(const std::wstring&, base);
template std::uint16_t detail::parseNumber(const std::wstring&, base);
template std::int32_t detail::parseNumber(const std::wstring&, base);
template std::uint32_t detail::parseNumber(const std::wstring&, base);

template <typename Number>
std::wstring detail::formatNumber(Number value, base numberBase) {
    auto stream = numberStream<std::wostringstream>(numberBase);
    stream << value;
    return stream.str();
}
template std::wstring detail::formatNumber(std::int16_t, base);
template std::wstring detail::formatNumber(std::uint16_t, base);
template std::wstring detail::formatNumber(std::int32_t, base);
template std::wstring detail::formatNumber(std::uint32_t, base);
