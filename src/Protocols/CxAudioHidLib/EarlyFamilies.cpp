#include "Protocols/CxAudioHidLib/EarlyFamilies.h"

#include "Portico/Clock.h"
#include "Protocols/CxAudioHidLib/Log.h"
#include "Protocols/CxAudioHidLib/PatchFile.h"
#include "Protocols/CxAudioHidLib/SRecords.h"
#include "Protocols/CxAudioHidLib/Utils.h"

#include <algorithm>
#include <chrono>
#include <string>
#include <utility>
#include <vector>

namespace CxAudio {
namespace {

using namespace std::chrono_literals;
using namespace PatchOption;
using Bytes = std::vector<uint8_t>;

/// The upgrader's places in the RAM of a CX20562.
namespace Upgrader {
constexpr uint32_t kScratch = 0x0F30;
constexpr uint32_t kHooks = 0x15DB; ///< the firmware calls into this area, which is filled with returns
constexpr uint32_t kHooksSize = 147;
constexpr uint32_t kStartHook = 0x15E1;
constexpr uint32_t kServiceHook = 0x166B;
constexpr uint32_t kAnswer = 0x166E;
constexpr uint32_t kCode = 0x1671; ///< its first byte turns from 0 to 1 when it runs

constexpr uint8_t kReturn = 0x60;
constexpr uint8_t kJump = 0x4C;

struct Block {
    uint32_t address;
    Bytes bytes;
};

/// A placeholder, which only returns.
Block code() {
    Bytes bytes(142, kReturn);
    bytes[0] = 0;
    return {kCode, bytes};
}

/// Each jump gets its target before its opcode, because the firmware may run into it at any time.
std::vector<Block> upgraderPatchCode() {
    return {code(),
            {kStartHook + 1, {0x77, 0x16}},
            {kStartHook, {kJump}},
            {kServiceHook + 1, {0xE0, 0x16}},
            {kServiceHook, {kJump}}};
}

/// What the RAM holds when the upgrader has started and has taken its start hook out again.
std::vector<Block> upgraderPatchCode15() {
    Bytes hooks{kJump, 0xE0, 0x16};
    hooks.insert(hooks.begin(), kServiceHook - kHooks, kReturn);
    return {code(), {kHooks, hooks}};
}

Status patchRam(ICxAudioHidDev& device, uint32_t options, const std::vector<Block>& blocks,
                _MEMOP_FEEDBACK* feedback) {
    constexpr size_t kRecordSize = 32;
    std::vector<std::string> records;
    for (const auto& [address, bytes] : blocks)
        for (size_t at = 0; at < bytes.size(); at += kRecordSize)
            records.push_back(
                formatSRecord(address + at, {&bytes[at], std::min(kRecordSize, bytes.size() - at)}));
    records.push_back("S70500000000FA");
    std::vector<const char*> lines;
    for (const std::string& record : records)
        lines.push_back(record.c_str());
    return device.MemoryPatch(CXHID_MEMTYPE_REGISTERS, options, nullptr, lines.data(), lines.size(),
                              feedback);
}
} // namespace Upgrader

template <typename Value>
Status answer(Value* out, Value value) {
    if (!out) return Status::InvalidBuffer;
    *out = value;
    return Status::Ok;
}

} // namespace

Status CxAudioHidEarlyDevice::applyPatch(uint32_t options, const char* path, const __S37_FILE& file,
                                         void* feedback) {
    if (!(options & (kWrite | kVerify))) return Status::Ok;
    CX_TRY(checkPatchFits(file));
    if (file.DeviceType != m_DeviceType) return Status::PatchForWrongDevice;
    __CXHID_EEPROM_CUSTOM_INFO header;
    CX_TRY(readEeprom(Eeprom::kHeader, header));

    const bool is20562 = m_DeviceType == CXHID_DEVTYPE_CX20562, writes = options & kWrite;
    const uint8_t layoutVersion = header.LayoutSignature == 's' ? header.LayoutVersion : 0;
    const bool fileHasLayout = Eeprom::isLayout(file.LayoutSignature, file.LayoutVersion);
    const bool isSameProduct =
        (header.ApplicationStatus & Eeprom::kSerialNumberIsSet) && file.ProductID == m_DevInfo[0].ProductID;
    Bytes serialNumber;
    if (layoutVersion != 0 && (!is20562 || isSameProduct))
        CX_TRY(findSerialNumberToKeep(header, file, serialNumber));
    const bool clearsStatus = writes && layoutVersion == 0 && fileHasLayout;
    const bool clearsLayout = writes && layoutVersion != 0 && !fileHasLayout;
    LogNumber(LogLevel::kRecords, "EepromPatch::eepromLayoutVersion", layoutVersion);
    LogNumber(LogLevel::kRecords, "EepromPatch::shouldProtectSerialNumber", !serialNumber.empty());
    LogNumber(LogLevel::kRecords, "EepromPatch::shouldInitializeApplicationStatus", clearsStatus);
    LogNumber(LogLevel::kRecords, "EepromPatch::shouldInitializeLayoutSignature", clearsLayout);
    LogNumber(LogLevel::kRecords, "EepromPatch::shouldMoveSerialNumber",
              !serialNumber.empty() && file.SerialNumberStringAddress != header.SerialNumberStringAddress);

    if (writes) CX_TRY(writeAndCompare(Eeprom::kMagicByte, 0xFF));
    if (clearsLayout) CX_TRY(clearLayoutSignature());
    CX_TRY(keepSerialNumber(header, file, serialNumber, writes));
    if (serialNumber.empty()) {
        // The file's own magic byte would mark the EEPROM valid before the rest has been written.
        patchState().s_IgnoreRanges.clear();
        if (writes) patchState().AddToIgnoreList(Eeprom::kMagicByte, 1);
    }
    CX_TRY(MemoryPatch(CXHID_MEMTYPE_EEPROM, options | kKeepProtected, path, nullptr, 0, feedback));
    if (writes && is20562) CX_TRY(writeAndCompare(Eeprom::kSizeCode, EepromSizeBytes2Code(m_EepromSize)));
    if (clearsStatus) CX_TRY(writeAndCompare(Eeprom::kApplicationStatus, 0));
    return writes ? writeAndCompare(Eeprom::kMagicByte, Eeprom::kValid) : Status::Ok;
}

// CX20562

CxAudioHidDev20562::CxAudioHidDev20562(const _HID_DEV_INFO& info) {
    Initialize(CXHID_DEVTYPE_CX20562, info);
    uint8_t unused = 0;
    RegisterReadByte(0, &unused);
    AutoConfigure();
}

Status CxAudioHidDev20562::DeviceReset() {
    return m_bIsSoftwareResetSupported ? RegisterSetBit(Upgrader::kCode, 7) : Status::NotImplemented;
}

Status CxAudioHidDev20562::DeviceGetFirmwareVersion(_HID_DEV_VERSION* version) {
    return answer(version, {0, 0x33, 0, 0});
}

Status CxAudioHidDev20562::DeviceGetChipVersion(uint8_t* version) {
    return answer<uint8_t>(version, 0xB0);
}

Status CxAudioHidDev20562::DeviceGetChipCode(uint32_t* code) {
    return answer(code, 20562u);
}

Status CxAudioHidDev20562::EepromPatch(uint32_t options, const char* path, void* feedback) {
    __S37_FILE file;
    CX_TRY(checkPatchFile(options, path, file, feedback));
    if (options & kWrite) CX_TRY(EepromPrepareForPatch());
    return applyPatch(options, path, file, feedback);
}

Status CxAudioHidDev20562::EepromPrepareForPatch() {
    if (IsMemoryWritable(CXHID_MEMTYPE_EEPROM)) return Status::Ok;
    const ProgressCallback callback = std::exchange(m_PatchCallback, nullptr);
    const Status status = loadUpgrader();
    m_PatchCallback = callback;
    CX_TRY(status);
    CX_TRY(waitForEepromSize());
    eepromInfo().AccessFlags |= _CXHID_MEMORY_INFO::kWritable;
    m_bIsSoftwareResetSupported = true;
    return detectEeprom();
}

Status CxAudioHidDev20562::fillAndCompare(uint32_t address, uint32_t count, uint8_t value) {
    Bytes found(count);
    CX_TRY(MemoryFill(CXHID_MEMTYPE_REGISTERS, address, count, value));
    CX_TRY(RegistersRead(address, count, found.data(), count, nullptr));
    return found == Bytes(count, value) ? Status::Ok : Status::MemoryNotPatchable;
}

Status CxAudioHidDev20562::loadUpgrader() {
    using namespace Upgrader;
    CX_TRY(fillAndCompare(kHooks, kHooksSize, kReturn));
    CX_TRY(fillAndCompare(kScratch, 8, 0));
    CX_TRY(fillAndCompare(kAnswer, 3, 0xFF));
    CX_TRY(patchRam(*this, kWrite | kVerify, upgraderPatchCode(), nullptr));

    _MEMOP_FEEDBACK feedback;
    CX_TRY(patchRam(*this, kVerify, upgraderPatchCode15(), &feedback));
    const auto& difference = feedback.Failures[0];
    const bool isRunning = feedback.Verified && feedback.BytesFailed == 1 && difference.Address == kCode &&
                           difference.Actual == 1;
    return isRunning ? Status::Ok : Status::MemoryNotPatchable;
}

Status CxAudioHidDev20562::waitForEepromSize() {
    for (int polls = 0; polls < 100; ++polls) {
        uint8_t reply[3] = {};
        if (RegistersRead(Upgrader::kAnswer, sizeof reply, reply, sizeof reply, nullptr) != Status::Ok) break;
        if (reply[0] == 'L' && reply[1] == 'L') {
            m_EepromSize = reply[2] == 0xFF ? kUnknown : EepromSizeCode2Bytes(reply[2]);
            if (m_EepromSize != kUnknown) return Status::Ok;
        }
        Platform::sleepFor(625us);
    }
    return Status::MemoryNotPatchable;
}

Status CxAudioHidDev20562::detectEeprom() {
    constexpr const char* kLabel = "CxAudioHidDev20562::EepromPrepareForPatch";
    CX_TRY(readEeprom(Eeprom::kMagicByte, m_EepromValiditySignature));
    const auto [magic, sizeCode] = m_EepromValiditySignature;
    if (magic == 0 || magic == 0xFF || sizeCode == 0 || sizeCode == 0xFF) return Status::Ok;
    PropertySet(PropEepromDetected, 1);
    LogString(LogLevel::kConnection, kLabel, "EEPROM is detected");
    if (magic == Eeprom::kValid) {
        LogString(LogLevel::kConnection, kLabel, "EEPROM is valid");
        PropertySet(PropEepromValid, 1);
        LogNumber(LogLevel::kConnection, kLabel, m_EepromSize);
    }
    return Status::Ok;
}

// CX2076x

CxAudioHidDev2076x::CxAudioHidDev2076x(const _HID_DEV_INFO& info) {
    Initialize(CXHID_DEVTYPE_CX2076x, info);
    eepromInfo().AccessFlags |= _CXHID_MEMORY_INFO::kWritable;
    AutoConfigure();
}

Status CxAudioHidDev2076x::DeviceGetChipVersion(uint8_t* version) {
    constexpr uint8_t kVersions[] = {0xA0, 0xB1, 0xB2};
    CX_TRY(CheckAndZeroBuffer(version, 1, 1));
    if (uint8_t revision = 0; RegisterReadByte(0x1002, &revision) == Status::Ok)
        *version = revision < std::size(kVersions) ? kVersions[revision] : 0xFF;
    return Status::Ok;
}

Status CxAudioHidDev2076x::DeviceGetChipCode(uint32_t* code) {
    CX_TRY(readChipCode(code, 20760, [](uint32_t id) {
        return id == 0 ? 20765u : id <= 4 ? 20762u : 20760u;
    }));
    if (uint32_t isVariant = 0; *code == 20762 && RegisterReadBit(0x0007, 0, &isVariant) == Status::Ok)
        *code += isVariant;
    return Status::Ok;
}

Status CxAudioHidDev2076x::EepromPatch(uint32_t options, const char* path, void* feedback) {
    // An interrupted patch has left the EEPROM marked invalid, but its size code still holds.
    const auto [magic, sizeCode] = m_EepromValiditySignature;
    if (magic != Eeprom::kValid && sizeCode >= 1 && sizeCode <= 5)
        m_EepromSize = EepromSizeCode2Bytes(sizeCode);
    __S37_FILE file;
    CX_TRY(checkPatchFile(options, path, file, feedback));
    return applyPatch(options, path, file, feedback);
}

} // namespace CxAudio
