#pragma once

#include "Portico/Export.h"
#include "Protocols/CxAudioHidLib/ICxAudioHidDev.h"

/// There is one exported function, ICxAudioHidDev_<operation>, for each operation of this list. It takes the
/// interface before the operation's own arguments. An interface that is not the library's current device is
/// not touched. The function then returns InvalidInterface, false, null or an empty text, according to its
/// result type; `EepromGetSize` returns 0 and `PropertyGet` kUnknown.
// clang-format off
#define CX_PLAIN_FUNCTIONS(X) \
    X(Status,           DeviceGetInfo,                      (_HID_DEV_INFO* info), (info)) \
    X(Status,           DeviceGetEepromCustomInfo,          (__CXHID_EEPROM_CUSTOM_INFO* info), (info)) \
    X(const char*,      DeviceGetDevicePath,                (), ()) \
    X(Status,           DeviceReset,                        (), ()) \
    X(ProgressCallback, SetPatchCallbackRoutine,            (void* context, ProgressCallback callback), (context, callback)) \
    X(ProgressCallback, SetIOCallbackRoutine,               (void* context, ProgressCallback callback), (context, callback)) \
    X(Status,           EepromRead,                         (uint32_t address, uint32_t count, void* buffer, uint32_t length, _MEMOP_FEEDBACK* feedback), (address, count, buffer, length, feedback)) \
    X(Status,           EepromWrite,                        (uint32_t address, uint32_t count, const void* buffer, uint32_t length, _MEMOP_FEEDBACK* feedback), (address, count, buffer, length, feedback)) \
    X(uint32_t,         EepromGetSize,                      (), ()) \
    X(Status,           EepromPrepareForPatch,              (), ()) \
    X(Status,           EepromReadPointer,                  (uint32_t address, uint16_t* pointer), (address, pointer)) \
    X(Status,           EepromReadUnicodeString,            (uint32_t address, void* buffer, uint32_t length), (address, buffer, length)) \
    X(Status,           EepromReadAsciiString,              (uint32_t address, char* buffer, uint32_t length), (address, buffer, length)) \
    X(Status,           EepromReadUnicodeStringViaPointer,  (uint32_t pointerAddress, void* buffer, uint32_t length), (pointerAddress, buffer, length)) \
    X(Status,           EepromWriteUnicodeStringViaPointer, (uint32_t pointerAddress, uint32_t address, const char* text), (pointerAddress, address, text)) \
    X(Status,           EepromContentsOperation,            (EepromContents operation, const char* path), (operation, path)) \
    X(Status,           RegistersRead,                      (uint32_t address, uint32_t count, void* buffer, uint32_t length, _MEMOP_FEEDBACK* feedback), (address, count, buffer, length, feedback)) \
    X(Status,           RegistersWrite,                     (uint32_t address, uint32_t count, const void* buffer, uint32_t length, _MEMOP_FEEDBACK* feedback), (address, count, buffer, length, feedback)) \
    X(Status,           RegisterReadByte,                   (uint32_t address, uint8_t* value), (address, value)) \
    X(Status,           RegisterWriteByte,                  (uint32_t address, uint8_t value), (address, value)) \
    X(Status,           RegisterReadWord,                   (uint32_t address, uint16_t* value), (address, value)) \
    X(Status,           RegisterWriteWord,                  (uint32_t address, uint16_t value), (address, value)) \
    X(Status,           RegisterBitFieldOperation,          (Operation operation, uint32_t address, uint32_t width, uint32_t first, uint32_t last, uint32_t* value), (operation, address, width, first, last, value)) \
    X(Status,           RegisterReadBitFieldInByte,         (uint32_t address, uint32_t first, uint32_t last, uint32_t* value), (address, first, last, value)) \
    X(Status,           RegisterWriteBitFieldInByte,        (uint32_t address, uint32_t first, uint32_t last, uint32_t value), (address, first, last, value)) \
    X(Status,           RegisterReadBit,                    (uint32_t address, uint32_t bit, uint32_t* value), (address, bit, value)) \
    X(Status,           RegisterWriteBit,                   (uint32_t address, uint32_t bit, uint32_t value), (address, bit, value)) \
    X(Status,           RegisterSetBit,                     (uint32_t address, uint32_t bit), (address, bit)) \
    X(Status,           RegisterClearBit,                   (uint32_t address, uint32_t bit), (address, bit)) \
    X(Status,           MemoryRead,                         (MemoryType type, uint32_t options, uint32_t address, uint32_t count, void* buffer, uint32_t length, _MEMOP_FEEDBACK* feedback), (type, options, address, count, buffer, length, feedback)) \
    X(Status,           MemoryWrite,                        (MemoryType type, uint32_t options, uint32_t address, uint32_t count, const void* buffer, uint32_t length, _MEMOP_FEEDBACK* feedback), (type, options, address, count, buffer, length, feedback)) \
    X(Status,           MemoryFill,                         (MemoryType type, uint32_t address, uint32_t count, uint8_t value), (type, address, count, value)) \
    X(Status,           MemoryOperation,                    (Operation operation, MemoryType type, uint32_t options, uint32_t address, uint32_t count, void* buffer, uint32_t length, _MEMOP_FEEDBACK* feedback), (operation, type, options, address, count, buffer, length, feedback)) \
    X(bool,             IsMemoryWritable,                   (MemoryType type), (type)) \
    X(Status,           EepromReadSerialNumber,             (void* buffer, uint32_t length), (buffer, length)) \
    X(Status,           EepromWriteSerialNumber,            (const void* serial, uint32_t length, const __S37_FILE* file), (serial, length, file)) \
    X(Status,           EepromReadTestMarks,                (void* buffer, uint32_t count), (buffer, count)) \
    X(Status,           EepromWriteTestMarks,               (const void* buffer, uint32_t count), (buffer, count)) \
    X(Status,           EepromEraseSerialNumber,            (), ()) \
    X(Status,           GetDeviceLockStatus,                (uint32_t* value), (value)) \
    X(Status,           SetDeviceLockStatus,                (uint32_t value), (value)) \
    X(Status,           SetGPIOCCPin,                       (bool level), (level)) \
    X(Status,           MemoryPatch,                        (MemoryType type, uint32_t options, const char* path, const char* const* lines, uint32_t lineCount, void* feedback), (type, options, path, lines, lineCount, feedback)) \
    X(Status,           EepromPatch,                        (uint32_t options, const char* path, void* feedback), (options, path, feedback)) \
    X(Status,           MemoryPatchCheckFile,               (const char* path, __S37_FILE* file), (path, file)) \
    X(bool,             FirmwareDetect,                     (const char* path), (path)) \
    X(bool,             IsSoftwareResetSupported,           (), ()) \
    X(bool,             IsSupportAudioInterface,            (), ()) \
    X(Status,           DeviceGetManufacturerString,        (char* buffer, uint32_t length), (buffer, length)) \
    X(Status,           DeviceGetProductString,             (char* buffer, uint32_t length), (buffer, length)) \
    X(Status,           DeviceGetSerialNumberString,        (char* buffer, uint32_t length), (buffer, length)) \
    X(Status,           DeviceGetIndexedString,             (uint8_t index, char* buffer, uint32_t length), (index, buffer, length)) \
    X(Status,           DeviceGetRomVersionString,          (char* buffer, uint32_t length), (buffer, length)) \
    X(Status,           DeviceGetFirmwareVersionString,     (char* buffer, uint32_t length), (buffer, length)) \
    X(Status,           DeviceGetPatchVersionString,        (char* buffer, uint32_t length), (buffer, length)) \
    X(Status,           DeviceGetChipVersionString,         (char* buffer, uint32_t length), (buffer, length)) \
    X(Status,           DeviceGetChipCodeString,            (char* buffer, uint32_t length), (buffer, length)) \
    X(Status,           DeviceGetDescriptionString,         (char* buffer, uint32_t length), (buffer, length)) \
    X(Status,           DeviceGetFirmwareVersion,           (_HID_DEV_VERSION* version), (version)) \
    X(Status,           DeviceGetPatchVersion,              (_HID_DEV_VERSION* version), (version)) \
    X(Status,           DeviceGetChipVersion,               (uint8_t* version), (version)) \
    X(Status,           DeviceGetChipCode,                  (uint32_t* code), (code)) \
    X(Status,           DeviceGetConfigurationVersion,      (uint8_t* version), (version)) \
    X(Status,           DeviceDisableAudioInterface,        (), ()) \
    X(Status,           DeviceGetDeviceTypeString,          (char* buffer, uint32_t length), (buffer, length)) \
    X(Status,           DeviceGetCRCValue,                  (uint32_t* first, uint32_t* second), (first, second)) \
    X(Status,           DeviceGetActivePartition,           (uint8_t* partition), (partition)) \
    X(uint32_t,         PropertyGet,                        (uint32_t index), (index)) \
    X(Status,           WriteOutputReport,                  (const uint8_t* report, uint32_t length, uint32_t* written), (report, length, written)) \
    X(Status,           ReadInputReport,                    (uint8_t reportId, uint8_t* buffer, uint32_t length, uint32_t* read), (reportId, buffer, length, read)) \
    X(Status,           GetInputReport,                     (void* handle, uint8_t* buffer, uint32_t length), (handle, buffer, length)) \
    X(Status,           StartMonitorButtonReportThread,     (InputReportCallback callback), (callback)) \
    X(Status,           StopMonitorButtonReportThread,      (), ()) \
    X(Status,           SetDeviceReenumerateState,          (uint32_t state), (state))
// clang-format on

#define CX_WITH_DEVICE(...) (ICxAudioHidDev * device __VA_OPT__(, ) __VA_ARGS__)
#define CX_DECLARE(Result, name, parameters, arguments)                                                      \
    TESSEL_API Result ICxAudioHidDev_##name CX_WITH_DEVICE parameters;

namespace CxAudio {

extern "C" {
CX_PLAIN_FUNCTIONS(CX_DECLARE)
TESSEL_API Status ICxAudioHidDev_DeviceGetMemoryDescriptionString(MemoryType type, ICxAudioHidDev* device,
                                                                  char* buffer, uint32_t length);
}

} // namespace CxAudio

#undef CX_DECLARE
