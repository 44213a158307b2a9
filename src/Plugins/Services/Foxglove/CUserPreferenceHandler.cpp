#include "Api/Calls/IUserPreference.h"
#include "Api/Configuration/IConfigurationManager.h"
#include "Api/TesselRuntime.h"
#include "Base/TypeConverter.h"
#include "Plugins/Services/Foxglove/CPluginInterface.h"
#include "Plugins/Services/Foxglove/Services.h"

#include <algorithm>
#include <string>
#include <vector>

namespace {

IUserPreference& preferences() {
    IUserPreference* preference = nullptr;
    if (ISessionManager* const sessions = plugin().sessionManager()) sessions->getUserPreference(&preference);
    if (!preference) failRequest(CRestError::REST_ERROR_ARGUMENT, "Error getting UserPreference");
    return *preference;
}

template <typename T>
using Stored = SingleUserPref<T> UserPreferenceConfig::*;

/// Returns the preferences for a change of the one that the configuration keeps in `stored`. Fails the
/// request when an administrator has locked it.
template <typename T>
IUserPreference& preferencesToChange(Stored<T> stored) {
    IConfigurationManager* configuration = nullptr;
    if (stored && getConfigManager(&configuration) == 0 &&
        (configuration->GetUserPreferences().*stored).locked)
        failRequest(CRestError::REST_ERROR_ARGUMENT, "An administrator has locked this preference");
    return preferences();
}

/// Each of the three row types describes a preference: the command that reads it and the command that sets
/// it.
struct TextPreference {
    const char* getName;
    const char* getDescription;
    const wchar_t* (IUserPreference::*get)() const;
    const char* setName;
    const char* setDescription;
    const char* parameter;
    void (IUserPreference::*set)(const wchar_t*);
    Stored<std::string> stored; ///< null for one that no file holds
};
struct FlagPreference {
    const char* getName;
    const char* getDescription;
    bool (IUserPreference::*get)() const;
    const char* setName;
    const char* setDescription;
    const char* parameter;
    void (IUserPreference::*set)(bool);
    Stored<bool> stored;
};
struct SoftphonePreference {
    const char* getName;
    const char* getDescription;
    int32_t (*get)(IUserPreference& preference);
    const char* setName;
    const char* setDescription;
    const char* unknownName; ///< the error text
    void (IUserPreference::*set)(int32_t);
    Stored<int32_t> stored;
};

// clang-format off
constexpr TextPreference kTexts[] = {
    {"GetMediaPlayerActionIncomingCall", "getMediaPlayerActionIncomingCall", &IUserPreference::getMediaPlayerActionIncomingCall, "SetMediaPlayerActionIncomingCall", "setMediaPlayerActionIncomingCall", "actionIncoming", &IUserPreference::setMediaPlayerActionIncomingCall, &UserPreferenceConfig::incomingCall},
    {"GetMediaPlayerActionEndedCall",    "getMediaPlayerActionEndedCall",    &IUserPreference::mediaPlayerActionCallEnded,       "SetMediaPlayerActionEndedCall",    "setMediaPlayerActionEndedCall",    "actionEnded",    &IUserPreference::setMediaPlayerActionCallEnded,    &UserPreferenceConfig::callEnded},
    {"GetDonAction",                     "getDonAction",                     &IUserPreference::getDonAction,                     "SetDonAction",                     "setDonAction",                     "donAction",      &IUserPreference::setDonAction,                     nullptr},
    {"GetDoffAction",                    "getDoffAction",                    &IUserPreference::getDoffAction,                    "SetDoffAction",                    "setDoffAction",                    "doffAction",     &IUserPreference::setDoffAction,                    nullptr},
};
constexpr FlagPreference kFlags[] = {
    {"GetAutoPresence", "getAutoPresence", &IUserPreference::getAutoPresence, "SetAutoPresence", "setAutoPresence", "autoPresence", &IUserPreference::setAutoPresence, &UserPreferenceConfig::autoPresence},
    {"GetKeepLinkUp",   "getKeepLinkUp",   &IUserPreference::getKeepLinkUp,   "SetKeepLinkUp",   "setKeepLinkUp",   "keepLinkUp",   &IUserPreference::setKeepLinkUp,   &UserPreferenceConfig::keepLinkUp},
    {"GetRingPCAndHS",  "getRingPCAndHS",  &IUserPreference::getRingPCAndHS,  "SetRingPCAndHS",  "setRingPCAndHS",  "ringPcAndHS",  &IUserPreference::setRingPCAndHS,  &UserPreferenceConfig::ringPCAndHeadset},
};
constexpr SoftphonePreference kSoftphones[] = {
    {"GetDefaultSoftPhone",         "Default Softphone",        [](IUserPreference& preference) { return preference.getDefaultSoftphone(); },         "SetDefaultSoftPhone",         "setDefaultSoftphone",         "Error setting DeafultSoftPhone",         &IUserPreference::setDefaultSoftphone,         &UserPreferenceConfig::defaultSoftPhone},
    {"GetEscalateToVoiceSoftPhone", "EscalateToVoiceSoftPhone", [](IUserPreference& preference) { return preference.getEscalateToVoiceSoftPhone(); }, "SetEscalateToVoiceSoftPhone", "setEscalateToVoiceSoftPhone", "Error setting EscalateToVoiceSoftPhone", &IUserPreference::setEscalateToVoiceSoftPhone, &UserPreferenceConfig::etvSoftphone},
};
// clang-format on

/// Returns the parameter, which may be empty. Fails the request when it is missing.
std::string required(const Http::Request& request, const char* name) {
    if (!request.parameters.contains(name))
        failRequest(CRestError::REST_ERROR_ARGUMENT, "Invalid Parameters");
    return request.parameter(name);
}

TextSerializablePtr getSoftphone(const SoftphonePreference& preference) {
    wchar_t name[512] = {};
    if (plugin().sessionManagerInt().GetPluginNameExternal(preference.get(preferences()), name,
                                                           std::size(name)))
        failRequest(CRestError::REST_ERROR_ARGUMENT, "Plugin doesn't exsist any more");
    return succeed(REST_TYPE_STRING, std::wstring(name), preference.getDescription);
}

TextSerializablePtr setSoftphone(const SoftphonePreference& preference, const Http::Request& request) {
    IUserPreference& all = preferencesToChange(preference.stored);
    required(request, "name");
    int32_t id = 0;
    if (plugin().sessionManagerInt().GetPluginId(id, wideParameter(request, "name")) != SM_RESULT_SUCCESS)
        failRequest(CRestError::REST_ERROR_ARGUMENT, preference.unknownName);
    (all.*preference.set)(id);
    return succeed(REST_TYPE_BOOL, true, preference.setDescription);
}

std::vector<SubHandlers> subHandlers() {
    std::vector<SubHandlers> handlers;
    const auto add = [&handlers](const char* name, const char* label, auto handler) {
        handlers.push_back({name, label, std::move(handler)});
    };
    for (const SoftphonePreference& each : kSoftphones) {
        add(each.getName, each.getDescription, [&each](const Http::Request&) { return getSoftphone(each); });
        add(each.setName, each.setDescription,
            [&each](const Http::Request& request) { return setSoftphone(each, request); });
    }
    for (const TextPreference& each : kTexts) {
        add(each.getName, each.getDescription, [&each](const Http::Request&) {
            return succeed(REST_TYPE_STRING, std::wstring((preferences().*each.get)()), each.getDescription);
        });
        add(each.setName, each.setDescription, [&each](const Http::Request& request) {
            IUserPreference& all = preferencesToChange(each.stored);
            (all.*each.set)(wide(required(request, each.parameter)).c_str());
            return succeed(REST_TYPE_BOOL, true, each.setDescription);
        });
    }
    for (const FlagPreference& each : kFlags) {
        add(each.getName, each.getDescription, [&each](const Http::Request&) {
            return succeed(REST_TYPE_BOOL, (preferences().*each.get)(), each.getDescription);
        });
        add(each.setName, each.setDescription, [&each](const Http::Request& request) {
            IUserPreference& all = preferencesToChange(each.stored);
            (all.*each.set)(isTrue(required(request, each.parameter)));
            return succeed(REST_TYPE_BOOL, true, each.setDescription);
        });
    }
    return handlers;
}

} // namespace

CUserPreferenceHandler::CUserPreferenceHandler(const std::string& basePath)
    : CWebServiceHandler(basePath + "/UserPreference", subHandlers()) {}
