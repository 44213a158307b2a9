#pragma once

#include "Api/Devices/DeviceEnums.h"

#include <cstdint>
#include <string>

/// Where the headset's sound comes from. 0 is the default; only the device knows what the other values mean.
enum AudioSource : int32_t {};

/// Bits of the device's call mute state: each says that one of its two mutes is on.
enum MuteState : int32_t {
    MUTE_STATE_FIRST = 0x1,
    MUTE_STATE_SECOND = 0x4,
};

/// What only the wireless DECT family offers. Its threads and results are those of `IHostCommand`.
class IVessaCommand {
public:
    virtual AudioSource getAudioSource() const = 0; ///< the last one set
    virtual DMResult setAudioSource(AudioSource source) = 0;
    virtual bool getMuteState(MuteState mask) const = 0; ///< true when all bits of `mask` are set
    virtual bool setMuteState(MuteState mask, bool on) = 0;
    /// Returns all bits of the state, or 0 when the device does not answer.
    virtual int32_t getCallMuteState() const = 0;
    virtual DMResult setCallMuteState(int32_t state) = 0;
    virtual void getDeviceState() = 0; ///< only asks; the answer comes as `onDeviceConfigReceived`
    virtual bool VOIPLink(bool up) = 0;
    /// These read and write a whole report, whose buffer begins with the report id. They return
    /// DM_RESULT_ILLEGAL_ARGUMENT for a null or empty buffer.
    virtual DMResult GetInputReport(uint8_t* buffer, int32_t length) = 0;
    virtual DMResult SetOutputReport(uint8_t* buffer, int32_t length) = 0;

protected:
    virtual ~IVessaCommand() = default;
};

/// The usages of the vendor page in the device's feature reports.
class IDeviceFeatureAccess {
public:
    virtual DMResult getFeatureUsage(int16_t usage, bool& on) const = 0;
    virtual DMResult setFeatureUsage(int16_t usage, bool on) = 0;
    virtual DMResult getFeatureValue(int16_t usage, uint32_t& value) const = 0;
    virtual DMResult setFeatureValue(int16_t usage, uint32_t value) = 0;

protected:
    virtual ~IDeviceFeatureAccess() = default;
};

/// For the family's own events object, which stores here what the device reports.
class IVessaCommandInternal {
public:
    virtual void SetPasswordState(bool isProtected) = 0;
    virtual void ResetDeviceStateRequest() = 0;
    virtual DMResult InitSignOnExclusive(bool on) = 0;
    virtual void setBaseVersion(const std::wstring& version) = 0;
    virtual void setHeadsetVersion(const std::wstring& version) = 0;
    virtual void setProcessorVersion(const std::wstring& version) = 0;
    virtual void setHeadsetType(HeadsetType type) = 0;
    virtual void getBaseVersion(std::wstring& version) const = 0;
    virtual void getHeadsetVersion(std::wstring& version) const = 0;
    virtual void getProcessorVersion(std::wstring& version) const = 0;
    virtual int32_t getMuteState() const = 0; ///< the same as `IVessaCommand::getCallMuteState`
    virtual bool getDECTMode() const = 0;
    /// Returns the `MOCState` bits of the flags in `kCallFlags`. A flag that the device does not report
    /// counts as off.
    virtual uint32_t getMOCStates() const = 0;
    virtual bool getMOCWindowsSpeaker() const = 0;
    virtual bool getMOCWindowsMicrophone() const = 0;
    virtual bool getIsExclusive() const = 0; ///< the call manager has claimed the device
    virtual void setDFUMode(bool on) = 0;    ///< no sign-on during a firmware update
    virtual DMResult setI2CEnabled(bool on) = 0;
    virtual bool CheckCallActive() const = 0;
    virtual void setProductId(int32_t id) = 0;
    virtual void setVersionNumber(int32_t version) = 0;

protected:
    virtual ~IVessaCommandInternal() = default;
};
