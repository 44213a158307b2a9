#include "DeviceManager/SecondGeneration/HostCommand/BaseHostCommand2.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IConnectedDevice.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Common/VersionText.h"
#include "DeviceManager/SecondGeneration/HostCommand/DspTuning.h"
#include "DeviceManager/SecondGeneration/Settings/WQCodings.h"
#include "DeviceManager/SecondGeneration/Settings/WQExchanges.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>

// Versions, serial numbers and what else tells one device from another.

using namespace SecondGenerationUsage;
using namespace std::chrono_literals;

namespace {

constexpr int32_t kSerialNumberSize = SerialNumberStore::kSize;
constexpr uint8_t kRequestSerialNumber = 0xDE;
constexpr auto kSerialNumberWait = 300ms;

/// The WQ command that the base is to ask its headset, by `SerialNumberType`.
constexpr uint16_t SerialNumberVoskarCommandsMap[] = {0x0A15, 0x0A17, 0x0A19};

DMResult copyHexadecimal(uint32_t number, wchar_t* text, uint32_t length) {
    return copyText(hexadecimal(number), text, length, DM_RESULT_FAIL);
}

std::string printable(const uint8_t* bytes, int32_t length) {
    return WQAccessors::printableBytes(bytes, std::min(length, kSerialNumberSize));
}

uint32_t packDigits(const char* digits, int count) {
    uint32_t packed = 0;
    for (int i = 0; i < count; ++i)
        packed = packed << 8 | static_cast<uint8_t>(digits[i]);
    return packed;
}

int unpackDigits(uint32_t packed, int count) {
    std::string digits;
    for (int i = count - 1; i >= 0; --i)
        digits += static_cast<char>(packed >> 8 * i);
    return std::atoi(digits.c_str());
}

} // namespace

// --- What the decoder stores ------------------------------------------------------------------------------

std::wstring BaseHostCommand2::stored(const std::wstring& member) const {
    const std::lock_guard lock(m_mutex);
    return member;
}

DMResult BaseHostCommand2::handOut(const std::wstring& member, wchar_t* text, uint32_t& length) const {
    const std::wstring copy = stored(member);
    const DMResult result = copyText(copy, text, length, DM_RESULT_ILLEGAL_ARGUMENT);
    if (result == DM_RESULT_SUCCESS) length = static_cast<uint32_t>(copy.size() + 1);
    return result;
}

void BaseHostCommand2::store(std::wstring& member, const wchar_t* text) {
    const std::lock_guard lock(m_mutex);
    if (text) member = text;
}

// clang-format off
DMResult BaseHostCommand2::getBaseVersion(wchar_t* text, uint32_t& length) const         { FUNCLOG; return handOut(m_baseVersion, text, length); }
DMResult BaseHostCommand2::getRemoteVersion(wchar_t* text, uint32_t& length) const       { FUNCLOG; return handOut(m_remoteVersion, text, length); }
DMResult BaseHostCommand2::getPICVersion(wchar_t* text, uint32_t& length) const          { FUNCLOG; return handOut(m_picVersion, text, length); }
DMResult BaseHostCommand2::getBTFWVersion(wchar_t* text, uint32_t& length) const         { FUNCLOG; return handOut(m_bluetoothVersion, text, length); }
DMResult BaseHostCommand2::getVoicePromptLanguage(wchar_t* text, uint32_t& length) const { FUNCLOG; return handOut(m_voicePromptLanguage, text, length); }
DMResult BaseHostCommand2::getVoicePromptVersion(wchar_t* text, uint32_t& length) const  { FUNCLOG; return handOut(m_voicePromptVersion, text, length); }

void BaseHostCommand2::setBaseVersion(const wchar_t* text)         { FUNCLOG; store(m_baseVersion, text); }
void BaseHostCommand2::setRemoteVersion(const wchar_t* text)       { FUNCLOG; store(m_remoteVersion, text); }
void BaseHostCommand2::setPICVersion(const wchar_t* text)          { FUNCLOG; store(m_picVersion, text); }
void BaseHostCommand2::setBTFWVersion(const wchar_t* text)         { FUNCLOG; store(m_bluetoothVersion, text); }
void BaseHostCommand2::setVoicePromptLanguage(const wchar_t* text) { FUNCLOG; store(m_voicePromptLanguage, text); }
void BaseHostCommand2::setVoicePromptVersion(const wchar_t* text)  { FUNCLOG; store(m_voicePromptVersion, text); }
void BaseHostCommand2::setTuningFileVersion(const wchar_t* text)   { FUNCLOG; store(m_tuningVersion, text); }
// clang-format on

DMResult BaseHostCommand2::getDeviceType(DeviceType& type) const {
    FUNCLOG;
    type = m_deviceType;
    return DM_RESULT_SUCCESS;
}

const wchar_t* BaseHostCommand2::getCallerId() const {
    const std::lock_guard lock(m_mutex);
    return m_callerId;
}

void BaseHostCommand2::setCallerId(const wchar_t* text) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    if (text) m_callerId = m_callerIds.emplace(text).first->c_str();
}

void BaseHostCommand2::persistSerialNumber(SerialNumberType type, const uint8_t* bytes) {
    FUNCLOG;
    if (bytes) m_serialNumbers.put(type, bytes);
}

// --- Versions ---------------------------------------------------------------------------------------------

DMResult BaseHostCommand2::getVersion(VersionType type, wchar_t* text, uint32_t length) const {
    FUNCLOG;
    return DM_xcptnet([&] {
        // clang-format off
        switch (static_cast<int32_t>(type)) {
        case VERSION_TYPE_USB:          return copyHexadecimal(m_device->getVersionNumber(), text, length);
        case VERSION_TYPE_BASE:         return versionOfBase(text, length);
        case VERSION_TYPE_REMOTE:       return versionOfRemote(text, length);
        case VERSION_TYPE_BLUETOOTH:    return copyText(stored(m_bluetoothVersion), text, length);
        case VERSION_TYPE_TUNING:       return versionOfTuning(text, length);
        case VERSION_TYPE_PIC:          return copyText(stored(m_picVersion), text, length);
        case VERSION_TYPE_VOICE_PROMPT: return copyText(stored(m_voicePromptVersion), text, length);
        case VERSION_TYPE_BOOTLOADER:   return versionOfBootloader(text, length);
        case VERSION_TYPE_SET_ID:       return copyText(setIdText(), text, length);
        default:                        return DM_RESULT_NOT_SUPPORTED;
        }
        // clang-format on
    });
}

DMResult BaseHostCommand2::versionOfBase(wchar_t* text, uint32_t length) const {
    if (isCorded()) return getVersion(VERSION_TYPE_USB, text, length);
    if (m_usages.hasValue(kBaseVersion, ReportTypeInput))
        return copyText(stored(m_baseVersion), text, length);
    const std::wstring version = m_wqSettings.getFirmwareVersion(VERSION_TYPE_BASE);
    return version.empty() ? getVersion(VERSION_TYPE_USB, text, length) : copyText(version, text, length);
}

DMResult BaseHostCommand2::versionOfRemote(wchar_t* text, uint32_t length) const {
    if (!m_usages.attributes()) return copyText({}, text, length);
    if (isHeadsetWithNoCallControl()) return getVersion(VERSION_TYPE_USB, text, length);
    if (m_usages.hasValue(kRemoteVersion, ReportTypeInput))
        return copyText(stored(m_remoteVersion), text, length);
    // The version is read into a buffer of our own, so that a caller's buffer that is too small is not
    // mistaken for a missing headset.
    wchar_t version[256] = {};
    const DMResult result = getHeadsetVersion(VERSION_TYPE_REMOTE, version, std::size(version));
    return copyText(result == DM_RESULT_SUCCESS ? version : L"0", text, length);
}

DMResult BaseHostCommand2::getHeadsetVersion(VersionType type, wchar_t* text, uint32_t length) const {
    IConnectedDevice* headset = nullptr;
    if (const DMResult result = getConnectedHeadset(&headset)) return result;
    return headset->getVersion(type, text, length);
}

DMResult BaseHostCommand2::versionOfTuning(wchar_t* text, uint32_t length) const {
    std::unique_lock lock(m_mutex);
    if (!m_tuningVersion.empty()) return copyText(m_tuningVersion, text, length);
    const uint32_t changes = m_tuningChanges;
    lock.unlock();

    DspTuning::FileVersion version;
    if (const DMResult result = DspTuning::getTuningFileVersion(m_wqSettings, version)) return result;

    lock.lock();
    if (version.isComplete && changes == m_tuningChanges) m_tuningVersion = version.text;
    return copyText(version.text, text, length);
}

DMResult BaseHostCommand2::setDspTuningCommand(const uint8_t* request, uint32_t requestLength,
                                               uint8_t* answer, uint32_t& answerLength, uint32_t timeoutMs) {
    const DMResult result =
        m_wqSettings.setDspTuningCommand(request, requestLength, answer, answerLength, timeoutMs);
    // The cache is cleared after the request, so that a version that was read while the request waited for
    // its turn is dropped too.
    if (DspTuning::changesFiles(request, requestLength)) {
        const std::lock_guard lock(m_mutex);
        m_tuningVersion.clear();
        ++m_tuningChanges;
    }
    return result;
}

DMResult BaseHostCommand2::versionOfBootloader(wchar_t* text, uint32_t length) const {
    if (!m_usages.attributes()) return copyText({}, text, length);
    if (m_usages.hasValue(kBootloaderVersion, ReportTypeFeature)) {
        uint32_t version = 0;
        if (const DMResult result = m_usages.getFeatureValue(kBootloaderVersion, version)) return result;
        return copyHexadecimal(version, text, length);
    }
    uint16_t major = 0, minor = 0;
    if (const DMResult result = getBootloaderVersion(major, minor)) return result;
    return copyHexadecimal(major, text, length);
}

std::wstring BaseHostCommand2::setIdText(const WQSession::Target& target) const {
    uint16_t a = 0, b = 0, c = 0, d = 0;
    if (m_wqSettings.getSetIDX(a, b, c, d, target) != DM_RESULT_SUCCESS) return {};
    return hexadecimal(a) + L"." + hexadecimal(b) + L"." + hexadecimal(c) + L"." + hexadecimal(d);
}

// --- Serial numbers and build codes -----------------------------------------------------------------------

DMResult BaseHostCommand2::getSerialNumber(SerNumDevType type, uint8_t* buffer, int32_t length) const {
    FUNCLOG;
    if (!buffer) return DM_RESULT_ILLEGAL_ARGUMENT;
    const DMResult result = DM_xcptnet([&] {
        if (length < kSerialNumberSize) {
            LOG_ERROR("Buffer too small for serial number");
            return DM_RESULT_BUFFER_TOO_SMALL;
        }
        // A number that is shorter than 16 bytes must not end in what the caller's buffer held.
        std::fill_n(buffer, kSerialNumberSize, 0);
        if (type == DEVICE_TYPE_HEADSET) return getHeadsetSerialNumber(buffer, length);
        if (type == DEVICE_TYPE_BASE) return getQuellGUID(buffer, length);
        LOG_WARN("Invalid device type sent");
        return DM_RESULT_NOT_SUPPORTED;
    });
    if (result == DM_RESULT_SUCCESS)
        LOG_INFO("Successfully read Serial Number for device with PID: %x. Serial Number [%s]",
                 m_device->getProductID(), printable(buffer, length).c_str());
    else
        WQAccessors::logIdentityFailure("Serial Number", m_device->getProductID(), result);
    return result;
}

DMResult BaseHostCommand2::getHeadsetSerialNumber(uint8_t* buffer, int32_t length) const {
    if (IConnectedDevice* const headset = connectedHeadset()) return headset->getSerialNumber(buffer, length);
    const DMResult result = getHeadsetQuellGUID(buffer, length);
    if (result == DM_RESULT_SUCCESS)
        LOG_INFO("Successfully read headset Serial Number for device with PID: %x. Serial Number [%s]",
                 m_device->getProductID(), printable(buffer, length).c_str());
    else
        WQAccessors::logIdentityFailure("Headset Serial Number", m_device->getProductID(), result);
    return result;
}

DMResult BaseHostCommand2::getHeadsetQuellGUID(uint8_t* buffer, int32_t& length) const {
    const DMResult result = m_wqSettings.getHeadsetQuellGUID(buffer, length);
    if (result != DM_RESULT_NOT_SUPPORTED) return result;
    return getSerialNumberThroughHidPipe(buffer, length, SERIAL_NUMBER_HEADSET_QUELL_GUID);
}

DMResult BaseHostCommand2::getProductSerialNumber(SerNumDevType type, uint8_t* buffer,
                                                  int32_t& length) const {
    FUNCLOG;
    if (type == DEVICE_TYPE_BASE) return m_wqSettings.getTattooSerialNumber(buffer, length);
    if (type != DEVICE_TYPE_HEADSET) return DM_RESULT_FAIL;
    const DMResult result = m_wqSettings.getHeadsetTattooSerialNumber(buffer, length);
    if (result != DM_RESULT_NOT_SUPPORTED) return result;
    return getSerialNumberThroughHidPipe(buffer, length, SERIAL_NUMBER_HEADSET_SERIAL_NUMBER);
}

DMResult BaseHostCommand2::getProductBuildCode(SerNumDevType type, uint8_t* buffer, int32_t& length) const {
    FUNCLOG;
    if (type == DEVICE_TYPE_BASE) return m_wqSettings.getTattooBuildCode(buffer, length);
    if (type != DEVICE_TYPE_HEADSET) return DM_RESULT_FAIL;
    const DMResult result = m_wqSettings.getHeadsetTattooBuildCode(buffer, length);
    if (result != DM_RESULT_NOT_SUPPORTED) return result;
    return getSerialNumberThroughHidPipe(buffer, length, SERIAL_NUMBER_HEADSET_BUILD_CODE);
}

DMResult BaseHostCommand2::setProductSerialNumber(SerNumDevType type, const uint8_t* data, int32_t length) {
    FUNCLOG;
    if (type == DEVICE_TYPE_BASE) return m_wqSettings.setTattooSerialNumber(data, length);
    if (type != DEVICE_TYPE_HEADSET) return DM_RESULT_FAIL;
    if (length < 0) return DM_RESULT_ILLEGAL_ARGUMENT;
    return m_wqSettings.setHeadsetTattooSerialNumber(data, static_cast<uint32_t>(length));
}

DMResult BaseHostCommand2::setProductBuildCode(SerNumDevType type, const uint8_t* data, int32_t length) {
    FUNCLOG;
    if (type == DEVICE_TYPE_BASE) return m_wqSettings.setTattooBuildCode(data, length);
    return type == DEVICE_TYPE_HEADSET ? m_wqSettings.setHeadsetTattooBuildCode(data, length)
                                       : DM_RESULT_FAIL;
}

DMResult BaseHostCommand2::requestSerialNumber(const SerialNumberType& type) const {
    FUNCLOG;
    if (static_cast<size_t>(type) >= std::size(SerialNumberVoskarCommandsMap))
        return DM_RESULT_ILLEGAL_ARGUMENT;
    const uint16_t command = SerialNumberVoskarCommandsMap[type];
    return DM_xcptnet([&] {
        uint8_t id = 0;
        m_usages.reports().getReportIdForUsage(kCommandReport, ReportTypeOutput, id);
        if (id == 0) return DM_RESULT_FAIL;
        return m_usages.reports().writeOutput(
            {id, kRequestSerialNumber, static_cast<uint8_t>(command >> 8), static_cast<uint8_t>(command)});
    });
}

DMResult BaseHostCommand2::getSerialNumberThroughHidPipe(uint8_t* buffer, int32_t& length,
                                                         SerialNumberType type) const {
    if (!m_usages.hasValue(kCommandReport, ReportTypeOutput) || !isHeadsetConferenceModeSupported())
        return DM_RESULT_NOT_SUPPORTED;
    if (length < kSerialNumberSize) return DM_RESULT_BUFFER_TOO_SMALL;
    if (!buffer) return DM_RESULT_ILLEGAL_ARGUMENT;

    if (!m_serialNumbers.get(type, buffer)) {
        if (const DMResult result = requestSerialNumber(type)) return result;
        LOG_INFO("Serial number request sent through HID pipe. Waiting for response from device...");
        if (!m_serialNumbers.get(type, buffer, kSerialNumberWait)) {
            LOG_INFO(
                "Serial number request through HID pipe failed. Device did not respond with a valid serial "
                "number within timeout period.");
            return DM_RESULT_DATA_NOT_AVAILABLE;
        }
        LOG_INFO("Serial number received successfully through HID pipe.");
    }
    length = kSerialNumberSize;
    return DM_RESULT_SUCCESS;
}

// --- The model --------------------------------------------------------------------------------------------

DMResult BaseHostCommand2::getModelID(SerNumDevType type, int32_t& id) const {
    FUNCLOG;
    id = 0;
    if (type == DEVICE_TYPE_HEADSET || m_usages.lacksValue(kModelId, ReportTypeFeature))
        return m_wqSettings.getHeadsetProductId(id);
    if (!m_usages.hasAttributes()) return DM_RESULT_NOT_SUPPORTED;
    uint32_t value = 0;
    const DMResult result = m_usages.getFeatureValue(kModelId, value);
    id = static_cast<int32_t>(value);
    return result;
}

DMResult BaseHostCommand2::getHeadsetType(HeadsetType& type) const {
    FUNCLOG;
    type = HEADSET_TYPE_UNKNOWN;
    if (m_usages.lacksValue(kHeadsetType, ReportTypeFeature)) return m_wqSettings.getHeadsetType(type);
    uint32_t value = 0;
    const DMResult result = m_usages.readValue(kHeadsetType, value);
    type = static_cast<HeadsetType>(value);
    return result;
}

// clang-format off
DMResult BaseHostCommand2::getTeamsSKU(bool& value) const             { FUNCLOG; return m_usages.readButton(kTeamsSKU, value, DM_RESULT_FAIL); }
DMResult BaseHostCommand2::getUSBTypeC(bool& value) const             { FUNCLOG; return m_usages.readButton(kUSBTypeC, value, DM_RESULT_FAIL); }
DMResult BaseHostCommand2::getHostDeviceProductId(uint32_t& id) const { FUNCLOG; return m_usages.readValue(kHostProductId, id); }
// clang-format on

DMResult BaseHostCommand2::getHostDeviceVersion(VersionType type, uint32_t& version) const {
    FUNCLOG;
    if (type != VERSION_TYPE_USB && type != VERSION_TYPE_BASE) return DM_RESULT_NOT_SUPPORTED;
    return m_usages.readValue(kHostVersion, version);
}

void BaseHostCommand2::time_tToMDY(time_t time, uint16_t* month, uint16_t* day, uint32_t* year) {
    std::tm local = {};
    char digits[9] = {};
    if (localtime_r(&time, &local)) std::strftime(digits, sizeof digits, "%Y%d%m", &local);
    *year = packDigits(digits, 4);
    *day = static_cast<uint16_t>(packDigits(digits + 4, 2));
    *month = static_cast<uint16_t>(packDigits(digits + 6, 2));
}

void BaseHostCommand2::MDYtoTime_t(time_t& time, uint16_t month, uint16_t day, uint32_t year) {
    std::tm local = {};
    local.tm_year = unpackDigits(year, 4) - 1900;
    local.tm_mon = unpackDigits(month, 2) - 1;
    local.tm_mday = unpackDigits(day, 2);
    time = std::mktime(&local);
}
