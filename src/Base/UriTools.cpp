#include "Base/UriTools.h"

#include "Base/Tokenizer.h"
#include "Base/TypeConverter.h"

#include <curl/curl.h>
#include <memory>
#include <vector>

namespace Corvex {
namespace {

/// Sets libcurl up before anybody's threads use it.
class global_curl {
public:
    global_curl() { curl_global_init(CURL_GLOBAL_ALL); }
    ~global_curl() { curl_global_cleanup(); }
};
const global_curl g_curl;

std::string textOf(char* curlText) {
    const std::unique_ptr<char, decltype(&curl_free)> owner(curlText, curl_free);
    return curlText ? curlText : "";
}

} // namespace

// libcurl needs no handle to encode or decode a text.

std::string UriTools::UriEncode(const std::string& text) {
    return textOf(curl_easy_escape(nullptr, text.data(), static_cast<int>(text.size())));
}

std::string UriTools::UriDecode(const std::string& text) {
    return textOf(curl_easy_unescape(nullptr, text.data(), static_cast<int>(text.size()), nullptr));
}

std::wstring UriTools::UriEncode(const std::wstring& text) {
    return Converter::ConvertToWString(UriEncode(Converter::ConvertToString(text)));
}

std::wstring UriTools::UriDecode(const std::wstring& text) {
    return Converter::ConvertToWString(UriDecode(Converter::ConvertToString(text)));
}

std::map<std::wstring, std::wstring> UriTools::ParseQuery(std::wstring uri, std::wstring& beforeQuery) {
    std::map<std::wstring, std::wstring> values;
    const size_t mark = uri.find(L'?');
    beforeQuery = uri.substr(0, mark);
    if (mark == std::wstring::npos) return values;
    for (const std::wstring& piece : Tokenize(uri.substr(mark + 1), L"&")) {
        const std::vector<std::wstring> parts = Tokenize(piece, L"=");
        if (!parts.empty()) values[parts[0]] = parts.size() > 1 ? parts[1] : L"";
    }
    return values;
}

std::string UriTools::HideUserInfo(std::string uri, const std::string& replacement) {
    // The "@" may come after a "/", because people put passwords into addresses without escaping them.
    const size_t end = uri.rfind('@');
    if (end == std::string::npos) return uri;
    const size_t colon = uri.find(':');
    const bool hasScheme = colon < end && uri.compare(colon, 3, "://") == 0;
    const size_t begin = hasScheme ? colon + 3 : 0;
    return uri.replace(begin, end + 1 - begin, replacement);
}

std::string UriTools::HideUserInfoAndQuery(const std::string& uri) {
    const size_t query = uri.find('?');
    // Either the "@" belongs to the query, or the "?" to the password.
    if (uri.find('@', query) != std::string::npos) return "***";
    return HideUserInfo(uri.substr(0, query), "***@");
}

std::string UriTools::ReplaceWithSpaces(std::string& text) {
    for (size_t position = 0; (position = text.find("%20", position)) != std::string::npos; ++position)
        text.replace(position, 3, " ");
    return text;
}

} // namespace Corvex
