#pragma once

#include <cstdint>
#include <string>

/// What `Corvex::SystemInfo` makes of the system's texts.
class CvxMacSystemInfo {
public:
    /// Returns the words before "CPU", without marks and model numbers: "Intel(R) Core(TM) i7-4770HQ CPU @
    /// 2.20GHz" gives "Intel Core i7".
    static std::string getParseBrandName(const std::string& brand);
    /// Returns the supported locale for one such as "de-AT": that locale itself, otherwise the first of its
    /// language, otherwise an empty text.
    static std::string mapLocale(const std::string& locale);
    /// Returns the Windows code of a locale such as "de-AT", otherwise that of the language's main country,
    /// otherwise 0.
    static uint32_t windowsLocaleCode(const std::string& locale);
    /// Jenkins' one-at-a-time hash. The bytes count as signed: stored ids depend on it.
    static uint32_t hash(const std::string& bytes);
};
