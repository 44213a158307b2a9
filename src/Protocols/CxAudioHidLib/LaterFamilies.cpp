#include "Protocols/CxAudioHidLib/LaterFamilies.h"

#include "Protocols/CxAudioHidLib/Log.h"
#include "Protocols/CxAudioHidLib/Utils.h"

#include <vector>

namespace CxAudio {

CxAudioHidDev2077x::CxAudioHidDev2077x(const _HID_DEV_INFO& info) {
    Initialize(CXHID_DEVTYPE_CX2077x, info);
    AutoConfigure();
    LogNumber(LogLevel::kConnection, "CX2077x: EEPROM I/O maximal payload size", eepromInfo().MaxPayload);
}

Status CxAudioHidDev2077x::AutoConfigure() {
    _HID_DEV_VERSION firmware;
    CX_TRY(DeviceGetFirmwareVersion(&firmware));
    if (firmware >= _HID_DEV_VERSION{0, 0x15}) {
        m_Generation = kFirmware15;
    } else if (firmware >= _HID_DEV_VERSION{0, 0x07}) {
        m_Generation = kFirmware07;
        PropertySet(PropFamilyAddr27, 0x153A);
    }
    CX_TRY(CxAudioHidDevice::AutoConfigure());

    // The middle generation takes full reports only with a patch.
    bool takesFullPayload = m_Generation == kFirmware15;
    if (m_Generation == kFirmware07 && has(PropPatchPresent)) {
        uint8_t sign[3];
        CX_TRY(readEeprom(Eeprom::kPatchSign, sign));
        takesFullPayload = sign[0] == 'P' && (sign[1] != 0 || sign[2] != 0);
    }
    if (takesFullPayload && has(PropEepromPayloadAccepted)) eepromInfo().MaxPayload = kFullPayload;
    return Status::Ok;
}

Status CxAudioHidDev2077x::DeviceGetChipCode(uint32_t* code) {
    return readChipCode(code, 20770, [](uint32_t id) {
        constexpr uint32_t kCodes[] = {31021, 20771, 20772, 20773, 20774, 20775, 20776, 31022, 20778};
        return id < std::size(kCodes) ? kCodes[id] : 20770;
    });
}

Status CxAudioHidDev2077x::DeviceGetChipVersion(uint8_t* version) {
    CX_TRY(CheckAndZeroBuffer(version, 1, 1));
    *version = m_Generation;
    return Status::Ok;
}

void CxAudioHidDev2085x::configureAs(DeviceType type, const _HID_DEV_INFO& info) {
    Initialize(type, info);
    if (CxAudioHidDevice::AutoConfigure() == Status::Ok) eepromInfo().MaxPayload = kFullPayload;
    m_bIsSoftwareResetSupported |= type != CXHID_DEVTYPE_CX2085x;
}

Status CxAudioHidDev2085x::DeviceGetChipCode(uint32_t* code) {
    return readChipCode(code, 20850);
}

Status CxAudioHidDev2089x::DeviceGetChipCode(uint32_t* code) {
    return readChipCode(code, 20000, [](uint32_t id) {
        if (id >= 18 && id <= 24) return 20594 + id;
        return id >= 146 && id <= 153 ? 20746 + id : 20000 + id;
    });
}

Status CxAudioHidDev2098x::DeviceGetChipCode(uint32_t* code) {
    return readChipCode(code, 20980);
}

Status CxAudioHidDev2098x::StartMonitorButtonReportThread(InputReportCallback callback) {
    constexpr uint8_t kButtonReport = 1;
    return SetInputReportCallbackRoutine(kButtonReport, callback) ? Status::Ok : Status::InvalidParameter;
}

CxAudioHidDev2198x::CxAudioHidDev2198x(const _HID_DEV_INFO& info) {
    configureAs(CXHID_DEVTYPE_CX2198x, info);
    DeviceGetDescriptionString(m_Description, sizeof m_Description);
}

Status CxAudioHidDev2198x::DeviceGetChipCode(uint32_t* code) {
    return readChipCode(code, 21980);
}

Status CxAudioHidDev2198x::DeviceReset() {
    LogMessage(LogLevel::kWarning, m_bIsSoftwareResetSupported ? "soft reset command is sent \n"
                                                               : "soft reset not implemented \n");
    return CxAudioHidDev2098x::DeviceReset();
}

Status CxAudioHidDev2198x::DeviceDisableAudioInterface() {
    constexpr uint32_t kNoAudioBit = 6;
    LogMessage(LogLevel::kWarning, " disable audio command is sent \n");
    RegisterSetBit(kControlRegister, kNoAudioBit);
    return Status::Ok;
}

Status CxAudioHidDev2198x::SetGPIOCCPin(bool level) {
    constexpr uint8_t kPinReport = 0x10;
    if (!isCustomerBuild(m_Description)) return Status::InvalidOperation;
    std::vector<uint8_t> report = {kPinReport, !level};
    if (m_DevInfo[0].OutputReportLength < report.size()) return Status::InvalidConfiguration;
    report.resize(m_DevInfo[0].OutputReportLength);
    return WriteOutputReport(report.data(), report.size(), nullptr);
}

} // namespace CxAudio
