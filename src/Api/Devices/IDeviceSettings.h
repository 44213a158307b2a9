#pragma once

#include "Api/Devices/DeviceEnums.h"

#include <cstdint>

/// The basic settings of a device. Nothing is cached. For threads and results see `IHostCommand`.
class IDeviceSettings {
public:
    virtual DMResult getVOIPRing(eDeviceRingTone& value) const = 0;
    virtual DMResult setVOIPRing(eDeviceRingTone value) = 0;
    virtual DMResult getVOIPBandwidth(AudioBandwidth& value) const = 0;
    virtual DMResult setVOIPBandwidth(AudioBandwidth value) = 0;
    virtual DMResult getVOIPRingVolume(VolumeLevel& value) const = 0;
    virtual DMResult setVOIPRingVolume(VolumeLevel value) = 0;
    virtual DMResult getVOIPToneControl(ToneLevel& value) const = 0;
    virtual DMResult setVOIPToneControl(ToneLevel value) = 0;
    virtual DMResult getPSTNRing(eDeviceRingTone& value) const = 0;
    virtual DMResult setPSTNRing(eDeviceRingTone value) = 0;
    virtual DMResult getPSTNBandwidth(AudioBandwidth& value) const = 0;
    virtual DMResult setPSTNBandwidth(AudioBandwidth value) = 0;
    virtual DMResult getPSTNRingVolume(VolumeLevel& value) const = 0;
    virtual DMResult setPSTNRingVolume(VolumeLevel value) = 0;
    virtual DMResult getPSTNToneControl(ToneLevel& value) const = 0;
    virtual DMResult setPSTNToneControl(ToneLevel value) = 0;
    virtual DMResult getMobileRing(eDeviceRingTone& value) const = 0;
    virtual DMResult setMobileRing(eDeviceRingTone value) = 0;
    virtual DMResult getMobileBandwidth(AudioBandwidth& value) const = 0;
    virtual DMResult setMobileBandwidth(AudioBandwidth value) = 0;
    virtual DMResult getMobileRingVolume(VolumeLevel& value) const = 0;
    virtual DMResult setMobileRingVolume(VolumeLevel value) = 0;
    virtual DMResult getMuteTone(eDeviceRingTone& value) const = 0;
    virtual DMResult setMuteTone(eDeviceRingTone value) = 0;
    virtual DMResult getToneVolume(VolumeLevel& value) const = 0;
    virtual DMResult setToneVolume(VolumeLevel value) = 0;
    virtual DMResult getMuteToneVolume(VolumeLevel& value) const = 0;
    virtual DMResult setMuteToneVolume(VolumeLevel value) = 0;
    virtual DMResult getActiveCallRing(ActiveCallRing& value) const = 0;
    virtual DMResult setActiveCallRing(ActiveCallRing value) = 0;
    virtual DMResult getAntiStartleEnabled(bool& on) const = 0;
    virtual DMResult setAntiStartleEnabled(bool on) = 0;
    virtual DMResult getAudioLimit(AudioLimit& value) const = 0;
    virtual DMResult setAudioLimit(AudioLimit value) = 0;
    virtual DMResult getG616Enabled(bool& on) const = 0;
    virtual DMResult setG616Enabled(bool on) = 0;
    virtual DMResult getOTAEnabled(bool& on) const = 0;
    virtual DMResult setOTAEnabled(bool on) = 0;
    virtual DMResult getDeskrestEnabled(bool& on) const = 0;
    virtual DMResult setDeskrestEnabled(bool on) = 0;
    virtual DMResult getPowerMode(PowerLevel& value) const = 0;
    virtual DMResult setPowerMode(PowerLevel value) = 0;
    /// `getData` asks for the data, which comes as a device event; `setData` sends it.
    virtual DMResult getData(CustomData kind) = 0;
    virtual DMResult setData(CustomData kind, const uint8_t* data, int32_t length) = 0;
    virtual DMResult isPasswordProtected(bool& on) const = 0;
    virtual DMResult getDECTMode(bool& on) const = 0;
    virtual DMResult getTWAPeriod(TWAPeriod& value) const = 0;
    virtual DMResult setTWAPeriod(TWAPeriod value) = 0;
    virtual DMResult getPhoneLine(LineType& value) const = 0;
    virtual DMResult setPhoneLine(LineType value) = 0;
    virtual DMResult getBTInterfaceEnabled(bool& on) const = 0;
    virtual DMResult setBTInterfaceEnabled(bool on) = 0;
    virtual DMResult getBTAutoConnectEnabled(bool& on) const = 0;
    virtual DMResult setBTAutoConnectEnabled(bool on) = 0;
    virtual DMResult restoreDefaultSettings() = 0;
    virtual DMResult getACLPollingEnabled(bool& on) const = 0;
    virtual DMResult setACLPollingEnabled(bool on) = 0;
    virtual DMResult getBTVoiceCommandEnabled(bool& on) const = 0;
    virtual DMResult setBTVoiceCommandEnabled(bool on) = 0;
    virtual DMResult clearDeviceList() = 0;
    virtual DMResult getVolumeControlOrientation(VolumeControlOrientation& value) const = 0;
    virtual DMResult setVolumeControlOrientation(VolumeControlOrientation value) = 0;
    virtual DMResult getA2DPEnabled(bool& on) const = 0;
    virtual DMResult setA2DPEnabled(bool on) = 0;

protected:
    virtual ~IDeviceSettings() = default;
};
