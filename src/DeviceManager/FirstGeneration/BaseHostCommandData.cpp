#include "DeviceManager/FirstGeneration/BaseHostCommand.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/Usages.h"

#include <algorithm>

/// Data that is more than one usage: it travels in whole reports. The command report carries usage 0x30: its
/// id, a command code and the data.

namespace {

enum CommandCode : uint8_t {
    SetPassword = 0x10,
    GetPassword = 0x11,
    SetFeatureLock = 0x15,
    GetFeatureLock = 0x16,
    GetBaseSerialNumber = 'P',
    SetBaseSerialNumber = 'Q',
    GetHeadsetSerialNumber = 'R',
    SetHeadsetSerialNumber = 'S',
};

uint8_t forDevice(SerNumDevType type, CommandCode base, CommandCode headset) {
    return type == DEVICE_TYPE_BASE ? base : type == DEVICE_TYPE_HEADSET ? headset : 0;
}

/// A report of `size` bytes, the rest zero: id, code, data.
std::vector<uint8_t> makeReport(int32_t size, std::initializer_list<uint8_t> head,
                                const uint8_t* data = nullptr, int32_t length = 0) {
    std::vector<uint8_t> report(size);
    const auto end = std::copy(head.begin(), head.end(), report.begin());
    if (data) std::copy_n(data, length, end);
    return report;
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
    const int32_t size = getOutputReportSize();
    if (data && length > size - 3) {
        LOG_ERROR("Password buffer too large. Max allowed is %d", size - 3);
        return DM_RESULT_FAIL;
    }
    if (size < 2) return DM_RESULT_FAIL;
    // These commands go out under the id of the input report that brings the answer; without one it is 0.
    uint8_t id = 0;
    getReportIdForUsage(VendorUsage::kCommandReport, ReportTypeInput, id);
    if (!data) return writeOutput(makeReport(size, {id, code}));
    return writeOutput(makeReport(size, {id, code, static_cast<uint8_t>(length)}, data, length));
}

DMResult BaseHostCommand::requestSerialNumber(SerNumDevType type) {
    FUNCLOG;
    uint8_t id = 0;
    const DMResult found = getReportIdForUsage(VendorUsage::kCommandReport, ReportTypeOutput, id);
    if (found != DM_RESULT_SUCCESS) return found == DM_RESULT_NOT_FOUND ? DM_RESULT_NOT_SUPPORTED : found;
    const int32_t size = getOutputReportSize();
    if (size < 2) return DM_RESULT_SUCCESS;
    return writeOutput(makeReport(size, {id, forDevice(type, GetBaseSerialNumber, GetHeadsetSerialNumber)}));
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
    return writeOutput(makeReport(size, {id, code}, data, length));
}

DMResult BaseHostCommand::writeRawData(const uint8_t* data, int32_t length) {
    FUNCLOG;
    if (length < 1) return DM_RESULT_ILLEGAL_ARGUMENT;
    const int32_t size = getOutputReportSize();
    if (length > size) {
        LOG_ERROR("DataBuffer too large: %d", size);
        return DM_RESULT_FAIL;
    }
    return writeOutput(makeReport(size, {}, data, length));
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
    return writeOutput(makeReport(size, {id}, data, length));
}

DMResult BaseHostCommand::readRawData(const uint8_t* data, int32_t length) {
    FUNCLOG;
    if (length <= 1) {
        LOG_ERROR("Data buffer length not provided: %d", length);
        return DM_RESULT_ILLEGAL_ARGUMENT;
    }
    if (data[1] == 0) {
        LOG_ERROR("Invalid Buffer Length: %d", data[1]);
        return DM_RESULT_ILLEGAL_ARGUMENT;
    }
    if (!hasAttributes(__PRETTY_FUNCTION__)) return DM_RESULT_FAIL;
    const UsagePtr input = deviceUsage(ReportTypeInput);
    std::vector<uint8_t> report = makeReport(data[1], {data[0]});
    return input ? input->ReadInput(report.data(), static_cast<int>(report.size())) : DM_RESULT_FAIL;
}

DMResult BaseHostCommand::corruptDevice() {
    FUNCLOG;
    return DM_xcptnet([&] { return sendOnce(VendorUsage::kCorruptDevice); });
}
