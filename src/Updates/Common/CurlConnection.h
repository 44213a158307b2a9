#pragma once

#include <curl/curl.h>
#include <string>

namespace Corvex {

/// How every transfer connects: by http or https only, with a verified certificate, and through `proxy`
/// ("host:port") or, when that is empty, directly. It fails after 10 seconds without a connection, or 60
/// without data.
inline void setConnectionOptions(CURL* curl, const std::string& proxy) {
    curl_easy_setopt(curl, CURLOPT_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(curl, CURLOPT_CONNECTTIMEOUT, 10L);
    curl_easy_setopt(curl, CURLOPT_LOW_SPEED_TIME, 60L);
    curl_easy_setopt(curl, CURLOPT_LOW_SPEED_LIMIT, 1L);
    curl_easy_setopt(curl, CURLOPT_SSL_OPTIONS, long{CURLSSLOPT_NO_REVOKE});
    curl_easy_setopt(curl, CURLOPT_SSL_VERIFYPEER, 1L);
    curl_easy_setopt(curl, CURLOPT_SSL_VERIFYHOST, 2L);
    curl_easy_setopt(curl, CURLOPT_SSL_ENABLE_ALPN, 0L);
    curl_easy_setopt(curl, CURLOPT_PROXY, proxy.c_str());
    curl_easy_setopt(curl, CURLOPT_PROXYAUTH, CURLAUTH_NTLM | CURLAUTH_ONLY);
    curl_easy_setopt(curl, CURLOPT_PROXYUSERNAME, "");
    curl_easy_setopt(curl, CURLOPT_PROXYPASSWORD, "");
}

} // namespace Corvex
