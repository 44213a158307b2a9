// The sign-on at the base, and the requests that the base answers with a report of its own.

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Families/Gorvath/VessaCommand.h"

#include <algorithm>
#include <chrono>
#include <iterator>
#include <vector>

using namespace std::chrono_literals;

namespace {

constexpr auto kReadyTimeout = 5s;
constexpr uint8_t kSettingsReport = 0x03;
constexpr uint8_t kI2CReport = 0x0A;

enum SettingsCode : uint8_t {
    SetPassword = 0x10,
    GetPassword = 0x11,
    SetFeatureLock = 0x15,
    GetFeatureLock = 0x16,
};

std::vector<uint8_t> settingsReport(SettingsCode code, const uint8_t* data, int32_t length) {
    std::vector<uint8_t> report{kSettingsReport, code, static_cast<uint8_t>(length)};
    std::copy_n(data, length, std::back_inserter(report));
    return report;
}

} // namespace

// ---- Sign-on

DMResult VessaCommand::registerCommand(RegistrationType type) {
    FUNCLOG;
    m_registration = type;
    return DM_xcptnet([&] {
        switch (type) {
        case REGISTRATION_SIGNON:
            return SetSignOn(true);
        case REGISTRATION_EXCLUSIVE:
        case REGISTRATION_EXSIGN:
        case REGISTRATION_EXSIGNCM:
            return SetSignOnExclusive(true);
        case REGISTRATION_SIGNOFF:
            return SetSignOnExclusive(false);
        case REGISTRATION_ATTACH: {
            const DMResult result = sendDevVerReq();
            getData(CUSTOM_DATA_PASSWORD);
            return result;
        }
        case REGISTRATION_DETACH:
            return DM_RESULT_SUCCESS;
        case REGISTRATION_DETACH_SIGNOFF:
            return InitSignOnExclusive(false);
        default:
            return DM_RESULT_FAIL;
        }
    });
}

DMResult VessaCommand::SetSignOn(bool on) {
    FUNCLOG;
    if (m_dfuMode) return DM_RESULT_FAIL;
    if (const DMResult result = m_features.writeButton(VendorUsage::kVessaReady, false)) return result;
    if (!on) return DM_RESULT_SUCCESS;
    if (const DMResult result = waitUntilReady()) return result;
    if (const DMResult result = setOutputUsage(VendorUsage::kSignOn, true)) return result;
    sendDevVerReq();
    return DM_RESULT_SUCCESS;
}

/// `SetSignOn` has cleared the ready flag. The base sets it again as soon as it accepts commands.
DMResult VessaCommand::waitUntilReady() {
    const Platform::TimePoint deadline = Platform::now() + kReadyTimeout;
    while (Platform::now() < deadline) {
        bool ready = false;
        if (const DMResult result = m_features.readButton(VendorUsage::kVessaReady, ready)) return result;
        if (ready) return DM_RESULT_SUCCESS;
    }
    return DM_RESULT_FAIL;
}

DMResult VessaCommand::SetSignOnExclusive(bool on) {
    FUNCLOG;
    const DMResult result = SetSignOn(on);
    return result == DM_RESULT_SUCCESS ? setOutputUsage(VendorUsage::kExclusive, on) : result;
}

DMResult VessaCommand::InitSignOnExclusive(bool on) {
    FUNCLOG;
    const DMResult result = setOutputUsage(VendorUsage::kSignOn, on);
    return result == DM_RESULT_SUCCESS ? setOutputUsage(VendorUsage::kExclusive, on) : result;
}

// ---- Requests; the answers come as events

DMResult VessaCommand::sendDevVerReq() {
    FUNCLOG;
    return pulse(VendorUsage::kVersionRequest);
}

DMResult VessaCommand::sendVersionRequest() {
    FUNCLOG;
    return DM_xcptnet([&] { return sendDevVerReq(); });
}

void VessaCommand::getDeviceState() {
    FUNCLOG;
    DM_xcptnet([&] { return setOutputUsage(VendorUsage::kDeviceState, true); });
}

void VessaCommand::ResetDeviceStateRequest() {
    FUNCLOG;
    DM_xcptnet([&] { return setOutputUsage(VendorUsage::kDeviceState, false); });
}

DMResult VessaCommand::getData(CustomData kind) {
    FUNCLOG;
    return DM_xcptnet([&] {
        switch (kind) {
        case CUSTOM_DATA_PASSWORD:
            return WriteOutput({kSettingsReport, GetPassword});
        case CUSTOM_DATA_FEATURE_LOCK:
            return WriteOutput({kSettingsReport, GetFeatureLock});
        default:
            return DM_RESULT_ILLEGAL_ARGUMENT;
        }
    });
}

DMResult VessaCommand::setData(CustomData kind, const uint8_t* data, int32_t length) {
    FUNCLOG;
    return DM_xcptnet([&] {
        if (kind == CUSTOM_DATA_CUSTOM_PULSE) return pulse(VendorUsage::kVessaCustomPulse);
        if (!data || length < 0) return DM_RESULT_ILLEGAL_ARGUMENT;
        // clang-format off
        switch (kind) {
        case CUSTOM_DATA_PASSWORD:          return WriteOutput(settingsReport(SetPassword, data, length));
        case CUSTOM_DATA_FEATURE_LOCK:      return WriteOutput(settingsReport(SetFeatureLock, data, length));
        case CUSTOM_DATA_RAW_WRITE:         return WriteOutput({data, data + length});
        case CUSTOM_DATA_RAW_READ:          return ReadRawData(data, length);
        case CUSTOM_DATA_RAW_OUTPUT_REPORT: return WriteRawOutput(data, length);
        default:                            return DM_RESULT_ILLEGAL_ARGUMENT;
        }
        // clang-format on
    });
}

/// `data` holds two bytes: the id and the length of the report to read.
DMResult VessaCommand::ReadRawData(const uint8_t* data, int32_t length) {
    FUNCLOG;
    if (length < 2 || data[1] == 0) return DM_RESULT_FAIL;
    std::vector<uint8_t> report(data[1]);
    report[0] = data[0];
    return ReadInputCT(report.data(), static_cast<int32_t>(report.size()));
}

// ---- Switches

void VessaCommand::SetPasswordState(bool isProtected) {
    FUNCLOG;
    // Every object of the device hears of the password, and writing takes the device a while.
    const auto lock = m_features.lock();
    bool current = !isProtected;
    readButton(VendorUsage::kPasswordProtected, current);
    if (current != isProtected) writeButton(VendorUsage::kPasswordProtected, isProtected);
}

DMResult VessaCommand::isPasswordProtected(bool& on) const {
    FUNCLOG;
    return readButton(VendorUsage::kPasswordProtected, on);
}

DMResult VessaCommand::setI2CEnabled(bool on) {
    FUNCLOG;
    return DM_xcptnet([&] { return WriteOutput({kI2CReport, static_cast<uint8_t>(on ? 0 : 1)}); });
}
