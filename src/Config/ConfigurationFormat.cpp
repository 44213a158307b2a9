#include "Config/ConfigurationFormat.h"

#include "Api/Configuration/UserPreferenceTable.h"
#include "Api/Sessions/TesselUtils.h"
#include "Base/JsonDeSerializer.h"
#include "Base/JsonSerializer.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Base/UriTools.h"

#include <boost/algorithm/string/predicate.hpp>

#include <cstdlib>
#include <string_view>
#include <vector>

namespace {

constexpr int64_t kMicrosecondsPerSecond = 1'000'000;

/// `Reader` and `Writer` are called alike, so that the `keysOf…` functions name each key once for both
/// directions.
struct Reader {
    const JsonDeSerializer& file;

    template <typename T>
    bool operator()(const char* key, T& value) const {
        // 64-bit fields accept only the range of an int from a file.
        if constexpr (std::is_same_v<T, int64_t>) {
            int number = 0;
            if (!file.tryGetValue(key, number)) return false;
            value = number;
            return true;
        } else {
            return file.tryGetValue(key, value);
        }
    }
};
struct Writer {
    JsonSerializer& file;

    template <typename T>
    void operator()(const char* key, const T& value) const {
        file.setValue(key, value);
    }
};

template <typename File, typename Config>
void keysOfBoth(File file, Config& configuration) {
    auto& general = configuration.generalPreferences;
    file("enableCitrix", general.enableCitrix);
    file("reauthRetryPeriod", general.reauthRetryPeriod);
    file("refreshPeriod", general.refreshPeriod);
    file("systemId", configuration.systemId);
}

template <typename File, typename Config>
void keysOfDefault(File file, Config& configuration) {
    auto& server = configuration.serverInfo;
    file("networkShare", server.networkShare);
    file("tenantToken", server.tenantToken);
    file("authUrl", server.authUrl);
}

template <typename File, typename Config>
void keysOfUser(File file, Config& configuration) {
    auto& auth = configuration.serverInfo.authInfo;
    file("authToken", auth.authToken);
    file("refreshToken", auth.refreshToken);
    file("endUserEndpoint", auth.endUserEndpoint);
    file("loggingEndpoint", auth.loggingEndpoint);
    file("apiEndpoint", auth.apiEndpoint);
    file("apiVersion", auth.apiVersion);
    file("vdiAuth", auth.vdiAuth);
    file("softwareSettingsId", configuration.serverInfo.softwareSettingsId);
    auto& general = configuration.generalPreferences;
    file("anonymizeDisplayName", general.anonymizeDisplayName);
    file("anonymizeHostName", general.anonymizeHostName);
}

template <typename File, typename Info>
void keysOfLdap(File file, Info& info) {
    file("server", info.server);
    file("port", info.port);
    file("version", info.version);
    file("ssl", info.ssl);
    file("mode", info.mode);
}

template <typename File, typename Info>
void keysOfPlugin(File file, Info& info) {
    file("pluginId", info.pluginId);
    file("name", info.name);
    file("enabled", info.enabled);
    file("locked", info.locked);
}

// The nested objects of the files.

struct LdapRecord {
    const LDAPInfo* info;

    static void serialize(JsonSerializer& file, const LdapRecord& record) {
        keysOfLdap(Writer{file}, *record.info);
        if (!record.info->attributes.empty()) file.setArray("attributes", record.info->attributes);
    }
    static void deserialize(const JsonDeSerializer& file, LDAPInfo& info) {
        keysOfLdap(Reader{file}, info);
        if (file.isMember("attributes")) file.getArray("attributes", info.attributes);
    }
};

struct PluginEntry {
    PluginInfo info;

    static void serialize(JsonSerializer& file, const PluginEntry& entry) {
        keysOfPlugin(Writer{file}, entry.info);
    }
    static PluginEntry deserialize(const JsonDeSerializer& file) {
        PluginEntry entry;
        keysOfPlugin(Reader{file}, entry.info);
        return entry;
    }
};

/// One preference, for writing.
struct PreferenceValue {
    const UserPreferenceConfig* preferences;
    const UserPreferenceRow* row;

    static void serialize(JsonSerializer& file, const PreferenceValue& entry) {
        std::visit(
            [&](auto member) {
                const auto& preference = entry.preferences->*member;
                file.setValue(entry.row->key, preference.value);
                file.setValue("locked", preference.locked);
            },
            entry.row->member);
    }
};

/// One element of the array, for reading: only its members tell which preference it is.
struct PreferenceElement {
    JsonDeSerializer file;

    static PreferenceElement deserialize(const JsonDeSerializer& file) { return {file}; }

    void read(UserPreferenceConfig& preferences) const {
        bool locked = false;
        if (!file.tryGetValue("locked", locked)) return;
        const char* key = nullptr;
        const auto readRow = [&](auto member) {
            auto& preference = preferences.*member;
            if (!Reader{file}(key, preference.value)) return false;
            preference.locked = locked;
            return true;
        };
        for (const UserPreferenceRow& row : kUserPreferences) {
            key = row.key;
            if (std::visit(readRow, row.member)) return;
        }
    }
};

} // namespace

void CreateCommonConfig(Configuration& configuration, const JsonDeSerializer& file) {
    FUNCLOG;
    keysOfBoth(Reader{file}, configuration);

    std::string device;
    if (file.tryGetValue("primaryDevice", device))
        configuration.generalPreferences.primaryDevice =
            static_cast<uint32_t>(std::strtoull(device.c_str(), nullptr, 16));

    std::vector<PreferenceElement> preferences;
    file.getArray("preferences", preferences);
    for (const PreferenceElement& element : preferences)
        element.read(configuration.userPreferences);
    int32_t& softphone = configuration.userPreferences.defaultSoftPhone.value;
    if (!TesselUtils::isPluginSupported(softphone)) softphone = 0;

    std::vector<PluginEntry> plugins;
    file.getArray("plugins", plugins);
    for (const PluginEntry& entry : plugins)
        configuration.plugins.insert_or_assign(entry.info.pluginId, entry.info);
}

void CreateRawCommonConfig(const Configuration& configuration, JsonSerializer& file) {
    FUNCLOG;
    keysOfBoth(Writer{file}, configuration);

    std::vector<PreferenceValue> preferences;
    for (const UserPreferenceRow& row : kUserPreferences)
        preferences.push_back({&configuration.userPreferences, &row});
    file.setArray("preferences", preferences);

    std::vector<PluginEntry> plugins;
    for (const auto& [id, info] : configuration.plugins)
        plugins.push_back({info});
    file.setArray("plugins", plugins);
}

void CreateDefaultConfig(Configuration& configuration, const JsonDeSerializer& file) {
    FUNCLOG;
    ServerInfo& server = configuration.serverInfo;
    keysOfDefault(Reader{file}, configuration);
    file.tryGetValue("tenantId", server.defaultTenantId);
    if (file.hasValue("ldapRecord")) file.getValue<LdapRecord>("ldapRecord", configuration.ldapRecord);

    std::string text;
    if (file.tryGetValue("clientMode", text))
        configuration.clientMode = boost::iequals(text, "XQ")    ? CLIENT_MODE_XQ
                                   : boost::iequals(text, "DFU") ? CLIENT_MODE_DFU
                                                                 : CLIENT_MODE_XQPRO;
    if (file.tryGetValue("tenantType", text))
        server.tenantType =
            boost::iequals(text, "enterprise") ? TENANT_TYPE_ENTERPRISE : TENANT_TYPE_CONSUMER;
}

void CreateRawDefaultConfig(const Configuration& configuration, JsonSerializer& file) {
    FUNCLOG;
    const ServerInfo& server = configuration.serverInfo;
    keysOfDefault(Writer{file}, configuration);
    file.setValue("tenantId", server.defaultTenantId);
    file.setValue("ldapRecord", LdapRecord{&configuration.ldapRecord});
    file.setValue("clientMode", GetClientModeStr(configuration.clientMode));
    file.setValue("tenantType", GetTenantTypeStr(server.tenantType));
}

void CreateUserConfig(Configuration& configuration, const JsonDeSerializer& file) {
    FUNCLOG;
    keysOfUser(Reader{file}, configuration);
    file.tryGetValue("tenantId", configuration.serverInfo.currentTenantId);
    file.tryGetValue("authUrl", configuration.serverInfo.currentAuthUrl);
    long long seconds = 0;
    if (file.tryGetValue("accessTokenExpiration", seconds) && seconds >= 0 &&
        seconds <= std::numeric_limits<int64_t>::max() / kMicrosecondsPerSecond)
        configuration.serverInfo.authInfo.accessTokenExpiration = seconds * kMicrosecondsPerSecond;
}

void CreateRawUserConfig(const Configuration& configuration, JsonSerializer& file) {
    FUNCLOG;
    const ServerInfo& server = configuration.serverInfo;
    keysOfUser(Writer{file}, configuration);
    file.setValue("tenantId", server.currentTenantId);
    file.setValue("authUrl", server.currentAuthUrl);
    file.setValue("accessTokenExpiration", server.authInfo.accessTokenExpiration / kMicrosecondsPerSecond);
    file.setValue("primaryDevice", longtostr(configuration.generalPreferences.primaryDevice, 16));
}

const char* GetClientModeStr(ClientMode mode) {
    return mode == CLIENT_MODE_DFU ? "DFU" : mode == CLIENT_MODE_XQ ? "XQ" : "XQPRO";
}

const char* GetTenantTypeStr(TenantType type) {
    return type == TENANT_TYPE_ENTERPRISE ? "enterprise" : "consumer";
}

TesselLogLevel GetTesselLogLevel(const std::string& level) {
    // clang-format off
    constexpr std::pair<std::string_view, TesselLogLevel> kLevels[] = {
        {"off",     TesselLogLevelOff},
        {"low",     TesselLogLevelLow},
        {"medium",  TesselLogLevelMedium},
        {"high",    TesselLogLevelHigh},
        {"verbose", TesselLogLevelVerbose},
    };
    // clang-format on
    for (const auto& [name, value] : kLevels)
        if (name == level) return value;
    return TesselLogLevelUnknown;
}

std::string describe(const Configuration& configuration) {
    std::string text;
    const auto flag = [](bool on) -> std::string { return on ? "true" : "false"; };
    const auto line = [&]<typename T>(const char* label, const T& value) {
        text += label;
        if constexpr (std::is_same_v<T, bool>)
            text += flag(value);
        else if constexpr (std::is_arithmetic_v<T>)
            text += std::to_string(value);
        else
            text += value;
        text += "\n";
    };
    const ServerInfo& server = configuration.serverInfo;
    const GeneralPreferences& general = configuration.generalPreferences;
    const UserPreferenceConfig& user = configuration.userPreferences;
    const auto address = [](const std::string& uri) { return Corvex::UriTools::HideUserInfo(uri, ""); };

    // clang-format off
    line("clientMode = ",                       configuration.clientMode == CLIENT_MODE_XQ ? "lite" : "pro");
    line("Server info:",                        "");
    line("\tauthUrl = ",                        address(server.authUrl));
    line("\tnetworkShare = ",                   address(server.networkShare));
    line("\tdefaultTenantId = ",                server.defaultTenantId);
    line("\tcurrentTtenantId = ",               server.currentTenantId);
    line("\ttenantToken = ",                    server.tenantToken.empty() ? "" : "<set>");
    line("\ttenantType = ",                     server.tenantType == TENANT_TYPE_CONSUMER ? "consumer" : "enterprise");
    line("\tendUserEndpoint = ",                address(server.authInfo.endUserEndpoint));
    line("\tloggingEndpoint = ",                address(server.authInfo.loggingEndpoint));
    line("\tvdiAuth = ",                        server.authInfo.vdiAuth);
    line("User Preferences:",                   "");
    line("\tenableCitrix = ",                   general.enableCitrix);
    line("\tprimaryDevice = ",                  longtostr(general.primaryDevice, 16));
    line("\tautoPresence = ",                   user.autoPresence.value);
    line("\tringPCAndHeadset = ",               user.ringPCAndHeadset.value);
    line("\tkeepLinkUp = ",                     user.keepLinkUp.value);
    line("\tcallControl = ",                    user.callControl.value);
    line("\tincomingCall = ",                   user.incomingCall.value);
    line("\tcallEnded = ",                      user.callEnded.value);
    line("\tsmartLock = ",                      user.smartLock.value);
    line("\tsmartHold = ",                      user.smartHold.value);
    line("\tenableCitrix = ",                   user.enableCitrix.value);
    line("\tenableSoundscaping = ",             user.enableSoundscaping.value);
    line("\tdefaultSoundscapeTheme = ",         user.defaultSoundscapeTheme.value);
    line("\tverdantSoundscapingActivation = ",  user.activateSoundscaping.value);
    line("\tagentAuduioControls = ",            user.playGreeting.value);
    line("\tagentAuduioFile = ",                user.playGreetingFile.value);
    line("\tkmtp = ",                           user.kmtp.value);
    line("\tdefaultSoftPhone = ",               user.defaultSoftPhone.value);
    line("\tetvSoftphone = ",                   user.etvSoftphone.value);
    line("\tlogLevel = ",                       user.logLevel.value);
    line("\tpollDelay = ",                      user.pollDelay.value);
    line("\tdisableManualUpdates = ",           user.disableManualUpdate.value);
    line("Plugins:",                            "");
    // clang-format on
    for (const auto& [id, plugin] : configuration.plugins)
        line("\t", plugin.name + ": enabled = " + flag(plugin.enabled) + ", locked = " + flag(plugin.locked));
    return text;
}
