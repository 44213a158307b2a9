#include "DeviceManager/SecondGeneration/HostCommand/BaseHostCommand2.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/Usages.h"

#include <algorithm>
#include <cstring>

// Data that is more than one value, and the commands of maintenance.

using namespace SecondGenerationUsage;

namespace {

constexpr int kMostLocks = 128;

} // namespace

DMResult BaseHostCommand2::getData(CustomData kind) {
    FUNCLOG;
    return DM_xcptnet([&] {
        if (kind == CUSTOM_DATA_PASSWORD) return m_usages.reports().sendCommand(VendorReports::GetPassword);
        return kind == CUSTOM_DATA_FEATURE_LOCK ? getFeatureLock() : DM_RESULT_FAIL;
    });
}

DMResult BaseHostCommand2::setData(CustomData kind, const uint8_t* data, int32_t length) {
    FUNCLOG;
    if (length < 0 || (!data && length > 0)) return DM_RESULT_ILLEGAL_ARGUMENT;
    const VendorReports& reports = m_usages.reports();
    return DM_xcptnet([&] {
        // clang-format off
        switch (kind) {
        case CUSTOM_DATA_PASSWORD:              return reports.sendCommand(VendorReports::SetPassword, data, length);
        case CUSTOM_DATA_FEATURE_LOCK:          return setFeatureLock(data, length);
        case CUSTOM_DATA_RAW_WRITE:             return reports.writeRawData(data, length);
        case CUSTOM_DATA_RAW_READ:              return reports.readRawData(data, length);
        case CUSTOM_DATA_HEADSET_SERIAL_NUMBER: return setSerialNumber(DEVICE_TYPE_HEADSET, data, length);
        case CUSTOM_DATA_BASE_SERIAL_NUMBER:    return setSerialNumber(DEVICE_TYPE_BASE, data, length);
        case CUSTOM_DATA_HID_PIPE:              return writeRawHidPipeData(data, length);
        case CUSTOM_DATA_WQ_RECEIVED:           return setWQData(kind, data, length);
        default:                                return DM_RESULT_FAIL;
        }
        // clang-format on
    });
}

/// The answer reaches the caller through the decoder, as the feature-lock event.
DMResult BaseHostCommand2::getFeatureLock() {
    m_featureLockReads.post([this, running = m_childOperations.begin()] {
        if (m_isEnding) return;
        uint16_t ids[kMostLocks] = {};
        int count = kMostLocks;
        m_wqSettings.getFeatureLock(ids, count);
    });
    return DM_RESULT_SUCCESS;
}

/// The data are 16-bit ids in the machine's byte order. Those that the device cannot lock are dropped.
DMResult BaseHostCommand2::setFeatureLock(const uint8_t* data, int32_t length) {
    uint16_t lockable[kMostLocks] = {};
    int count = kMostLocks;
    if (m_wqSettings.getFeatureLockMask(lockable, count) != DM_RESULT_SUCCESS) return DM_RESULT_FAIL;

    std::vector<uint16_t> ids(length / sizeof(uint16_t));
    if (!ids.empty()) std::memcpy(ids.data(), data, ids.size() * sizeof(uint16_t));
    std::erase_if(ids, [&](uint16_t id) { return std::count(lockable, lockable + count, id) == 0; });
    return m_wqSettings.setFeatureLock(ids.data(), static_cast<int>(ids.size()));
}

DMResult BaseHostCommand2::setSerialNumber(SerNumDevType type, const uint8_t* data, int32_t length) {
    if (length > SerialNumberStore::kSize) {
        LOG_ERROR("Buffer too large for serial number. Max allowed is %d", SerialNumberStore::kSize);
        return DM_RESULT_FAIL;
    }
    if (length == 0) {
        LOG_ERROR("Buffer too small for serial number");
        return DM_RESULT_BUFFER_TOO_SMALL;
    }
    const bool isBase = type == DEVICE_TYPE_BASE;
    if (!isDisplayDevice()) return isBase ? setQuellGUID(data, length) : DM_RESULT_NOT_SUPPORTED;

    const VendorReports& reports = m_usages.reports();
    uint8_t id = 0;
    if (reports.getReportIdForUsage(kCommandReport, ReportTypeOutput, id)) return DM_RESULT_NOT_SUPPORTED;
    if (length > reports.getOutputReportSize() - 2) return DM_RESULT_BUFFER_TOO_SMALL;
    const uint8_t code = isBase ? VendorReports::SetBaseSerialNumber : VendorReports::SetHeadsetSerialNumber;
    return reports.writeOutput({id, code}, data, length);
}

DMResult BaseHostCommand2::writeRawHidPipeData(const uint8_t* data, int32_t length) {
    const VendorReports& reports = m_usages.reports();
    const int32_t room = reports.getOutputReportSize() - 1;
    if (length > room) {
        LOG_ERROR("Data buffer too large. Max allowed is %d", room);
        return DM_RESULT_BUFFER_TOO_SMALL;
    }
    uint8_t id = 0;
    reports.getReportIdForUsage(kCommandReport, ReportTypeOutput, id);
    return id == 0 ? DM_RESULT_BUFFER_TOO_SMALL : reports.writeOutput({id}, data, length);
}

// --- Maintenance ------------------------------------------------------------------------------------------

DMResult BaseHostCommand2::setDFULock(bool lock) {
    FUNCLOG;
    return m_usages.hasAttributes() ? m_usages.sendSwitch(kDFULock, lock) : DM_RESULT_NOT_SUPPORTED;
}

// A device may restart at the press in each of the three commands below, so the release does not count for
// the result.

DMResult BaseHostCommand2::setHostDeviceDFUMode() {
    FUNCLOG;
    return m_usages.pulse(kHostDFUMode).pressed;
}

DMResult BaseHostCommand2::restoreDefaultSettings() {
    FUNCLOG;
    if (m_usages.lacksButton(kRestoreDefaults, ReportTypeOutput))
        return m_wqSettings.restoreDefaultSettings();
    return m_usages.pulse(kRestoreDefaults).pressed;
}

bool BaseHostCommand2::canRestoreDefaults() {
    bool can = m_usages.hasButton(kRestoreDefaults, ReportTypeOutput);
    if (!can) m_wqSettings.canRestoreDefaultsX(can, {});
    return can;
}

DMResult BaseHostCommand2::corruptDevice() {
    FUNCLOG;
    return m_usages.pulse(kCorruptDevice).pressed;
}
