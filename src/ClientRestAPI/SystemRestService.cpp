#include "ClientRestAPI/SystemRestService.h"

#include "Api/Configuration/IConfigurationManager.h"
#include "Api/Devices/DevMgrExc.h"
#include "Api/Updates/EnterpriseConnector.h"
#include "Api/Updates/ICloudValidation.h"
#include "Base/Crypto.h"
#include "Base/TypeConverter.h"
#include "Portico/LogWriter.h"
#include "Updates/Common/CloudCommon.h"
#include "Utility/Computer/SystemInfo.h"
#include "Utility/Files/FileReplacement.h"
#include "Utility/Installation/PathUtils.h"

#include <algorithm>
#include <array>
#include <filesystem>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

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

constexpr std::array kColumns{"Category", "Element Tested", "Result", "Status", "What to Check"};
constexpr size_t kLongestCell = 500; ///< so that a row fits into one answer

std::string nameFrom(bool (*ask)(std::wstring&), bool anonymously, const std::string& salt) {
    std::wstring name;
    if (!ask(name)) return {};
    return anonymously ? Corvex::anonymize(name, salt).substr(0, kAnonymousNameLength) : utf8(name);
}

std::vector<Json::Value> rowsOf(const TestEnvironmentResults& results) {
    // clang-format off
    const std::pair<const char*, std::vector<TestEnvironmentEntry>> categories[] = {
        {"General",              results.general},
        {"Connectivity",         results.connectivity},
        {"Polling Cycle",        results.proxies},
        {"Polling Cycle",        {results.pollingCycle, results.lastPoll, results.nextPoll}},
        {"LDAP/AD",              results.ldapServers},
        {"LDAP User Attributes", results.ldapUserAttributes},
        {"LDAP Query Groups",    results.ldapQueryGroups},
        {"Policies",             results.policies},
    };
    // clang-format on
    const auto cell = [](const std::wstring& text) { return utf8(text.substr(0, kLongestCell)); };
    std::vector<Json::Value> rows;
    for (const auto& [category, entries] : categories) {
        for (const TestEnvironmentEntry& entry : entries) {
            if (entry.elementTested.empty()) continue;
            rows.push_back(object({{kColumns[0], category},
                                   {kColumns[1], cell(entry.elementTested)},
                                   {kColumns[2], cell(entry.result)},
                                   {kColumns[3], entry.statusText},
                                   {kColumns[4], entry.whatToCheck},
                                   {"failed", entry.failed != 0}}));
        }
    }
    return rows;
}

/// Quotes a cell. A text that looks like a formula gets a leading apostrophe: some texts come from a server,
/// and a spreadsheet would run them.
std::string csvCell(const std::string& text) {
    const bool isFormula =
        text.size() > 1 && std::string_view("=+-@").find(text[0]) != std::string_view::npos;
    std::string cell = isFormula ? "\"'" : "\"";
    for (const char letter : text)
        cell.append(letter == '"' ? 2 : 1, letter);
    return cell + '"';
}

template <typename TextOfColumn>
std::string csvLine(TextOfColumn textOf) {
    std::string line;
    for (const char* const column : kColumns)
        line += (line.empty() ? "" : ",") + csvCell(textOf(column));
    return line + "\r\n";
}

} // namespace

Json::Value SystemRestService::execute(const std::string& command, const Fields& fields) {
    // clang-format off
    static constexpr Command<SystemRestService> kCommands[] = {
        {"log",               &SystemRestService::log},
        {"info",              &SystemRestService::info},
        {"connection",        &SystemRestService::connection},
        {"validate",          &SystemRestService::validate},
        {"validation",        &SystemRestService::validation},
        {"createCSVTempFile", &SystemRestService::createCSVTempFile},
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
    SystemInfo::getClientId(clientId, wide(server.defaultTenantId),
                            wide(CloudCommon::getSystemIdFromCfg(m_configuration)), false);
    // clang-format off
    return object({
        {"version",     version},
        {"system",      utf8(systemVersion)},
        {"computer",    nameFrom(SystemInfo::getComputerName, preferences.anonymizeHostName, server.tenantToken)},
        {"user",        nameFrom(SystemInfo::getCurrentUserId, preferences.anonymizeDisplayName, server.tenantToken)},
        {"clientId",    utf8(clientId)},
        {"managed",     m_cloud.isManaged()},
        {"canValidate", m_cloud.usesCloud()},
    });
    // clang-format on
}

Json::Value SystemRestService::validate(const Fields&) {
    if (!m_cloud.usesCloud()) throw Refusal("No cloud service is set up on this computer.");
    const std::lock_guard lock(m_mutex);
    if (std::exchange(m_isValidating, true)) return done();
    m_validator.post([this] {
        ICloudValidation& validator = *m_cloud.connector()->getCloudValidator();
        void_xcptnet([&] { validator.validate(); });
        std::vector<Json::Value> rows = rowsOf(validator.getResults());
        const std::lock_guard lock(m_mutex);
        m_rows = std::move(rows);
        m_isValidating = false;
        m_changes.add("validation");
    });
    return done();
}

Json::Value SystemRestService::validation(const Fields& fields) {
    const std::lock_guard lock(m_mutex);
    const bool hasErrors =
        std::ranges::any_of(m_rows, [](const Json::Value& row) { return row["failed"].asBool(); });
    Json::Value answer;
    answer["running"] = m_isValidating;
    answer["hasErrors"] = hasErrors;
    answer["rows"] = arrayOf(m_rows, std::identity());
    return inPortions(answer, "rows", fields);
}

Json::Value SystemRestService::createCSVTempFile(const Fields&) {
    const std::lock_guard lock(m_mutex);
    if (m_rows.empty()) throw Refusal("The connection has not been tested yet.");
    std::string table = csvLine([](const char* column) { return column; });
    for (const Json::Value& row : m_rows)
        table += csvLine([&](const char* column) { return row[column].asString(); });

    std::string folder;
    if (!Corvex::PathUtils::getUniqueTemporaryFolder(folder))
        throw Refusal("There is no folder for temporary files.");
    const std::filesystem::path path = std::filesystem::path(folder) / "ExportedResults.csv";
    Corvex::FileReplacement file(path);
    if (!file.isOpen() || !file.commit(table)) throw Refusal("The table could not be written.");
    return object({{"TempCSVFilePath", path.string()}});
}

} // namespace LocalApi
