#include "DeviceManager/Families/Selvane/SelvaneCommand.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/Usages.h"

#include <algorithm>

namespace {

// The bits of auto-pause in the feature value VendorUsage::kSensors.
constexpr uint32_t kAutoPauseOn = 0x300;
constexpr uint32_t kAutoPauseOff = 0x200;
constexpr uint32_t kOtherSensors = 0xFCFF;

} // namespace

DMResult SelvaneCommand::writeDeclared(uint16_t usage, bool on) {
    return hasButton(usage, ReportTypeFeature) ? writeButton(usage, on) : DM_RESULT_NOT_SUPPORTED;
}

// clang-format off
DMResult SelvaneCommand::getMuteOffVoicePrompt(bool& on) const { FUNCLOG; return readButton(VendorUsage::kMuteOffPrompt, on); }
DMResult SelvaneCommand::setMuteOffVoicePrompt(bool on)        { FUNCLOG; return writeDeclared(VendorUsage::kMuteOffPrompt, on); }
DMResult SelvaneCommand::getSCOTone(bool& on) const            { FUNCLOG; return readButton(VendorUsage::kSCOTone, on); }
DMResult SelvaneCommand::setSCOTone(bool on)                   { FUNCLOG; return writeDeclared(VendorUsage::kSCOTone, on); }
DMResult SelvaneCommand::setWearingSensorEnabled(bool on)      { FUNCLOG; return writeDeclared(VendorUsage::kWearingSensorOff, !on); }
// clang-format on

DMResult SelvaneCommand::getWearingSensorEnabled(bool& on) const {
    FUNCLOG;
    const DMResult result = readButton(VendorUsage::kWearingSensorOff, on);
    on = !on;
    return result;
}

DMResult SelvaneCommand::getMutePromptInterval(uint16_t& seconds) const {
    FUNCLOG;
    uint32_t minutes = 0;
    const DMResult result =
        DM_xcptnet([&] { return getFeatureValue(VendorUsage::kMuteReminderInterval, minutes); });
    seconds = static_cast<uint16_t>(minutes * 60);
    return result;
}

DMResult SelvaneCommand::setMutePromptInterval(uint16_t seconds) {
    FUNCLOG;
    if (!hasValue(VendorUsage::kMuteReminderInterval, ReportTypeFeature)) return DM_RESULT_NOT_SUPPORTED;
    // The headset counts whole minutes, and 0 switches the reminder off.
    return writeValue(VendorUsage::kMuteReminderInterval, seconds > 0 ? std::max(seconds / 60, 1) : 0);
}

DMResult SelvaneCommand::getLanguage(uint16_t& languageId) const {
    FUNCLOG;
    uint32_t language = 0;
    const DMResult result = DM_xcptnet([&] { return getFeatureValue(VendorUsage::kLanguage, language); });
    languageId = static_cast<uint16_t>(language);
    return result;
}

DMResult SelvaneCommand::getAutoPause(SensorControl& value) const {
    FUNCLOG;
    value = SENSOR_CONTROL_UNDEFINED;
    return DM_xcptnet([&] {
        uint32_t sensors = 0;
        if (const DMResult result = getFeatureValue(VendorUsage::kSensors, sensors)) return result;
        if ((sensors & kAutoPauseOn) == kAutoPauseOn) value = SENSOR_CONTROL_ENABLED;
        if ((sensors & kAutoPauseOn) == kAutoPauseOff) value = SENSOR_CONTROL_DISABLED;
        return DM_RESULT_SUCCESS;
    });
}

DMResult SelvaneCommand::setAutoPause(SensorControl value) {
    FUNCLOG;
    const uint32_t bits = value == SENSOR_CONTROL_ENABLED ? kAutoPauseOn : kAutoPauseOff;
    return changeValueOr(DM_RESULT_NOT_SUPPORTED, VendorUsage::kSensors,
                         [&](uint32_t sensors) { return (sensors & kOtherSensors) | bits; });
}
