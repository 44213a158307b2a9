#pragma once

#include <cstddef>
#include <cstdint>

// Jabber's accessory API, as far as the plug-in uses it. The tables are arrays of function pointers; `unused`
// members keep the others in their places. Every `device` is a text that names a headset.

enum Accessory_APIVersion_t : int32_t {
    ACCESSORY_CALL_CONTROL_API = 0x10001, ///< asks for Accessory_CallControlAPI_v1_0_t
    ACCESSORY_LOGGER_API = 0x10002,       ///< asks for Accessory_LoggerAPI_v1_0_t
};

inline constexpr short ACCESSORY_FAILURE = -1;

/// Fills the table that the version names.
using accessoryAPIEntryPoint_t = short (*)(Accessory_APIVersion_t version, void* table);

enum Accessory_LogMsg_Severity : int32_t {
    ACCESSORY_LOG_CRITICAL = 1,
    ACCESSORY_LOG_ERROR = 2,
    ACCESSORY_LOG_INFO = 4,
    ACCESSORY_LOG_TRACE = 5,
};
enum Accessory_AccessoryType : int32_t {};
enum Accessory_AudioType : int32_t {};
enum Accessory_PhoneConnectionStatus : int32_t {};
struct Accessory_Subscriber_Info;

struct ACCLogger_t {
    void* handle;
};

struct Accessory_LoggerAPI_v1_0_t {
    short (*getLogger)(const char* name, ACCLogger_t* logger);
    void (*writeLog)(ACCLogger_t* logger, Accessory_LogMsg_Severity severity, const char* text);
};

/// The texts are UTF-8, and need not be terminated when they fill their field.
struct Accessory_CallInfo_v1_0_t {
    int32_t callId;
    int32_t unused[2];
    int32_t isConference;
    char remoteNumber[33];
    char remoteName[255];
};
static_assert(offsetof(Accessory_CallInfo_v1_0_t, isConference) == 12);
static_assert(offsetof(Accessory_CallInfo_v1_0_t, remoteNumber) == 16);
static_assert(offsetof(Accessory_CallInfo_v1_0_t, remoteName) == 49);

using Accessory_CallCallback = short (*)(Accessory_CallInfo_v1_0_t* info, Accessory_CallInfo_v1_0_t** calls,
                                         int count);
using Accessory_DeviceOperation = short (*)(const char* device);

// clang-format off
/// Jabber calls these on threads of its own.
struct Accessory_CallControlCallback_v1_0_t {
    /*  0 */ short (*onAudioMute)();
    /*  1 */ short (*onAudioUnmute)();
    /*  2 */ void* unused2[2]{};
    /*  4 */ Accessory_CallCallback onOffHook;
    /*  5 */ Accessory_CallCallback onReorder;
    /*  6 */ Accessory_CallCallback onBusy;
    /*  7 */ Accessory_CallCallback onIncoming;
    /*  8 */ Accessory_CallCallback onCallWaiting;
    /*  9 */ Accessory_CallCallback onConnected;
    /* 10 */ Accessory_CallCallback onHold;
    /* 11 */ Accessory_CallCallback onOnHook;
    /* 12 */ Accessory_CallCallback onRemoteAlerting;
    /* 13 */ short (*onVolumeChanged)(Accessory_AudioType, int volume);
    /* 14 */ void* unused14{};
    /* 15 */ short (*onActiveDeviceChanged)(Accessory_AccessoryType, const char* device, const char*);
    /* 16 */ void* unused16{};
    /* 17 */ short (*setDeviceMicrophoneVolume)(const char* device, int volume);
    /* 18 */ short (*setDeviceSpeakerVolume)(const char* device, int volume);
    /* 19 */ short (*onPhoneRegistrationStatusChanged)(Accessory_PhoneConnectionStatus);
    /* 20 */ short (*notifySubscriberNumbers)(Accessory_Subscriber_Info**, int count);
    /* 21 */ void* unused21[2]{};
};

struct Accessory_CallControlAPI_v1_0_t {
    /*  0 */ void* unused0[3]{};
    /*  3 */ short (*makeCall)(const char* device, const char* number); ///< without a number: come to the foreground
    /*  4 */ Accessory_DeviceOperation answerCall;
    /*  5 */ void* unused5{};
    /*  6 */ Accessory_DeviceOperation endCall;
    /*  7 */ short (*sendDtmf)(const char* device, int key);
    /*  8 */ Accessory_DeviceOperation mute;
    /*  9 */ Accessory_DeviceOperation unmute;
    /* 10 */ short (*isMuted)(); ///< 1 when it is
    /* 11 */ void* unused11[7]{};
    /* 18 */ Accessory_DeviceOperation holdCall;
    /* 19 */ Accessory_DeviceOperation resumeCall;
    /* 20 */ void* unused20{};
    /* 21 */ Accessory_DeviceOperation activeDeviceChanged;
    /* 22 */ Accessory_DeviceOperation leaveDevice; ///< comes just before activeDeviceChanged
    /* 23 */ short (*registerCallbacks)(Accessory_CallControlCallback_v1_0_t*);
    /* 24 */ short (*unregisterCallbacks)(Accessory_CallControlCallback_v1_0_t*); ///< 0 for success
    /* 25 */ Accessory_DeviceOperation rejectCall;
};
// clang-format on
static_assert(sizeof(Accessory_CallControlCallback_v1_0_t) == 23 * sizeof(void*));
static_assert(sizeof(Accessory_CallControlAPI_v1_0_t) == 26 * sizeof(void*));
