#include "Updates/CvxCloudConnector/Transport/ErrorHandler.h"

#include "Base/JsonTextMembers.h"

#include <boost/algorithm/string/predicate.hpp>

#include <string>

namespace Cloud {
namespace {

// clang-format off
constexpr JsonTextMember<ServerError> kErrorTexts[] = {
    {"errorId",           &ServerError::errorId},
    {"message",           &ServerError::message},
    {"retryAfterMinutes", &ServerError::retryAfterMinutes},
};

constexpr std::pair<const char*, ServerReturnType> kErrorClasses[] = {
    {"",                                       RETURN_NONE},
    {"BAD_CREDENTIALS",                        RETURN_AUTH_ERROR},
    {"INVALID_GRANT",                          RETURN_AUTH_ERROR},
    {"IGNORED",                                RETURN_REJECTED},
    {"DISABLED_TENANT",                        RETURN_REJECTED},
    {"INVALID_TOKEN",                          RETURN_REJECTED},
    {"USER_LIMIT_EXCEEDED",                    RETURN_USER_LIMIT_EXCEEDED},
    {"CLIENT_PROFILE_PER_USER_LIMIT_EXCEEDED", RETURN_CLIENT_PROFILE_LIMIT_EXCEEDED},
    {"DEVICE_PER_USER_LIMIT_EXCEEDED",         RETURN_DEVICE_LIMIT_EXCEEDED},
};
// clang-format on

ServerReturnType classOf(const ServerResponse& response) {
    if (response.status == RESPONSE_NO_INTERNET) return RETURN_AUTH_ERROR;
    const std::string errorId = ServerErrorResponse::deserialize(response.body).error.errorId;
    for (const auto& [id, type] : kErrorClasses)
        if (boost::iequals(errorId, id, std::locale::classic())) return type;
    return RETURN_SERVER_ERROR;
}

} // namespace

ServerError ServerError::deserialize(JsonDeSerializer& reader) {
    return readTextMembers(reader, kErrorTexts);
}

ServerErrorResponse ServerErrorResponse::deserialize(const std::string& text) {
    ServerErrorResponse response;
    JsonDeSerializer(text).getValue("error", response.error);
    return response;
}

void ErrorHandler::Handle(ServerResponse& response) {
    FUNCLOG;
    response.returnType = classOf(response);
    if (response.returnType != RETURN_NONE)
        m_listeners.at(response.returnType).fire_to_all(&ErrorHandlerListener::OnServerError, response);
}

void ErrorHandler::Subscribe(ServerReturnType type, ErrorHandlerListener* listener) {
    m_listeners.at(type).subscribe(listener);
}

void ErrorHandler::CancelSubscription(ServerReturnType type, ErrorHandlerListener* listener) {
    m_listeners.at(type).cancel_subscription(listener);
}

} // namespace Cloud
