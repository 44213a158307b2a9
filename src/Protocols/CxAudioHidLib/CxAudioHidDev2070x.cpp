#include "Protocols/CxAudioHidLib/CxAudioHidDev2070x.h"

#include "Portico/Clock.h"
#include "Protocols/CxAudioHidLib/Log.h"
#include "Protocols/CxAudioHidLib/PatchFile.h"
#include "Protocols/CxAudioHidLib/Utils.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <cstring>
#include <memory>
#include <string>
#include <tuple>
#include <vector>

namespace CxAudio {
namespace {

using namespace std::chrono_literals;
using namespace PatchOption;

constexpr uint32_t kLevel = LogLevel::kRecords;
constexpr uint32_t kRevisionRegister = 0x4B8;
constexpr uint32_t kPatchingBit = 7; ///< of the control register
constexpr uint32_t kHalfEeprom = 0x10000;

constexpr uint8_t kTunnelRequestReport = 6;
constexpr uint8_t kTunnelDataReport = 7;
constexpr uint32_t kTunnelReportSize = 62;

/// The registers through which the memories are reached.
namespace Window {
constexpr uint32_t kAddress = 0x2FC;
constexpr uint32_t kCount = 0x2FF;
constexpr uint32_t kData = 0x300;
constexpr uint32_t kControl = 0x400;
constexpr uint32_t kSize = 256;

constexpr uint8_t kWrites = 0x01;
constexpr uint8_t kEeprom = 0x02;
constexpr uint8_t kType3 = 0x04;
constexpr uint8_t kContinues = 0x08;
constexpr uint8_t kReset = 0x40;
constexpr uint8_t kBusy = 0x80;

bool reaches(MemoryType type) {
    return type == CXHID_MEMTYPE_EEPROM || type == CXHID_MEMTYPE_REGISTERS || type == CXHID_MEMTYPE_3;
}

Status waitUntilIdle(ICxDevRegIO& registers) {
    for (int waits = 0; waits < 100; ++waits) {
        uint8_t control = 0;
        CX_TRY(registers.ReadRegister(kControl, &control));
        if (!(control & kBusy)) return Status::Ok;
        Platform::sleepFor(125us);
    }
    return Status::DeviceNotReady;
}

Status moveChunk(ICxDevRegIO& registers, uint8_t control, uint32_t address, std::span<uint8_t> bytes) {
    for (uint32_t i = 0; i < 3 && !(control & kContinues); ++i)
        CX_TRY(registers.WriteRegister(kAddress + i, static_cast<uint8_t>(address >> 8 * i)));
    CX_TRY(registers.WriteRegister(kCount, static_cast<uint8_t>(bytes.size() - 1)));
    if (control & kWrites) CX_TRY(registers.WriteRegisters(kData, bytes.size(), bytes.data()));
    CX_TRY(registers.WriteRegister(kControl, control));
    CX_TRY(waitUntilIdle(registers));
    return control & kWrites ? Status::Ok : registers.ReadRegisters(kData, bytes.size(), bytes.data());
}
} // namespace Window

struct AcceptedFile {
    DeviceType deviceType;
    PatchFileType fileType;
    const char* family;
};
// clang-format off
constexpr AcceptedFile kAcceptedFiles[] = {
    {CXHID_DEVTYPE_CX2070x, kPatch2070x, "CX2070x-21Z"},
    {CXHID_DEVTYPE_CX2077x, kPatch2077x, "CX2077x"},
    {CXHID_DEVTYPE_CX2085x, kPatch2085x, "CX2085x"},
    {CXHID_DEVTYPE_CX2089x, kPatch2089x, "CX2089x"},
    {CXHID_DEVTYPE_CX2098x, kPatch2098x, "CX2098x"},
    {CXHID_DEVTYPE_CX2198x, kPatch2198x, "CX2198x"},
};
// clang-format on

} // namespace

// Configuration and identity

CxAudioHidDev2070x::CxAudioHidDev2070x(const _HID_DEV_INFO& info) {
    Initialize(CXHID_DEVTYPE_CX2070x, info);
    AutoConfigure();
}

Status CxAudioHidDev2070x::AutoConfigure() {
    uint8_t revision = 0;
    Status status = RegisterReadByte(kRevisionRegister, &revision);
    if (status == Status::Ok && revision <= 2) {
        PropertySet(PropIsRevisionA, 1);
        for (const uint32_t property : {PropFamilyAddr13, PropEepromSizeCodeRegister, PropFamilyAddr27})
            PropertySet(property, kUnknown);
    }
    if (status == Status::Ok) status = CxAudioHidDevice::AutoConfigure();

    auto& timing = eepromInfo().WriteTiming;
    if (status != Status::Ok || m_EepromHeader.LayoutSignature != 'S' || m_EepromHeader.LayoutVersion <= 2)
        timing = {20, 6};
    if (_HID_DEV_VERSION patch; !has(PropIsRevisionA) &&
                                (DeviceGetPatchVersion(&patch) != Status::Ok || patch.Major == 9) &&
                                timing[0] < 14) {
        timing[0] = 14;
        LogNumber(LogLevel::kWarning,
                  "CxAudioHidDev2070x::AutoConfigure: forcing delay after write operation", timing[0]);
    }
    CX_TRY(status);
    m_bIsSoftwareResetSupported = m_EepromHeader.LayoutVersion > 1;
    return m_EepromSize == kHalfEeprom ? findUpperEepromHalf() : Status::Ok;
}

/// The size code cannot express more than 64 KiB. The EEPROM is twice that size when the bytes above 64 KiB
/// are neither blank nor a mirror of the first bytes.
Status CxAudioHidDev2070x::findUpperEepromHalf() {
    if (!has(PropIsRevisionA)) {
        std::array<uint8_t, 32> upper, lower;
        CX_TRY(readEeprom(kHalfEeprom, upper));
        if (std::all_of(upper.begin(), upper.end(), [](uint8_t byte) { return byte == 0xFF; }))
            return Status::Ok;
        CX_TRY(readEeprom(0, lower));
        if (upper == lower) return Status::Ok;
    }
    m_EepromSize = 2 * kHalfEeprom;
    return Status::Ok;
}

void* CxAudioHidDev2070x::QueryInterface(const char* name) {
    void* const facet = offer<ICxAudioHidDevI2C>(name, this);
    return facet ? facet : CxAudioHidDevice::QueryInterface(name);
}

Status CxAudioHidDev2070x::DeviceReset() {
    if (!m_bIsSoftwareResetSupported) return Status::NotImplemented;
    // The chip may be gone before it has acknowledged the write.
    RegisterWriteByte(Window::kControl, Window::kReset | (has(PropIsRevisionA) ? Window::kEeprom : 0));
    return Status::Ok;
}

Status CxAudioHidDev2070x::DeviceGetChipCode(uint32_t* code) {
    return readChipCode(code, 20700, [](uint32_t id) { return id <= 9 ? 20700 + id : 20700; });
}

Status CxAudioHidDev2070x::DeviceGetChipCodeString(char* buffer, uint32_t length) {
    uint32_t code = 0;
    CX_TRY(DeviceGetChipCode(&code));
    const bool is21Z = m_DeviceType == CXHID_DEVTYPE_CX2070x && !has(PropIsRevisionA);
    return ConvertChipCodeToString(buffer, length, code, is21Z ? "21Z" : nullptr);
}

Status CxAudioHidDev2070x::DeviceGetChipVersion(uint8_t* version) {
    CX_TRY(CheckAndZeroBuffer(version, 1, 1));
    CX_TRY(RegisterReadByte(kRevisionRegister, version));
    if (*version >= 1 && *version <= 9) *version += *version <= 2 ? 0xA0 - 1 : 0xB0 - 3;
    return Status::Ok;
}

// The EEPROM patch

Status CxAudioHidDev2070x::EepromPrepareForPatch() {
    const Status status = RegisterSetBit(kControlRegister, kPatchingBit);
    Platform::sleepFor(1250us);
    return status;
}

Status CxAudioHidDev2070x::EepromPatch(uint32_t options, const char* path, void* feedback) {
    CX_TRY(noteTestMarks());
    __S37_FILE file;
    CX_TRY(checkPatchFile(options, path, file, feedback));
    if (options & (kWrite | kVerify)) {
        CX_TRY(checkFileType(file));
        CX_TRY(checkPatchFits(file));
        CX_TRY(applyPatch(options, path, file, feedback));
    }
    return RegisterClearBit(kControlRegister, kPatchingBit);
}

/// This must run before the patch file is checked, because the check adds the test marks to the protected
/// ranges.
Status CxAudioHidDev2070x::noteTestMarks() {
    constexpr _HID_DEV_VERSION kLastWithoutTestMarks = {68, 136, 37};
    char description[120];
    CX_TRY(DeviceGetDescriptionString(description, sizeof description));
    if (!isCustomerBuild(description)) return Status::Ok;
    _HID_DEV_VERSION version;
    CX_TRY(DeviceGetPatchVersion(&version));
    LogNumber(LogLevel::kNote, "devPatchVersion.Major = ", version.Major);
    patchState().bShouldProtectTestMark |= version > kLastWithoutTestMarks;
    return Status::Ok;
}

Status CxAudioHidDev2070x::checkFileType(const __S37_FILE& file) {
    for (const AcceptedFile& accepted : kAcceptedFiles) {
        if (accepted.deviceType != m_DeviceType) continue;
        if (file.FileType == accepted.fileType || (has(PropIsRevisionA) && file.FileType == kFirmware2070x))
            return Status::Ok;
        const std::string family = has(PropIsRevisionA) ? "CX2070x" : accepted.family;
        LogNumber(kLevel, "EepromPatch(" + family + "): Incompatible patch file type", file.FileType);
    }
    return Status::PatchForWrongDevice;
}

/// The firmware of revision A lies in the EEPROM too, and a patch must end before it.
Status CxAudioHidDev2070x::checkRevisionA(const __S37_FILE& file, const __CXHID_EEPROM_CUSTOM_INFO& header) {
    if (header.LayoutSignature != 'S' || header.LayoutVersion < 2) return Status::PatchForWrongFirmware;
    uint16_t limit = 0;
    const bool fits = readEeprom(Eeprom::kPatchCodeLimit, limit) == Status::Ok && file.HighestAddress < limit;
    return fits ? Status::Ok : Status::PatchConflictsWithEepromSize;
}

Status CxAudioHidDev2070x::applyPatch(uint32_t options, const char* path, const __S37_FILE& file,
                                      void* feedback) {
    __CXHID_EEPROM_CUSTOM_INFO header;
    CX_TRY(readEeprom(Eeprom::kHeader, header));
    if (has(PropIsRevisionA) && file.FileType == kPatch2070x) CX_TRY(checkRevisionA(file, header));

    const uint8_t layoutVersion = header.LayoutSignature == 'S' ? header.LayoutVersion : 0;
    std::vector<uint8_t> serialNumber;
    if (layoutVersion != 0) CX_TRY(findSerialNumberToKeep(header, file, serialNumber));
    const bool writesFirmware = (options & kWrite) && file.FileType == kFirmware2070x;
    const bool clearsLayout = writesFirmware && layoutVersion != 0 && file.LayoutVersion == 0;
    LogNumber(kLevel, "EepromPatch::eepromLayoutVersion", layoutVersion);
    LogNumber(kLevel, "EepromPatch::shouldProtectSerialNumber", !serialNumber.empty());
    LogNumber(kLevel, "EepromPatch::shouldInitializeLayoutSignature", clearsLayout);

    if (options & kWrite) CX_TRY(EepromPrepareForPatch());
    if (clearsLayout) CX_TRY(clearLayoutSignature());
    CX_TRY(keepSerialNumber(header, file, serialNumber, options & kWrite));
    if (!serialNumber.empty() || patchState().bShouldProtectTestMark) options |= kKeepProtected;
    CX_TRY(MemoryPatch(CXHID_MEMTYPE_EEPROM, options, path, nullptr, 0, feedback));
    return writesFirmware ? invalidateOldPatch() : Status::Ok;
}

Status CxAudioHidDev2070x::invalidateOldPatch() {
    uint8_t sign[3];
    CX_TRY(readEeprom(Eeprom::kPatchSign, sign));
    if (sign[0] != 'P') return Status::Ok;
    std::fill(std::begin(sign), std::end(sign), 0);
    const Status status = writeAndCompare(Eeprom::kPatchSign, sign);
    LogString(kLevel, "EepromPatch", "Invalidated old FW patch for CX2070x (RAM) device");
    return status;
}

// The I2C tunnel

Status CxAudioHidDev2070x::I2CTunnelConfigure(int first, int second) {
    m_TunnelOptions = (first ? 0x80 : 0) | (second ? 0x40 : 0);
    return Status::Ok;
}

Status CxAudioHidDev2070x::sendTunnelRequest(Operation operation, uint8_t slave, uint32_t subAddress,
                                             const void* data, uint32_t length) {
    const bool isWrite = operation == CXHID_OPERATION_WRITE;
    std::vector<uint8_t> report = {kTunnelRequestReport, static_cast<uint8_t>(length | m_TunnelOptions),
                                   static_cast<uint8_t>(slave * 2 | !isWrite),
                                   static_cast<uint8_t>(subAddress >> 8), static_cast<uint8_t>(subAddress)};
    CX_TRY(CxUtilsCheckPreConditions({
        {!data, Status::InvalidBuffer},
        {length == 0 || length > 32, Status::InvalidBufferSize},
        {report.size() + (isWrite ? length : 0) > m_DevInfo[0].OutputReportLength,
         Status::InvalidConfiguration},
    }));
    if (isWrite) std::copy_n(static_cast<const uint8_t*>(data), length, std::back_inserter(report));
    report.resize(m_DevInfo[0].OutputReportLength);
    return WriteOutputReport(report.data(), report.size(), nullptr);
}

Status CxAudioHidDev2070x::I2CTunnelWrite(uint8_t slave, uint32_t subAddress, const void* data,
                                          uint32_t length) {
    return sendTunnelRequest(CXHID_OPERATION_WRITE, slave, subAddress, data, length);
}

/// The chip does not signal when the transfer is done, so the report is read repeatedly and the last one
/// counts.
Status CxAudioHidDev2070x::I2CTunnelRead(uint8_t slave, uint32_t subAddress, void* buffer, uint32_t length) {
    CX_TRY(sendTunnelRequest(CXHID_OPERATION_READ, slave, subAddress, buffer, length));
    for (uint32_t reads = 0; reads <= DeviceDefaultConfiguration[0]; ++reads) {
        uint8_t report[kTunnelReportSize];
        uint32_t size = 0;
        if (ReadInputReport(kTunnelDataReport, report, sizeof report, &size) != Status::Ok || size <= length)
            return reads == 0 ? Status::DeviceReadError : Status::Ok;
        std::memcpy(buffer, report + 1, length);
    }
    return Status::Ok;
}

Status CxAudioHidDev2070x::I2CTunnelRegisterReadByte(uint8_t slave, uint32_t address, uint8_t* value) {
    return I2CTunnelRead(slave, address, value, 1);
}

Status CxAudioHidDev2070x::I2CTunnelRegisterWriteByte(uint8_t slave, uint32_t address, uint8_t value) {
    return I2CTunnelWrite(slave, address, &value, 1);
}

// The register window

Status CxAudioHidDev2070x::MemoryOperationThruRegisters(ICxDevRegIO* registers, Operation operation,
                                                        MemoryType type, uint32_t address, uint32_t count,
                                                        void* buffer, uint32_t length) {
    CX_TRY(CxUtilsCheckPreConditions({
        {!registers, Status::InvalidInterface},
        {operation > CXHID_OPERATION_WRITE, Status::InvalidOperation},
        {!Window::reaches(type), Status::InvalidMemoryType},
        {count == 0, Status::InvalidMemoryAddress},
        {!buffer, Status::InvalidBuffer},
        {length == 0, Status::InvalidBufferSize},
    }));
    uint8_t control = Window::kBusy | (operation == CXHID_OPERATION_WRITE ? Window::kWrites : 0) |
                      (type == CXHID_MEMTYPE_EEPROM ? Window::kEeprom : 0) |
                      (type == CXHID_MEMTYPE_3 ? Window::kType3 : 0);
    for (std::span rest(static_cast<uint8_t*>(buffer), std::min(count, length)); !rest.empty();) {
        const uint32_t size = std::min<size_t>(rest.size(), Window::kSize);
        const Status status = Window::moveChunk(*registers, control, address, rest.first(size));
        if (m_PatchCallback && m_PatchCallback(m_CallbackContext, size, nullptr)) return Status::Aborted;
        CX_TRY(status);
        address += size;
        rest = rest.subspan(size);
        if (type == CXHID_MEMTYPE_3) control |= Window::kContinues;
    }
    return Status::Ok;
}

Status CxAudioHidDev2070x::ReadMemoryThruRegisters(ICxDevRegIO* registers, uint32_t address,
                                                   void* destination, uint32_t size) {
    if (!destination) return Status::InvalidBuffer;
    std::vector<uint8_t> bytes(size);
    CX_TRY(MemoryOperationThruRegisters(registers, CXHID_OPERATION_READ, CXHID_MEMTYPE_EEPROM, address, size,
                                        bytes.data(), size));
    std::memcpy(destination, bytes.data(), size);
    return Status::Ok;
}

Status CxAudioHidDev2070x::MemoryPatchThruRegisters(ICxDevRegIO* registers, MemoryType type, uint32_t options,
                                                    const char* path, const char* const* lines,
                                                    uint32_t lineCount, _MEMOP_FEEDBACK* feedback) {
    if (feedback && feedback->StructSize >= offsetof(_MEMOP_FEEDBACK, Data)) feedback->Verified = 1;
    uint32_t largest = 0;
    bool isLargestEqual = false;

    const auto apply = [&](MemoryChunk& chunk) {
        const uint32_t size = chunk.PayloadSize;
        LogNumber(kLevel, "RegisterMemoryPatch(Memory Address)", chunk.Address);
        LogNumber(kLevel, "Payload size(RegisterMemoryPatch)", size);
        if (options & kWrite)
            CX_TRY(MemoryOperationThruRegisters(registers, CXHID_OPERATION_WRITE, type, chunk.Address, size,
                                                chunk.payload(), size));
        if (!(options & kVerify)) return Status::Ok;
        std::vector<uint8_t> found(size);
        CX_TRY(MemoryOperationThruRegisters(registers, CXHID_OPERATION_READ, type, chunk.Address, size,
                                            found.data(), size));
        const bool isEqual = std::equal(found.begin(), found.end(), chunk.payload());
        if (size > largest) std::tie(largest, isLargestEqual) = std::pair(size, isEqual);
        return isEqual || !(options & kWrite) ? Status::Ok : Status::PatchVerificationFailed;
    };
    const auto run = [&] {
        const SRecordSource source{path, lines, lineCount};
        CX_TRY(CxUtilsCheckPreConditions({
            {!registers, Status::InvalidInterface},
            {!Window::reaches(type), Status::InvalidMemoryType},
            {!(options & (kWrite | kVerify)), Status::InvalidOperation},
            {!source.isValid() || (lineCount != 0 && !lines), Status::InvalidPatchFile},
        }));
        ChunkImage image;
        CX_TRY(HandleS37Records(kBuildChunks, source, &image, sizeof image));
        const std::unique_ptr<uint8_t[]> owner(image.Buffer);
        auto* chunk = image.ChunkCount != 0 ? reinterpret_cast<MemoryChunk*>(owner.get()) : nullptr;
        for (; chunk; chunk = chunk->Next)
            CX_TRY(apply(*chunk));
        return Status::Ok;
    };

    const Status status = run();
    if ((options & (kWrite | kVerify)) != kVerify) return status;
    return status == Status::Ok && isLargestEqual ? Status::Ok : Status::PatchVerificationFailed;
}

} // namespace CxAudio
