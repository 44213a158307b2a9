#include "ClientRestAPI/SystemRestService.h"

#include "Api/Configuration/IConfigurationManager.h"
#include "Base/Crypto.h"
#include "Base/TypeConverter.h"
#include "Portico/LogWriter.h"
#include "Utility/SystemInfo.h"

namespace LocalApi {
namespace {

using Corvex::SystemInfo;

// clang-format off
constexpr std::pair<std::string_view, LogLevel> kSeverities[] = {
    {"trace", LogLevelTrace},
    {"debug", LogLevelDebug},
    {"info",  LogLevelInfo},
    {"warn",  LogLevelWarn},
    {"error", LogLevelError},
    {"fatal", LogLevelFatal},
};
// clang-format on

constexpr size_t kAnonymousNameLength = 6;

std::string nameFrom(bool (*ask)(std::wstring&), bool anonymously, const std::string& salt) {
    std::wstring name;
    if (!ask(name)) return {};
    return anonymously ? Corvex::anonymize(name, salt).substr(0, kAnonymousNameLength) : utf8(name);
}

} // namespace

SystemRestService::SystemRestService(IConfigurationManager* configuration, IConnectionInfoManager*,
                                     IEnterpriseConnectorRequester*, ChangeQueue&)
    : m_configuration(configuration) {}

Json::Value SystemRestService::execute(const std::string& command, const Fields& fields) {
    // clang-format off
    static constexpr Command<SystemRestService> kCommands[] = {
        {"log",               &SystemRestService::log},
        {"info",              &SystemRestService::info},
    };
    // clang-format on
    return dispatch(*this, kCommands, command, fields);
}

Json::Value SystemRestService::log(const Fields& fields) {
    const std::string wanted = fields.textOr("severity", "info");
    const auto severity =
        std::ranges::find_if(kSeverities, [&](const auto& each) { return each.first == wanted; });
    if (severity == std::end(kSeverities)) throw Refusal("There is no such severity.");
    const std::string origin = fields.textOr("filename", "Unknown") + ":" + fields.textOr("linenumber", "0");
    LogWriter_write(severity->second, fields.text("message").c_str(), origin.c_str(), "<>");
    return done();
}

Json::Value SystemRestService::info(const Fields&) {
    const ServerInfo server = required(m_configuration).GetServerInfo();
    const GeneralPreferences preferences = m_configuration->GetGeneralPreferences();
    std::string version;
    SystemInfo::getTesselVersion(version, "3.4");
    std::wstring system, systemVersion, clientId;
    SystemInfo::getOSInfo(system, systemVersion);
    SystemInfo::getClientId(clientId, Converter::ConvertToWString(server.defaultTenantId), false);
    // clang-format off
    return object({
        {"version",     version},
        {"system",      utf8(system + L" " + systemVersion)},
        {"computer",    nameFrom(SystemInfo::getComputerName, preferences.anonymizeHostName, server.tenantToken)},
        {"user",        nameFrom(SystemInfo::getCurrentUserId, preferences.anonymizeDisplayName, server.tenantToken)},
        {"is24Hour",    SystemInfo::getTimeFormat().find(L'H') != std::wstring::npos},
        {"clientId",    utf8(clientId)},
        {"managed",     false},
        {"canValidate", false},
    });
    // clang-format on
}

} // namespace LocalApi
