#include "DeviceManager/Families/Cindrel/Cindrel5Command.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/Usages.h"
#include "Base/TypeConverter.h"
#include "DeviceManager/Common/OffOrLow.h"
#include "DeviceManager/Common/VersionText.h"

namespace {

constexpr uint32_t kVOIPWideBand = 0x02;

} // namespace

DMResult Cindrel5Command::writeBits(uint16_t usage, uint32_t kept, uint32_t bits) {
    return changeValueOr(DM_RESULT_FAIL, usage, [&](uint32_t value) { return (value & kept) | bits; });
}

// clang-format off
DMResult Cindrel5Command::setVOIPRing(eDeviceRingTone value)                { FUNCLOG; return writeBits(VendorUsage::kRingTones, 0x0F3, value << 2); }
DMResult Cindrel5Command::setMobileRing(eDeviceRingTone value)              { FUNCLOG; return writeBits(VendorUsage::kRingTones, 0x0CF, value << 4); }
DMResult Cindrel5Command::setVOIPRingVolume(VolumeLevel value)              { FUNCLOG; return writeBits(VendorUsage::kVolumes, 0x3CF, offOrLow(value) << 4); }
DMResult Cindrel5Command::setMuteToneVolume(VolumeLevel value)              { FUNCLOG; return writeBits(VendorUsage::kVolumes, 0x33F, offOrLow(value) << 6); }
DMResult Cindrel5Command::setMobileRingVolume(VolumeLevel value)            { FUNCLOG; return writeBits(VendorUsage::kVolumes, 0x0FF, offOrLow(value) << 8); }
DMResult Cindrel5Command::getVOIPRingVolume(VolumeLevel& value) const       { return offOrLow(BaseHostCommand::getVOIPRingVolume(value), value); }
DMResult Cindrel5Command::getMuteToneVolume(VolumeLevel& value) const       { return offOrLow(BaseHostCommand::getMuteToneVolume(value), value); }
// clang-format on

/// Unlike the other volumes, this one is returned even when `VolumeLevel` has no name for the device's
/// number.
DMResult Cindrel5Command::getMobileRingVolume(VolumeLevel& value) const {
    FUNCLOG;
    return DM_xcptnet([&] {
        uint32_t volumes = 0;
        if (const DMResult result = getFeatureValue(VendorUsage::kVolumes, volumes)) return result;
        value = offOrLow(static_cast<VolumeLevel>(volumes >> 8 & 3));
        return DM_RESULT_SUCCESS;
    });
}

DMResult Cindrel5Command::getVOIPBandwidth(AudioBandwidth& value) const {
    FUNCLOG;
    return DM_xcptnet([&] { return readBandwidth(kVOIPWideBand, value); });
}

DMResult Cindrel5Command::setVOIPBandwidth(AudioBandwidth value) {
    FUNCLOG;
    return value == AUDIO_BANDWIDTH_WIDE_BAND ? writeBits(VendorUsage::kBandwidth, ~0U, kVOIPWideBand)
                                              : writeBits(VendorUsage::kBandwidth, 0xFF ^ kVOIPWideBand, 0);
}

DMResult Cindrel5Command::getVersion(VersionType type, wchar_t* text, uint32_t length) const {
    FUNCLOG;
    return DM_xcptnet([&] {
        uint32_t version = 0;
        if (type == VERSION_TYPE_USB)
            version = m_device->getVersionNumber();
        else if (type != VERSION_TYPE_BASE)
            return DM_RESULT_NOT_SUPPORTED;
        else if (getFeatureValue(VendorUsage::kBaseVersionFeature, version) != DM_RESULT_SUCCESS)
            return DM_RESULT_FAIL;
        return copyText(longtowstr(version, 16), text, length);
    });
}

DMResult Cindrel5Command::setRing(bool on) {
    m_isRinging = on;
    return BaseHostCommand::setRing(on);
}

bool Cindrel5Command::checkCallActive() const {
    return m_isRinging || BaseHostCommand::checkCallActive();
}

bool Cindrel5Command::isSupported(FeatureType feature) const {
    FUNCLOG;
    switch (feature) {
    case FEATURE_TYPE_BATTERY_LEVEL:
    case FEATURE_TYPE_HEADSET_CONFERENCE_MODE:
    case FEATURE_TYPE_DONGLE:
        return true;
    case FEATURE_TYPE_PERIPHERAL_DEVICE:
        return BaseHostCommand::isSupported(feature);
    default:
        return false;
    }
}
