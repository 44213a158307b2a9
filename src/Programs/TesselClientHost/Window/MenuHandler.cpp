#include "Programs/TesselClientHost/Window/MenuHandler.h"

#include "Base/TypeConverter.h"
#include "Utility/Files/PropertyFile.h"
#include "Utility/Installation/PathUtils.h"

#include <json/json.h>

#include <string_view>

namespace ClientHost {
namespace {

// clang-format off
/// The keys of the menu texts. The default text of each is the key itself.
constexpr const char* kMenuKeys[] = {
    "menuOpenClient", "menuAbout", "menuQuit", "menuAboutApp", "menuQuitApp", "helpLink", "supportTitle",
    "menuMute", "menuUnMute", "menuBattery", "menuMUTEON", "menuMUTEOFF", "menuNoHeadset",
    "optionLow", "optionMedium", "optionHigh", "battery-Recharge", "hourLabel", "datalabel-battery",
    "dialogSaveLogFile", "dialogSelectUpdateArchive", "dialogSelectGreeting", "dialogSaveReport", "minuteLabel", "datalabel-battery-talktime",
    "screenLock", "howToPreventScreenLock", "locking", "muteison", "updatesAvailable", "updateAvailable",
    "product-name", "newHeadset", "subHeadset", "subscribed", "empty", "low", "medium", "high", "nowLocking",
    "soundscapePause", "soundscapePlay", "voiceNotesOn", "voiceNotesOff", "playPCAudioOn", "playPCAudioOff",
};

struct Translation {
    std::string_view english, language, text;
};

constexpr std::string_view kRunsAlready = "Another instance of Corvex Atrium is already running";
constexpr Translation kTranslations[] = {
    {"Error",      "de", "Fehler"},
    {"Error",      "fr", "Erreur"},
    {"OK",         "es", "Aceptar"},
    {kRunsAlready, "de", "Corvex Atrium wird bereits ausgeführt"},
    {kRunsAlready, "es", "Corvex Atrium ya se está ejecutando"},
    {kRunsAlready, "fr", "Corvex Atrium est déjà en cours d’exécution"},
};
// clang-format on

/// `argument` is script text.
std::string fireCommand(const std::string& command, const std::string& argument = {}) {
    return "EngineAPI.fireCommand(\"" + command + "\"" + (argument.empty() ? "" : ", " + argument) + ");";
}

/// Leads to the support site that "Tessel.prop" names by its host, or else to the page's own support view.
std::string supportScript() {
    std::string folder;
    Corvex::PathUtils::getTesselPropFileDirectory(folder);
    const std::string host = Corvex::PropertyFile(folder + "Tessel.prop").read("supportHost", std::string());
    if (host.empty()) return fireCommand("showSupport");
    return fireCommand("navigate", Json::valueToQuotedString(("exthttp://" + host + "/us/support/").c_str()));
}

} // namespace

MenuHandler::MenuHandler(IMainWindow& window, std::function<bool()> isUpdating)
    : m_window(window), m_isUpdating(std::move(isUpdating)) {
    for (const char* key : kMenuKeys)
        m_menuStrings[key] = wide(key);
    m_menuStrings["data-battery-talktime-Unavailable"] = L"Unavailable";
    m_menuStrings["battery-Charging"] = L"Charging";
}

void MenuHandler::ShowMainWindow() {
    m_window.bringToFront();
}

void MenuHandler::ShowUpdatePage() {
    ShowMainWindow();
    ExecuteJS(customJS::UpdatePage);
}

void MenuHandler::ExecuteJS(customJS kind) {
    switch (kind) {
    case customJS::SupportPage:
        return m_window.runScript(supportScript());
    case customJS::UpdatePage:
        return m_window.runScript(fireCommand("showUpdatepage"));
    case customJS::LogMakerStarted:
        return m_window.runScript(fireCommand("logMakerStarted"));
    case customJS::LogMakerEnded:
        return m_window.runScript(fireCommand("logMakerEnded"));
    }
}

void MenuHandler::ShowAboutAtriumPage() {
    if (IsAnyDFUongoing()) return;
    ShowMainWindow();
    m_window.runScript(fireCommand("showAboutAtrium"));
}

void MenuHandler::ShowAboutPageWithPid(int pid) {
    if (IsAnyDFUongoing()) return;
    ShowMainWindow();
    m_window.runScript(fireCommand("showDeviceAboutWithPid", std::to_string(pid)));
}

void MenuHandler::OnSupport() {
    if (IsAnyDFUongoing()) return;
    const std::string script = supportScript();
    // The page's own view is of no use in a hidden window.
    if (script == fireCommand("showSupport")) ShowMainWindow();
    m_window.runScript(script);
}

void MenuHandler::OnQuit() {
    if (!IsAnyDFUongoing()) m_window.CloseAllBrowsers();
}

std::wstring MenuHandler::GetString(const std::string& key) {
    std::unique_lock lock(m_mutex);
    m_changed.wait(lock, [this] { return m_hasStrings; });
    const auto text = m_menuStrings.find(key);
    return text == m_menuStrings.end() ? std::wstring() : text->second;
}

std::wstring MenuHandler::textIfKnown(const std::string& key) const {
    const std::lock_guard lock(m_mutex);
    return m_hasStrings && m_menuStrings.contains(key) ? m_menuStrings.at(key) : std::wstring();
}

void MenuHandler::setMenuStrings(const Json::Value& texts) {
    const std::lock_guard lock(m_mutex);
    for (auto& [key, text] : m_menuStrings) {
        const bool isGiven = texts.isObject() && texts[key].isString();
        text = isGiven ? wide(texts[key].asString()) : std::wstring();
    }
    m_hasStrings = true;
    m_changed.notify_all();
}

void MenuHandler::releaseWaiters() {
    const std::lock_guard lock(m_mutex);
    m_hasStrings = true;
    m_changed.notify_all();
}

std::string localizedText(const std::string& english, const std::string& language) {
    for (const Translation& row : kTranslations) {
        if (row.english == english && language.starts_with(row.language)) return std::string(row.text);
    }
    return english;
}

} // namespace ClientHost
