#include "DeviceManager/Families/Orrin/OrrinCommand.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Common/VersionText.h"

#include <algorithm>
#include <string>
#include <vector>

namespace {

/// The version that the base station reports for a part that is not there.
constexpr uint32_t kNone = 0xFFFF;

} // namespace

DMResult OrrinCommand::getAudioState(AudioState& state) const {
    FUNCLOG;
    AudioLinkState link{};
    const DMResult result = getAudioLinkState(link);
    state = link == AUDIO_LINK_STATE_ESTABLISHED ? AUDIO_STATE_MONOON : AUDIO_STATE_MONOOFF;
    return result;
}

DMResult OrrinCommand::setAudioState(AudioState state) {
    FUNCLOG;
    return writeAudioState(state);
}

bool OrrinCommand::isSupported(FeatureType feature) const {
    FUNCLOG;
    switch (feature) {
    case FEATURE_TYPE_DFU:
    case FEATURE_TYPE_BATTERY_LEVEL:
    case FEATURE_TYPE_HEADSET_CONFERENCE_MODE:
    case FEATURE_TYPE_DONGLE:
        return true;
    case FEATURE_TYPE_AUTO_ANSWER:
        return hasButton(VendorUsage::kDeskrest, ReportTypeFeature);
    default:
        return BaseHostCommand::isSupported(feature);
    }
}

// ---- Versions

DMResult OrrinCommand::getVersion(VersionType type, wchar_t* text, uint32_t length) const {
    FUNCLOG;
    return DM_xcptnet([&] {
        switch (type) {
        case VERSION_TYPE_USB:
            return copyText(hexadecimal(m_device->getVersionNumber()), text, length, DM_RESULT_FAIL);
        case VERSION_TYPE_BASE:
        case VERSION_TYPE_REMOTE:
        case VERSION_TYPE_TUNING:
            return copyText(getFirmwareVersion(type), text, length, DM_RESULT_FAIL);
        default:
            return DM_RESULT_NOT_SUPPORTED;
        }
    });
}

std::wstring OrrinCommand::getFirmwareVersion(VersionType type) const {
    const uint16_t usage = type == VERSION_TYPE_BASE     ? VendorUsage::kBaseVersion
                           : type == VERSION_TYPE_REMOTE ? VendorUsage::kRemoteVersion
                                                         : VendorUsage::kTuningVersion;
    uint32_t version = 0;
    if (readInputData(usage, version) != DM_RESULT_SUCCESS) return {};
    if (type != VERSION_TYPE_BASE && version == kNone) return L"0";
    const uint32_t high = version >> 8 & 0xFF, low = version & 0xFF;
    if (type == VERSION_TYPE_TUNING) return {static_cast<wchar_t>(low), static_cast<wchar_t>(high)};
    return hexadecimal(high, 2) + L"." + hexadecimal(low);
}

// ---- Settings

DMResult OrrinCommand::getVOIPRing(eDeviceRingTone& value) const {
    FUNCLOG;
    if (m_attributes && m_attributes->HasUsage(VendorUsage::kRingTones))
        return BaseHostCommand::getVOIPRing(value);
    return DM_xcptnet([&] {
        uint32_t tone = 0;
        const DMResult result = getFeatureValue(VendorUsage::kVOIPRingTone, tone);
        return IntToEnum(static_cast<int>(tone), value) ? result : DM_RESULT_FAIL;
    });
}

DMResult OrrinCommand::setVOIPRing(eDeviceRingTone value) {
    FUNCLOG;
    if (m_attributes && m_attributes->HasUsage(VendorUsage::kRingTones))
        return BaseHostCommand::setVOIPRing(value);
    return writeValue(VendorUsage::kVOIPRingTone, value);
}

DMResult OrrinCommand::setData(CustomData kind, const uint8_t* data, int32_t length) {
    FUNCLOG;
    return kind == CUSTOM_DATA_PASSWORD ? SetPassword(data, length)
                                        : BaseHostCommand::setData(kind, data, length);
}

DMResult OrrinCommand::SetPassword(const uint8_t* data, int32_t length) {
    if (!data || length < 0) return DM_RESULT_ILLEGAL_ARGUMENT;
    const int32_t size = getOutputReportSize();
    if (length > size - 3) return DM_RESULT_FAIL;
    std::vector<uint8_t> report(size);
    report[0] = 3;
    report[1] = 0x10;
    std::copy_n(data, length, report.begin() + 2);
    return DM_xcptnet([&] { return writeOutput(report); });
}

// clang-format off
DMResult OrrinCommand::getAntiStartleEnabled(bool& on) const { FUNCLOG; return getProtection(FEATURE_TYPE_ANTI_STARTLE, on); }
DMResult OrrinCommand::setAntiStartleEnabled(bool on)        { FUNCLOG; return setProtection(FEATURE_TYPE_ANTI_STARTLE, on); }
DMResult OrrinCommand::getG616Enabled(bool& on) const        { FUNCLOG; return getProtection(FEATURE_TYPE_G616, on); }
DMResult OrrinCommand::setG616Enabled(bool on)               { FUNCLOG; return setProtection(FEATURE_TYPE_G616, on); }
// clang-format on

DMResult OrrinCommand::setTWAPeriod(TWAPeriod value) {
    FUNCLOG;
    return writeTWAPeriod(value);
}
