#include "Updates/CvxCloudConnector/Transport/Secrets.h"

#include <cstring>

namespace Cloud {
namespace {

struct Secret {
    const char* introduction;
    const char* ends;
};

// The first row also covers "X-Cvx-Tenant-Authorization" and "Proxy-Authorization".
constexpr Secret kSecrets[] = {
    {"Authorization: ", "\r\n"},
    {"refresh_token=", "&, \r\n"},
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

} // namespace Cloud
