#include "Updates/CvxCloudConnector/Transport/Secrets.h"

#include "Base/UriTools.h"

#include <cstring>

namespace Cloud {
namespace {

struct Secret {
    const char* introduction;
    const char* ends;
};

// The first row also covers "X-Cvx-Tenant-Authorization" and "Proxy-Authorization". A quotation mark or a
// backslash ends the text of a JSON answer, or begins an escape in it.
constexpr Secret kSecrets[] = {
    {"Authorization: ", "\"\\\r\n"},
    {"refresh_token=", "\"\\&, \r\n"},
};

} // namespace

std::string hideSecrets(std::string text) {
    for (const auto& [introduction, ends] : kSecrets) {
        for (size_t at = 0; (at = text.find(introduction, at)) != text.npos;) {
            at += std::strlen(introduction);
            text.replace(at, text.find_first_of(ends, at) - at, "***");
        }
    }
    return text;
}

std::vector<std::string> secretsOf(const ServerRequest& request) {
    std::vector<std::string> secrets;
    for (const std::string& line : request.headers)
        if (line.find(kSecrets[0].introduction) != line.npos)
            secrets.push_back(line.substr(line.rfind(' ') + 1));
    const auto& [introduction, ends] = kSecrets[1];
    if (size_t at = request.url.find(introduction); at != request.url.npos) {
        at += std::strlen(introduction);
        const std::string token = request.url.substr(at, request.url.find_first_of(ends, at) - at);
        secrets.insert(secrets.end(), {token, Corvex::UriTools::UriDecode(token)});
    }
    std::erase(secrets, "");
    return secrets;
}

} // namespace Cloud
