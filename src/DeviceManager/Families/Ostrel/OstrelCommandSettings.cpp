#include "DeviceManager/Families/Ostrel/OstrelCommandBase.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Common/OffOrLow.h"

#include <chrono>

using namespace std::chrono_literals;

namespace {

constexpr uint32_t kVOIPWideBand = 0x02;

/// Six controls of two bits each.
constexpr uint32_t kSensorControlBits = 0xFFF;

enum SensorControlShift {
    AutoTransfer = 0,
    AutoDisconnect = 2,
    AutoReject = 4,
    LockHookswitch = 6,
    AutoPause = 8,
    VoicePrompt = 10,
};

} // namespace

DMResult OstrelCommandBase::getVOIPBandwidth(AudioBandwidth& value) const {
    FUNCLOG;
    return DM_xcptnet([&] { return readBandwidth(kVOIPWideBand, value); });
}

DMResult OstrelCommandBase::setVOIPBandwidth(AudioBandwidth value) {
    FUNCLOG;
    const auto change = [&](uint32_t flags) {
        return value == AUDIO_BANDWIDTH_WIDE_BAND ? flags | kVOIPWideBand : flags & ~kVOIPWideBand;
    };
    return DM_xcptnet([&] { return m_features.changeValue(VendorUsage::kBandwidth, change); });
}

DMResult OstrelCommandBase::getSensorControl(int shift, SensorControl& value) const {
    return DM_xcptnet([&] {
        uint32_t controls = 0;
        if (const DMResult result = getFeatureValue(VendorUsage::kSensors, controls)) return result;
        value = static_cast<SensorControl>(controls >> shift & 3);
        return DM_RESULT_SUCCESS;
    });
}

DMResult OstrelCommandBase::setSensorControl(int shift, SensorControl value) {
    if (value != SENSOR_CONTROL_DISABLED && value != SENSOR_CONTROL_ENABLED)
        return DM_RESULT_ILLEGAL_ARGUMENT;
    return changeValueOr(DM_RESULT_FAIL, VendorUsage::kSensors, [&](uint32_t controls) {
        return (controls & kSensorControlBits & ~(3U << shift)) | static_cast<uint32_t>(value) << shift;
    });
}

// clang-format off
DMResult OstrelCommandBase::getVOIPRingVolume(VolumeLevel& value) const           { return offOrLow(BaseHostCommand::getVOIPRingVolume(value), value); }
DMResult OstrelCommandBase::getMobileRingVolume(VolumeLevel& value) const         { return offOrLow(BaseHostCommand::getMobileRingVolume(value), value); }
DMResult OstrelCommandBase::getMuteToneVolume(VolumeLevel& value) const           { return offOrLow(BaseHostCommand::getMuteToneVolume(value), value); }
DMResult OstrelCommandBase::setVOIPRingVolume(VolumeLevel value)                  { return BaseHostCommand::setVOIPRingVolume(offOrLow(value)); }
DMResult OstrelCommandBase::setMobileRingVolume(VolumeLevel value)                { return BaseHostCommand::setMobileRingVolume(offOrLow(value)); }
DMResult OstrelCommandBase::setMuteToneVolume(VolumeLevel value)                  { return BaseHostCommand::setMuteToneVolume(offOrLow(value)); }

DMResult OstrelCommandBase::getAnswerOnDon(bool& on) const                        { FUNCLOG; return readButton(VendorUsage::kAnswerOnDon, on); }
DMResult OstrelCommandBase::setAnswerOnDon(bool on)                               { FUNCLOG; return writeButton(VendorUsage::kAnswerOnDon, on); }
DMResult OstrelCommandBase::getAutoTransfer(SensorControl& value) const           { FUNCLOG; return getSensorControl(AutoTransfer, value); }
DMResult OstrelCommandBase::setAutoTransfer(SensorControl value)                  { FUNCLOG; return setSensorControl(AutoTransfer, value); }
DMResult OstrelCommandBase::getAutoDisconnect(SensorControl& value) const         { FUNCLOG; return getSensorControl(AutoDisconnect, value); }
DMResult OstrelCommandBase::setAutoDisconnect(SensorControl value)                { FUNCLOG; return setSensorControl(AutoDisconnect, value); }
DMResult OstrelCommandBase::getAutoReject(SensorControl& value) const             { FUNCLOG; return getSensorControl(AutoReject, value); }
DMResult OstrelCommandBase::setAutoReject(SensorControl value)                    { FUNCLOG; return setSensorControl(AutoReject, value); }
DMResult OstrelCommandBase::getLockHookswitch(SensorControl& value) const         { FUNCLOG; return getSensorControl(LockHookswitch, value); }
DMResult OstrelCommandBase::setLockHookswitch(SensorControl value)                { FUNCLOG; return setSensorControl(LockHookswitch, value); }
DMResult OstrelCommandBase::getAutoPause(SensorControl& value) const              { FUNCLOG; return getSensorControl(AutoPause, value); }
DMResult OstrelCommandBase::getVoicePrompt(SensorControl& value) const            { FUNCLOG; return getSensorControl(VoicePrompt, value); }
DMResult OstrelCommandBase::setVoicePrompt(SensorControl value)                   { FUNCLOG; return setSensorControl(VoicePrompt, value); }
// clang-format on

DMResult OstrelCommandBase::setAutoPause(SensorControl value) {
    FUNCLOG;
    Platform::sleepFor(100ms);
    return setSensorControl(AutoPause, value);
}
