#include "Protocols/CxAudioHidLib/CxAudioHidDevice.h"

#include "Protocols/CxAudioHidLib/Log.h"
#include "Protocols/CxAudioHidLib/MemoryPatch.h"
#include "Protocols/CxAudioHidLib/MemoryTransfer.h"
#include "Protocols/CxAudioHidLib/UsbTransport.h"
#include "Protocols/CxAudioHidLib/Utils.h"

#include <algorithm>
#include <string>
#include <strings.h>
#include <utility>

namespace CxAudio {
namespace {

Status failed(Status status, const char* message) {
    LogMessage(LogLevel::kError, message);
    return status;
}

template <typename Read>
Status copyUsbString(char* buffer, uint32_t length, const char* failure, Read read) {
    CX_TRY(CheckAndZeroBuffer(buffer, length, 1));
    std::string text;
    const int result = read(text);
    if (result == Platform::UsbError::kStall || result == Platform::UsbError::kInvalidParameter)
        return Status::Ok;
    return result > 0 ? DeviceCopyString(buffer, length, text) : failed(Status::SystemError, failure);
}

} // namespace

// The object

void CxAudioHidDevice::Initialize(DeviceType type, const _HID_DEV_INFO& info) {
    DeviceAddInfo(&info);
    m_DeviceType = type;
    m_AudioDevInfo = DeviceInfo.at(type);
    if (m_AudioDevInfo.MemoryInfo) m_MemoryInfo = *m_AudioDevInfo.MemoryInfo;
    for (uint32_t index = 0; index < PropCount; ++index)
        m_Properties[index] = GetDeviceProperty(type, index);
}

bool CxAudioHidDevice::isFacetName(const char* name, const char* facetName) {
    return name && strcasecmp(name, facetName) == 0;
}

void* CxAudioHidDevice::QueryInterface(const char* name) {
    return offer<ICxAudioHidDev>(name, this);
}

uint32_t CxAudioHidDevice::AddRef() {
    return ++m_RefCount;
}

uint32_t CxAudioHidDevice::Release() {
    if (m_RefCount == 0) return 0;
    const uint32_t count = --m_RefCount;
    if (count == 0) delete this;
    return count;
}

Status CxAudioHidDevice::DeviceGetInfo(uint32_t index, _HID_DEV_INFO* info) {
    if (index >= m_DevInfoCount) return Status::InvalidOperation;
    if (!info) return Status::InvalidPointer;
    *info = m_DevInfo[index];
    return Status::Ok;
}

Status CxAudioHidDevice::DeviceGetInfo(_HID_DEV_INFO* info) {
    return DeviceGetInfo(0, info);
}

Status CxAudioHidDevice::DeviceAddInfo(const _HID_DEV_INFO* info) {
    if (!info) return Status::InvalidPointer;
    const bool isPrimary = (info->UsagePage == kChipUsagePage || info->UsagePage == kConsumerUsagePage) &&
                           info->Usage == kChipUsage;
    const uint32_t index = isPrimary ? 0 : m_DevInfoCount;
    if (index >= m_DevInfo.size()) return Status::InsufficientMemory;
    m_DevInfo[index] = *info;
    m_DevInfo[index].DevicePath = "";
    m_DevInfoCount = std::max(m_DevInfoCount, index + 1);
    return Status::Ok;
}

ProgressCallback CxAudioHidDevice::SetPatchCallbackRoutine(void* context, ProgressCallback callback) {
    if (context) m_CallbackContext = context;
    return std::exchange(m_PatchCallback, callback);
}

ProgressCallback CxAudioHidDevice::SetIOCallbackRoutine(void* context, ProgressCallback callback) {
    if (context) m_CallbackContext = context;
    return std::exchange(m_IOCallback, callback);
}

uint32_t CxAudioHidDevice::PropertyGet(uint32_t index) {
    if (index == PropEepromPatchCodeEndAddr && m_Properties[index] == 0)
        m_Properties[index] = findPatchCodeEnd();
    return index < PropCount ? m_Properties[index] : kUnknown;
}

uint32_t CxAudioHidDevice::PropertySet(uint32_t index, uint32_t value) {
    return index < PropCount ? std::exchange(m_Properties[index], value) : kUnknown;
}

// Memories

Status CxAudioHidDevice::MemoryOperation(Operation operation, MemoryType type, uint32_t options,
                                         uint32_t address, uint32_t count, void* buffer, uint32_t length,
                                         _MEMOP_FEEDBACK* feedback) {
    _MEMOP_FEEDBACK progress;
    const auto run = [&] {
        CX_TRY(CxUtilsCheckPreConditions({
            {!isKnown(m_DeviceType), Status::InvalidDeviceType},
            {!m_AudioDevInfo.MemoryInfo || operation > CXHID_OPERATION_WRITE, Status::InvalidOperation},
            {type >= CXHID_MEMTYPE_COUNT, Status::InvalidMemoryType},
        }));
        const _CXHID_MEMORY_INFO& memory = m_MemoryInfo[type];
        const uint32_t access = operation == CXHID_OPERATION_WRITE ? memory.kWritable : memory.kReadable;
        CX_TRY(CxUtilsCheckPreConditions({
            {!(memory.AccessFlags & access), Status::InvalidMemoryAccess},
            {address < memory.StartAddress || address > memory.EndAddress, Status::InvalidMemoryAddress},
            {count == 0, Status::InvalidMemoryAccess},
            {uint64_t{address} + count - 1 > memory.LimitAddress, Status::InvalidMemoryAddress},
            {!buffer, Status::InvalidBuffer},
            {length == 0, Status::InvalidBufferSize},
        }));
        MemoryTransfer transfer(*this, m_AudioDevInfo, memory, m_DevInfo[0],
                                {operation, options, address, count, {static_cast<uint8_t*>(buffer), length}},
                                progress);
        while (!transfer.isDone()) {
            CX_TRY(transfer.exchange());
            if (m_IOCallback && m_IOCallback(m_CallbackContext, progress.BytesDone, &progress))
                return Status::Aborted;
        }
        return Status::Ok;
    };
    const Status status = run();
    progress.StartAddress = address;
    progress.EndAddress = address + progress.BytesDone - 1;
    copyRecord(feedback, progress);
    return status;
}

Status CxAudioHidDevice::MemoryRead(MemoryType type, uint32_t options, uint32_t address, uint32_t count,
                                    void* buffer, uint32_t length, _MEMOP_FEEDBACK* feedback) {
    return MemoryOperation(CXHID_OPERATION_READ, type, options, address, count, buffer, length, feedback);
}

Status CxAudioHidDevice::MemoryWrite(MemoryType type, uint32_t options, uint32_t address, uint32_t count,
                                     const void* buffer, uint32_t length, _MEMOP_FEEDBACK* feedback) {
    return MemoryOperation(CXHID_OPERATION_WRITE, type, options, address, count, const_cast<void*>(buffer),
                           length, feedback);
}

Status CxAudioHidDevice::MemoryFill(MemoryType type, uint32_t address, uint32_t count, uint8_t value) {
    return MemoryWrite(type, 0, address, count, &value, 1, nullptr);
}

bool CxAudioHidDevice::IsMemoryWritable(MemoryType type) {
    return type < CXHID_MEMTYPE_COUNT && (m_MemoryInfo[type].AccessFlags & _CXHID_MEMORY_INFO::kWritable);
}

Status CxAudioHidDevice::EepromRead(uint32_t address, uint32_t count, void* buffer, uint32_t length,
                                    _MEMOP_FEEDBACK* feedback) {
    return MemoryRead(CXHID_MEMTYPE_EEPROM, 0, address, count, buffer, length, feedback);
}

Status CxAudioHidDevice::EepromWrite(uint32_t address, uint32_t count, const void* buffer, uint32_t length,
                                     _MEMOP_FEEDBACK* feedback) {
    return MemoryWrite(CXHID_MEMTYPE_EEPROM, 0, address, count, buffer, length, feedback);
}

// Registers

Status CxAudioHidDevice::RegistersRead(uint32_t address, uint32_t count, void* buffer, uint32_t length,
                                       _MEMOP_FEEDBACK* feedback) {
    return MemoryRead(CXHID_MEMTYPE_REGISTERS, 0, address, count, buffer, length, feedback);
}

Status CxAudioHidDevice::RegistersWrite(uint32_t address, uint32_t count, const void* buffer, uint32_t length,
                                        _MEMOP_FEEDBACK* feedback) {
    return MemoryWrite(CXHID_MEMTYPE_REGISTERS, 0, address, count, buffer, length, feedback);
}

Status CxAudioHidDevice::RegisterReadByte(uint32_t address, uint8_t* value) {
    return RegistersRead(address, 1, value, 1, nullptr);
}

Status CxAudioHidDevice::RegisterWriteByte(uint32_t address, uint8_t value) {
    return RegistersWrite(address, 1, &value, 1, nullptr);
}

Status CxAudioHidDevice::RegisterReadWord(uint32_t address, uint16_t* value) {
    return RegistersRead(address, 2, value, 2, nullptr);
}

Status CxAudioHidDevice::RegisterWriteWord(uint32_t address, uint16_t value) {
    return RegistersWrite(address, 2, &value, 2, nullptr);
}

Status CxAudioHidDevice::RegisterBitFieldOperation(Operation operation, uint32_t address, uint32_t width,
                                                   uint32_t first, uint32_t last, uint32_t* value) {
    CX_TRY(CxUtilsCheckPreConditions({
        {operation > CXHID_OPERATION_WRITE, Status::InvalidOperation},
        {(width != 1 && width != 2 && width != 4) || last >= width * 8 || first > last,
         Status::InvalidBitField},
        {!value, Status::InvalidBuffer},
    }));
    const uint32_t largest = 0xFFFFFFFF >> (31 - (last - first));
    if (operation == CXHID_OPERATION_WRITE && *value > largest) return Status::InvalidBitFieldValue;

    uint32_t word = 0;
    CX_TRY(RegistersRead(address, width, &word, width, nullptr));
    if (operation == CXHID_OPERATION_READ) {
        *value = (word >> first) & largest;
        return Status::Ok;
    }
    word = (word & ~(largest << first)) | *value << first;
    return RegistersWrite(address, width, &word, width, nullptr);
}

Status CxAudioHidDevice::RegisterReadBitFieldInByte(uint32_t address, uint32_t first, uint32_t last,
                                                    uint32_t* value) {
    return RegisterBitFieldOperation(CXHID_OPERATION_READ, address, 1, first, last, value);
}

Status CxAudioHidDevice::RegisterWriteBitFieldInByte(uint32_t address, uint32_t first, uint32_t last,
                                                     uint32_t value) {
    return RegisterBitFieldOperation(CXHID_OPERATION_WRITE, address, 1, first, last, &value);
}

Status CxAudioHidDevice::RegisterReadBit(uint32_t address, uint32_t bit, uint32_t* value) {
    return RegisterReadBitFieldInByte(address, bit, bit, value);
}

Status CxAudioHidDevice::RegisterWriteBit(uint32_t address, uint32_t bit, uint32_t value) {
    return RegisterWriteBitFieldInByte(address, bit, bit, value);
}

Status CxAudioHidDevice::RegisterSetBit(uint32_t address, uint32_t bit) {
    return RegisterWriteBit(address, bit, 1);
}

Status CxAudioHidDevice::RegisterClearBit(uint32_t address, uint32_t bit) {
    return RegisterWriteBit(address, bit, 0);
}

// Patches

Status CxAudioHidDevice::MemoryPatch(MemoryType type, uint32_t options, const char* path,
                                     const char* const* lines, uint32_t lineCount, void* feedback) {
    const bool isOtpGuarded = m_DeviceType == CXHID_DEVTYPE_CX2198x && type == CXHID_MEMTYPE_OTP;
    return runMemoryPatch({*this, type, isOtpGuarded, m_PatchCallback, m_CallbackContext}, options,
                          {path, lines, lineCount}, feedback);
}

Status CxAudioHidDevice::MemoryPatchCheckFile(const char* path, __S37_FILE* file) {
    return file ? MemoryPatch(CXHID_MEMTYPE_EEPROM, 0, path, nullptr, 0, file) : Status::InvalidPointer;
}

bool CxAudioHidDevice::FirmwareDetect(const char* path) {
    __S37_FILE file;
    _HID_DEV_VERSION installed;
    if (MemoryPatchCheckFile(path, &file) != Status::Ok || DeviceGetPatchVersion(&installed) != Status::Ok)
        return false;
    installed.Revision = DeviceGetRevisionNum();
    const auto header = patchState().header();
    const auto& [major, minor, build] = header.PatchVersion;
    return _HID_DEV_VERSION{major, minor, build, header.RevisionID} > installed;
}

Status CxAudioHidDevice::checkPatchFile(uint32_t options, const char* path, __S37_FILE& file,
                                        void* feedback) {
    const Status status = MemoryPatchCheckFile(path, &file);
    if (options == 0) copyRecord(feedback, file);
    return status;
}

Status CxAudioHidDevice::checkPatchFits(const __S37_FILE& file) {
    const bool fits = m_EepromSize != kUnknown && file.HighestAddress < eepromEnd();
    return fits ? Status::Ok : Status::PatchConflictsWithEepromSize;
}

Status CxAudioHidDevice::clearLayoutSignature() {
    CX_TRY(writeAndCompare(Eeprom::kLayoutSignature, 0));
    return writeAndCompare(Eeprom::kLayoutVersion, 0);
}

// Texts and versions

Status CxAudioHidDevice::readChipCode(uint32_t* code, uint32_t base, uint32_t (*codeOf)(uint32_t id)) {
    constexpr uint32_t kChipIdRegister = 0x1005;
    if (!code) return Status::InvalidBuffer;
    *code = base;
    if (uint8_t id = 0; RegisterReadByte(kChipIdRegister, &id) == Status::Ok)
        *code = codeOf ? codeOf(id) : base + id;
    return Status::Ok;
}

Status CxAudioHidDevice::DeviceGetManufacturerString(char* buffer, uint32_t length) {
    return copyUsbString(buffer, length, "HidD_GetManufacturerString", CxAudioHidLibUSBGetManufacturerString);
}

Status CxAudioHidDevice::DeviceGetProductString(char* buffer, uint32_t length) {
    return copyUsbString(buffer, length, "HidD_GetProductString", CxAudioHidLibUSBGetProductString);
}

Status CxAudioHidDevice::DeviceGetSerialNumberString(char* buffer, uint32_t length) {
    return copyUsbString(buffer, length, "HidD_GetSerialNumberString", [](std::string& text) {
        const int result = CxAudioHidLibUSBGetSerialNumberString(text);
        // Some chips answer with their table of languages.
        if (text.starts_with("\x09\x04")) text.clear();
        return result;
    });
}

Status CxAudioHidDevice::DeviceGetIndexedString(uint8_t index, char* buffer, uint32_t length) {
    return copyUsbString(buffer, length, "HidD_GetIndexedString",
                         [=](std::string& text) { return CxAudioHidLibUSBGetIndexString(index, text); });
}

Status CxAudioHidDevice::DeviceGetRomVersionString(char* buffer, uint32_t length) {
    return CxAudioHidDevice::DeviceGetFirmwareVersionString(buffer, length);
}

Status CxAudioHidDevice::DeviceGetFirmwareVersionString(char* buffer, uint32_t length) {
    _HID_DEV_VERSION version;
    CX_TRY(DeviceGetFirmwareVersion(&version));
    return ConvertFirmwareVersionToString(buffer, length, version, true);
}

Status CxAudioHidDevice::DeviceGetPatchVersionString(char* buffer, uint32_t length) {
    _HID_DEV_VERSION version;
    CX_TRY(DeviceGetPatchVersion(&version));
    return ConvertPatchVersionToString(buffer, length, version);
}

Status CxAudioHidDevice::DeviceGetChipVersionString(char* buffer, uint32_t length) {
    uint8_t version = 0;
    CX_TRY(DeviceGetChipVersion(&version));
    return ConvertChipVersionToString(buffer, length, version);
}

Status CxAudioHidDevice::DeviceGetChipCodeString(char* buffer, uint32_t length) {
    uint32_t code = 0;
    CX_TRY(DeviceGetChipCode(&code));
    return ConvertChipCodeToString(buffer, length, code);
}

Status CxAudioHidDevice::DeviceGetFirmwareVersion(_HID_DEV_VERSION* version) {
    CX_TRY(CheckAndZeroBuffer(version, sizeof *version, 1));
    const uint32_t first = m_Properties[PropFirmwareVersionRegister];
    if (first == kUnknown) return Status::Ok;
    uint8_t bytes[16];
    CX_TRY(RegistersRead(first, sizeof bytes, bytes, sizeof bytes, nullptr));
    *version = {bytes[1], bytes[0], bytes[3], bytes[2]};
    return Status::Ok;
}

Status CxAudioHidDevice::DeviceGetChipVersion(uint8_t* version) {
    return CheckAndZeroBuffer(version, sizeof *version, 1);
}

Status CxAudioHidDevice::DeviceGetChipCode(uint32_t* code) {
    return CheckAndZeroBuffer(code, sizeof *code, 1);
}

Status CxAudioHidDevice::DeviceGetConfigurationVersion(uint8_t* version) {
    CX_TRY(CheckAndZeroBuffer(version, sizeof *version, 1));
    RegisterReadByte(m_Properties[PropConfigurationVersionRegister], version);
    return Status::Ok;
}

// Reports

Status CxAudioHidDevice::WriteOutputReport(const uint8_t* report, uint32_t length, uint32_t* written) {
    CX_TRY(CxAudioHidSetOutputReport(report, length));
    if (written) *written = length;
    return Status::Ok;
}

Status CxAudioHidDevice::ReadInputReport(uint8_t reportId, uint8_t* buffer, uint32_t length, uint32_t* read) {
    return ReadInputReport(0, reportId, buffer, length, read);
}

Status CxAudioHidDevice::ReadInputReport(uint32_t, uint8_t reportId, uint8_t* buffer, uint32_t length,
                                         uint32_t* read) {
    const int result = CxAudioHidLibUSBReadInputReport(reportId, buffer, length);
    if (result <= 0) return failed(Status::DeviceReadError, "Read Input report failed \n");
    if (read) *read = result;
    return Status::Ok;
}

Status CxAudioHidDevice::GetInputReport(void*, uint8_t* buffer, uint32_t length) {
    return CxAudioHidGetInputReport(buffer, length);
}

Status CxAudioHidGetInputReport(uint8_t* buffer, uint32_t length) {
    if (buffer && length != 0 && CxAudioHidLibUSBReadInputReport(buffer[0], buffer, length) > 0)
        return Status::Ok;
    return failed(Status::DeviceReadError, "Read input report failed \n");
}

Status CxAudioHidSetOutputReport(const uint8_t* report, uint32_t length) {
    if (CxAudioHidLibUSBWriteOutputReport(report, length) > 0) return Status::Ok;
    return failed(Status::DeviceWriteError, "WriteOutputReport write failed \n");
}

} // namespace CxAudio
