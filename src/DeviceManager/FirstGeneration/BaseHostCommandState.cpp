#include "DeviceManager/FirstGeneration/BaseHostCommand.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/Usages.h"
#include "Base/TypeConverter.h"
#include "DeviceManager/Common/VersionText.h"
#include "DeviceManager/HID/HidAccess.h"

#include <algorithm>
#include <chrono>

using namespace std::chrono_literals;

namespace {

constexpr HeadsetType kHeadsetTypeNotKnown = static_cast<HeadsetType>(255);

/// Returns the feature button that holds a line, or 0 when `line` names none.
uint16_t holdUsage(LineType line) {
    switch (line) {
    case LINE_TYPE_PSTN:
        return VendorUsage::kPSTNHold;
    case LINE_TYPE_VOIP:
        return VendorUsage::kVOIPHold;
    case LINE_TYPE_MOBILE:
        return VendorUsage::kMobileHold;
    default:
        return 0;
    }
}

bool hasSerialNumber(SerNumDevType type) {
    const bool isKnown = type == DEVICE_TYPE_BASE || type == DEVICE_TYPE_HEADSET;
    if (!isKnown) LOG_WARN("Invalid device type sent");
    return isKnown;
}

} // namespace

// ---- Ring, audio, mute

DMResult BaseHostCommand::setRing(bool on) {
    FUNCLOG;
    return DM_xcptnet([&] { return setOutputUsage(VendorUsage::kRinger, on); });
}

DMResult BaseHostCommand::getAudioState(AudioState& state) const {
    FUNCLOG;
    state = AUDIO_STATE_UNKNOWN;
    return DM_xcptnet([&] {
        state = isCorded() || getAudioEnabled() ? AUDIO_STATE_MONOON : AUDIO_STATE_MONOOFF;
        return DM_RESULT_SUCCESS;
    });
}

DMResult BaseHostCommand::setAudioState(AudioState state) {
    FUNCLOG;
    if (state != AUDIO_STATE_MONOON && state != AUDIO_STATE_MONOOFF) return DM_RESULT_NOT_SUPPORTED;
    return DM_xcptnet([&] { return setAudioEnabled(state == AUDIO_STATE_MONOON); });
}

DMResult BaseHostCommand::getMute(bool& muted) const {
    FUNCLOG;
    muted = false;
    if (!hasAttributes(__PRETTY_FUNCTION__)) return DM_RESULT_SUCCESS;
    return DM_xcptnet([&] {
        if (hasButton(VendorUsage::kMute, ReportTypeFeature))
            return getFeatureUsage(VendorUsage::kMute, muted);
        muted = getMuteState();
        return DM_RESULT_SUCCESS;
    });
}

DMResult BaseHostCommand::setHeadsetMute(bool mute) {
    return SetHeadsetMute(mute);
}

DMResult BaseHostCommand::setVOIPCallActive(bool active) {
    FUNCLOG;
    std::lock_guard lock(m_voipMutex); // flag and device change together
    LOG_DEBUG("setVOIPCallActive value=%d", active);
    m_voipCallActive = active;
    return DM_xcptnet([&] { return setOutputUsage(VendorUsage::kVOIPCallActive, active); });
}

bool BaseHostCommand::checkCallActive() const {
    const bool active = m_voipCallActive;
    LOG_DEBUG("m_voipCallActive=%d", active);
    return active;
}

// ---- Headset

DMResult BaseHostCommand::getBatteryLevel(BatteryLevel& level) const {
    FUNCLOG;
    level = BATTERY_LEVEL_EMPTY;
    return readCheckedValue(VendorUsage::kBatteryLevel, level, __PRETTY_FUNCTION__);
}

DMResult BaseHostCommand::getHeadsetsInConference(uint32_t& count) const {
    FUNCLOG;
    count = 0xFFFFFFFF;
    return DM_xcptnet([&] { return getFeatureValue(VendorUsage::kHeadsetsInConference, count); });
}

DMResult BaseHostCommand::getHeadsetState(HeadsetState& state) const {
    FUNCLOG;
    state = HEADSET_STATE_UNKNOWN;
    if (!m_attributes) return DM_RESULT_FAIL;
    return DM_xcptnet([&] {
        uint32_t value = 0;
        DMResult result = DM_RESULT_NOT_SUPPORTED;
        if (hasValue(VendorUsage::kWearingState, ReportTypeFeature))
            result = getFeatureValue(VendorUsage::kWearingState, value);
        else if (hasValue(VendorUsage::kWearingState, ReportTypeInput))
            result = getInputValue(VendorUsage::kWearingState, value);
        if (result != DM_RESULT_SUCCESS) return result;
        if (value == 1) state = HEADSET_STATE_DON;
        if (value == 2) state = HEADSET_STATE_DOFF;
        return DM_RESULT_SUCCESS;
    });
}

DMResult BaseHostCommand::isHeadsetDocked(bool& docked) const {
    FUNCLOG;
    if (!hasAttributes(__PRETTY_FUNCTION__)) return DM_RESULT_FAIL;
    uint32_t value = 0;
    const DMResult result = DM_xcptnet([&] { return readInputData(VendorUsage::kDockState, value); });
    if (result != DM_RESULT_SUCCESS) return result;
    docked = value != 1;
    LOG_DEBUG("Headsed docked: %s", docked ? "Yes" : "No");
    return DM_RESULT_SUCCESS;
}

DMResult BaseHostCommand::getHeadsetProductName(wchar_t*, int) const {
    return DM_RESULT_NOT_SUPPORTED;
}

DMResult BaseHostCommand::getBatteryInfo(BTBatteryStatus* status, int* talkTime,
                                         BTChargingStatus* charging) const {
    if (status) *status = BT_BATTERY_STATUS_UNKNOWN;
    if (talkTime) *talkTime = 0;
    if (charging) *charging = BT_CHARGING_STATUS_UNKNOWN;
    return DM_RESULT_NOT_SUPPORTED;
}

DMResult BaseHostCommand::getBatteryInfo(BTBatteryStatus* status, int* talkTime, BTChargingStatus* charging,
                                         BatteryLevel*) const {
    return BaseHostCommand::getBatteryInfo(status, talkTime, charging);
}

DMResult BaseHostCommand::getBatteryInfo(BTBatteryStatus* status, int* talkTime, BTChargingStatus* charging,
                                         BatteryLevel*, int*, int*) const {
    return BaseHostCommand::getBatteryInfo(status, talkTime, charging);
}

DMResult BaseHostCommand::getProximity() {
    return DM_RESULT_NOT_SUPPORTED;
}
DMResult BaseHostCommand::enableProximity(bool) {
    return DM_RESULT_NOT_SUPPORTED;
}
DMResult BaseHostCommand::HeadsetPairing(bool) {
    return DM_RESULT_NOT_SUPPORTED;
}
DMResult BaseHostCommand::getAudioStreaming(bool&) const {
    return DM_RESULT_NOT_SUPPORTED;
}

bool BaseHostCommand::isConstant(uint16_t usage) const {
    FUNCLOG;
    return xcptnet(false, [&] { return m_attributes && m_attributes->IsConstant(usage); });
}

// ---- Lines

DMResult BaseHostCommand::setActiveLink(LineType, bool) {
    return DM_RESULT_NOT_SUPPORTED;
}
DMResult BaseHostCommand::setInterfaceMixing(LineType, LineType, bool) {
    return DM_RESULT_NOT_SUPPORTED;
}

DMResult BaseHostCommand::isLineActive(LineType, bool& active) const {
    active = false;
    return DM_RESULT_NOT_SUPPORTED;
}

DMResult BaseHostCommand::isLineConnected(LineType, bool& connected) const {
    connected = false;
    return DM_RESULT_NOT_SUPPORTED;
}

DMResult BaseHostCommand::hold(LineType line, bool on) {
    FUNCLOG;
    const uint16_t usage = holdUsage(line);
    if (!usage) return DM_RESULT_NOT_SUPPORTED;
    if (!m_attributes) return DM_RESULT_FAIL;
    return hasButton(usage, ReportTypeFeature) ? writeButton(usage, on) : DM_RESULT_NOT_SUPPORTED;
}

DMResult BaseHostCommand::getHoldState(LineType line, bool& held) const {
    FUNCLOG;
    held = false;
    const uint16_t usage = holdUsage(line);
    if (!usage) return DM_RESULT_NOT_SUPPORTED;
    if (!m_attributes) return DM_RESULT_FAIL;
    return hasButton(usage, ReportTypeFeature) ? readButton(usage, held) : DM_RESULT_NOT_SUPPORTED;
}

DMResult BaseHostCommand::getAudioLinkState(AudioLinkState& state) const {
    FUNCLOG;
    state = AUDIO_LINK_STATE_IDLE;
    if (const DMResult result = checkValue(VendorUsage::kAudioLinkState, __PRETTY_FUNCTION__)) return result;
    return DM_xcptnet([&] {
        uint32_t value = 0;
        const DMResult result = getFeatureValue(VendorUsage::kAudioLinkState, value);
        return IntToEnum(static_cast<int>(value), state) ? result : DM_RESULT_FAIL;
    });
}

DMResult BaseHostCommand::getAudioLocation(AudioLocation& location) const {
    FUNCLOG;
    location = AUDIO_LOCATION_HEADSET;
    if (const DMResult result =
            checkButton(VendorUsage::kAudioLocation, ReportTypeFeature, __PRETTY_FUNCTION__))
        return result;
    bool handset = false;
    const DMResult result = readButton(VendorUsage::kAudioLocation, handset);
    if (handset) location = AUDIO_LOCATION_HANDSET;
    return result;
}

// ---- Keys and caller id

DMResult BaseHostCommand::retrieveDialedKey(uint32_t& key) {
    FUNCLOG;
    key = 0;
    if (!hasAttributes(__PRETTY_FUNCTION__)) return DM_RESULT_FAIL;
    if (!hasValue(VendorUsage::kDialPadKey, ReportTypeFeature)) {
        LOG_DEBUG("DialPadKey usage not found");
        return DM_RESULT_NOT_SUPPORTED;
    }
    const DMResult result = DM_xcptnet([&] { return getFeatureValue(VendorUsage::kDialPadKey, key); });
    LOG_DEBUG("DialPadKey returned key: %u object: %p", key, static_cast<void*>(this));
    return result;
}

DMResult BaseHostCommand::setDialedKey(int32_t key) {
    FUNCLOG;
    if (!m_attributes) return DM_RESULT_FAIL;
    return hasValue(VendorUsage::kDialPadKey, ReportTypeFeature) ? writeValue(VendorUsage::kDialPadKey, key)
                                                                 : DM_RESULT_NOT_SUPPORTED;
}

void BaseHostCommand::setCallerId(const wchar_t* text) {
    if (!text) return;
    std::lock_guard lock(m_callerIdMutex);
    m_callerId = text;
}

const wchar_t* BaseHostCommand::callerId() const {
    std::lock_guard lock(m_callerIdMutex);
    return m_callerIdsHandedOut.insert(m_callerId).first->c_str();
}

bool BaseHostCommand::isMobileNumberValid(const std::wstring& number) const {
    FUNCLOG;
    const size_t digits = number.starts_with(L'+') ? 1 : 0;
    const bool valid = number.size() >= 2 && number.find_first_not_of(L"0123456789*#", digits) == number.npos;
    if (!valid) LOG_DEBUG("Invalid mobile number dialed: " + utf8(number));
    return valid;
}

// ---- Versions

DMResult BaseHostCommand::getVersion(VersionType type, wchar_t* text, uint32_t length) const {
    FUNCLOG;
    if (!text) return DM_RESULT_ILLEGAL_ARGUMENT;
    return DM_xcptnet([&] {
        std::wstring version;
        switch (type) {
        case VERSION_TYPE_BASE:
            version = getFirmwareVersion(VERSION_TYPE_BASE);
            [[fallthrough]];
        case VERSION_TYPE_USB:
            if (version.empty()) version = longtowstr(m_device->getVersionNumber(), 16);
            break;
        case VERSION_TYPE_REMOTE:
        case VERSION_TYPE_BLUETOOTH: {
            std::unique_lock lock(m_versionMutex);
            const auto reported = type == VERSION_TYPE_REMOTE ? m_versions.remote : m_versions.btFirmware;
            lock.unlock();
            if (!reported) return isCorded() ? DM_RESULT_NOT_SUPPORTED : DM_RESULT_DATA_NOT_AVAILABLE;
            version = *reported;
            break;
        }
        default:
            return DM_RESULT_NOT_SUPPORTED;
        }
        if (version.size() >= length) return DM_RESULT_BUFFER_TOO_SMALL;
        std::fill(std::copy(version.begin(), version.end(), text), text + length, L'\0');
        return DM_RESULT_SUCCESS;
    });
}

DMResult BaseHostCommand::sendVersionRequest() {
    FUNCLOG;
    return DM_xcptnet([&] { return sendDevVerReq(); });
}

DMResult BaseHostCommand::sendDevVerReq() {
    FUNCLOG;
    {
        std::lock_guard lock(m_versionMutex);
        m_versions = {};
    }
    return pulseOutput(VendorUsage::kVersionRequest);
}

DMResult BaseHostCommand::setTavikVersion() {
    FUNCLOG;
    if (!hasValue(VendorUsage::kTavikVersion, ReportTypeOutput)) return DM_RESULT_NOT_SUPPORTED;
    uint8_t id = 0;
    if (getReportIdForUsage(VendorUsage::kTavikVersion, ReportTypeOutput, id) != DM_RESULT_SUCCESS || id == 0)
        return DM_RESULT_FAIL;
    std::vector<uint8_t> report(getOutputReportSize());
    if (report.size() < 2) return DM_RESULT_FAIL;
    report[0] = id;
    report[1] = 0x34;
    const DMResult result = writeOutput(report);
    Platform::sleepFor(100ms);
    return result;
}

std::wstring BaseHostCommand::getFirmwareVersion(VersionType type) const {
    FUNCLOG;
    if (!hasValue(VendorUsage::kPackedVersions, ReportTypeFeature))
        return {}; // as a button, the same usage is the mute state of a call
    std::vector<uint8_t> bytes;
    return m_features.readArray(VendorUsage::kPackedVersions, bytes) == DM_RESULT_SUCCESS
               ? packedVersion(bytes, type)
               : std::wstring();
}

DMResult BaseHostCommand::getStoredVersion(std::optional<std::wstring> Versions::*which, wchar_t* text,
                                           uint32_t& length) const {
    std::lock_guard lock(m_versionMutex);
    const std::optional<std::wstring>& version = m_versions.*which;
    if (!text) return DM_RESULT_ILLEGAL_ARGUMENT;
    if (!version) return DM_RESULT_DATA_NOT_AVAILABLE;
    if (version->size() >= length) return DM_RESULT_ILLEGAL_ARGUMENT;
    length = static_cast<uint32_t>(version->size()) + 1;
    std::copy_n(version->c_str(), length, text);
    return DM_RESULT_SUCCESS;
}

void BaseHostCommand::storeVersion(std::optional<std::wstring> Versions::*which, const wchar_t* text) {
    if (!text) return;
    std::lock_guard lock(m_versionMutex);
    m_versions.*which = text;
}

// clang-format off
DMResult BaseHostCommand::getBaseVersion(wchar_t* text, uint32_t& length) const   { return getStoredVersion(&Versions::base, text, length); }
DMResult BaseHostCommand::getRemoteVersion(wchar_t* text, uint32_t& length) const { return getStoredVersion(&Versions::remote, text, length); }
DMResult BaseHostCommand::getPICVersion(wchar_t* text, uint32_t& length) const    { return getStoredVersion(&Versions::pic, text, length); }
DMResult BaseHostCommand::getBTFWVersion(wchar_t* text, uint32_t& length) const   { return getStoredVersion(&Versions::btFirmware, text, length); }
void BaseHostCommand::setBaseVersion(const wchar_t* text)   { storeVersion(&Versions::base, text); }
void BaseHostCommand::setRemoteVersion(const wchar_t* text) { storeVersion(&Versions::remote, text); }
void BaseHostCommand::setPICVersion(const wchar_t* text)    { storeVersion(&Versions::pic, text); }
void BaseHostCommand::setBTFWVersion(const wchar_t* text)   { storeVersion(&Versions::btFirmware, text); }
// clang-format on

// ---- What the device reports with its versions

DMResult BaseHostCommand::getHeadsetType(HeadsetType& type) const {
    FUNCLOG;
    if (!hasAttributes(__PRETTY_FUNCTION__)) return DM_RESULT_FAIL;
    return DM_xcptnet([&] {
        if (!m_attributes->HasUsage(VendorUsage::kVersionRequest)) return DM_RESULT_NOT_SUPPORTED;
        std::lock_guard lock(m_versionMutex);
        if (!m_versions.headsetType) return DM_RESULT_DATA_NOT_AVAILABLE;
        type = *m_versions.headsetType;
        return type == kHeadsetTypeNotKnown ? DM_RESULT_DATA_NOT_AVAILABLE : DM_RESULT_SUCCESS;
    });
}

void BaseHostCommand::setHeadsetID(HeadsetType type) {
    std::lock_guard lock(m_versionMutex);
    m_versions.headsetType = type;
}

uint32_t BaseHostCommand::getFeatureSupported() const {
    for (int sleeps = 0;; ++sleeps) {
        {
            std::lock_guard lock(m_versionMutex);
            if (m_versions.features) return *m_versions.features;
        }
        if (sleeps == 10 || hidal_is_hurried()) return 0;
        Platform::sleepFor(50ms);
    }
}

void BaseHostCommand::setFeatureSupported(uint32_t bits) {
    std::lock_guard lock(m_versionMutex);
    m_versions.features = bits;
}

// ---- Serial numbers

DMResult BaseHostCommand::sendSerialNumberReq(SerNumDevType type) {
    FUNCLOG;
    return DM_xcptnet([&] { return requestSerialNumber(type); });
}

void BaseHostCommand::persistSerialNumber(SerNumDevType type, const uint8_t* bytes) {
    FUNCLOG;
    if (!bytes || !hasSerialNumber(type)) return;
    std::lock_guard lock(m_serialNumberMutex);
    std::copy_n(bytes, kSerialNumberSize, m_serialNumbers[type].begin());
}

DMResult BaseHostCommand::getSerialNumber(SerNumDevType type, uint8_t* buffer, int32_t length) const {
    FUNCLOG;
    if (!buffer) return DM_RESULT_ILLEGAL_ARGUMENT;
    if (length < 0 || length > kSerialNumberSize) {
        LOG_ERROR("Buffer too large for serial number. Max allowed is %d", kSerialNumberSize);
        return DM_RESULT_FAIL;
    }
    std::unique_lock lock(m_serialNumberMutex);
    const auto number = m_serialNumbers.find(type);
    if (!hasSerialNumber(type) || number == m_serialNumbers.end()) {
        LOG_ERROR("Serial number not received.");
        return DM_RESULT_DATA_NOT_AVAILABLE;
    }
    if (length < kSerialNumberSize) {
        LOG_ERROR("Buffer too small. Return value: %d User buffer: %d", kSerialNumberSize, length);
        return DM_RESULT_BUFFER_TOO_SMALL;
    }
    std::ranges::copy(number->second, buffer);
    lock.unlock();

    LOG_INFO("Successfully read Serial Number for device with PID: %x. Serial Number [%.16s]", productId(),
             reinterpret_cast<const char*>(buffer));
    return DM_RESULT_SUCCESS;
}
