#pragma once

#include "Protocols/CxAudioHidLib/Types.h"

#include <memory>

namespace CxAudio {

/// A facet is one of the interfaces that a chip's object offers. All facets of one object share one reference
/// count.
class ICxAudioBase {
public:
    /// Returns the facet of this name, whatever its letter case, with a reference for the caller, or null
    /// when the object has no such facet. The pointer can be cast to that facet's type; `queryFacet` does so.
    virtual void* QueryInterface(const char* name) = 0;
    /// `AddRef` and `Release` return the new count. At 0 the object is destroyed.
    virtual uint32_t AddRef() = 0;
    virtual uint32_t Release() = 0;

protected:
    ~ICxAudioBase() = default;
};

struct FacetReleaser {
    void operator()(ICxAudioBase* facet) const { facet->Release(); }
};
/// Holds one reference.
template <typename Facet>
using Held = std::unique_ptr<Facet, FacetReleaser>;

template <typename Facet>
Held<Facet> queryFacet(ICxAudioBase& object) {
    return Held<Facet>(static_cast<Facet*>(object.QueryInterface(Facet::kName)));
}

/// One audio chip. Operations block while they talk to it, and work until the library disconnects. A feedback
/// is optional. What a family cannot do gives NotImplemented or InvalidOperation. Paths are UTF-8.
class ICxAudioHidDev : public ICxAudioBase {
public:
    static constexpr const char* kName = "ICxAudioHidDev";

    /// Record 0 is the collection that the library talks to; there are six at most.
    virtual Status DeviceGetInfo(uint32_t index, _HID_DEV_INFO* info) = 0;
    virtual Status DeviceGetInfo(_HID_DEV_INFO* info) = 0;
    virtual Status DeviceAddInfo(const _HID_DEV_INFO* info) = 0;
    /// The EEPROM's header as it was at the connect.
    virtual Status DeviceGetEepromCustomInfo(__CXHID_EEPROM_CUSTOM_INFO* info) = 0;
    virtual const char* DeviceGetDevicePath() = 0;
    virtual Status DeviceReset() = 0;
    /// Both setters return the previous callback. The two callbacks share one context; a null `context`
    /// leaves it unchanged.
    virtual ProgressCallback SetPatchCallbackRoutine(void* context, ProgressCallback callback) = 0;
    virtual ProgressCallback SetIOCallbackRoutine(void* context, ProgressCallback callback) = 0;

    // The EEPROM. Counts and lengths work as in `MemoryOperation`.

    virtual Status EepromRead(uint32_t address, uint32_t count, void* buffer, uint32_t length,
                              _MEMOP_FEEDBACK* feedback) = 0;
    virtual Status EepromWrite(uint32_t address, uint32_t count, const void* buffer, uint32_t length,
                               _MEMOP_FEEDBACK* feedback) = 0;
    /// Returns the size in bytes, or kUnknown without a valid EEPROM.
    virtual uint32_t EepromGetSize() = 0;
    virtual Status EepromPrepareForPatch() = 0;
    virtual Status EepromReadPointer(uint32_t address, uint16_t* pointer) = 0;
    /// Reads the bytes of a USB string descriptor. With InsufficientBufferSize the buffer's first byte tells
    /// the length that is needed.
    virtual Status EepromReadUnicodeString(uint32_t address, void* buffer, uint32_t length) = 0;
    virtual Status EepromReadAsciiString(uint32_t address, char* buffer, uint32_t length) = 0;
    virtual Status EepromReadUnicodeStringViaPointer(uint32_t pointerAddress, void* buffer,
                                                     uint32_t length) = 0;
    virtual Status EepromWriteUnicodeStringViaPointer(uint32_t pointerAddress, uint32_t address,
                                                      const char* text) = 0;
    /// Saves, restores or blanks the whole EEPROM. A restore marks it as valid last, after all other bytes
    /// have been verified.
    virtual Status EepromContentsOperation(EepromContents operation, const char* path) = 0;
    /// The storage area is what the firmware leaves to applications at the end of the EEPROM.
    virtual uint32_t EepromStorageGetSize() = 0;
    virtual uint32_t EepromStorageGetStartAddress() = 0;
    virtual Status EepromStorageRead(uint32_t offset, uint32_t count, void* buffer, uint32_t length,
                                     _MEMOP_FEEDBACK* feedback) = 0;
    virtual Status EepromStorageWrite(uint32_t offset, uint32_t count, const void* buffer, uint32_t length,
                                      _MEMOP_FEEDBACK* feedback) = 0;

    // Registers. Words are little-endian.

    virtual Status RegistersRead(uint32_t address, uint32_t count, void* buffer, uint32_t length,
                                 _MEMOP_FEEDBACK* feedback) = 0;
    virtual Status RegistersWrite(uint32_t address, uint32_t count, const void* buffer, uint32_t length,
                                  _MEMOP_FEEDBACK* feedback) = 0;
    virtual Status RegisterReadByte(uint32_t address, uint8_t* value) = 0;
    virtual Status RegisterWriteByte(uint32_t address, uint8_t value) = 0;
    virtual Status RegisterReadWord(uint32_t address, uint16_t* value) = 0;
    virtual Status RegisterWriteWord(uint32_t address, uint16_t value) = 0;
    /// Reads or replaces the bits `first` to `last` of a register that is 1, 2 or 4 bytes wide.
    virtual Status RegisterBitFieldOperation(Operation operation, uint32_t address, uint32_t width,
                                             uint32_t first, uint32_t last, uint32_t* value) = 0;
    virtual Status RegisterReadBitFieldInByte(uint32_t address, uint32_t first, uint32_t last,
                                              uint32_t* value) = 0;
    virtual Status RegisterWriteBitFieldInByte(uint32_t address, uint32_t first, uint32_t last,
                                               uint32_t value) = 0;
    virtual Status RegisterReadBit(uint32_t address, uint32_t bit, uint32_t* value) = 0;
    virtual Status RegisterWriteBit(uint32_t address, uint32_t bit, uint32_t value) = 0;
    virtual Status RegisterSetBit(uint32_t address, uint32_t bit) = 0;
    virtual Status RegisterClearBit(uint32_t address, uint32_t bit) = 0;

    // Any memory

    virtual Status MemoryRead(MemoryType type, uint32_t options, uint32_t address, uint32_t count,
                              void* buffer, uint32_t length, _MEMOP_FEEDBACK* feedback) = 0;
    virtual Status MemoryWrite(MemoryType type, uint32_t options, uint32_t address, uint32_t count,
                               const void* buffer, uint32_t length, _MEMOP_FEEDBACK* feedback) = 0;
    virtual Status MemoryFill(MemoryType type, uint32_t address, uint32_t count, uint8_t value) = 0;
    /// A read stops when the buffer is full; a write repeats the buffer until it has written `count` bytes.
    /// Differences that kReadBack finds are no failure, and are only listed in the feedback. The IO callback
    /// is called after every exchange.
    virtual Status MemoryOperation(Operation operation, MemoryType type, uint32_t options, uint32_t address,
                                   uint32_t count, void* buffer, uint32_t length,
                                   _MEMOP_FEEDBACK* feedback) = 0;
    virtual bool IsMemoryWritable(MemoryType type) = 0;

    // What the factory writes

    virtual Status EepromReadSerialNumber(void* buffer, uint32_t length) = 0;
    /// For a chip with an EEPROM, `length` must be 4 more than the serial number's template has room for.
    /// With `file`, the template is that of the patch file that was checked last.
    virtual Status EepromWriteSerialNumber(const void* serial, uint32_t length, const __S37_FILE* file) = 0;
    virtual Status EepromReadTestMarks(void* buffer, uint32_t count) = 0;
    virtual Status EepromWriteTestMarks(const void* buffer, uint32_t count) = 0;
    virtual Status EepromEraseSerialNumber() = 0;
    virtual Status GetDeviceLockStatus(uint32_t* value) = 0;
    virtual Status SetDeviceLockStatus(uint32_t value) = 0;
    virtual Status SetGPIOCCPin(bool level) = 0;

    // Patches. The options are PatchOption's. The feedback is a __S37_FILE in a run that only checks, and a
    // _MEMOP_FEEDBACK otherwise. The patch callback is called after every record.

    /// Applies S-records from a file or from lines, without asking whether they suit the chip.
    virtual Status MemoryPatch(MemoryType type, uint32_t options, const char* path, const char* const* lines,
                               uint32_t lineCount, void* feedback) = 0;
    /// Updates the firmware. A file that does not suit the chip is refused before anything is written.
    virtual Status EepromPatch(uint32_t options, const char* path, void* feedback) = 0;
    /// Updates the firmware of a CX2070x that sits behind this chip.
    virtual Status Cx2070xEepromPatch(uint32_t options, const char* path, void* feedback) = 0;
    virtual Status MemoryPatchCheckFile(const char* path, __S37_FILE* file) = 0;
    /// Whether the file's patch is newer than the chip's.
    virtual bool FirmwareDetect(const char* path) = 0;
    virtual bool IsSecondaryCx2070xDeviceConnected() = 0;
    virtual bool IsSoftwareResetSupported() = 0;
    virtual bool IsSupportAudioInterface() = 0;

    // Texts and versions. A USB string that the chip does not have is empty.

    virtual Status DeviceGetManufacturerString(char* buffer, uint32_t length) = 0;
    virtual Status DeviceGetProductString(char* buffer, uint32_t length) = 0;
    virtual Status DeviceGetSerialNumberString(char* buffer, uint32_t length) = 0;
    virtual Status DeviceGetIndexedString(uint8_t index, char* buffer, uint32_t length) = 0;
    virtual Status DeviceGetRomVersionString(char* buffer, uint32_t length) = 0;
    virtual Status DeviceGetFirmwareVersionString(char* buffer, uint32_t length) = 0;
    virtual Status DeviceGetPatchVersionString(char* buffer, uint32_t length) = 0;
    virtual Status DeviceGetChipVersionString(char* buffer, uint32_t length) = 0;
    virtual Status DeviceGetChipCodeString(char* buffer, uint32_t length) = 0;
    virtual Status DeviceGetDescriptionString(char* buffer, uint32_t length) = 0;
    virtual Status DeviceGetDescriptionString(MemoryType type, char* buffer, uint32_t length) = 0;
    virtual Status DeviceGetFirmwareVersion(_HID_DEV_VERSION* version) = 0;
    virtual Status DeviceGetPatchVersion(_HID_DEV_VERSION* version) = 0;
    virtual Status DeviceGetChipVersion(uint8_t* version) = 0;
    virtual Status DeviceGetChipCode(uint32_t* code) = 0;
    virtual Status DeviceGetConfigurationVersion(uint8_t* version) = 0;
    virtual Status DeviceDisableAudioInterface() = 0;
    virtual Status DeviceGetDeviceTypeString(char* buffer, uint32_t length) = 0;
    virtual Status DeviceGetCRCValue(uint32_t* first, uint32_t* second) = 0;
    virtual Status DeviceGetActivePartition(uint8_t* partition) = 0;
    /// Returns kUnknown for a property that the chip does not have.
    virtual uint32_t PropertyGet(uint32_t index) = 0;

    // Raw reports, which begin with their id. The counts are optional.

    virtual Status WriteOutputReport(const uint8_t* report, uint32_t length, uint32_t* written) = 0;
    virtual Status ReadInputReport(uint8_t reportId, uint8_t* buffer, uint32_t length, uint32_t* read) = 0;
    virtual Status ReadInputReport(uint32_t collection, uint8_t reportId, uint8_t* buffer, uint32_t length,
                                   uint32_t* read) = 0;
    /// Reads the report whose id is in `buffer[0]`.
    virtual Status GetInputReport(void* handle, uint8_t* buffer, uint32_t length) = 0;
    /// No thread is started and the callback never comes: the device manager reads the buttons.
    virtual Status StartMonitorButtonReportThread(InputReportCallback callback) = 0;
    virtual Status StopMonitorButtonReportThread() = 0;
    virtual Status SetDeviceReenumerateState(uint32_t state) = 0;

protected:
    ~ICxAudioHidDev() = default;
};

/// Transfers on the chip's own I2C bus.
class ICxAudioHidDevI2C : public ICxAudioBase {
public:
    static constexpr const char* kName = "ICxAudioHidDevI2C";

    virtual Status I2CTunnelConfigure(int first, int second) = 0;
    virtual Status I2CTunnelWrite(uint8_t slave, uint32_t subAddress, const void* data, uint32_t length) = 0;
    virtual Status I2CTunnelRead(uint8_t slave, uint32_t subAddress, void* buffer, uint32_t length) = 0;
    virtual Status I2CTunnelRegisterReadByte(uint8_t slave, uint32_t address, uint8_t* value) = 0;
    virtual Status I2CTunnelRegisterWriteByte(uint8_t slave, uint32_t address, uint8_t value) = 0;

protected:
    ~ICxAudioHidDevI2C() = default;
};

/// The registers of a CX2070x, however they are reached. It is used inside the library only.
class ICxDevRegIO : public ICxAudioBase {
public:
    virtual Status ReadRegister(uint32_t address, uint8_t* value) = 0;
    virtual Status WriteRegister(uint32_t address, uint8_t value) = 0;
    virtual Status ReadRegisters(uint32_t first, uint32_t count, uint8_t* buffer) = 0;
    virtual Status WriteRegisters(uint32_t first, uint32_t count, const uint8_t* buffer) = 0;

protected:
    ~ICxDevRegIO() = default;
};

} // namespace CxAudio
