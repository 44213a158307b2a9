#include "Base/TypeConverter.h"

#include <gtest/gtest.h>

#include <locale>

namespace {

/// What a program's own locale could do to numbers: "1,234".
struct Grouping : std::numpunct<wchar_t> {
    wchar_t do_thousands_sep() const override { return L','; }
    std::string do_grouping() const override { return "\3"; }
};

const unsigned char* bytes(const char* text) {
    return reinterpret_cast<const unsigned char*>(text);
}

} // namespace

TEST(Converter, Texts) {
    const std::wstring greeting = L"Gr\u00FC\u00DFe";
    EXPECT_EQ(Converter::ConvertToString(greeting), "Gre");
    EXPECT_EQ(Converter::ConvertToUTF8String(greeting), "Gr\xC3\xBC\xC3\x9F"
                                                        "e");
    std::string allBytes;
    for (int byte = 0; byte < 256; ++byte)
        allBytes += static_cast<char>(byte);
    EXPECT_EQ(Converter::ConvertToWString("\xE9"), std::wstring(1, static_cast<wchar_t>(-23)));
    EXPECT_EQ(Converter::ConvertToString(Converter::ConvertToWString(allBytes)), allBytes);

    const std::wstring edges = {1, 0x7F, 0x80, 0x7FF, 0x800, 0xD7FF, 0xE000, 0xFFFF, 0x10000, 0x10FFFF};
    EXPECT_EQ(Converter::ConvertUTF8ToWString(Converter::ConvertToUTF8String(edges)), edges);
    EXPECT_EQ(Converter::ConvertToUTF8String({L'a', 0xD800, 0x110000, -23, L'b'}), "ab");

    // A wrong byte, an end in the middle of a letter, overlong forms, a surrogate, too large a value.
    for (const char* broken : {"A\xFF"
                               "B",
                               "A\xE2\x82"
                               "B",
                               "A\xC0\x80"
                               "B",
                               "A\xE0\x80\x80"
                               "B",
                               "A\xED\xA0\x80"
                               "B",
                               "A\xF4\x90\x80\x80"
                               "B",
                               "AB\xF0\x9F\x98"})
        EXPECT_EQ(Converter::ConvertUTF8ToWString(broken), L"AB");
}

TEST(Converter, NumbersToDigits) {
    EXPECT_EQ(Converter::ConvertToHexFormattedStr(255), "FF");
    EXPECT_EQ(Converter::ConvertToFormattedStr(0), "0");
    EXPECT_EQ(Converter::ConvertToHexFormattedWStr(0), L"");
    EXPECT_EQ(Converter::ConvertToHexFormattedWStr(0xAF0E), L"AF0E");
    EXPECT_EQ(longtostr(std::numeric_limits<int64_t>::min(), 10), "-9223372036854775808");

    char buffer[5] = "????";
    EXPECT_EQ(longtoa(1234, buffer, 4, 10), -1);
    EXPECT_EQ(longtoa(1234, buffer, 5, 10), 0);
    EXPECT_STREQ(buffer, "1234");
    wchar_t wide[2] = L"?";
    EXPECT_EQ(longtoa(0, wide, 1, 10), 0);
    EXPECT_STREQ(wide, L"");
}

TEST(Converter, PackedDigits) {
    const unsigned char* const packed = bytes("\x12\x34\xAB");
    EXPECT_EQ(bcdtostr(packed, 6), "1234ab");
    EXPECT_EQ(bcdtowstr(packed, 5), L"1234a");
    EXPECT_EQ(bcdtostr_spaced(packed, 4), "12 34 ");
    EXPECT_EQ(bcdtostr_spaced(packed, 3), "12 3");
    wchar_t wide[5];
    EXPECT_EQ(bcdtoa(packed, 6, wide, 4), 0);
    EXPECT_STREQ(wide, L"1234");
    char narrow[5];
    EXPECT_EQ(bcdtoa(packed, 2, narrow, 4), 0);
    EXPECT_STREQ(narrow, "12");

    EXPECT_EQ(BitConverter::ToInt16(bytes("\x00\xFE\xFF"), 1), -2);
    EXPECT_EQ(BitConverter::ToInt32(bytes("\x01\x00\x00\x80"), 0), -2147483647);
    EXPECT_TRUE(BitConverter::ToBoolean(packed, 2));
}

TEST(ConvertTo, ReadsNumbersWhateverTheLocale) {
    const std::locale before = std::locale::global(std::locale(std::locale::classic(), new Grouping));
    struct Case {
        const char* text;
        base numberBase;
        int64_t expected;
    };
    // clang-format off
    const Case cases[] = {
        {"1A",          base::hex,  26},
        {"0x1a",        base::hex,  26},
        {"  12abc",     base::dec,  12},
        {"abc",         base::dec,  0},
        {"17",          base::oct,  15},
        {"17",          base::none, 17},
        {"1,234",       base::none, 1},
        {"-5",          base::none, -5},
        {"99999999999", base::none, 2147483647},
        {"",            base::hex,  0},
    };
    // clang-format on
    for (const auto& [text, numberBase, expected] : cases)
        EXPECT_EQ(ConvertTo<int32_t>::From(std::string(text), numberBase), expected) << text;

    EXPECT_EQ(ConvertTo<uint32_t>::From(std::string("AB"), base::none, conversion::raw), 0x4241u);
    EXPECT_EQ(ConvertTo<uint32_t>::From(std::wstring(L"\u00FCb"), base::none, conversion::raw), 0xFCu);
    EXPECT_EQ(ConvertTo<uint16_t>::From(std::wstring(L"70000")), 65535);
    EXPECT_EQ(ConvertTo<int16_t>::From(std::string("-40000")), -32768);
    const wchar_t array[32] = L"ff";
    EXPECT_EQ(ConvertTo<uint32_t>::From(array, base::hex), 255u);

    EXPECT_EQ(ConvertTo<std::string>::From(123456), "123456");
    EXPECT_EQ(ConvertTo<std::string>::From(-1, base::dec), "-1");
    EXPECT_EQ(ConvertTo<std::string>::From(uint16_t(255), base::hex), "ff");
    EXPECT_EQ(ConvertTo<std::wstring>::From(uint16_t(255), base::oct), L"377");
    EXPECT_EQ(ConvertTo<std::string>::From(std::string("one\ntwo")), "one");
    EXPECT_EQ(ConvertTo<std::wstring>::From("text"), L"text");
    EXPECT_EQ(ConvertTo<std::string>::From(array), "ff");
    std::locale::global(before);
}
