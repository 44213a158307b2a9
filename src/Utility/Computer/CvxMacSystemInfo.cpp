#include "Utility/Computer/CvxMacSystemInfo.h"

#include <algorithm>
#include <functional>
#include <sstream>
#include <string_view>

namespace {

constexpr std::string_view kTesselLocales[] = {
    "en-US", "da-DK", "en-GB", "de-DE", "es-ES", "es-MX", "fr-FR", "it-IT",
    "ja-JP", "ko-KR", "nn-NO", "pt-BR", "ru-RU", "sv-SE", "zh-CN", "zh-TW",
};

struct WindowsLocale {
    std::string_view name;
    uint32_t code;
};

// The first row of a language is the one for its other countries.
// clang-format off
constexpr WindowsLocale kWindowsLocales[] = {
    {"af-ZA", 0x0436}, {"ar-SA", 0x0401}, {"ar-AE", 0x3801}, {"ar-BH", 0x3C01}, {"ar-DZ", 0x1401}, {"ar-EG", 0x0C01},
    {"ar-IQ", 0x0801}, {"ar-JO", 0x2C01}, {"ar-KW", 0x3401}, {"ar-LB", 0x3001}, {"ar-LY", 0x1001}, {"ar-MA", 0x1801},
    {"ar-OM", 0x2001}, {"ar-QA", 0x4001}, {"ar-SY", 0x2801}, {"ar-TN", 0x1C01}, {"ar-YE", 0x2401}, {"be-BY", 0x0423},
    {"bg-BG", 0x0402}, {"ca-ES", 0x0403}, {"cs-CZ", 0x0405}, {"cy-GB", 0x0452}, {"da-DK", 0x0406}, {"de-DE", 0x0407},
    {"de-AT", 0x0C07}, {"de-CH", 0x0807}, {"de-LI", 0x1407}, {"de-LU", 0x1007}, {"el-GR", 0x0408}, {"en-US", 0x0409},
    {"en-AU", 0x0C09}, {"en-CA", 0x1009}, {"en-GB", 0x0809}, {"en-IE", 0x1809}, {"en-IN", 0x4009}, {"en-JM", 0x2009},
    {"en-NZ", 0x1409}, {"en-PH", 0x3409}, {"en-SG", 0x4809}, {"en-ZA", 0x1C09}, {"en-ZW", 0x3009}, {"es-ES", 0x0C0A},
    {"es-AR", 0x2C0A}, {"es-BO", 0x400A}, {"es-CL", 0x340A}, {"es-CO", 0x240A}, {"es-CR", 0x140A}, {"es-DO", 0x1C0A},
    {"es-EC", 0x300A}, {"es-GT", 0x100A}, {"es-HN", 0x480A}, {"es-MX", 0x080A}, {"es-NI", 0x4C0A}, {"es-PA", 0x180A},
    {"es-PE", 0x280A}, {"es-PR", 0x500A}, {"es-PY", 0x3C0A}, {"es-SV", 0x440A}, {"es-US", 0x540A}, {"es-UY", 0x380A},
    {"es-VE", 0x200A}, {"et-EE", 0x0425}, {"eu-ES", 0x042D}, {"fa-IR", 0x0429}, {"fi-FI", 0x040B}, {"fo-FO", 0x0438},
    {"fr-FR", 0x040C}, {"fr-BE", 0x080C}, {"fr-CA", 0x0C0C}, {"fr-CH", 0x100C}, {"fr-LU", 0x140C}, {"fr-MC", 0x180C},
    {"ga-IE", 0x083C}, {"gl-ES", 0x0456}, {"he-IL", 0x040D}, {"hi-IN", 0x0439}, {"hr-HR", 0x041A}, {"hr-BA", 0x101A},
    {"hu-HU", 0x040E}, {"hy-AM", 0x042B}, {"id-ID", 0x0421}, {"is-IS", 0x040F}, {"it-IT", 0x0410}, {"it-CH", 0x0810},
    {"ja-JP", 0x0411}, {"ka-GE", 0x0437}, {"kk-KZ", 0x043F}, {"ko-KR", 0x0412}, {"lt-LT", 0x0427}, {"lv-LV", 0x0426},
    {"mk-MK", 0x042F}, {"ms-MY", 0x043E}, {"ms-BN", 0x083E}, {"mt-MT", 0x043A}, {"nb-NO", 0x0414}, {"nl-NL", 0x0413},
    {"nl-BE", 0x0813}, {"nn-NO", 0x0814}, {"pl-PL", 0x0415}, {"pt-BR", 0x0416}, {"pt-PT", 0x0816}, {"ro-RO", 0x0418},
    {"ru-RU", 0x0419}, {"sk-SK", 0x041B}, {"sl-SI", 0x0424}, {"sq-AL", 0x041C}, {"sr-RS", 0x281A}, {"sv-SE", 0x041D},
    {"sv-FI", 0x081D}, {"ta-IN", 0x0449}, {"th-TH", 0x041E}, {"tr-TR", 0x041F}, {"uk-UA", 0x0422}, {"ur-PK", 0x0420},
    {"vi-VN", 0x042A}, {"zh-CN", 0x0804}, {"zh-HK", 0x0C04}, {"zh-MO", 0x1404}, {"zh-SG", 0x1004}, {"zh-TW", 0x0404},
};
// clang-format on

bool isAlphanumeric(char c) {
    return std::isalnum(static_cast<unsigned char>(c)) != 0;
}
bool isDigit(char c) {
    return c >= '0' && c <= '9';
}

/// Returns whether the word is what remains of "(R)" or "(TM)" without the brackets.
bool isMark(std::string word) {
    std::ranges::transform(word, word.begin(),
                           [](unsigned char c) { return static_cast<char>(std::tolower(c)); });
    return word == "r" || word == "tm";
}

/// The first two characters: the language.
std::string_view languageOf(std::string_view locale) {
    return locale.substr(0, 2);
}

} // namespace

std::string CvxMacSystemInfo::getParseBrandName(const std::string& brand) {
    std::string separated = brand;
    std::ranges::replace_if(separated, std::not_fn(isAlphanumeric), ' ');
    std::istringstream words(separated);
    std::string kept;
    for (std::string word; words >> word && word != "CPU";) {
        if (isMark(word) || isDigit(word.front())) continue;
        if (!kept.empty()) kept += ' ';
        kept += word;
    }
    return kept;
}

std::string CvxMacSystemInfo::mapLocale(const std::string& locale) {
    const auto* const end = std::end(kTesselLocales);
    const auto* found = std::ranges::find(kTesselLocales, locale);
    if (found == end) found = std::ranges::find(kTesselLocales, languageOf(locale), languageOf);
    return found == end ? std::string() : std::string(*found);
}

uint32_t CvxMacSystemInfo::windowsLocaleCode(const std::string& locale) {
    const auto* const end = std::end(kWindowsLocales);
    const auto* found = std::ranges::find(kWindowsLocales, locale, &WindowsLocale::name);
    if (found == end) {
        found = std::ranges::find(kWindowsLocales, languageOf(locale),
                                  [](const WindowsLocale& row) { return languageOf(row.name); });
    }
    return found == end ? 0 : found->code;
}

uint32_t CvxMacSystemInfo::hash(const std::string& bytes) {
    uint32_t hash = 0;
    for (const char byte : bytes) {
        hash += static_cast<uint32_t>(static_cast<signed char>(byte));
        hash += hash << 10;
        hash ^= hash >> 6;
    }
    hash += hash << 3;
    hash ^= hash >> 11;
    hash += hash << 15;
    return hash;
}
