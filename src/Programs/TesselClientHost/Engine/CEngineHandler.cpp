#include "Programs/TesselClientHost/Engine/CEngineHandler.h"

#include "Api/Devices/IDeviceManager.h"
#include "Api/TesselRuntime.h"
#include "Api/Updates/uiDFURulesFile.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Base/UriTools.h"
#include "Programs/TesselClientHost/Bridge/RestLogger.h"
#include "Programs/TesselClientHost/Engine/FullTesselProfile.h"
#include "Programs/TesselClientHost/Service.h"
#include "Programs/TesselClientHost/Window/MenuHandler.h"
#include "Utility/Files/ArchiveUtils.h"
#include "Utility/Installation/PathUtils.h"
#include "Utility/Log/TesselLogUtils.h"

#include <boost/algorithm/string/replace.hpp>
#include <json/json.h>

#include <filesystem>
#include <map>
#include <optional>
#include <sstream>
#include <string>
#include <vector>

namespace ClientHost {
namespace {

namespace fs = std::filesystem;
using Corvex::UriTools;

constexpr char kCanceled[] = R"({ "status":"canceled"})";
constexpr char kSuccess[] = R"({ "status":"success"})";
constexpr char kFail[] = R"({ "status":"fail"})";
constexpr char kOk[] = R"({ "status" : "OK" })";
constexpr char kFailed[] = R"({ "status" : "failed" })";

/// Runs a function at the end of its scope.
struct AtScopeEnd {
    ~AtScopeEnd() { run(); }
    std::function<void()> run;
};

std::string jsonText(const std::string& text) {
    return Json::valueToQuotedString(text.c_str());
}

std::vector<std::string> segmentsOf(const std::string& path) {
    std::vector<std::string> segments;
    std::istringstream stream(path);
    for (std::string segment; std::getline(stream, segment, '/');) {
        if (!segment.empty()) segments.push_back(segment);
    }
    return segments;
}

/// The value is still percent-encoded. It is empty when the body has no such field.
std::string formField(const PageRequest& request, const std::wstring& name) {
    const std::string body = CCustomHandler::singleElement(request).value_or("");
    std::wstring beforeQuery;
    return utf8(UriTools::ParseQuery(wide("?" + body), beforeQuery)[name]);
}

/// The path comes from the page, so only a validation report that this program has written may pass.
bool isValidationReport(const fs::path& file) {
    std::error_code error;
    const fs::path temporary = fs::canonical(Corvex::getAppTemporaryFolderUrl(), error);
    return !error && file.filename() == "ExportedResults.csv" &&
           fs::is_regular_file(fs::symlink_status(file, error)) &&
           fs::canonical(file, error).parent_path().parent_path() == temporary;
}

/// Returns whether it has succeeded. On another volume it makes a copy.
bool moveFile(const fs::path& from, const fs::path& to) {
    std::error_code error;
    fs::rename(from, to, error);
    if (error == std::errc::cross_device_link)
        fs::copy_file(from, to, fs::copy_options::overwrite_existing, error);
    if (error) LOG_ERROR("The report could not be saved: " + error.message());
    return !error;
}

void logMakerSays(const char* text) {
    RestLogger::Log_debug(text, "<>", "<>");
}

} // namespace

CEngineHandler::CEngineHandler(MenuHandler& menus, IDesktopServices& desktop, std::string language,
                               std::function<void(bool)> enableQuitMenuItem)
    : m_menus(menus), m_desktop(desktop), m_language(std::move(language)),
      m_enableQuitMenuItem(std::move(enableQuitMenuItem)) {}

std::optional<std::string> CEngineHandler::ProcessRequest(const PageRequest& request) {
    // clang-format off
    static const std::map<std::string, std::string (CEngineHandler::*)(const PageRequest&)> kCommands = {
        {"browseLocal",                &CEngineHandler::BrowseLocal},
        {"browseLocalPlayGreeting",    &CEngineHandler::BrowseLocalPlayGreeting},
        {"saveCloudValidationResults", &CEngineHandler::saveCloudValidationResults},
        {"collectlog",                 &CEngineHandler::CollectLog},
        {"shutdown",                   &CEngineHandler::Shutdown},
        {"language",                   &CEngineHandler::Language},
        {"localizedstrings",           &CEngineHandler::SaveLocalizedStrings},
        {"copyToClipboard",            &CEngineHandler::CopyToClipboard},
        {"uiIsReady",                  &CEngineHandler::UIIsReady},
        {"bringtofront",               nullptr},
        {"bringprocesstofront",        nullptr},
    };
    // clang-format on
    const std::vector<std::string> segments = segmentsOf(request.path());
    if (segments.size() < 2 || segments[0] != "engineapi") return {};
    LOG_DEBUG(segments[0] + "/" + segments[1]);
    const auto command = kCommands.find(segments[1]);
    if (command == kCommands.end()) return {};
    return command->second ? (this->*command->second)(request) : kCanceled;
}

std::string CEngineHandler::ShowFileDialog(FileQuestion question, const char* titleKey) {
    question.title = utf8(m_menus.textIfKnown(titleKey));
    m_enableQuitMenuItem(false);
    const AtScopeEnd enable{[this] { m_enableQuitMenuItem(true); }};
    return m_desktop.chooseFile(question);
}

std::string CEngineHandler::BrowseLocal(const PageRequest&) {
    const std::string file = ShowFileDialog({true, Filters::Zip}, "dialogSelectUpdateArchive");
    if (file.empty()) return kCanceled;
    uiDFURulesFile rules;
    const bool isRead = uiDecodeRulesFile(file, rules);
    if (!isRead) rules = {.version = "-", .releaseNotes = "-", .productId = "0"};
    const std::string path = jsonText(boost::replace_all_copy(UriTools::UriEncode(file), "%2F", "/"));
    return R"({"mode": "dmLocal","updateType": "utFirmware","status":)" +
           jsonText(isRead ? "success" : "fail") + R"(,"currentVersion":"-","updateVersion":)" +
           jsonText(rules.version) + R"(,"pid":)" + jsonText(rules.productId) + R"(,"releaseNotesURL":)" +
           jsonText(rules.releaseNotes) + R"(,"productname":"Device","notes":"Local File","notesPath" :)" +
           path + R"(,"id":)" + std::to_string(--m_updateIDCounter) + R"(,"maxDuration":)" +
           std::to_string(rules.updateDuration) + R"(,"path" :)" + path + "}";
}

std::string CEngineHandler::BrowseLocalPlayGreeting(const PageRequest&) {
    const std::string file = ShowFileDialog({true, Filters::Wav}, "dialogSelectGreeting");
    return file.empty() ? kCanceled : R"({"status" :"success","path" :)" + jsonText(file) + "}";
}

std::string CEngineHandler::saveCloudValidationResults(const PageRequest& request) {
    FUNCLOG;
    // Each "+" becomes a blank before the decoding, so that an encoded "+" in the name of the home folder is
    // kept.
    const fs::path report =
        UriTools::UriDecode(boost::replace_all_copy(formField(request, L"TempCSVFilePath"), "+", " "));
    if (!isValidationReport(report)) {
        LOG_ERROR("This is no validation report: " + report.string());
        return kCanceled;
    }
    const fs::path folder = fs::canonical(report).parent_path();
    const std::string target = ShowFileDialog({false, Filters::Csv}, "dialogSaveReport");
    const bool hasFailed = !target.empty() && !moveFile(report, target);
    std::error_code ignored;
    fs::remove(report, ignored);
    fs::remove(folder, ignored);
    return hasFailed ? kFail : kCanceled;
}

std::string CEngineHandler::CollectLog(const PageRequest& request) {
    if (m_logMakerThRunning) return kFail;
    const std::string path =
        ShowFileDialog({.open = false, .proposedName = "Corvex Atrium support.zip"}, "dialogSaveLogFile");
    if (path.empty()) return kCanceled;
    try {
        return makeLogArchive(path, formField(request, L"full") == "true") ? kSuccess : kFail;
    } catch (const std::exception& error) {
        LOG_ERROR("The log archive could not be made: %s", error.what());
        return kFail;
    }
}

bool CEngineHandler::makeLogArchive(const std::string& path, bool full) {
    logMakerSays("Log maker thread start.");
    m_logMakerThRunning = true;
    m_enableQuitMenuItem(false);
    m_menus.ExecuteJS(customJS::LogMakerStarted);
    const AtScopeEnd end{[this] {
        m_menus.ExecuteJS(customJS::LogMakerEnded);
        logMakerSays("Log maker thread stopping.");
        m_enableQuitMenuItem(true);
        m_logMakerThRunning = false;
    }};

    // `remove` throws when an old archive cannot be deleted. That archive would otherwise pass for the new
    // one.
    fs::remove(path);
    // The devices are left out during a firmware update, because asking would disturb the one that is being
    // written.
    IDeviceManager* const devices = m_menus.IsAnyDFUongoing() ? nullptr : service(getDeviceManager);
    const FullTesselProfile profile(devices, service(getSessionManager), service(getConfigManager));
    Corvex::TesselLogUtils::createLogArchive(wide(path), wide(profile.GetProfile()), full);
    if (std::vector<std::string> names; !Corvex::ArchiveUtils::getFilesInArchive(names, path)) return false;
    logMakerSays("Log created.");
    return true;
}

std::string CEngineHandler::Shutdown(const PageRequest&) {
    m_menus.OnQuit();
    return kCanceled;
}

std::string CEngineHandler::Language(const PageRequest&) {
    return R"({ "language" : )" + jsonText(m_language) + " }";
}

std::string CEngineHandler::SaveLocalizedStrings(const PageRequest& request) {
    if (Json::Value texts; Json::Reader().parse(singleElement(request).value_or(""), texts))
        m_menus.setMenuStrings(texts);
    return kOk;
}

std::string CEngineHandler::CopyToClipboard(const PageRequest& request) {
    std::string text;
    if (!getPostDataValueString(request, "data", text)) return kFailed;
    m_desktop.setClipboardText(text);
    return kOk;
}

std::string CEngineHandler::UIIsReady(const PageRequest&) {
    m_menus.OnUIReady();
    return kCanceled;
}

} // namespace ClientHost
