#pragma once

#include "Api/Configuration/IConfigurationManager.h"

#include <string>
#include <variant>

/// A user preference: its key in the files, its id in the cloud's requests, and where its value lies.
struct UserPreferenceRow {
    template <typename T>
    using Member = SingleUserPref<T> UserPreferenceConfig::*;

    const char* key;
    UserPrefId id;
    std::variant<Member<bool>, Member<int32_t>, Member<int64_t>, Member<std::string>> member;
};

/// All preferences, in the order in which the configuration files list them.
// clang-format off
inline constexpr UserPreferenceRow kUserPreferences[] = {
    {"autoPresence",           USER_PREF_AUTO_PRESENCE,            &UserPreferenceConfig::autoPresence},
    {"ringPCAndHeadset",       USER_PREF_RING_PC_AND_HEADSET,      &UserPreferenceConfig::ringPCAndHeadset},
    {"keepLinkUp",             USER_PREF_KEEP_LINK_UP,             &UserPreferenceConfig::keepLinkUp},
    {"callControl",            USER_PREF_CALL_CONTROL,             &UserPreferenceConfig::callControl},
    {"incomingCall",           USER_PREF_INCOMING_CALL,            &UserPreferenceConfig::incomingCall},
    {"callEnded",              USER_PREF_CALL_ENDED,               &UserPreferenceConfig::callEnded},
    {"defaultSoftPhone",       USER_PREF_DEFAULT_SOFTPHONE,        &UserPreferenceConfig::defaultSoftPhone},
    {"etvSoftphone",           USER_PREF_ETV_SOFTPHONE,            &UserPreferenceConfig::etvSoftphone},
    {"logLevel",               USER_PREF_LOG_LEVEL,                &UserPreferenceConfig::logLevel},
    {"disableManualUpdate",    USER_PREF_DISABLE_MANUAL_UPDATE,    &UserPreferenceConfig::disableManualUpdate},
    {"pollDelay",              USER_PREF_POLL_DELAY,               &UserPreferenceConfig::pollDelay},
    {"smartLock",              USER_PREF_SMART_LOCK,               &UserPreferenceConfig::smartLock},
    {"kmtp",                   USER_PREF_KMTP,                     &UserPreferenceConfig::kmtp},
    {"smartHold",              USER_PREF_SMART_HOLD,               &UserPreferenceConfig::smartHold},
    {"enableCitrix",           USER_PREF_ENABLE_CITRIX,            &UserPreferenceConfig::enableCitrix},
    {"enableSoundscaping",     USER_PREF_ENABLE_SOUNDSCAPING,      &UserPreferenceConfig::enableSoundscaping},
    {"defaultSoundscapeTheme", USER_PREF_DEFAULT_SOUNDSCAPE_THEME, &UserPreferenceConfig::defaultSoundscapeTheme},
    {"activateSoundscaping",   USER_PREF_ACTIVATE_SOUNDSCAPING,    &UserPreferenceConfig::activateSoundscaping},
    {"playGreeting",           USER_PREF_PLAY_GREETING,            &UserPreferenceConfig::playGreeting},
    {"playGreetingFile",       USER_PREF_PLAY_GREETING_FILE,       &UserPreferenceConfig::playGreetingFile},
};
// clang-format on
