#pragma once

#include "Api/Devices/DeviceEnums.h"
#include "Api/Devices/IDisposable.h"
#include "Api/Devices/IHostCommandQuery.h"

#include <cstdint>

/// Sends commands to one device and reads its state.
///
/// The object that implements it implements further interfaces, as far as the device's generation and family
/// have them: state and headset (`IHostCommandExt`), settings (`IDeviceSettings`, `IAdvanceSettings`,
/// `IAdvanceSettingsExt`, `IDeviceSettingsExt`), calls (`IVOIPCall`, `IMOCCommand`, `IATDCommand`) and more.
/// A caller reaches them by a `dynamic_cast` or through `getQuery`. The order of the operations of all of
/// them is fixed: separately built modules call them.
///
/// All operations may be called from any thread. They wait for the device, so never call them under a lock
/// that an event of the device takes. None throws. Unless noted otherwise they return DM_RESULT_SUCCESS on
/// success, DM_RESULT_NOT_SUPPORTED when the device lacks the feature, and DM_RESULT_FAIL or the transport's
/// own result when the exchange fails.
class IHostCommand {
public:
    virtual IHostCommandQuery* getQuery() = 0; ///< lives as long as the host command
    virtual DMResult setRing(bool on) = 0;
    virtual DMResult getAudioState(AudioState& state) const = 0;
    virtual DMResult setAudioState(AudioState state) = 0; ///< AUDIO_STATE_MONOON and AUDIO_STATE_MONOOFF
    virtual DMResult getMute(bool& muted) const = 0;
    /// Signs the host on or off at the device. Returns DM_RESULT_FAIL for a type that the device's family
    /// does not accept by itself, such as REGISTRATION_CALLMANAGER.
    virtual DMResult registerCommand(RegistrationType type) = 0;
    /// Writes the version text with a terminator. Returns DM_RESULT_BUFFER_TOO_SMALL when it does not fit
    /// into `length` characters, and DM_RESULT_DATA_NOT_AVAILABLE until the device has reported it.
    virtual DMResult getVersion(VersionType type, wchar_t* text, uint32_t length) const = 0;
    virtual bool isSupported(FeatureType feature) const = 0;

protected:
    virtual ~IHostCommand() = default;
};

/// The host command as its device owns it. `Release` destroys the object.
class IHostCommandDisposable : public IDisposable, public IHostCommand {};
