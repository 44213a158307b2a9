#include "Protocols/CxAudioHidLib/EepromFile.h"

#include "Protocols/CxAudioHidLib/Log.h"
#include "Protocols/CxAudioHidLib/Utils.h"
#include "Utility/Files/FileReplacement.h"

#include <filesystem>
#include <fstream>
#include <string>
#include <string_view>

namespace CxAudio {
namespace {

/// More than any of the chips can address. It bounds the buffer when the size code is nonsense.
constexpr uint32_t kLargestMemory = 64 << 20;

Status refuse(Status status, std::string_view reason) {
    LogString(LogLevel::kError, "EepromContentsOperation", reason);
    return status;
}

Status mismatch(Status status, const char* label, uint64_t found, uint64_t expected) {
    LogNumber2(LogLevel::kError, label, found, expected);
    return status;
}

Status writeAndCompare(ICxAudioHidDev& device, uint32_t count, std::string_view bytes) {
    _MEMOP_FEEDBACK feedback;
    CX_TRY(
        device.MemoryWrite(CXHID_MEMTYPE_EEPROM, kReadBack, 0, count, bytes.data(), bytes.size(), &feedback));
    return feedback.BytesFailed == 0 ? Status::Ok : Status::PatchVerificationFailed;
}

Status save(ICxAudioHidDev& device, uint32_t size, const char* path) {
    std::error_code error;
    Corvex::FileReplacement file(std::filesystem::absolute(path, error));
    if (!file.isOpen()) return refuse(Status::FileOpenError, "Failed to open file");
    std::string image(size, '\0');
    CX_TRY(device.EepromRead(0, size, image.data(), size, nullptr));
    return file.commit(image) ? Status::Ok
                              : mismatch(Status::FileWriteError, "Written bytes, expected bytes)", 0, size);
}

Status restore(ICxAudioHidDev& device, uint32_t size, const char* path) {
    std::ifstream file(path, std::ios::binary);
    if (!file) return refuse(Status::FileOpenError, "Failed to open file");
    const uint64_t fileSize = CxUtilsFileSize(path);
    LogNumber(LogLevel::kNote, "EepromContentsOperation: File size", fileSize);
    if (fileSize != size)
        return mismatch(Status::InvalidOperation, "File size doesn't match EEPROM size", fileSize, size);
    std::string image(size, '\0');
    if (!file.read(image.data(), size))
        return mismatch(Status::FileReadError, "Read bytes, expected bytes)", file.gcount(), size);

    const std::string magicByte = image.substr(0, 1);
    image[0] = '\xFF';
    CX_TRY(writeAndCompare(device, size, image));
    return writeAndCompare(device, 1, magicByte);
}

} // namespace

Status runEepromContentsOperation(ICxAudioHidDev& device, EepromContents operation, const char* path) {
    constexpr const char* kActivities[] = {"Saving", "Restoring", "Blanking"};
    if (operation < kSaveEeprom || operation > kBlankEeprom) return Status::Ok;
    LogMessage(LogLevel::kNote, kActivities[operation - kSaveEeprom] + std::string(" EEPROM contents"));
    if (operation != kBlankEeprom && (!path || !*path))
        return refuse(Status::InvalidParameter, "No EEPROM image file is specified");

    CX_TRY(device.EepromPrepareForPatch());
    if (device.PropertyGet(PropEepromDetected) != 1)
        return refuse(Status::EepromNotDetected, "No EEPROM detected or EEPROM is disabled");
    const uint32_t size = device.EepromGetSize();
    if (size == 0 || size > kLargestMemory)
        return refuse(Status::EepromSizeUnknown, "EEPROM size is unknown");
    LogNumber(LogLevel::kNote, "EepromContentsOperation: EEPROM size", size);

    if (operation == kBlankEeprom) return writeAndCompare(device, size, "\xFF");
    return operation == kSaveEeprom ? save(device, size, path) : restore(device, size, path);
}

} // namespace CxAudio
