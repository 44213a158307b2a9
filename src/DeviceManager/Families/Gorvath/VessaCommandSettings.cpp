// The settings of the base, each in a feature usage; several share one value.

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Families/Gorvath/VessaCommand.h"

/// Two bits of a feature value.
struct SharedSetting {
    uint16_t usage;
    int shift;
    uint32_t kept; ///< the mask of the bits that a write keeps
};

namespace {

// clang-format off
constexpr SharedSetting kToneVolume     = {VendorUsage::kVolumes,    0, 0xFC};
constexpr SharedSetting kPSTNRingVolume = {VendorUsage::kVolumes,    2, 0xF3};
constexpr SharedSetting kVOIPRingVolume = {VendorUsage::kVolumes,    4, 0xCF};
constexpr SharedSetting kMuteToneVolume = {VendorUsage::kVolumes,    6, 0x3F};
constexpr SharedSetting kAudioLimit     = {VendorUsage::kHearingProtection, 2, 0xF3};
constexpr SharedSetting kTWAPeriod      = {VendorUsage::kHearingProtection, 4, 0x0F}; // three bits, read by getTWAPeriod
// clang-format on

constexpr uint32_t kAntiStartle = 0x1;
constexpr uint32_t kG616 = 0x2;
constexpr uint32_t kPSTNWideBand = 0x1;
constexpr uint32_t kVOIPWideBand = 0x2;
constexpr uint32_t kProtectionBits = 0xFF;

uint32_t withProtection(uint32_t bits, uint32_t bit, bool on) {
    return on ? bits | bit : bits & (kProtectionBits ^ bit);
}

} // namespace

template <typename E>
DMResult VessaCommand::readSetting(uint16_t usage, E& value) const {
    uint32_t number = 0;
    const DMResult result = readBits(usage, number);
    return IntToEnum(static_cast<int>(number), value) ? result : DM_RESULT_FAIL;
}

DMResult VessaCommand::readBit(uint16_t usage, uint32_t bit, bool& on) const {
    uint32_t bits = 0;
    const DMResult result = readBits(usage, bits);
    on = (bits & bit) != 0;
    return result;
}

template <typename E>
DMResult VessaCommand::readField(const SharedSetting& field, E& value) const {
    uint32_t bits = 0;
    const DMResult result = readBits(field.usage, bits);
    return IntToEnum(static_cast<int>(bits >> field.shift & 3), value) ? result : DM_RESULT_FAIL;
}

DMResult VessaCommand::writeField(const SharedSetting& field, int32_t value) {
    return changeBits(field.usage, [&](uint32_t bits) {
        return (bits & field.kept) | static_cast<uint32_t>(value) << field.shift;
    });
}

// clang-format off
DMResult VessaCommand::getVOIPRing(eDeviceRingTone& value) const       { FUNCLOG; return readSetting(VendorUsage::kVOIPRingTone, value); }
DMResult VessaCommand::setVOIPRing(eDeviceRingTone value)              { FUNCLOG; return writeSetting(VendorUsage::kVOIPRingTone, value); }
DMResult VessaCommand::getPSTNRing(eDeviceRingTone& value) const       { FUNCLOG; return readSetting(VendorUsage::kVessaPSTNRingTone, value); }
DMResult VessaCommand::setPSTNRing(eDeviceRingTone value)              { FUNCLOG; return writeSetting(VendorUsage::kVessaPSTNRingTone, value); }
DMResult VessaCommand::getVOIPToneControl(ToneLevel& value) const      { FUNCLOG; return readSetting(VendorUsage::kVOIPToneControl, value); }
DMResult VessaCommand::setVOIPToneControl(ToneLevel value)             { FUNCLOG; return writeSetting(VendorUsage::kVOIPToneControl, value); }
DMResult VessaCommand::getPSTNToneControl(ToneLevel& value) const      { FUNCLOG; return readSetting(VendorUsage::kPSTNToneControl, value); }
DMResult VessaCommand::setPSTNToneControl(ToneLevel value)             { FUNCLOG; return writeSetting(VendorUsage::kPSTNToneControl, value); }
DMResult VessaCommand::getVOIPBandwidth(AudioBandwidth& value) const   { FUNCLOG; return readBandwidth(kVOIPWideBand, value); }
DMResult VessaCommand::setVOIPBandwidth(AudioBandwidth value)          { FUNCLOG; return writeBandwidth(kVOIPWideBand, kPSTNWideBand, value); }
DMResult VessaCommand::getPSTNBandwidth(AudioBandwidth& value) const   { FUNCLOG; return readBandwidth(kPSTNWideBand, value); }
DMResult VessaCommand::setPSTNBandwidth(AudioBandwidth value)          { FUNCLOG; return writeBandwidth(kPSTNWideBand, kVOIPWideBand, value); }
DMResult VessaCommand::getActiveCallRing(ActiveCallRing& value) const  { FUNCLOG; return readSetting(VendorUsage::kActiveCallRing, value); }
DMResult VessaCommand::setActiveCallRing(ActiveCallRing value)         { FUNCLOG; return writeSetting(VendorUsage::kActiveCallRing, value); }
DMResult VessaCommand::getPowerMode(PowerLevel& value) const           { FUNCLOG; return readSetting(VendorUsage::kPowerMode, value); }
DMResult VessaCommand::setPowerMode(PowerLevel value)                  { FUNCLOG; return writeSetting(VendorUsage::kPowerMode, value); }

DMResult VessaCommand::getToneVolume(VolumeLevel& value) const         { FUNCLOG; return readField(kToneVolume, value); }
DMResult VessaCommand::setToneVolume(VolumeLevel value)                { FUNCLOG; return writeField(kToneVolume, value); }
DMResult VessaCommand::getPSTNRingVolume(VolumeLevel& value) const     { FUNCLOG; return readField(kPSTNRingVolume, value); }
DMResult VessaCommand::setPSTNRingVolume(VolumeLevel value)            { FUNCLOG; return writeField(kPSTNRingVolume, value); }
DMResult VessaCommand::getVOIPRingVolume(VolumeLevel& value) const     { FUNCLOG; return readField(kVOIPRingVolume, value); }
DMResult VessaCommand::setVOIPRingVolume(VolumeLevel value)            { FUNCLOG; return writeField(kVOIPRingVolume, value); }
DMResult VessaCommand::getMuteToneVolume(VolumeLevel& value) const     { FUNCLOG; return readField(kMuteToneVolume, value); }
DMResult VessaCommand::setMuteToneVolume(VolumeLevel value)            { FUNCLOG; return writeField(kMuteToneVolume, value); }
DMResult VessaCommand::getAudioLimit(AudioLimit& value) const          { FUNCLOG; return readField(kAudioLimit, value); }
DMResult VessaCommand::setAudioLimit(AudioLimit value)                 { FUNCLOG; return writeField(kAudioLimit, value); }
DMResult VessaCommand::setTWAPeriod(TWAPeriod value)                   { FUNCLOG; return writeField(kTWAPeriod, value); }

DMResult VessaCommand::getAntiStartleEnabled(bool& on) const           { FUNCLOG; return readBit(VendorUsage::kHearingProtection, kAntiStartle, on); }
DMResult VessaCommand::getG616Enabled(bool& on) const                  { FUNCLOG; return readBit(VendorUsage::kHearingProtection, kG616, on); }

DMResult VessaCommand::getOTAEnabled(bool& on) const                   { FUNCLOG; return readButton(VendorUsage::kOTA, on); }
DMResult VessaCommand::setOTAEnabled(bool on)                          { FUNCLOG; return writeButton(VendorUsage::kOTA, on); }
DMResult VessaCommand::getDeskrestEnabled(bool& on) const              { FUNCLOG; return readButton(VendorUsage::kDeskrest, on); }
DMResult VessaCommand::setDeskrestEnabled(bool on)                     { FUNCLOG; return writeButton(VendorUsage::kDeskrest, on); }
DMResult VessaCommand::getDialTone(bool& on) const                     { FUNCLOG; return readButton(VendorUsage::kDialTone, on); }
DMResult VessaCommand::setDialTone(bool on)                            { FUNCLOG; return writeButton(VendorUsage::kDialTone, on); }
DMResult VessaCommand::getAudioSensing(bool& on) const                 { FUNCLOG; return readButton(VendorUsage::kAudioSensing, on); }
DMResult VessaCommand::setAudioSensing(bool on)                        { FUNCLOG; return writeButton(VendorUsage::kAudioSensing, on); }
DMResult VessaCommand::getDialToneActive(bool& on) const               { FUNCLOG; return readButton(VendorUsage::kDialToneActive, on); }
// clang-format on

DMResult VessaCommand::setAntiStartleEnabled(bool on) {
    FUNCLOG;
    return changeBits(VendorUsage::kHearingProtection,
                      [&](uint32_t bits) { return withProtection(bits, kAntiStartle, on); });
}

DMResult VessaCommand::setG616Enabled(bool on) {
    FUNCLOG;
    return changeBits(VendorUsage::kHearingProtection,
                      [&](uint32_t bits) { return withProtection(bits, kG616, on); });
}

DMResult VessaCommand::readBandwidth(uint32_t flag, AudioBandwidth& value) const {
    bool wide = false;
    const DMResult result = readBit(VendorUsage::kBandwidth, flag, wide);
    value = wide ? AUDIO_BANDWIDTH_WIDE_BAND : AUDIO_BANDWIDTH_NARROW_BAND;
    return result;
}

/// A value that is neither wide nor narrow band clears the flags of both lines.
DMResult VessaCommand::writeBandwidth(uint32_t flag, uint32_t otherFlag, AudioBandwidth value) {
    return changeBits(VendorUsage::kBandwidth, [&](uint32_t flags) -> uint32_t {
        if (value == AUDIO_BANDWIDTH_WIDE_BAND) return flags | flag;
        return value == AUDIO_BANDWIDTH_NARROW_BAND ? flags & otherFlag : 0;
    });
}

DMResult VessaCommand::getTWAPeriod(TWAPeriod& value) const {
    FUNCLOG;
    uint32_t bits = 0;
    const DMResult result = readBits(VendorUsage::kHearingProtection, bits);
    const uint32_t period = bits >> kTWAPeriod.shift & 7;
    value = period <= TWA_PERIOD_EIGHT_HOURS ? static_cast<TWAPeriod>(period) : TWA_PERIOD_UNKNOWN;
    return result;
}

DMResult VessaCommand::getPhoneLine(LineType& value) const {
    FUNCLOG;
    uint32_t line = 0;
    const DMResult result = readBits(VendorUsage::kPhoneLine, line);
    if (line >= LINE_TYPE_MOBILE) {
        line = LINE_TYPE_PSTN;
        DM_xcptnet([&] { return m_features.writeValue(VendorUsage::kPhoneLine, line); });
    }
    value = static_cast<LineType>(line);
    return result;
}

DMResult VessaCommand::setPhoneLine(LineType value) {
    FUNCLOG;
    if (value == kUnknownLine) {
        LOG_ERROR("Unknown value is not supported for phone line");
        return DM_RESULT_ILLEGAL_ARGUMENT;
    }
    return value == LINE_TYPE_MOBILE ? DM_RESULT_NOT_SUPPORTED : writeSetting(VendorUsage::kPhoneLine, value);
}
