#pragma once

#include "Api/Devices/DeviceEnums.h"

#include <cstdint>

/// Settings that mostly second-generation devices have. For threads and results see `IHostCommand`.
class IAdvanceSettingsExt {
public:
    virtual DMResult getMuteTone(MuteTone& value) const = 0;
    virtual DMResult setMuteTone(MuteTone value) = 0;
    virtual DMResult getVolumeTone(VolumeTone& value) const = 0;
    virtual DMResult setVolumeTone(VolumeTone value) = 0;
    virtual DMResult getMuteReminder(MuteReminder& value) const = 0;
    virtual DMResult setMuteReminder(MuteReminder value) = 0;
    virtual DMResult getVoiceMuteReminder(VoiceMuteReminder& value) const = 0;
    virtual DMResult setVoiceMuteReminder(VoiceMuteReminder value) = 0;
    virtual DMResult getMuteReminderInterval(uint16_t& value) const = 0;
    virtual DMResult setMuteReminderInterval(uint16_t value) = 0;
    virtual DMResult getMuteToneType(MuteTone& value) const = 0;
    virtual DMResult setMuteToneType(MuteTone value) = 0;
    virtual DMResult getMultiBandExpander(MBEX& value) const = 0;
    virtual DMResult setMultiBandExpander(MBEX value) = 0;
    virtual DMResult getDECTDensity(DECTDensity& value) const = 0;
    virtual DMResult setDECTDensity(DECTDensity value) = 0;
    virtual DMResult getActiveCallAudioOnDoff(ActiveCallAudio& value) const = 0;
    virtual DMResult setActiveCallAudioOnDoff(ActiveCallAudio value) = 0;
    virtual DMResult getSidetoneVolume(SidetoneVolume& value) const = 0;
    virtual DMResult setSidetoneVolume(SidetoneVolume value) = 0;
    virtual DMResult getNoiseBlock(bool& on) const = 0;
    virtual DMResult setNoiseBlock(bool on) = 0;
    virtual DMResult setVOIPRxToPSTNMix(bool on) = 0;
    virtual DMResult getVOIPRxToPSTNMix(bool& on) const = 0;
    virtual DMResult setVOIPSoftMute(bool on) = 0;
    virtual DMResult getVOIPSoftMute(bool& on) const = 0;
    virtual DMResult setVOIPAudioToPSTNMix(bool on) = 0;
    virtual DMResult getVOIPAudioToPSTNMix(bool& on) const = 0;
    virtual DMResult getConnectivityPromptMode(ConnectivityModeType& value) const = 0;
    virtual DMResult setConnectivityPromptMode(ConnectivityModeType value) = 0;
    virtual DMResult getPowerChangePromptMode(PowerChangeModeType& value) const = 0;
    virtual DMResult setPowerChangePromptMode(PowerChangeModeType value) = 0;
    virtual DMResult getCallOnHoldPromptMode(bool& on) const = 0;
    virtual DMResult setCallOnHoldPromptMode(bool on) = 0;
    virtual DMResult getMuteToneBehavior(MuteToneBehaviorType& value) const = 0;
    virtual DMResult setMuteToneBehavior(MuteToneBehaviorType value) = 0;
    virtual DMResult getBaseRingerVolume(RingerVolume& value) const = 0;
    virtual DMResult setBaseRingerVolume(RingerVolume value) = 0;

    // clang-format off
    // The plain settings of DeviceSettingList.inc.
#define PLAIN_SETTING(id, ID, name, group, Type, code, usage, Operation) \
    virtual DMResult get##Operation(Type& value) const = 0; \
    virtual DMResult set##Operation(Type value) = 0;
#include "Api/Settings/DeviceSettingList.inc"
    // clang-format on

protected:
    virtual ~IAdvanceSettingsExt() = default;
};
