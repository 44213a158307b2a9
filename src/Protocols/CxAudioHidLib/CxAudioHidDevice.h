#pragma once

#include "Protocols/CxAudioHidLib/ChipTables.h"
#include "Protocols/CxAudioHidLib/ICxAudioHidDev.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <span>
#include <vector>

namespace CxAudio {

/// What all chip families share: the memory protocol over HID reports, the EEPROM's layout and the answers
/// for what a family cannot do. A bare object has no chip behind it and can only check files.
///
/// A family's constructor builds on its base's default constructor, so that the chip is probed once, and then
/// calls `Initialize` and its own `AutoConfigure`. When that fails, the object works with what it has learnt.
class CxAudioHidDevice : public ICxAudioHidDev {
public:
    CxAudioHidDevice() = default;
    virtual ~CxAudioHidDevice() = default;

    void* QueryInterface(const char* name) override;
    uint32_t AddRef() override;
    uint32_t Release() override;

    Status DeviceGetInfo(uint32_t index, _HID_DEV_INFO* info) override;
    Status DeviceGetInfo(_HID_DEV_INFO* info) override;
    Status DeviceAddInfo(const _HID_DEV_INFO* info) override;
    Status DeviceGetEepromCustomInfo(__CXHID_EEPROM_CUSTOM_INFO* info) override;
    ProgressCallback SetPatchCallbackRoutine(void* context, ProgressCallback callback) override;
    ProgressCallback SetIOCallbackRoutine(void* context, ProgressCallback callback) override;
    Status EepromRead(uint32_t address, uint32_t count, void* buffer, uint32_t length,
                      _MEMOP_FEEDBACK* feedback) override;
    Status EepromWrite(uint32_t address, uint32_t count, const void* buffer, uint32_t length,
                       _MEMOP_FEEDBACK* feedback) override;
    Status EepromReadPointer(uint32_t address, uint16_t* pointer) override;
    Status EepromReadUnicodeString(uint32_t address, void* buffer, uint32_t length) override;
    Status EepromReadAsciiString(uint32_t address, char* buffer, uint32_t length) override;
    Status EepromReadUnicodeStringViaPointer(uint32_t pointerAddress, void* buffer, uint32_t length) override;
    Status EepromWriteUnicodeStringViaPointer(uint32_t pointerAddress, uint32_t address,
                                              const char* text) override;
    Status EepromContentsOperation(EepromContents operation, const char* path) override;
    Status EepromStorageRead(uint32_t offset, uint32_t count, void* buffer, uint32_t length,
                             _MEMOP_FEEDBACK* feedback) override;
    Status EepromStorageWrite(uint32_t offset, uint32_t count, const void* buffer, uint32_t length,
                              _MEMOP_FEEDBACK* feedback) override;
    Status RegistersRead(uint32_t address, uint32_t count, void* buffer, uint32_t length,
                         _MEMOP_FEEDBACK* feedback) override;
    Status RegistersWrite(uint32_t address, uint32_t count, const void* buffer, uint32_t length,
                          _MEMOP_FEEDBACK* feedback) override;
    Status RegisterReadByte(uint32_t address, uint8_t* value) override;
    Status RegisterWriteByte(uint32_t address, uint8_t value) override;
    Status RegisterReadWord(uint32_t address, uint16_t* value) override;
    Status RegisterWriteWord(uint32_t address, uint16_t value) override;
    Status RegisterBitFieldOperation(Operation operation, uint32_t address, uint32_t width, uint32_t first,
                                     uint32_t last, uint32_t* value) override;
    Status RegisterReadBitFieldInByte(uint32_t address, uint32_t first, uint32_t last,
                                      uint32_t* value) override;
    Status RegisterWriteBitFieldInByte(uint32_t address, uint32_t first, uint32_t last,
                                       uint32_t value) override;
    Status RegisterReadBit(uint32_t address, uint32_t bit, uint32_t* value) override;
    Status RegisterWriteBit(uint32_t address, uint32_t bit, uint32_t value) override;
    Status RegisterSetBit(uint32_t address, uint32_t bit) override;
    Status RegisterClearBit(uint32_t address, uint32_t bit) override;
    Status MemoryRead(MemoryType type, uint32_t options, uint32_t address, uint32_t count, void* buffer,
                      uint32_t length, _MEMOP_FEEDBACK* feedback) override;
    Status MemoryWrite(MemoryType type, uint32_t options, uint32_t address, uint32_t count,
                       const void* buffer, uint32_t length, _MEMOP_FEEDBACK* feedback) override;
    Status MemoryFill(MemoryType type, uint32_t address, uint32_t count, uint8_t value) override;
    Status MemoryOperation(Operation operation, MemoryType type, uint32_t options, uint32_t address,
                           uint32_t count, void* buffer, uint32_t length, _MEMOP_FEEDBACK* feedback) override;
    bool IsMemoryWritable(MemoryType type) override;
    Status EepromReadSerialNumber(void* buffer, uint32_t length) override;
    Status EepromWriteSerialNumber(const void* serial, uint32_t length, const __S37_FILE* file) override;
    Status EepromReadTestMarks(void* buffer, uint32_t count) override;
    Status EepromWriteTestMarks(const void* buffer, uint32_t count) override;
    Status MemoryPatch(MemoryType type, uint32_t options, const char* path, const char* const* lines,
                       uint32_t lineCount, void* feedback) override;
    Status MemoryPatchCheckFile(const char* path, __S37_FILE* file) override;
    bool FirmwareDetect(const char* path) override;
    Status DeviceGetManufacturerString(char* buffer, uint32_t length) override;
    Status DeviceGetProductString(char* buffer, uint32_t length) override;
    Status DeviceGetSerialNumberString(char* buffer, uint32_t length) override;
    Status DeviceGetIndexedString(uint8_t index, char* buffer, uint32_t length) override;
    Status DeviceGetRomVersionString(char* buffer, uint32_t length) override;
    Status DeviceGetFirmwareVersionString(char* buffer, uint32_t length) override;
    Status DeviceGetPatchVersionString(char* buffer, uint32_t length) override;
    Status DeviceGetChipVersionString(char* buffer, uint32_t length) override;
    Status DeviceGetChipCodeString(char* buffer, uint32_t length) override;
    Status DeviceGetDescriptionString(char* buffer, uint32_t length) override;
    Status DeviceGetDescriptionString(MemoryType type, char* buffer, uint32_t length) override;
    Status DeviceGetFirmwareVersion(_HID_DEV_VERSION* version) override;
    Status DeviceGetPatchVersion(_HID_DEV_VERSION* version) override;
    Status DeviceGetChipVersion(uint8_t* version) override;
    Status DeviceGetChipCode(uint32_t* code) override;
    Status DeviceGetConfigurationVersion(uint8_t* version) override;
    uint32_t PropertyGet(uint32_t index) override;
    Status WriteOutputReport(const uint8_t* report, uint32_t length, uint32_t* written) override;
    Status ReadInputReport(uint8_t reportId, uint8_t* buffer, uint32_t length, uint32_t* read) override;
    Status ReadInputReport(uint32_t collection, uint8_t reportId, uint8_t* buffer, uint32_t length,
                           uint32_t* read) override;
    Status GetInputReport(void* handle, uint8_t* buffer, uint32_t length) override;

    const char* DeviceGetDevicePath() override { return m_DevInfo[0].DevicePath; }
    Status DeviceReset() override { return Status::NotImplemented; }
    uint32_t EepromGetSize() override { return m_EepromSize; }
    Status EepromPrepareForPatch() override { return Status::Ok; }
    uint32_t EepromStorageGetSize() override { return m_StorageSize; }
    uint32_t EepromStorageGetStartAddress() override { return m_StorageAddress; }
    Status EepromEraseSerialNumber() override { return Status::InvalidOperation; }
    Status GetDeviceLockStatus(uint32_t*) override { return Status::InvalidOperation; }
    Status SetDeviceLockStatus(uint32_t) override { return Status::InvalidOperation; }
    Status SetGPIOCCPin(bool) override { return Status::InvalidOperation; }
    Status EepromPatch(uint32_t, const char*, void*) override { return Status::NotImplemented; }
    Status Cx2070xEepromPatch(uint32_t, const char*, void*) override { return Status::NotImplemented; }
    bool IsSecondaryCx2070xDeviceConnected() override { return false; }
    bool IsSoftwareResetSupported() override { return m_bIsSoftwareResetSupported; }
    bool IsSupportAudioInterface() override { return true; }
    Status DeviceDisableAudioInterface() override { return Status::NotImplemented; }
    Status DeviceGetDeviceTypeString(char*, uint32_t) override { return Status::NotImplemented; }
    Status DeviceGetCRCValue(uint32_t*, uint32_t*) override { return Status::InvalidOperation; }
    Status DeviceGetActivePartition(uint8_t*) override { return Status::InvalidOperation; }
    Status StartMonitorButtonReportThread(InputReportCallback) override { return Status::InvalidInterface; }
    Status StopMonitorButtonReportThread() override { return Status::InvalidInterface; }
    Status SetDeviceReenumerateState(uint32_t) override { return Status::NotImplemented; }

    DeviceType deviceType() const { return m_DeviceType; }
    uint16_t DeviceGetRevisionNum() const { return m_EepromHeader.RevisionID; }
    /// Returns the previous value, or kUnknown for an index that does not exist.
    uint32_t PropertySet(uint32_t index, uint32_t value);
    /// The library takes no lock.
    Status MutexAcquire() { return Status::Ok; }
    Status MutexRelease() { return Status::Ok; }

protected:
    /// The type must be a known one.
    void Initialize(DeviceType type, const _HID_DEV_INFO& info);
    /// Finds out whether there is an EEPROM, whether it is valid and what it holds.
    Status AutoConfigure();

    /// A helper for `QueryInterface`: returns `facet` with a new reference if `name` is the name of `Facet`,
    /// and otherwise null.
    template <typename Facet>
    void* offer(const char* name, Facet* facet) {
        if (!isFacetName(name, Facet::kName)) return nullptr;
        AddRef();
        return facet;
    }
    static bool isFacetName(const char* name, const char* facetName);

    /// Reads a whole value, or writes one byte, through `EepromRead` and `EepromWrite`.
    template <typename Value>
    Status readEeprom(uint32_t address, Value& value) {
        return EepromRead(address, sizeof value, &value, sizeof value, nullptr);
    }
    Status writeEeprom(uint32_t address, uint8_t value) {
        return EepromWrite(address, 1, &value, 1, nullptr);
    }
    _CXHID_MEMORY_INFO& eepromInfo() { return m_MemoryInfo[CXHID_MEMTYPE_EEPROM]; }
    bool has(__CXHID_PROPERTY_TYPE flag) const { return m_Properties[flag] == 1; }

    /// Reads the chip's id and stores `codeOf(id)` in `code`, or `base` plus the id when `codeOf` is null.
    /// Stores `base` when the id cannot be read.
    Status readChipCode(uint32_t* code, uint32_t base, uint32_t (*codeOf)(uint32_t id) = nullptr);

    // The steps that the families' EEPROM patches share

    /// These read back what they have written.
    Status writeAndCompare(uint32_t address, std::span<const uint8_t> data);
    Status writeAndCompare(uint32_t address, uint8_t byte) { return writeAndCompare(address, {&byte, 1}); }
    /// Checks the file and fills in `file`. When `options` is 0, the summary is also copied to `feedback`.
    Status checkPatchFile(uint32_t options, const char* path, __S37_FILE& file, void* feedback);
    Status checkPatchFits(const __S37_FILE& file);
    /// Reads the chip's serial number, which is a string descriptor. It is empty when the chip has none, and
    /// when the file has no layout or is another vendor's. Fails when the file has no room for it.
    Status findSerialNumberToKeep(const __CXHID_EEPROM_CUSTOM_INFO& header, const __S37_FILE& file,
                                  std::vector<uint8_t>& serialNumber);
    /// Protects the serial number from the patch. A patch that writes first brings it to the place where the
    /// file's firmware looks for it.
    Status keepSerialNumber(const __CXHID_EEPROM_CUSTOM_INFO& header, const __S37_FILE& file,
                            std::span<const uint8_t> serialNumber, bool writes);
    Status clearLayoutSignature();

    struct ValiditySignature {
        uint8_t MagicByte = 0;
        uint8_t EeepromSizeCode = 0;
    };

    DeviceType m_DeviceType = CXHID_DEVTYPE_FIRST;
    _CXHID_AUDIO_DEVINFO m_AudioDevInfo = {};
    std::array<_HID_DEV_INFO, 6> m_DevInfo;
    MemoryTable m_MemoryInfo = {};
    ValiditySignature m_EepromValiditySignature;
    __CXHID_EEPROM_CUSTOM_INFO m_EepromHeader = {};
    uint32_t m_EepromSize = kUnknown;
    bool m_bIsSoftwareResetSupported = false;
    ProgressCallback m_PatchCallback = nullptr;
    ProgressCallback m_IOCallback = nullptr;
    void* m_CallbackContext = nullptr;

private:
    /// The first address behind the EEPROM.
    uint32_t eepromEnd() { return std::min(m_EepromSize, eepromInfo().LimitAddress); }
    static std::vector<uint16_t> wayOfSerialNumber(uint16_t from, const __S37_FILE& file);
    Status probeBlankEeprom();
    void classifyEeprom();
    Status checkPayloadSize();
    void readCapabilities();
    /// Returns where the description's pointer or the patch version lies, in whichever layout the EEPROM has.
    uint32_t CheckValidEepromPropertyAddress(__CXHID_PROPERTY_TYPE property);
    uint32_t findPatchCodeEnd();
    Status OTPReadPointer(uint32_t address, uint16_t* pointer);
    Status OTPReadAsciiString(uint32_t address, char* buffer, uint32_t length);
    Status OTPGetDescriptionStringPatchAddr(uint32_t address, uint32_t& found);
    Status checkSerialNumberIsThere() const;
    Status checkStorage(uint32_t offset, uint32_t count) const;
    Status setApplicationStatus(uint8_t status);

    std::atomic<uint32_t> m_RefCount = 1;
    uint32_t m_DevInfoCount = 0;
    uint32_t m_StorageSize = kUnknown;
    uint32_t m_StorageAddress = kUnknown;
    std::array<uint32_t, PropCount> m_Properties = {};
};

/// These exchange a report with the open chip without using its object. The report's id is in the first byte.
Status CxAudioHidGetInputReport(uint8_t* buffer, uint32_t length);
Status CxAudioHidSetOutputReport(const uint8_t* report, uint32_t length);

} // namespace CxAudio
