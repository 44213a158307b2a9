#include "DeviceManager/FirstGeneration/BaseHostCommand.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Common/VendorReports.h"

/// Data that is more than one usage: it travels in whole reports. The command report carries usage 0x30: its
/// id, a command code and the data.

namespace {

using enum VendorReports::Command;

/// The codes that only this generation has.
enum CommandCode : uint8_t {
    SetFeatureLock = 0x15,
    GetFeatureLock = 0x16,
    GetBaseSerialNumber = 'P',
    GetHeadsetSerialNumber = 'R',
};

uint8_t forDevice(SerNumDevType type, uint8_t base, uint8_t headset) {
    return type == DEVICE_TYPE_BASE ? base : type == DEVICE_TYPE_HEADSET ? headset : 0;
}

} // namespace

DMResult BaseHostCommand::getData(CustomData kind) {
    FUNCLOG;
    return DM_xcptnet([&] {
        switch (kind) {
        case CUSTOM_DATA_PASSWORD:
            return getPassword();
        case CUSTOM_DATA_FEATURE_LOCK:
            return getFeatureLock();
        default:
            return DM_RESULT_FAIL;
        }
    });
}

DMResult BaseHostCommand::setData(CustomData kind, const uint8_t* data, int32_t length) {
    FUNCLOG;
    if (!data) return DM_RESULT_ILLEGAL_ARGUMENT;
    return DM_xcptnet([&] {
        // clang-format off
        switch (kind) {
        case CUSTOM_DATA_PASSWORD:              return setPassword(data, length);
        case CUSTOM_DATA_FEATURE_LOCK:          return setFeatureLock(data, length);
        case CUSTOM_DATA_RAW_WRITE:             return writeRawData(data, length);
        case CUSTOM_DATA_RAW_READ:              return readRawData(data, length);
        case CUSTOM_DATA_HEADSET_SERIAL_NUMBER: return setSerialNumber(DEVICE_TYPE_HEADSET, data, length);
        case CUSTOM_DATA_BASE_SERIAL_NUMBER:    return setSerialNumber(DEVICE_TYPE_BASE, data, length);
        case CUSTOM_DATA_HID_PIPE:              return writeRawHidPipeData(data, length);
        default:                                return DM_RESULT_FAIL;
        }
        // clang-format on
    });
}

DMResult BaseHostCommand::getPassword() {
    return sendCommand(GetPassword, nullptr, 0);
}
DMResult BaseHostCommand::getFeatureLock() {
    return sendCommand(GetFeatureLock, nullptr, 0);
}

DMResult BaseHostCommand::setPassword(const uint8_t* data, int32_t length) {
    return length < 1 ? DM_RESULT_ILLEGAL_ARGUMENT : sendCommand(SetPassword, data, length);
}

DMResult BaseHostCommand::setFeatureLock(const uint8_t* data, int32_t length) {
    return length < 1 ? DM_RESULT_ILLEGAL_ARGUMENT : sendCommand(SetFeatureLock, data, length);
}

DMResult BaseHostCommand::sendCommand(uint8_t code, const uint8_t* data, int32_t length) {
    const VendorReports reports(m_attributes, kVendorPage);
    return data ? reports.sendCommand(code, data, length) : reports.sendCommand(code);
}

DMResult BaseHostCommand::requestSerialNumber(SerNumDevType type) {
    FUNCLOG;
    uint8_t id = 0;
    const DMResult found = getReportIdForUsage(VendorUsage::kCommandReport, ReportTypeOutput, id);
    if (found != DM_RESULT_SUCCESS) return found == DM_RESULT_NOT_FOUND ? DM_RESULT_NOT_SUPPORTED : found;
    const int32_t size = getOutputReportSize();
    if (size < 2) return DM_RESULT_SUCCESS;
    return VendorReports(m_attributes, kVendorPage)
        .writeOutput({id, forDevice(type, GetBaseSerialNumber, GetHeadsetSerialNumber)});
}

DMResult BaseHostCommand::setSerialNumber(SerNumDevType type, const uint8_t* data, int32_t length) {
    FUNCLOG;
    if (length == 0) {
        LOG_ERROR("Buffer too small for serial number");
        return DM_RESULT_FAIL;
    }
    if (length < 0 || length > kSerialNumberSize) {
        LOG_ERROR("Buffer too large for serial number. Max allowed is %d", kSerialNumberSize);
        return DM_RESULT_FAIL;
    }
    uint8_t id = 0;
    if (getReportIdForUsage(VendorUsage::kCommandReport, ReportTypeOutput, id) != DM_RESULT_SUCCESS)
        return DM_RESULT_FAIL;
    const int32_t size = getOutputReportSize();
    if (length > size - 2) {
        LOG_ERROR("Buffer too large to fit into report. Max allowed is %d", size - 2);
        return DM_RESULT_FAIL;
    }
    const uint8_t code = forDevice(type, SetBaseSerialNumber, SetHeadsetSerialNumber);
    return VendorReports(m_attributes, kVendorPage).writeOutput({id, code}, data, length);
}

DMResult BaseHostCommand::writeRawData(const uint8_t* data, int32_t length) {
    FUNCLOG;
    if (length < 1) return DM_RESULT_ILLEGAL_ARGUMENT;
    return VendorReports(m_attributes, kVendorPage).writeRawData(data, length);
}

DMResult BaseHostCommand::writeRawHidPipeData(const uint8_t* data, int32_t length) {
    FUNCLOG;
    if (length < 1) return DM_RESULT_ILLEGAL_ARGUMENT;
    const int32_t size = getOutputReportSize();
    if (length >= size) {
        LOG_ERROR("Data buffer too large. Max allowed is %d", size - 1);
        return DM_RESULT_BUFFER_TOO_SMALL;
    }
    uint8_t id = 0;
    if (const DMResult result = getReportIdForUsage(VendorUsage::kCommandReport, ReportTypeOutput, id))
        return result;
    return VendorReports(m_attributes, kVendorPage).writeOutput({id}, data, length);
}

DMResult BaseHostCommand::readRawData(const uint8_t* data, int32_t length) {
    FUNCLOG;
    return VendorReports(m_attributes, kVendorPage).readRawData(data, length);
}

DMResult BaseHostCommand::corruptDevice() {
    FUNCLOG;
    return DM_xcptnet([&] { return sendOnce(VendorUsage::kCorruptDevice); });
}
