#include "Updates/CvxCloudConnector/SignIn/AuthPayloads.h"

#include "Base/Base64.h"
#include "Base/JsonTextMembers.h"
#include "Base/Trace.h"
#include "Base/UriTools.h"
#include "Utility/Files/PropertyFile.h"
#include "Utility/Installation/PathUtils.h"

#include <string>
#include <vector>

namespace Cloud {
namespace {

using Tokens = AuthenticationResponsePayload;

constexpr char kScope[] = "read write trust";

// clang-format off
constexpr JsonTextMember<ServiceEndpoints> kEndpointTexts[] = {
    {"endUser", &ServiceEndpoints::endUser},
    {"logging", &ServiceEndpoints::logging},
    {"api",     &ServiceEndpoints::api},
};

constexpr JsonTextMember<AuthenticationServerInfo> kServerTexts[] = {
    {"region", &AuthenticationServerInfo::region},
    {"domain", &AuthenticationServerInfo::domain},
};

constexpr JsonTextMember<Tokens> kTokenTexts[] = {
    {"access_token",  &Tokens::access_token},
    {"token_type",    &Tokens::token_type},
    {"refresh_token", &Tokens::refresh_token},
    {"scope",         &Tokens::scope},
};

constexpr JsonTextMember<ClientInstance> kInstanceTexts[] = {
    {"clientInstanceId", &ClientInstance::clientInstanceId},
    {"displayName",      &ClientInstance::displayName},
    {"domain",           &ClientInstance::domain},
    {"systemId",         &ClientInstance::systemId},
};

constexpr std::pair<const char*, decltype(&VDIInfo::user)> kDesktopTexts[] = {
    {"clientInstanceId", &VDIInfo::clientInstanceId},
    {"clientType",       &VDIInfo::clientType},
    {"vdiClientId",      &VDIInfo::vdiClientId},
    {"clientPath",       &VDIInfo::clientPath},
    {"clientVersion",    &VDIInfo::clientVersion},
    {"interfaceVersion", &VDIInfo::interfaceVersion},
    {"domain",           &VDIInfo::domain},
    {"sessionServer",    &VDIInfo::sessionServer},
    {"user",             &VDIInfo::user},
};
// clang-format on

UrlQueryParams grant(const char* type, UrlQueryParams parameters) {
    parameters["api_version"] = CURRENT_API_VERSION;
    parameters["grant_type"] = type;
    for (auto& [name, value] : parameters)
        value = Corvex::UriTools::UriEncode(value);
    return parameters;
}

std::string credentials(const std::string& name, const std::string& secret) {
    const std::string text = name + ":" + secret;
    return base64_encode(reinterpret_cast<const unsigned char*>(text.data()),
                         static_cast<uint32_t>(text.size()));
}

std::string clientSecret() {
    std::string folder;
    Corvex::PathUtils::getTesselPropFileDirectory(folder);
    std::string secret =
        Corvex::PropertyFile(folder + "Tessel.prop").read("cloudClientSecret", std::string());
    if (secret.empty()) LOG_ERROR("Tessel.prop names no cloudClientSecret");
    return secret;
}

} // namespace

UrlQueryParams AuthCommon::GetClientTokenRequestParams() {
    return grant("client_credentials", {{"scope", kScope}});
}

UrlQueryParams AuthCommon::GetPasswordTokenRequestParams(const std::optional<std::string>& username) {
    UrlQueryParams parameters{{"scope", kScope}};
    if (username) parameters["username"] = *username;
    return grant("password", parameters);
}

UrlQueryParams AuthCommon::GetRefreshTokenRequestParams(const std::string& refreshToken) {
    return grant("refresh_token", {{"refresh_token", refreshToken}});
}

std::vector<std::string> AuthCommon::GetCorvexAuthorisationHeaders(const std::string& tenantId,
                                                                   const std::string& tenantToken) {
    return {"Authorization: Basic " + credentials(CLIENT_ID, clientSecret()),
            "X-Cvx-Tenant-Authorization: " + credentials(tenantId, tenantToken)};
}

ServiceEndpoints ServiceEndpoints::deserialize(JsonDeSerializer& reader) {
    return readTextMembers(reader, kEndpointTexts);
}

AuthenticationServerInfo AuthenticationServerInfo::deserialize(JsonDeSerializer& reader) {
    return readTextMembers(reader, kServerTexts);
}

Tokens AuthenticationResponsePayload::deserialize(const std::string& text) {
    const JsonDeSerializer reader(text);
    Tokens tokens = readTextMembers(reader, kTokenTexts);
    reader.getValue("expires_in", tokens.expires_in);
    reader.getValue("endpoints", tokens.endpoints);
    reader.getValue("server_info", tokens.server_info);
    return tokens;
}

bool CheckAuthResponse(const Tokens& payload) {
    const auto& [endUser, logging, api] = payload.endpoints;
    if (!payload.access_token.empty() && !endUser.empty() && !logging.empty() && !api.empty()) return true;
    LOG_ERROR("Invalid authentication response from server");
    return false;
}

void SerializableVDIInfo::serialize(JsonSerializer& writer, const SerializableVDIInfo& session) {
    for (const auto& [key, member] : kDesktopTexts) {
        const auto& text = session.info.*member;
        writer.setValue(key, std::string(text, strnlen(text, sizeof text)));
    }
    writer.setValue("serverPort", session.info.serverPort);
}

std::string AuthenticationRequestPayload::serialize(const AuthenticationRequestPayload& payload) {
    JsonSerializer writer;
    writer.setValue("systemProfile", payload.systemProfile);
    return writer.serialize();
}

std::string ClientInstance::serialize(const ClientInstance& instance) {
    JsonSerializer writer;
    writeTextMembers(writer, kInstanceTexts, instance);
    writer.setValue("anonymizedDisplayName", instance.anonymizedDisplayName);
    if (instance.vdiInfo) writer.setValue("vdiInfo", SerializableVDIInfo{*instance.vdiInfo});
    writer.setValue("hostProfile", instance.hostProfile);
    writer.setValue("clientProfile", instance.clientProfile);
    return writer.serialize();
}

} // namespace Cloud
