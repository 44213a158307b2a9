// The device's identity and state. The versions are those that it reported last.

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Common/VersionText.h"
#include "DeviceManager/Families/Gorvath/VessaCommand.h"

#include <algorithm>
#include <iterator>
#include <mutex>
#include <string>

namespace {

constexpr FeatureType kFeatures[] = {FEATURE_TYPE_ANTI_STARTLE,
                                     FEATURE_TYPE_G616,
                                     FEATURE_TYPE_AUDIO_LIMITING,
                                     FEATURE_TYPE_DFU,
                                     FEATURE_TYPE_AUTO_ANSWER,
                                     FEATURE_TYPE_BATTERY_LEVEL,
                                     FEATURE_TYPE_HEADSET_CONFERENCE_MODE,
                                     FEATURE_TYPE_TWA_PERIOD,
                                     FEATURE_TYPE_MULTIPLE_INTERFACE_SUPPORT};

} // namespace

// ---- Identity

DMResult VessaCommand::getVersion(VersionType type, wchar_t* text, uint32_t length) const {
    FUNCLOG;
    return DM_xcptnet([&] {
        std::wstring version;
        switch (type) {
        case VERSION_TYPE_USB:
            version = hexadecimal(m_device->getVersionNumber());
            break;
        case VERSION_TYPE_BASE:
            getBaseVersion(version);
            break;
        case VERSION_TYPE_REMOTE:
            getHeadsetVersion(version);
            break;
        default:
            return DM_RESULT_NOT_SUPPORTED;
        }
        if (!text) return DM_RESULT_ILLEGAL_ARGUMENT;
        if (version.size() >= length) return DM_RESULT_BUFFER_TOO_SMALL;
        std::fill(std::copy(version.begin(), version.end(), text), text + length, L'\0');
        return DM_RESULT_SUCCESS;
    });
}

void VessaCommand::setBaseVersion(const std::wstring& version) {
    const std::lock_guard lock(m_versionMutex);
    m_baseVersion = version;
}
void VessaCommand::setHeadsetVersion(const std::wstring& version) {
    const std::lock_guard lock(m_versionMutex);
    m_headsetVersion = version;
}
void VessaCommand::setProcessorVersion(const std::wstring& version) {
    const std::lock_guard lock(m_versionMutex);
    m_processorVersion = version;
}
void VessaCommand::getBaseVersion(std::wstring& version) const {
    const std::lock_guard lock(m_versionMutex);
    version = m_baseVersion;
}
void VessaCommand::getHeadsetVersion(std::wstring& version) const {
    const std::lock_guard lock(m_versionMutex);
    version = m_headsetVersion;
}
void VessaCommand::getProcessorVersion(std::wstring& version) const {
    const std::lock_guard lock(m_versionMutex);
    version = m_processorVersion;
}

DMResult VessaCommand::getHeadsetType(HeadsetType& type) const {
    FUNCLOG;
    type = m_headsetType;
    return DM_RESULT_SUCCESS;
}

bool VessaCommand::isSupported(FeatureType feature) const {
    FUNCLOG;
    return std::ranges::find(kFeatures, feature) != std::end(kFeatures);
}

bool VessaCommand::isConstant(uint16_t usage) const {
    FUNCLOG;
    return m_attributes && m_attributes->IsConstant(usage);
}

// ---- State

DMResult VessaCommand::getBatteryLevel(BatteryLevel& level) const {
    FUNCLOG;
    level = BATTERY_LEVEL_EMPTY;
    uint32_t value = 0;
    const DMResult result = readBits(VendorUsage::kBatteryLevel, value);
    return IntToEnum(static_cast<int>(value), level) ? result : DM_RESULT_FAIL;
}

DMResult VessaCommand::getHeadsetsInConference(uint32_t& count) const {
    FUNCLOG;
    return DM_xcptnet([&] { return m_features.readValue(VendorUsage::kHeadsetsInConference, count); });
}

DMResult VessaCommand::isHeadsetDocked(bool& docked) const {
    FUNCLOG;
    return DM_xcptnet([&] {
        const UsagePtr input = deviceUsage(ReportTypeInput);
        if (!input) return DM_RESULT_FAIL;
        input->AddUsage(kVendorPage, VendorUsage::kDockState);
        uint8_t* report = nullptr;
        uint32_t size = 0;
        if (const DMResult result = input->GetReport(&report, &size))
            return result == DM_RESULT_USAGE_NOT_FOUND ? DM_RESULT_NOT_SUPPORTED : DM_RESULT_FAIL;
        const auto length = static_cast<int>(size);
        if (input->ReadInput(report, length) != DM_RESULT_SUCCESS) return DM_RESULT_DATA_NOT_AVAILABLE;
        uint32_t undocked = 0;
        if (input->GetData(kVendorPage, VendorUsage::kDockState, report, length, undocked) !=
            DM_RESULT_SUCCESS)
            return DM_RESULT_NOT_SUPPORTED;
        docked = undocked != 1;
        return DM_RESULT_SUCCESS;
    });
}

bool VessaCommand::getDECTMode() const {
    FUNCLOG;
    return readFlag(VendorUsage::kDECTMode);
}

DMResult VessaCommand::getDECTMode(bool& on) const {
    FUNCLOG;
    return readButton(VendorUsage::kDECTMode, on);
}

DMResult VessaCommand::getHeadsetState(HeadsetState& state) const {
    state = HEADSET_STATE_UNKNOWN;
    return unsupported(__PRETTY_FUNCTION__);
}

DMResult VessaCommand::getHeadsetProductName(wchar_t* name, int length) const {
    if (name) std::fill_n(name, std::max(length, 0), L'\0');
    return unsupported(__PRETTY_FUNCTION__);
}
