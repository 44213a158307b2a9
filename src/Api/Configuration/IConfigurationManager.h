#pragma once

#include <any>
#include <cstdint>
#include <map>
#include <string>
#include <vector>

enum ClientMode : int32_t {
    CLIENT_MODE_XQPRO = 0,
    CLIENT_MODE_XQ = 1,
    CLIENT_MODE_DFU = 2,
};

enum TenantType : int32_t {
    TENANT_TYPE_CONSUMER = 0,
    TENANT_TYPE_ENTERPRISE = 1,
};

/// The result of the last authentication with the cloud.
struct AuthInfo {
    std::string authToken;
    int64_t accessTokenExpiration = 0; ///< microseconds since 1970 UTC; 0 is none
    std::string refreshToken;
    std::string endUserEndpoint;
    std::string loggingEndpoint;
    std::string apiEndpoint;
    std::string apiVersion;
    bool vdiAuth = false;
    /// The region and the domain are kept in memory only.
    std::string region;
    std::string domain;
};

struct ServerInfo {
    std::string authUrl;
    AuthInfo authInfo;
    std::string defaultTenantId;
    // The tenant and the server that have given the tokens and the software settings.
    std::string currentTenantId;
    std::string currentAuthUrl;
    std::string softwareSettingsId; ///< of the last software settings that were applied completely
    std::string tenantToken;
    std::string networkShare;
    TenantType tenantType = TENANT_TYPE_CONSUMER;

    /// Whether the tokens and `softwareSettingsId` are from the configured tenant and server. Otherwise they
    /// do not count.
    bool isOfConfiguredTenant() const {
        return currentTenantId == defaultTenantId && currentAuthUrl == authUrl;
    }
};

struct GeneralPreferences {
    uint32_t primaryDevice = 0;
    bool enableCitrix = false;
    int64_t reauthRetryPeriod = 0;
    int64_t refreshPeriod = 0;
    bool anonymizeDisplayName = false;
    bool anonymizeHostName = false;
};

template <typename T>
struct SingleUserPref {
    T value{};
    bool locked = false;   ///< the administrator fixed the value
    bool wireless = false; ///< is reported to the page, but not stored in any file

    bool operator==(const SingleUserPref&) const = default;
};

struct UserPreferenceConfig {
    SingleUserPref<bool> autoPresence;
    SingleUserPref<bool> ringPCAndHeadset;
    SingleUserPref<bool> keepLinkUp{false, false, true};
    SingleUserPref<bool> callControl{true};
    SingleUserPref<bool> disableManualUpdate;
    SingleUserPref<int32_t> defaultSoftPhone; ///< plug-in id; 0 is none
    SingleUserPref<int32_t> etvSoftphone;     ///< plug-in id
    SingleUserPref<int64_t> pollDelay;
    SingleUserPref<std::string> incomingCall; ///< media-player action
    SingleUserPref<std::string> callEnded;    ///< media-player action
    SingleUserPref<std::string> logLevel{"verbose"};
    SingleUserPref<bool> smartLock{true};
    SingleUserPref<bool> kmtp{true};
    SingleUserPref<bool> smartHold{true};
    SingleUserPref<bool> enableCitrix;
    SingleUserPref<bool> enableSoundscaping;
    SingleUserPref<std::string> defaultSoundscapeTheme{"BabblingBrook.wav"};
    SingleUserPref<bool> activateSoundscaping;
    SingleUserPref<bool> playGreeting;
    SingleUserPref<std::string> playGreetingFile;

    bool operator==(const UserPreferenceConfig&) const = default;
};

struct PluginInfo {
    std::string name; ///< from the configuration file
    int32_t pluginId = 0;
    /// The plug-in's name and the two versions come from the session manager.
    std::string pluginName;
    std::string version;
    std::string softphoneVersion;
    bool enabled = false; ///< is to be loaded
    bool loaded = false;
    bool active = false;
    bool locked = false; ///< the administrator fixed `enabled`
    bool canBeDefault = false;
    bool canEscalateToVoice = false;
    bool hasMetadata = false;
    std::string status = "offline"; ///< "Online" or "Offline" once reported
};

struct LDAPInfo {
    std::string server;
    int32_t port = 0;
    int32_t version = 0;
    bool ssl = false;
    std::string mode;
    std::vector<std::string> attributes;
};

/// One complete configuration.
struct Configuration {
    ClientMode clientMode = CLIENT_MODE_XQPRO;
    ServerInfo serverInfo;
    GeneralPreferences generalPreferences;
    UserPreferenceConfig userPreferences;
    std::map<int32_t, PluginInfo> plugins;
    LDAPInfo ldapRecord;
    std::string systemId;
};

/// The preference that an `AnyUserPref` names. The comment beside each gives the type that its value must
/// have.
enum UserPrefId : int32_t {
    USER_PREF_AUTO_PRESENCE = 1,             // bool
    USER_PREF_RING_PC_AND_HEADSET = 2,       // bool
    USER_PREF_KEEP_LINK_UP = 3,              // bool
    USER_PREF_CALL_CONTROL = 4,              // bool; a request to change it is ignored
    USER_PREF_DISABLE_MANUAL_UPDATE = 5,     // bool
    USER_PREF_DEFAULT_SOFTPHONE = 6,         // int32_t
    USER_PREF_ETV_SOFTPHONE = 7,             // int32_t
    USER_PREF_POLL_DELAY = 8,                // int64_t
    USER_PREF_INCOMING_CALL = 9,             // std::string
    USER_PREF_CALL_ENDED = 10,               // std::string
    USER_PREF_LOG_LEVEL = 11,                // std::string
    USER_PREF_SMART_LOCK = 12,               // bool
    USER_PREF_KMTP = 13,                     // bool
    USER_PREF_SMART_HOLD = 14,               // bool
    USER_PREF_ENABLE_CITRIX = 15,            // bool
    USER_PREF_ENABLE_SOUNDSCAPING = 16,      // bool
    USER_PREF_DEFAULT_SOUNDSCAPE_THEME = 17, // std::string
    USER_PREF_ACTIVATE_SOUNDSCAPING = 18,    // bool
    USER_PREF_PLAY_GREETING = 19,            // bool
    USER_PREF_PLAY_GREETING_FILE = 20,       // std::string
};

enum UserPrefAction : int32_t {
    USER_PREF_RETAIN = 0,
    USER_PREF_LOCK = 1,
    USER_PREF_UNLOCK = 2,
};

/// One preference as the cloud wants it.
struct AnyUserPref {
    int32_t id = 0; ///< UserPrefId
    std::any value;
    int32_t action = USER_PREF_RETAIN; ///< UserPrefAction
};

struct PluginConfig {
    int32_t pluginId = 0;
    bool enabled = false;
    bool locked = false;
};

struct PluginUpdateInfo {
    int32_t pluginId = 0;
    std::string version;
    std::string name;
    std::string pluginName;
};

enum UpdatePolicyType : int32_t {
    UPDATE_POLICY_TYPE_0 = 0,
    UPDATE_POLICY_TYPE_1 = 1,
    UPDATE_POLICY_TYPE_2 = 2, ///< firmware; one name per product id
    UPDATE_POLICY_TYPE_3 = 3, ///< one name per key
};

/// The names of the update policies in force. They are kept in memory only.
struct ActivePoliciesNames {
    std::string type0;
    std::string type1;
    std::map<int32_t, std::string> type2;
    std::map<int32_t, std::string> type3;
};

/// Receives changes of the configuration, on the thread that made them. It may call the getters.
class IConfigurationChangedListener {
public:
    virtual void OnGeneralPreferencesChanged(const GeneralPreferences& preferences) = 0;
    virtual void OnUserPreferencesChanged(const UserPreferenceConfig& preferences) = 0;
    virtual void OnPluginConfigChanged(const std::map<int32_t, PluginInfo>& plugins) = 0;
    virtual ~IConfigurationChangedListener() = default;
};

/// The configuration that the whole system runs with. Owned by the runtime; may be used from any thread.
/// Changes are in force when an operation returns, also when the file could not be written. Only the changes
/// of user preferences and plug-in settings must be stored first: when that fails, they throw
/// std::system_error and change nothing.
class IConfigurationManager {
public:
    /// The host calls `Init` to start listening to the plug-ins' states, and `Exit` to stop.
    virtual void Init() = 0;
    virtual void Exit() = 0;
    virtual void LoadConfiguration() = 0;
    /// Pushes the configuration into the session manager. Call it once, after the plug-ins have been loaded.
    virtual void Apply() = 0;

    virtual ClientMode GetClientMode() = 0;
    virtual ServerInfo GetServerInfo() = 0;
    virtual AuthInfo GetAuthInfo() = 0;
    virtual GeneralPreferences GetGeneralPreferences() = 0;
    virtual UserPreferenceConfig GetUserPreferences() = 0;
    virtual std::map<int32_t, PluginInfo> GetPluginConfig() = 0;
    virtual LDAPInfo GetLDAPInfo() = 0;
    virtual std::string GetSystemID() = 0;
    virtual bool GetCallControl() = 0;
    virtual ActivePoliciesNames GetPolicyNames() = 0;

    virtual void SetAuthInfo(const AuthInfo& info) = 0;
    virtual bool SetGeneralPreferences(const GeneralPreferences& preferences) = 0;
    /// Returns false and changes nothing during a call, unless `force` is set, and when the default softphone
    /// would change to one that is not supported. Call control is never switched off during a call.
    virtual bool SetUserPreferences(const UserPreferenceConfig& preferences, bool force) = 0;
    virtual bool SetPluginConfig(const std::vector<PluginConfig>& settings) = 0;
    virtual bool SetLDAPInfo(LDAPInfo info) = 0;
    virtual bool SetSystemID(std::wstring id) = 0;
    virtual void SetNetworkShare(const std::string& share) = 0;
    /// Applies the preferences that the cloud requests, with their lock rules. It is refused during a call.
    virtual bool SetUserPreferences(const std::vector<AnyUserPref>& requests) = 0;
    /// `key` is the product id of a policy for a device. It does not count for other policies.
    virtual void SetPolicyName(UpdatePolicyType type, const std::string& name, int32_t key) = 0;
    virtual bool PluginUpdated(const PluginUpdateInfo& info) = 0;

    /// Listeners are not owned. Unregistering waits for a running call.
    virtual void RegisterListener(IConfigurationChangedListener* listener) = 0;
    virtual void UnregisterListener(IConfigurationChangedListener* listener) = 0;
    virtual void ChangeSoundscapeDefaultTheme(const std::string& theme) = 0;
    virtual ~IConfigurationManager() = default;

    virtual void RemovePolicyName(UpdatePolicyType type, int32_t key) = 0;
    /// Stores the id beside the settings themselves, so that it is lost together with them.
    virtual void SetSoftwareSettingsId(const std::string& id) = 0;
};
