#include "Protocols/CxAudioHidLib/Flash/CxAudioHidDev20805.h"

#include "Protocols/CxAudioHidLib/Flash/FlashUpdate.h"
#include "Protocols/CxAudioHidLib/Log.h"
#include "Protocols/CxAudioHidLib/Utils.h"

#include <algorithm>
#include <cstring>

namespace CxAudio {
namespace {

constexpr uint32_t kChipCode = 20805;
constexpr uint32_t kNewestRom = 2;
constexpr uint32_t kChipCodeTextSize = 13;
constexpr uint8_t kButtonReportId = 2;

/// A firmware that lets this word be read can also reset the chip.
constexpr uint32_t kResetProbeAddress = 0x3F912;
constexpr uint32_t kFirstKeyAddress = 0x3F01C;
constexpr uint32_t kSecondKeyAddress = 0x3F01E;

enum VersionKind : uint32_t { kFirmwareVersion, kChipCodeVersion };
enum SerialNumberStep : uint32_t { kStartSerial = 1, kCommitSerial, kEraseSerial, kQuerySerial = 5 };

// The serial number is a USB string descriptor: its length, its type, then the text.
constexpr uint32_t kSerialNumberString = 3;
constexpr uint8_t kStringDescriptorType = 3;
constexpr uint32_t kDescriptorHead = 2;
constexpr uint32_t kReplyBytes = sizeof CAPE_FW_FULL_COMMAND::data;
constexpr uint32_t kStringBytesPerCommand = kReplyBytes - 2 * sizeof(uint32_t);
constexpr uint32_t kFirstStringPart = 32;

} // namespace

CxAudioHidDev20805::CxAudioHidDev20805(const _HID_DEV_INFO& info)
    : m_tunnel(*this, m_channel, [this](const _MEMOP_FEEDBACK& feedback) {
          return !m_IOCallback || m_IOCallback(m_CallbackContext, 1, &feedback) == 0;
      }) {
    Initialize(CXHID_DEVTYPE_CX20805, info);
    AutoConfigure();
}

CxAudioHidDev20805::~CxAudioHidDev20805() {
    if (m_flash.isOpen()) m_flash.SpimemClose();
}

void CxAudioHidDev20805::AutoConfigure() {
    const CommandChannel::Quiet quiet(m_channel);
    m_tunnel.probe();
    m_EepromSize = m_flash.probe();
    PropertySet(PropEepromDetected, 1);
    uint32_t word = 0;
    m_bIsSoftwareResetSupported =
        MemoryReadDword(CXHID_MEMTYPE_REGISTERS, kResetProbeAddress, &word) == Status::Ok;
}

void* CxAudioHidDev20805::QueryInterface(const char* name) {
    void* facet = offer<ICxAudioHidDevIO>(name, &m_channel);
    if (!facet) facet = offer<ICxAudioHidDevSendCmd>(name, &m_channel);
    if (!facet && m_tunnel.isAvailable()) facet = offer<ICxAudioHidDevI2C>(name, &m_tunnel);
    if (!facet && m_flash.isAvailable()) facet = offer<ICxAudioHidDevSpimem>(name, &m_flash);
    if (!facet && m_flash.isAvailable()) facet = offer<ICxAudioHidDevSfs>(name, &m_files);
    return facet ? facet : CxAudioHidDevice::QueryInterface(name);
}

// Versions and texts

Status CxAudioHidDev20805::askVersion(uint32_t kind, _HID_DEV_VERSION& words) {
    const auto answer = m_channel.ask(CommandId::FirmwareVersion, {kind, 0, 0, 0});
    CX_TRY(answer.status);
    if (answer.reply.num_32b_words != 4) return Status::DeviceReadError;
    const auto& data = answer.reply.data;
    words = {data[0], data[1], data[2], data[3]};
    return Status::Ok;
}

Status CxAudioHidDev20805::DeviceGetFirmwareVersion(_HID_DEV_VERSION* version) {
    CX_TRY(CheckAndZeroBuffer(version, sizeof *version, sizeof *version));
    return askVersion(kFirmwareVersion, *version);
}

Status CxAudioHidDev20805::DeviceGetFirmwareVersionString(char* buffer, uint32_t length) {
    _HID_DEV_VERSION version;
    CX_TRY(m_Cx2070x ? m_Cx2070x->DeviceGetFirmwareVersionCx2070x(&version)
                     : DeviceGetFirmwareVersion(&version));
    return ConvertFirmwareVersionToString(buffer, length, version, false);
}

Status CxAudioHidDev20805::DeviceGetRomVersionString(char* buffer, uint32_t length) {
    _HID_DEV_VERSION version;
    CX_TRY(DeviceGetFirmwareVersion(&version));
    return ConvertFirmwareVersionToString(buffer, length, {.Major = std::min(version.Major, kNewestRom)},
                                          false);
}

Status CxAudioHidDev20805::DeviceGetPatchVersion(_HID_DEV_VERSION* version) {
    return CheckAndZeroBuffer(version, sizeof *version, sizeof *version);
}

Status CxAudioHidDev20805::DeviceGetPatchVersionString(char* buffer, uint32_t length) {
    _HID_DEV_VERSION version;
    if (m_Cx2070x) CX_TRY(m_Cx2070x->DeviceGetPatchVersionCx2070x(&version));
    return ConvertPatchVersionToString(buffer, length, version);
}

Status CxAudioHidDev20805::DeviceGetChipCode(uint32_t* code) {
    if (!code) return Status::InvalidBuffer;
    *code = kChipCode;
    LogMessage(LogLevel::kNote, "try to get the chip code \n");
    _HID_DEV_VERSION words;
    CX_TRY(askVersion(kChipCodeVersion, words));
    *code = words.Major;
    return Status::Ok;
}

Status CxAudioHidDev20805::DeviceGetChipCodeString(char* buffer, uint32_t length) {
    uint32_t code = 0;
    CX_TRY(DeviceGetChipCode(&code));
    CX_TRY(CheckAndZeroBuffer(buffer, length, kChipCodeTextSize));
    return DeviceCopyString(buffer, length, "CX208xx");
}

Status CxAudioHidDev20805::DeviceGetChipVersion(uint8_t* version) {
    constexpr uint8_t kByFirmware[] = {0, 0xA0, 0xB0, 0xA0};
    CX_TRY(CheckAndZeroBuffer(version, sizeof *version, sizeof *version));
    _HID_DEV_VERSION firmware;
    CX_TRY(DeviceGetFirmwareVersion(&firmware));
    *version = firmware.Major < std::size(kByFirmware) ? kByFirmware[firmware.Major] : 0;
    return Status::Ok;
}

Status CxAudioHidDev20805::DeviceGetDescriptionString(char* buffer, uint32_t length) {
    return m_Cx2070x ? m_Cx2070x->DeviceGetDescriptionCx2070x(buffer, length)
                     : DeviceCopyString(buffer, length, "");
}

Status CxAudioHidDev20805::DeviceGetProductString(char* buffer, uint32_t length) {
    return m_Cx2070x ? m_Cx2070x->DeviceGetProductStringCx2070x(buffer, length)
                     : CxAudioHidDevice::DeviceGetProductString(buffer, length);
}

Status CxAudioHidDev20805::DeviceGetCRCValue(uint32_t* first, uint32_t* second) {
    if (!first || !second) return Status::InvalidBuffer;
    m_channel.get(CommandId::Crc, {1}, first);
    const auto answer = m_channel.ask(CommandId::Crc, {2});
    if (answer.status == Status::Ok) *second = answer.reply.data[0];
    return answer.code == ReturnCode::kNoSecondCrc ? Status::Ok : answer.status;
}

Status CxAudioHidDev20805::DeviceGetActivePartition(uint8_t* partition) {
    return m_channel.get(CommandId::ActivePartition, {0}, partition);
}

Status CxAudioHidDev20805::GetDeviceLockStatus(uint32_t* value) {
    return m_channel.get(CommandId::GetLock, {0}, value);
}

Status CxAudioHidDev20805::SetDeviceLockStatus(uint32_t) {
    CX_TRY(m_channel.send(CommandId::SetLock, {'L', 'o', 'c', 'k'}));
    return m_channel.send(CommandId::SetLock, {1, 1, 0, 0});
}

Status CxAudioHidDev20805::StartMonitorButtonReportThread(InputReportCallback callback) {
    return SetInputReportCallbackRoutine(kButtonReportId, callback) ? Status::Ok : Status::InvalidParameter;
}

// The flash and the second chip

Status CxAudioHidDev20805::EepromRead(uint32_t address, uint32_t count, void* buffer, uint32_t length,
                                      _MEMOP_FEEDBACK* feedback) {
    return m_flash.SpimemRead(address, count, buffer, length, feedback);
}

Status CxAudioHidDev20805::EepromWrite(uint32_t address, uint32_t count, const void* buffer, uint32_t length,
                                       _MEMOP_FEEDBACK* feedback) {
    return m_flash.SpimemWrite(address, count, buffer, length, feedback);
}

bool CxAudioHidDev20805::IsMemoryWritable(MemoryType type) {
    return type == CXHID_MEMTYPE_EEPROM && m_flash.isAvailable();
}

Status CxAudioHidDev20805::EepromPrepareForPatch() {
    CX_TRY(FirmwareStreamerAppReset());
    LogMessage(LogLevel::kFileSystem, "EepromPrepareForPatch: Reset streamer app");
    return Status::Ok;
}

Status CxAudioHidDev20805::EepromPatch(uint32_t options, const char* path, void* feedback) {
    const UpdateProgress progress = [this](uint32_t bytesDone) {
        return !m_PatchCallback || m_PatchCallback(m_CallbackContext, bytesDone, nullptr) == 0;
    };
    const char* const file = path ? path : "";
    return isHidFile(file) ? updateFromHidFile(m_channel, file, progress)
                           : updateFromImage(*this, m_flash, options, file, feedback, progress);
}

bool CxAudioHidDev20805::IsSecondaryCx2070xDeviceConnected() {
    if (!m_Cx2070x) m_Cx2070x = SecondaryChip::EnumerateSecondaryCx2070xDevice(m_tunnel);
    return m_Cx2070x != nullptr;
}

Status CxAudioHidDev20805::Cx2070xEepromPatch(uint32_t options, const char* path, void* feedback) {
    CX_TRY(CxUtilsCheckPreConditions(
        {{!IsSecondaryCx2070xDeviceConnected(), Status::DeviceNotFound},
         {!(options & (PatchOption::kWrite | PatchOption::kVerify)), Status::InvalidOperation},
         {!path, Status::InvalidPatchFile}}));
    CX_TRY(EepromPrepareForPatch());
    return m_Cx2070x->patchEeprom(options, path, feedback, m_CallbackContext, m_PatchCallback);
}

// The serial number

Status CxAudioHidDev20805::SetUSBString(uint32_t offset, const uint8_t* bytes, uint32_t length) {
    CAPE_FW_FULL_COMMAND command = makeCommand(CommandId::SetUsbString, {kSerialNumberString, offset});
    std::memcpy(command.data.data() + command.num_32b_words, bytes, length);
    // For this command the firmware takes the count as a number of 16-bit characters.
    command.num_32b_words += (length + 1) / 2;
    return m_channel.ask(command).status;
}

Status CxAudioHidDev20805::GetUSBString(uint32_t offset, uint32_t length, uint8_t* destination) {
    const auto answer = m_channel.ask(CommandId::GetUsbString, {kSerialNumberString, offset, length});
    CX_TRY(answer.status);
    // In this reply `num_32b_words` counts bytes, not words.
    std::memcpy(destination, answer.reply.data.data(),
                std::min<uint32_t>(answer.reply.num_32b_words, kReplyBytes));
    return Status::Ok;
}

Status CxAudioHidDev20805::EepromReadSerialNumber(void* buffer, uint32_t length) {
    CX_TRY(CheckAndZeroBuffer(buffer, length, 1));
    uint8_t descriptor[UINT8_MAX + kReplyBytes] = {};
    CX_TRY(GetUSBString(0, 0, descriptor));
    const uint32_t size = descriptor[0];
    for (uint32_t offset = 0; offset < size; offset += kReplyBytes)
        CX_TRY(GetUSBString(offset, std::min(kReplyBytes, size - offset), descriptor + offset));
    if (size > kDescriptorHead)
        std::memcpy(buffer, descriptor + kDescriptorHead, std::min(size - kDescriptorHead, length));
    return Status::Ok;
}

Status CxAudioHidDev20805::EepromWriteSerialNumber(const void* serial, uint32_t length, const __S37_FILE*) {
    uint8_t descriptor[kFirstStringPart + kStringBytesPerCommand];
    if (!serial || length == 0) return Status::InvalidSerial;
    if (length > sizeof descriptor - kDescriptorHead) return Status::SerialTooLong;
    const uint32_t size = length + kDescriptorHead;
    descriptor[0] = static_cast<uint8_t>(size);
    descriptor[1] = kStringDescriptorType;
    std::memcpy(descriptor + kDescriptorHead, serial, length);

    CX_TRY(SetSerialNumber(kStartSerial));
    const uint32_t firstPart = size > kStringBytesPerCommand ? kFirstStringPart : size;
    CX_TRY(SetUSBString(0, descriptor, firstPart));
    if (firstPart < size)
        CX_TRY(SetUSBString(firstPart / sizeof(uint32_t), descriptor + firstPart, size - firstPart));
    return SetSerialNumber(kCommitSerial);
}

Status CxAudioHidDev20805::EepromEraseSerialNumber() {
    return SetSerialNumber(kEraseSerial);
}

Status CxAudioHidDev20805::SetSerialNumber(uint32_t value) {
    return m_channel.send(CommandId::SetSerialNumber, {value});
}

Status CxAudioHidDev20805::GetSerialNumber(uint32_t* value) {
    return m_channel.get(CommandId::GetSerialNumber, {kQuerySerial}, value);
}

// Resets and memory words

bool CxAudioHidDev20805::IsSoftwareResetSupported() {
    m_bIsSoftwareResetSupported = m_channel.send(CommandId::CanResetMcu) == Status::Ok;
    return m_bIsSoftwareResetSupported;
}

Status CxAudioHidDev20805::DeviceReset() {
    if (!m_bIsSoftwareResetSupported) {
        LogMessage(LogLevel::kNote, "CxAudioHidDev20805::DeviceReset only m_bIsSoftwareResetSupported is "
                                    "false to check IsSoftwareResetSupported");
        if (!IsSoftwareResetSupported()) return Status::NotImplemented;
    }
    return FirmwareSoftwareReset();
}

Status CxAudioHidDev20805::FirmwareSoftwareReset() {
    const Status status = FirmwareMCUSoftReset();
    LogMessage(LogLevel::kNote, "CxAudioHidDev20805::FirmwareSoftwareReset to FirmwareMCUSoftReset");
    return status;
}

Status CxAudioHidDev20805::FirmwareSetAppPriority(uint32_t first, uint32_t second) {
    return m_channel.send(CommandId::AppPriority, {first, second});
}

Status CxAudioHidDev20805::writeSequence(std::initializer_list<std::pair<uint32_t, uint32_t>> writeSeq) {
    for (const auto& [address, value] : writeSeq)
        CX_TRY(MemoryWriteDword(CXHID_MEMTYPE_REGISTERS, address, value, UINT32_MAX));
    return Status::Ok;
}

Status CxAudioHidDev20805::FirmwareProtectHardware() {
    return writeSequence({{kFirstKeyAddress, 0}, {kSecondKeyAddress, 0}});
}

Status CxAudioHidDev20805::FirmwareUnprotectHardware() {
    return writeSequence({{kFirstKeyAddress, 0x0A},
                          {kFirstKeyAddress, 0x05},
                          {kSecondKeyAddress, 0x03},
                          {kSecondKeyAddress, 0x0C}});
}

Status CxAudioHidDev20805::MemoryReadDword(MemoryType type, uint32_t address, uint32_t* value) {
    if (type > CXHID_MEMTYPE_REGISTERS) return Status::InvalidMemoryType;
    CX_TRY(m_channel.get(CommandId::ReadMemory, {type, address, 0, 0}, value));
    LogNumber2(LogLevel::kConnection, "CxAudioHidDev20805::MemoryReadDword", address, *value);
    return Status::Ok;
}

Status CxAudioHidDev20805::MemoryWriteDword(MemoryType type, uint32_t address, uint32_t value,
                                            uint32_t mask) {
    if (type > CXHID_MEMTYPE_REGISTERS) return Status::InvalidMemoryType;
    CX_TRY(m_channel.send(CommandId::WriteMemory, {type, address, value, mask}));
    LogNumber3(LogLevel::kConnection, "CxAudioHidDev20805::MemoryWriteDword", address, value, mask);
    return Status::Ok;
}

} // namespace CxAudio
