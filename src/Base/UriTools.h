#pragma once

#include "Portico/Export.h"

#include <map>
#include <string>

namespace Corvex {

class TESSEL_API UriTools {
public:
    /// Percent-encodes all but letters, digits and "-._~". The wide forms drop characters above 127 first.
    static std::string UriEncode(const std::string& text);
    static std::wstring UriEncode(const std::wstring& text);
    /// Leaves "+" alone and ends at the first decoded 0 byte.
    static std::string UriDecode(const std::string& text);
    static std::wstring UriDecode(const std::wstring& text);

    /// Returns the names and values after the first "?", without decoding them. When a name occurs twice, its
    /// last value counts. `beforeQuery` gets the text before the "?", or all of it.
    static std::map<std::wstring, std::wstring> ParseQuery(std::wstring uri, std::wstring& beforeQuery);

    /// Returns the address for the log, with `replacement` in place of the "user:password@" before its host.
    /// When there is another "@" further on, everything up to it is replaced, the host too.
    static std::string HideUserInfo(std::string uri, const std::string& replacement);
    /// Returns the address of a download for the log. Its query may hold a signature, and is left out. "***"
    /// stands for an address in which the two cannot be told apart.
    static std::string HideUserInfoAndQuery(const std::string& uri);

    /// Replaces every "%20" in `text` itself, and returns a copy of it.
    static std::string ReplaceWithSpaces(std::string& text);
};

} // namespace Corvex
