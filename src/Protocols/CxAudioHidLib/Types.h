#pragma once

#include "Protocols/CxAudioHidLib/Status.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <cstring>

namespace CxAudio {

static_assert(std::endian::native == std::endian::little, "The chips' numbers are copied as they are.");

enum _CXHID_AUDIO_DEVTYPE : int32_t {
    CXHID_DEVTYPE_FIRST = -1, ///< no type, or any
    CXHID_DEVTYPE_CX20562,
    CXHID_DEVTYPE_CX2070x,
    CXHID_DEVTYPE_CX2077x,
    CXHID_DEVTYPE_CX2076x,
    CXHID_DEVTYPE_CX2085x,
    CXHID_DEVTYPE_CX2089x,
    CXHID_DEVTYPE_CX2198x,
    CXHID_DEVTYPE_CX2098x,
    CXHID_DEVTYPE_CX20805,
    CXHID_DEVTYPE_LAST,
};
using DeviceType = _CXHID_AUDIO_DEVTYPE;

constexpr bool isKnown(DeviceType type) {
    return type > CXHID_DEVTYPE_FIRST && type < CXHID_DEVTYPE_LAST;
}

enum _CXHID_AUDIO_MEMTYPE : uint32_t {
    CXHID_MEMTYPE_EEPROM,
    CXHID_MEMTYPE_REGISTERS, ///< the registers and the RAM
    CXHID_MEMTYPE_2,
    CXHID_MEMTYPE_3,
    CXHID_MEMTYPE_4,
    CXHID_MEMTYPE_OTP,
    CXHID_MEMTYPE_COUNT,
};
using MemoryType = _CXHID_AUDIO_MEMTYPE;

enum _CXHID_OPERATION : uint32_t { CXHID_OPERATION_READ, CXHID_OPERATION_WRITE };
using Operation = _CXHID_OPERATION;

enum EepromContents : uint32_t { kSaveEeprom = 1, kRestoreEeprom, kBlankEeprom };

/// A size, an address or a property that is unknown or not present.
constexpr uint32_t kUnknown = 0xFFFFFFFF;

/// The option of a memory write that reads every exchange back and counts the differences in the feedback.
constexpr uint32_t kReadBack = 0x10;

/// The options of a patch. One that neither writes nor verifies only checks the file.
namespace PatchOption {
constexpr uint32_t kWrite = 0x01;
constexpr uint32_t kVerify = 0x02;
constexpr uint32_t kStartAfresh = 0x08;   ///< forgets the image and the protected ranges
constexpr uint32_t kFindProtected = 0x10; ///< has the same effect as kStartAfresh
constexpr uint32_t kKeepProtected = 0x20; ///< leaves the protected ranges of the chip alone
constexpr uint32_t kBuildChunks = 0x40;   ///< for `HandleS37Records`
} // namespace PatchOption

/// The indexes that have a use in the library.
enum __CXHID_PROPERTY_TYPE : uint32_t {
    PropLayoutSignatureAddr = 0,
    PropDescriptionPointerAddr = 1,
    PropPatchVersionAddr = 2,
    PropFamilyAddr13 = 13,
    PropEepromPatchCodeEndAddr = 19,
    /// The description pointer and the patch version of this layout have the next two indexes, as for the
    /// first layout.
    PropSecondLayoutSignatureAddr = 20,
    PropThirdLayoutSignatureAddr = 23,
    PropEepromSizeCodeRegister = 26,
    PropFamilyAddr27 = 27,
    PropFirmwareVersionRegister = 28,
    PropConfigurationVersionRegister = 29,
    PropIsRevisionA = 38,
    PropEepromDetected = 39,
    PropEepromValid = 40,
    PropEepromPayloadAccepted = 41,
    PropPatchPresent = 42,
    PropCount,
};

/// One HID collection. The report lengths count the report id.
struct _HID_DEV_INFO {
    DeviceType Type = CXHID_DEVTYPE_FIRST;
    const char* DevicePath = ""; ///< always empty on Linux
    uint16_t VendorID = 0;
    uint16_t ProductID = 0;
    uint16_t UsagePage = 0;
    uint16_t Usage = 0;
    uint16_t InputReportLength = 0;
    uint16_t OutputReportLength = 0;
};

struct _HID_DEV_VERSION {
    uint32_t Major = 0;
    uint32_t Minor = 0;
    uint32_t Build = 0;
    uint32_t Revision = 0;

    auto operator<=>(const _HID_DEV_VERSION&) const = default;
};

/// How far a memory operation or a patch has got, and which bytes differed.
struct _MEMOP_FEEDBACK {
    static constexpr uint32_t kEntries = 60;

    struct Comparison {
        uint32_t Mismatch;
        uint32_t Address;
        uint8_t Expected;
        uint8_t Actual;
    };
    struct Failure {
        uint32_t Address;
        uint8_t Expected;
        uint8_t Actual;
    };

    uint32_t StructSize = sizeof(_MEMOP_FEEDBACK);
    uint32_t Operation = 0;
    uint32_t MemoryType = 0;
    uint32_t BytesExpected = 0;
    uint32_t BytesDone = 0;
    uint32_t BytesRemaining = 0;
    uint32_t BytesFailed = 0;
    uint32_t BytesIgnored = 0;
    uint32_t LastBytes = 0; ///< of the last exchange; 0 when it failed
    uint32_t RecordBytesFailed = 0;
    uint32_t RecordBytesIgnored = 0;
    uint32_t StartAddress = 0; ///< of the last exchange in a callback; of the whole operation at its end
    uint32_t EndAddress = 0;
    uint32_t Verified = 0;
    uint8_t Data[kEntries] = {};
    Comparison Comparisons[kEntries] = {};
    Failure Failures[kEntries] = {};
};
static_assert(sizeof(_MEMOP_FEEDBACK) == 1316);

enum PatchFileType : int32_t {
    kUnclassifiedFile = -1,
    kPatch20562,
    kFirmware2070x,
    kPatch2070x,
    kPatch2077x,
    kPatch2076x,
    kPatch2085x,
    kPatch2089x,
    kPatch2098x,
    kPatch2198x,
};

/// The summary of a checked patch file.
struct __S37_FILE {
    uint32_t StructSize = sizeof(__S37_FILE);
    uint32_t S3Records = 0;
    uint32_t S7Records = 0;
    uint32_t PayloadBytes = 0;
    uint32_t HighestAddress = 0;
    uint32_t Reserved[2] = {};
    _CXHID_AUDIO_DEVTYPE DeviceType = CXHID_DEVTYPE_FIRST;
    uint8_t LayoutVersion = 0;
    uint8_t LayoutSignature = 0;
    uint16_t VendorID = 0;
    uint16_t ProductID = 0;
    uint16_t RevisionID = 0;
    uint16_t SerialNumberStringAddress = 0;
    uint8_t SerialNumberStringLength = 0;
    PatchFileType FileType = kUnclassifiedFile;
    uint32_t Reserved2 = 0;
};
static_assert(sizeof(__S37_FILE) == 52 && offsetof(__S37_FILE, PayloadBytes) == 12);

/// Addresses in the EEPROM.
namespace Eeprom {
constexpr uint32_t kMagicByte = 0;
constexpr uint32_t kSizeCode = 1;
constexpr uint32_t kCopyright = 2;
constexpr uint32_t kStorageSize = 5;
constexpr uint32_t kPatchCodeLimit = 15;
constexpr uint32_t kPatchSign = 20;
constexpr uint32_t kHeader = 32;
constexpr uint32_t kLayoutSignature = 41;
constexpr uint32_t kLayoutVersion = 42;
constexpr uint32_t kApplicationStatus = 43;
constexpr uint32_t kSerialNumberPointer = 56;
constexpr uint32_t kTestMarks = 188;

constexpr uint8_t kValid = 0x4C;             ///< the magic byte
constexpr uint8_t kSerialNumberIsSet = 0x01; ///< in the application status

constexpr bool isLayout(uint8_t signature, uint8_t version) {
    return (signature == 'S' || signature == 's') && version != 0;
}
} // namespace Eeprom

/// The bytes from Eeprom::kHeader on.
struct __CXHID_EEPROM_CUSTOM_INFO {
    uint16_t DescriptionAddress;
    uint8_t PatchVersion[3];
    uint8_t Reserved[4];
    uint8_t LayoutSignature;
    uint8_t LayoutVersion;
    uint8_t ApplicationStatus;
    uint16_t VendorID;
    uint16_t ProductID;
    uint16_t RevisionID;
    uint8_t Reserved2[6];
    uint16_t SerialNumberStringAddress;
};
static_assert(sizeof(__CXHID_EEPROM_CUSTOM_INFO) == 26);

/// Runs on the caller's thread in the middle of an operation; a result other than 0 ends the operation with
/// Aborted. The feedback may be null.
using ProgressCallback = int (*)(void* context, uint32_t bytesDone, const _MEMOP_FEEDBACK* feedback);
using InputReportCallback = void (*)(const uint8_t* report, uint32_t length);

/// Fills a caller's record, if there is one, as far as the size in its first field says. That field is left
/// unchanged.
template <typename Record>
void copyRecord(void* destination, const Record& record) {
    if (!destination) return;
    uint32_t size = 0;
    std::memcpy(&size, destination, sizeof size);
    std::memcpy(destination, &record, std::min<size_t>(size, sizeof record));
    std::memcpy(destination, &size, sizeof size);
}

} // namespace CxAudio
