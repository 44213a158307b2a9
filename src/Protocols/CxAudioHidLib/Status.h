#pragma once

#include <cstdint>

/// The audio-chip library. It takes no lock and serves one device for the whole process, so it has one caller
/// at a time. Nothing throws: every failure is a status.
namespace CxAudio {

/// The numbers reach the user in error texts, so they stay as they are.
enum class _CXDEV_STATUS : uint32_t {
    // clang-format off
    Ok = 0, Aborted, SystemError, DeviceNotFound, DeviceNotReady,
    InsufficientMemory = 5, NotImplemented, InvalidPointer, InvalidHandle, InvalidInterface,
    InvalidDeviceType = 10, InvalidOperation, InvalidParameter, InvalidConfiguration, InvalidMemoryType,
    InvalidMemoryAccess = 15, InvalidMemoryAddress, InvalidBuffer, InvalidBufferSize, InsufficientBufferSize,
    InvalidBitField = 20, InvalidBitFieldValue, InvalidStringLength, InvalidStringDescriptor, DeviceReadError,
    DeviceWriteError = 25, FileOpenError, FileReadError, FileWriteError, FileCloseError,
    InvalidPatchFile = 30, PatchConflictsWithEepromSize, PatchForWrongDevice, PatchForWrongFirmware, PatchUnsafe,
    PatchVerificationFailed = 35, MemoryNotPatchable, SerialNotSupported, SerialNotProgrammed, SerialAlreadyProgrammed,
    SerialTooLong = 40, SerialTooShort, SerialTemplateUndefined, InvalidSerial, EepromNotDetected,
    EepromSizeUnknown = 45, StorageNotSupported, OtpAlreadyProgrammed, CommandFailed, InvalidImageFile,
    InvalidUpgradeType = 50, SpiWriteFailure, SpiInvalidateFailure, SpiValidateFailure, CorruptedFileSystem,
    InvalidFileLocation = 55, InvalidFileSize, InvalidFileIndex, InvalidFileName, FileAlreadyOpen,
    FileNotFound = 60, FileSystemFull, FileTableFull, BeyondFile,
    // clang-format on
};
using Status = _CXDEV_STATUS;

constexpr uint32_t kStatusCount = 64;

constexpr uint32_t numberOf(Status status) {
    return static_cast<uint32_t>(status);
}

} // namespace CxAudio

/// Leaves the function with the status of `step`, unless that is Ok.
#define CX_TRY(step)                                                                                         \
    do {                                                                                                     \
        if (const ::CxAudio::Status stepStatus = (step); stepStatus != ::CxAudio::Status::Ok)                \
            return stepStatus;                                                                               \
    } while (false)
