#pragma once

#include "Api/Devices/DeviceEnums.h"

#include <cstdint>

/// The kind of device, as a second-generation device gives it in its version report. Other values may occur.
enum DeviceType : int32_t {
    DEVICE_TYPE_NOT_REPORTED = 0,
    DEVICE_TYPE_HEADSET_WITHOUT_CALL_CONTROL = 3,
};

/// What a second-generation host command adds to `IHostCommandInternal`, for the device's own events object
/// and listener.
///
/// The text getters write the text, terminated, and its length with the terminator; the text is empty until
/// the device has reported it. They return DM_RESULT_ILLEGAL_ARGUMENT for a null buffer or one that is too
/// small. The text setters ignore null.
class IHostCommandInternal2 {
public:
    /// Keeps the key for `IHostCommandInternal::retrieveDialedKey`.
    virtual DMResult cacheDialedKey(uint32_t key) = 0;
    virtual DMResult getMobileCallState(MobileCallState& state) const = 0;
    virtual DMResult getVoicePromptLanguage(wchar_t* text, uint32_t& length) const = 0;
    virtual void setVoicePromptLanguage(const wchar_t* text) = 0; ///< the language id in hexadecimal
    virtual DMResult getVoicePromptVersion(wchar_t* text, uint32_t& length) const = 0;
    virtual void setVoicePromptVersion(const wchar_t* text) = 0;
    virtual DMResult getDeviceType(DeviceType& type) const = 0;
    virtual void setDeviceType(DeviceType type) = 0;

protected:
    virtual ~IHostCommandInternal2() = default;
};
