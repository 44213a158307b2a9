#include "Base/Base64.h"
#include "Base/Crypto.h"
#include "Base/Tokenizer.h"
#include "Base/UriTools.h"

#include <gtest/gtest.h>

#include <array>
#include <map>
#include <stdexcept>
#include <string>
#include <vector>

using Corvex::UriTools;
using Texts = std::vector<std::string>;

TEST(Tokenizer, SplitsWithoutEmptyPieces) {
    EXPECT_EQ(Tokenize(",a,,b,", ","), (Texts{"a", "b"}));
    EXPECT_EQ(Tokenize("x#y;z", "#;"), (Texts{"x", "y", "z"}));
    EXPECT_EQ(Tokenize(std::string(), ","), Texts());
    EXPECT_EQ(Tokenize(L"a b", L" "), (std::vector<std::wstring>{L"a", L"b"}));
}

TEST(Tokenizer, ReadsVersionsOfFourNumbers) {
    int32_t a = 9, b = 9, c = 9, d = 9;
    EXPECT_EQ(TokenizeVersion(a, b, c, d, "1.2.3"), -1);
    EXPECT_EQ(a, 9);
    EXPECT_EQ(TokenizeVersion(a, b, c, d, "1..2.3.4rc"), 0);
    EXPECT_EQ((std::array{a, b, c, d}), (std::array{1, 2, 3, 4}));
    EXPECT_THROW(TokenizeVersion(a, b, c, d, "a.b.c.d"), std::invalid_argument);
    EXPECT_THROW(TokenizeVersion(a, b, c, d, "1.2.3.9999999999"), std::out_of_range);
}

TEST(Base64, EncodesAndDecodes) {
    // clang-format off
    const std::pair<std::string, std::string> cases[] = {
        {"",         ""},
        {"f",        "Zg=="},
        {"fo",       "Zm8="},
        {"foo",      "Zm9v"},
        {"\xFB\xFF~", "+/9+"},
    };
    // clang-format on
    for (const auto& [plain, encoded] : cases) {
        EXPECT_EQ(base64_encode(reinterpret_cast<const unsigned char*>(plain.data()), plain.size()), encoded);
        EXPECT_EQ(base64_decode(encoded), plain);
    }
    EXPECT_EQ(base64_decode("Zm9v\nZm9v"), "foo");
    EXPECT_EQ(base64_decode("Zm9vZ"), "foo");
}

TEST(UriTools, EncodesAndDecodes) {
    EXPECT_EQ(UriTools::UriEncode("a-._~ /\xC3\xBC"), "a-._~%20%2F%C3%BC");
    EXPECT_EQ(UriTools::UriEncode(L"a\u00E9 b"), L"a%20b");
    EXPECT_EQ(UriTools::UriDecode("a+b%2f%C3%bc%zz"), "a+b/\xC3\xBC%zz");
    EXPECT_EQ(UriTools::UriDecode("a%00b"), "a");
    EXPECT_EQ(UriTools::UriDecode(std::wstring(L"%41")), L"A");
    EXPECT_EQ(UriTools::UriEncode(std::string()), "");
    std::string text = "a%20b%2520";
    EXPECT_EQ(UriTools::ReplaceWithSpaces(text), "a b%2520");
    EXPECT_EQ(text, "a b%2520");
}

TEST(UriTools, ParsesQueries) {
    std::wstring before;
    EXPECT_EQ(UriTools::ParseQuery(L"/path?a=1&b&&c=2=3&a=4&=x&=", before),
              (std::map<std::wstring, std::wstring>{{L"a", L"4"}, {L"b", L""}, {L"c", L"2"}, {L"x", L""}}));
    EXPECT_EQ(before, L"/path");
    EXPECT_TRUE(UriTools::ParseQuery(L"/path", before).empty());
    EXPECT_EQ(before, L"/path");
}

TEST(UriTools, HidesWhatAnAddressKeepsSecret) {
    // clang-format off
    const struct {
        const char* uri;
        const char* withoutUserInfo;
        const char* withoutBoth; ///< and without its query
    } cases[] = {
        {"smb://me:pw@server/share",          "smb://***@server/share",     "smb://***@server/share"},
        {"https://me:p@/?w@host/a?sig=pw",    "https://***@host/a?sig=pw",  "***"},
        {"https://host/a?me@home&sig=pw",     "https://***@home&sig=pw",    "***"},
        {"https://me:pw@host/a?sig=pw",       "https://***@host/a?sig=pw",  "https://***@host/a"},
        {"me:p//w@directory",                 "***@directory",              "***@directory"},
        {R"(\\me:pw@server\share)",           R"(***@server\share)",        R"(***@server\share)"},
        {"me:pw@server//share",               "***@server//share",          "***@server//share"},
        {"https://host:80/a",                 "https://host:80/a",          "https://host:80/a"},
        {"",                                  "",                           ""},
    };
    // clang-format on
    for (const auto& [uri, withoutUserInfo, withoutBoth] : cases) {
        EXPECT_EQ(UriTools::HideUserInfo(uri, "***@"), withoutUserInfo);
        EXPECT_EQ(UriTools::HideUserInfoAndQuery(uri), withoutBoth);
    }
}

TEST(Crypto, AnonymizesWithASalt) {
    const std::string abc = "ddaf35a193617abacc417349ae20413112e6fa4e89a97ea20a9eeee64b55d39a"
                            "2192992a274fc1a836ba3c23a3feebbd454d4423643ce80e2a9ac94fa54ca49f";
    EXPECT_EQ(Crypto::sha512("abc", 3), abc);
    EXPECT_EQ(Corvex::anonymize("bc", "a"), abc);
    EXPECT_EQ(Corvex::anonymize(L"bc", "a"), abc);
    EXPECT_EQ(Corvex::anonymize(std::string("bc\0d", 4), "a"), abc);
    EXPECT_NE(Corvex::anonymize(L"\u00FC", "a"), Corvex::anonymize(L"\u00E4", "a"));
}
