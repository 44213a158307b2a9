// Where the configuration's files are, how they are read, merged and written, and the getters.
#include "Config/ConfigurationManager.h"

#include "Base/JsonDeSerializer.h"
#include "Base/JsonSerializer.h"
#include "Base/TypeConverter.h"
#include "Config/ConfigurationChanges.h"
#include "Config/ConfigurationFormat.h"
#include "Utility/Files/FileReplacement.h"
#include "Utility/Files/StoredFile.h"
#include "Utility/Installation/PathUtils.h"

#include <json/reader.h>
#include <json/writer.h>
#include <sys/stat.h>

#include <cstring>
#include <sstream>

namespace {

namespace fs = std::filesystem;

constexpr mode_t kPrivateFolder = S_IRWXU;
constexpr mode_t kPrivateFile = S_IRUSR | S_IWUSR;

fs::path defaultFile() {
    const std::string path = utf8(Corvex::PathUtils::getDefaultConfigFilePath());
    if (path.empty()) LOG_WARN("Could not retrieve default config file path");
    return path;
}

/// The user's file holds the cloud's tokens, so only the user may read it and its folder.
fs::path GetUserCfgPath() {
    FUNCLOG;
    std::string userData;
    if (Corvex::PathUtils::getUserAppDataDirectory(userData) != 0) {
        LOG_DEBUG("Can not retrieve user app directory");
        return {};
    }
    const fs::path folder = fs::path(userData) / "Corvex";
    if (mkdir(folder.c_str(), kPrivateFolder) != 0 && errno != EEXIST) {
        LOG_ERROR("Can not create configuration directory. Cause: %s", std::strerror(errno));
        return {};
    }
    fs::path file = folder / "TesselUser.config";
    chmod(folder.c_str(), kPrivateFolder);
    chmod(file.c_str(), kPrivateFile);
    LOG_DEBUG(file.string());
    return file;
}

fs::path userFile() {
    fs::path path = GetUserCfgPath();
    if (path.empty()) LOG_WARN("Could not retrieve user config file path");
    return path;
}

std::optional<JsonDeSerializer> GetRawConfigurationFromFile(const fs::path& path) {
    FUNCLOG;
    LOG_DEBUG("File path: " + path.string());
    const std::optional<std::string> text = Corvex::readStoredFile(path);
    if (!text) {
        LOG_DEBUG("Could not open configuration file: %s", std::strerror(errno));
        return {};
    }
    std::optional<JsonDeSerializer> document(*text);
    if (!document->isSound()) {
        LOG_DEBUG("Parsing configuration file failed: %s", std::strerror(errno));
        return {};
    }
    return document;
}

/// Keeps a file that is about to be replaced but cannot be read as "<name>.broken", so that a typing error or
/// wrong access rights do not lose its content.
void keepUnreadableFile(const fs::path& path) {
    std::error_code failed;
    if (!fs::exists(path, failed) || JsonDeSerializer(Corvex::readStoredFile(path).value_or("")).isSound())
        return;
    const fs::path copy = path.string() + ".broken";
    fs::copy_file(path, copy, fs::copy_options::overwrite_existing, failed);
    if (failed) fs::rename(path, copy, failed);
    if (!failed)
        LOG_WARN("The configuration file cannot be read and is replaced. It is kept as " + copy.string());
}

/// Returns null for a text that is not a JSON object.
Json::Value parseObject(const std::string& text) {
    Json::Value object;
    std::istringstream stream(text);
    const bool isSound = Json::parseFromStream(Json::CharReaderBuilder(), stream, &object, nullptr);
    return isSound && object.isObject() ? object : Json::Value();
}

Json::Value documentOf(const Configuration& configuration,
                       void (*addOwnKeys)(const Configuration&, JsonSerializer&)) {
    JsonSerializer document;
    CreateRawCommonConfig(configuration, document);
    addOwnKeys(configuration, document);
    return parseObject(document.serialize());
}

/// The file gets what has changed since `saved`, or the whole document when it is missing or unreadable.
std::error_code SaveRawConfigurationToFile(const Json::Value& document, Json::Value& saved,
                                           const fs::path& path, std::optional<mode_t> rights) {
    FUNCLOG;
    LOG_DEBUG("File path: " + path.string());
    const auto failure = [](const char* what) {
        const std::error_code reason(errno, std::generic_category());
        LOG_DEBUG(what + reason.message());
        return reason;
    };
    Corvex::FileReplacement file(path);
    if (!file.isOpen()) return failure("Could not open configuration file: ");
    keepUnreadableFile(path);
    Json::Value content = parseObject(Corvex::readStoredFile(path).value_or(""));
    if (content.isNull())
        content = document;
    else
        applyChanges(content, saved, document);
    Json::StreamWriterBuilder layout;
    layout["emitUTF8"] = true;
    if (!file.commit(Json::writeString(layout, content) + "\n", rights))
        return failure("Failed to save configuration to file: ");
    saved = document;
    return {};
}

bool GetDefaultConfiguration(Configuration& configuration, const fs::path& path) {
    const auto document = GetRawConfigurationFromFile(path);
    if (!document) return false;
    CreateCommonConfig(configuration, *document);
    CreateDefaultConfig(configuration, *document);
    return true;
}

bool GetUserConfiguration(Configuration& configuration, const fs::path& path) {
    const auto document = GetRawConfigurationFromFile(path);
    if (!document) return false;
    CreateCommonConfig(configuration, *document);
    CreateUserConfig(configuration, *document);
    return true;
}

/// Copies the settings that the administrator controls over those of the user's file.
void overrideWithDefaults(Configuration& user, const Configuration& defaults) {
    user.clientMode = defaults.clientMode;
    user.ldapRecord = defaults.ldapRecord;
    user.generalPreferences.reauthRetryPeriod = defaults.generalPreferences.reauthRetryPeriod;
    user.generalPreferences.refreshPeriod = defaults.generalPreferences.refreshPeriod;

    ServerInfo& server = user.serverInfo;
    server.networkShare = defaults.serverInfo.networkShare;
    server.defaultTenantId = defaults.serverInfo.defaultTenantId;
    server.tenantToken = defaults.serverInfo.tenantToken;
    server.tenantType = defaults.serverInfo.tenantType;
    server.authUrl = defaults.serverInfo.authUrl;
    // A file of an earlier version does not name the server.
    if (server.currentAuthUrl.empty()) server.currentAuthUrl = server.authUrl;
}

} // namespace

ConfigurationManager::ConfigurationManager() : m_defaultFile(defaultFile()), m_userFile(userFile()) {
    FUNCLOG;
    Corvex::PathUtils::copyDefaultConfigIfMissing();
}

ConfigurationManager::~ConfigurationManager() {
    Exit();
}

void ConfigurationManager::Activate(ISessionManager* sessionManager, ISessionManagerInt* sessionManagerInt) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    m_sessions = {sessionManager, sessionManagerInt};
}

void ConfigurationManager::Init() {
    FUNCLOG;
    if (ISessionManagerInt* const sessions = copyOf(m_sessions).sessionManagerInt)
        sessions->regCbPluginEvents(this);
}

void ConfigurationManager::Exit() {
    FUNCLOG;
    if (ISessionManagerInt* const sessions = copyOf(m_sessions).sessionManagerInt)
        sessions->unregCbPluginEvents(this);
}

void ConfigurationManager::LoadConfiguration() {
    FUNCLOG;
    Configuration defaults;
    LOG_INFO("Loading default configuration");
    if (!GetDefaultConfiguration(defaults, m_defaultFile)) LOG_WARN("Could not load default configuration");

    Configuration user;
    LOG_INFO("Loading user configuration");
    if (!GetUserConfiguration(user, m_userFile)) {
        LOG_INFO("No user configuration found. Using defaults.");
        user = defaults;
        user.serverInfo.currentTenantId = defaults.serverInfo.defaultTenantId;
    }
    overrideWithDefaults(user, defaults);
    if (user.serverInfo.authInfo.authToken.empty() && user.serverInfo.tenantToken.empty())
        LOG_WARN("No auth token found in configuration files");
    user.plugins.insert(defaults.plugins.begin(), defaults.plugins.end());

    const std::lock_guard files(m_filesMutex);
    m_savedDefault = documentOf(defaults, CreateRawDefaultConfig);
    m_savedUser = documentOf(user, CreateRawUserConfig);
    const std::lock_guard lock(m_mutex);
    m_default = std::move(defaults);
    m_user = std::move(user);
    m_absentPlugins.clear();
}

bool ConfigurationManager::PersistUserConfiguration() {
    FUNCLOG;
    const std::lock_guard files(m_filesMutex);
    return !saveUserFile(copyOf(m_user));
}

void ConfigurationManager::storeAndChange(const std::function<void(Configuration&)>& change) {
    FUNCLOG;
    {
        const std::lock_guard files(m_filesMutex);
        Configuration changed = copyOf(m_user);
        change(changed);
        if (const std::error_code reason = saveUserFile(std::move(changed)))
            throw std::system_error(reason, "The change could not be stored");
        const std::lock_guard lock(m_mutex);
        change(m_user);
    }
    LogConfiguration();
}

std::error_code ConfigurationManager::saveUserFile(Configuration configuration) {
    const PluginMap absent = copyOf(m_absentPlugins);
    configuration.plugins.insert(absent.begin(), absent.end());
    GetUserCfgPath(); // makes the folder again if it has been removed
    return SaveRawConfigurationToFile(documentOf(configuration, CreateRawUserConfig), m_savedUser, m_userFile,
                                      kPrivateFile);
}

bool ConfigurationManager::PersistDefaultConfiguration() {
    FUNCLOG;
    const std::lock_guard files(m_filesMutex);
    return !SaveRawConfigurationToFile(documentOf(copyOf(m_default), CreateRawDefaultConfig), m_savedDefault,
                                       m_defaultFile, {});
}

void ConfigurationManager::OnConfigChanged() {
    FUNCLOG;
    PersistUserConfiguration();
    LogConfiguration();
}

void ConfigurationManager::LogConfiguration() {
    FUNCLOG;
    LOG_INFO("Configuration is:\n" + describe(copyOf(m_user)));
}

void ConfigurationManager::RegisterListener(IConfigurationChangedListener* listener) {
    FUNCLOG;
    m_listeners.subscribe(listener);
}
void ConfigurationManager::UnregisterListener(IConfigurationChangedListener* listener) {
    FUNCLOG;
    m_listeners.cancel_subscription(listener);
}

// clang-format off
ClientMode           ConfigurationManager::GetClientMode()         { return copyOf(m_user.clientMode); }
ServerInfo           ConfigurationManager::GetServerInfo()         { return copyOf(m_user.serverInfo); }
AuthInfo             ConfigurationManager::GetAuthInfo()           { return copyOf(m_user.serverInfo.authInfo); }
GeneralPreferences   ConfigurationManager::GetGeneralPreferences() { return copyOf(m_user.generalPreferences); }
UserPreferenceConfig ConfigurationManager::GetUserPreferences()    { return copyOf(m_user.userPreferences); }
LDAPInfo             ConfigurationManager::GetLDAPInfo()           { return copyOf(m_user.ldapRecord); }
std::string          ConfigurationManager::GetSystemID()           { return copyOf(m_default.systemId); }
bool                 ConfigurationManager::GetCallControl()        { return copyOf(m_user.userPreferences.callControl.value); }
ActivePoliciesNames  ConfigurationManager::GetPolicyNames()        { return copyOf(m_policyNames); }
std::map<int32_t, PluginInfo> ConfigurationManager::GetPluginConfig() { return copyOf(m_user.plugins); }
// clang-format on
