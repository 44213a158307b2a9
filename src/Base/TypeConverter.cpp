#include "Base/TypeConverter.h"

#include <sstream>

namespace {

constexpr char kUpperDigits[] = "0123456789ABCDEF";
constexpr char kLowerDigits[] = "0123456789abcdef";

std::string digitsOf(std::int64_t value, int numberBase) {
    std::string digits;
    std::uint64_t rest = value < 0 ? -static_cast<std::uint64_t>(value) : static_cast<std::uint64_t>(value);
    for (; rest != 0; rest /= numberBase)
        digits += kUpperDigits[rest % numberBase];
    if (value < 0) digits += '-';
    std::ranges::reverse(digits);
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
    return kLowerDigits[index % 2 == 0 ? byte >> 4 : byte & 0x0F];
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

bool isCodePoint(std::uint32_t value) {
    return value <= 0x10FFFF && (value < 0xD800 || value > 0xDFFF);
}

/// What a UTF-8 sequence's first byte tells.
struct Lead {
    unsigned char mask, value;
    int followers;
    std::uint32_t smallest; // a smaller code point would be an overlong form
};
// clang-format off
constexpr Lead kLeads[] = {
    {0x80, 0x00, 0, 0x0},
    {0xE0, 0xC0, 1, 0x80},
    {0xF0, 0xE0, 2, 0x800},
    {0xF8, 0xF0, 3, 0x10000},
};
// clang-format on

/// Reads the code point at `position` and moves behind it; moves one byte on when there is none.
bool readCodePoint(const std::string& text, size_t& position, std::uint32_t& codePoint) {
    const auto first = static_cast<unsigned char>(text[position++]);
    for (const Lead& lead : kLeads) {
        if ((first & lead.mask) != lead.value) continue;
        codePoint = first & static_cast<unsigned char>(~lead.mask);
        size_t next = position;
        for (int follower = 0; follower < lead.followers; ++follower, ++next) {
            if (next >= text.size() || (text[next] & 0xC0) != 0x80) return false;
            codePoint = codePoint << 6 | (text[next] & 0x3F);
        }
        if (codePoint < lead.smallest || !isCodePoint(codePoint)) return false;
        position = next;
        return true;
    }
    return false;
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
    std::string utf8;
    for (const wchar_t character : text) {
        const auto value = static_cast<std::uint32_t>(character);
        if (!isCodePoint(value)) continue;
        const Lead* lead = std::end(kLeads) - 1;
        while (value < lead->smallest)
            --lead;
        utf8 += static_cast<char>(lead->value | value >> 6 * lead->followers);
        for (int follower = lead->followers - 1; follower >= 0; --follower)
            utf8 += static_cast<char>(0x80 | (value >> 6 * follower & 0x3F));
    }
    return utf8;
}

std::string Converter::ConvertAnyToUTF8String(const std::wstring& text) {
    std::string utf8;
    for (const wchar_t character : text)
        utf8 +=
            character < 0 ? std::string(1, static_cast<char>(character)) : ConvertToUTF8String({character});
    return utf8;
}

std::wstring Converter::ConvertUTF8ToWString(const std::string& text) {
    std::wstring wide;
    for (size_t position = 0; position < text.size();) {
        std::uint32_t codePoint = 0;
        if (readCodePoint(text, position, codePoint)) wide += static_cast<wchar_t>(codePoint);
    }
    return wide;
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
    return static_cast<std::int16_t>(bytes[position] | bytes[position + 1] << 8);
}

std::int32_t BitConverter::ToInt32(const unsigned char* bytes, std::uint32_t position) {
    std::uint32_t value = 0;
    for (int index = 3; index >= 0; --index)
        value = value << 8 | bytes[position + index];
    return static_cast<std::int32_t>(value);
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
