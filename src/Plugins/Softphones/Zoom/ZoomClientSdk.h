#pragma once

#include <cstdint>

// The C interface of the library "ZoomClientSdk", which speaks to the Zoom client. Texts are UTF-8. One
// thread at a time calls it.

enum ZMAudioCmdData : int32_t {
    ZM_AUDIO_ON_HOOK = 1,
    ZM_AUDIO_OFF_HOOK = 2,
    ZM_AUDIO_MUTE = 3,
    ZM_AUDIO_UNMUTE = 4,
    ZM_AUDIO_RINGING = 5, ///< only from Zoom
    ZM_AUDIO_HOLD = 7,
    ZM_AUDIO_RESUME = 8,
};

struct ZMAudioData_s {
    bool unusedFlag;
    int32_t unusedNumber;
    ZMAudioCmdData command;
    void* unusedObjects[3];
    uint32_t unusedNumbers[2];
};

struct ZMAudioDevice {
    const char* deviceIndex;
    const char* name;
    int32_t usbVid;
    int32_t usbPid;
};

extern "C" {
/// Runs on a thread of the library, and must not throw.
using zmSdkDelegate = void (*)(void* context, ZMAudioData_s data);

/// Null ends the callbacks: when this returns, none runs any more and the library may be unloaded.
using zmSdkSetDelegate_t = void(zmSdkDelegate delegate, void* context);
/// The ids are hexadecimal. Returns true when Zoom has the device.
using zmSdkRegisterAudioDevice_t = bool(const char* name, const char* deviceIndex, const char* usbVid,
                                        const char* usbPid);
/// Returns 0 for success.
using zmSdkSetAudioCmd_t = int32_t(ZMAudioCmdData command, ZMAudioDevice device);
using zmSdkCleanupAudioDevices_t = void();
}
