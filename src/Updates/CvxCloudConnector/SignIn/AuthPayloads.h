#pragma once

#include "Api/Sessions/ISessionManagerInt.h"
#include "Api/Updates/SystemProfileProvider.h"
#include "Updates/CvxCloudConnector/Transport/IWebRequester.h"

#include <optional>
#include <string>
#include <vector>

class JsonDeSerializer;
class JsonSerializer;

/// What travels in the exchanges of the authentication. Texts are UTF-8. Reading never fails: what is missing
/// or of another type stays empty.
namespace Cloud {

/// Tokens that were stored under another version are not used.
constexpr char CURRENT_API_VERSION[] = "6";
/// Names this program to the cloud, and is its product id in software updates.
constexpr char CLIENT_ID[] = "3f9c2b71-68de-4a05-b7e2-0d4c19a8f563";

namespace AuthCommon {

UrlQueryParams GetClientTokenRequestParams();
/// The result has no "username" parameter when none is given.
UrlQueryParams GetPasswordTokenRequestParams(const std::optional<std::string>& username);
UrlQueryParams GetRefreshTokenRequestParams(const std::string& refreshToken);
/// The two header lines of every grant. The client's secret is "cloudClientSecret" of "Tessel.prop".
std::vector<std::string> GetCorvexAuthorisationHeaders(const std::string& tenantId,
                                                       const std::string& tenantToken);

} // namespace AuthCommon

struct ServiceEndpoints {
    std::string endUser;
    std::string logging;
    std::string api;

    static ServiceEndpoints deserialize(JsonDeSerializer& reader);
};

struct AuthenticationServerInfo {
    std::string region;
    std::string domain;

    static AuthenticationServerInfo deserialize(JsonDeSerializer& reader);
};

/// The answer to every grant.
struct AuthenticationResponsePayload {
    ServiceEndpoints endpoints;
    std::string access_token;
    std::string token_type;
    std::string refresh_token;
    long long expires_in = 0; ///< seconds
    std::string scope;
    AuthenticationServerInfo server_info;

    static AuthenticationResponsePayload deserialize(const std::string& text);
};

/// Returns whether the answer has an access token and all three endpoints, and logs an error if not.
bool CheckAuthResponse(const AuthenticationResponsePayload& payload);

struct SerializableVDIInfo {
    VDIInfo info;

    static void serialize(JsonSerializer& writer, const SerializableVDIInfo& session);
};

/// The host profile as a body of its own. No request carries it at present.
struct AuthenticationRequestPayload {
    SystemProfile systemProfile;

    static std::string serialize(const AuthenticationRequestPayload& payload);
};

/// The body of the registration.
struct ClientInstance {
    std::string clientInstanceId;
    std::string displayName;
    bool anonymizedDisplayName = false;
    std::string domain;
    std::string systemId;
    std::optional<VDIInfo> vdiInfo;
    SystemProfile hostProfile;
    ClientProfile clientProfile;

    static std::string serialize(const ClientInstance& instance);
};

} // namespace Cloud
