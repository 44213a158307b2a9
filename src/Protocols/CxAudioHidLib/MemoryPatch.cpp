#include "Protocols/CxAudioHidLib/MemoryPatch.h"

#include "Protocols/CxAudioHidLib/Log.h"

#include <algorithm>
#include <vector>

namespace CxAudio {
namespace {

using namespace PatchOption;

constexpr uint32_t kLevel = LogLevel::kRecords;

// clang-format off
/// The OTP addresses of the three patch headers, which a later patch voids with 0xFF.
constexpr PatchState::Range kVoidableOtp[] = {
    {0x11,  0x16},
    {0x20,  0x28},
    {0x16E, 0x17C},
    {0x17D, 0x18B},
};
// clang-format on

void warnOfMagicBytes(const SRecord& record) {
    for (uint32_t i = 0; i < record.data.size(); ++i) {
        const uint32_t address = record.address + i;
        if (record.data[i] == Eeprom::kValid && (address % 32 == 1 || address == 32))
            LogNumber(LogLevel::kWarning | kLevel, "ApplyPatch(Magic byte [0x4C])", address);
    }
}

/// Writes or verifies records in a chip.
class PatchRun {
public:
    PatchRun(const PatchTarget& target, uint32_t options) : m_target(target), m_options(options) {}

    Status apply(const SRecord& record) {
        const bool isSplit = isProtected(record.address, record.data.size());
        if (isSplit) LogNumber2(kLevel, "ApplyPatch(should split)", record.address, record.data.size());
        _MEMOP_FEEDBACK feedback;
        const Status status =
            m_options & kWrite ? write(record, isSplit, feedback) : verify(record, feedback);
        m_total.BytesDone += feedback.BytesDone;
        m_total.BytesFailed += feedback.RecordBytesFailed;
        m_total.BytesIgnored += feedback.RecordBytesIgnored;
        m_total.Verified |= feedback.Verified;
        CX_TRY(status);
        const bool mustStop =
            m_target.callback && m_target.callback(m_target.context, m_total.BytesDone, &feedback);
        return mustStop ? Status::Aborted : Status::Ok;
    }

    const _MEMOP_FEEDBACK& summary(uint32_t expected) {
        m_total.Operation = m_options & kWrite ? CXHID_OPERATION_WRITE : CXHID_OPERATION_READ;
        m_total.MemoryType = m_target.memory;
        m_total.BytesExpected = expected;
        m_total.BytesRemaining = expected - m_total.BytesDone;
        std::copy(m_failures.begin(), m_failures.end(), m_total.Failures);
        return m_total;
    }

private:
    bool isProtected(uint32_t address, uint32_t size) const {
        return (m_options & kKeepProtected) && patchState().ShouldPartOfRangeBeIgnored(address, size);
    }

    Status write(const SRecord& record, bool isSplit, _MEMOP_FEEDBACK& feedback) {
        if (!isSplit) return writePiece(record.address, record.data, feedback);
        for (uint32_t i = 0; i < record.data.size(); ++i) {
            if (!isProtected(record.address + i, 1)) {
                CX_TRY(writePiece(record.address + i, {&record.data[i], 1}, feedback));
                continue;
            }
            LogNumber2(kLevel, "ApplyPatch(ignoring)", record.address + i, record.data[i]);
            ++feedback.BytesIgnored;
            ++feedback.RecordBytesIgnored;
            ++feedback.BytesDone;
        }
        return Status::Ok;
    }

    Status writePiece(uint32_t address, std::span<const uint8_t> data, _MEMOP_FEEDBACK& feedback) {
        if (m_target.isOtpGuarded) CX_TRY(OTPVerifyPatchData(m_target.device, address, data));
        _MEMOP_FEEDBACK piece;
        const Status status =
            m_target.device.MemoryWrite(m_target.memory, m_options & kVerify ? kReadBack : 0, address,
                                        data.size(), data.data(), data.size(), &piece);
        feedback.BytesExpected += piece.BytesExpected;
        feedback.BytesDone += piece.BytesDone;
        feedback.BytesFailed += piece.BytesFailed;
        feedback.RecordBytesFailed += piece.BytesFailed;
        feedback.Verified |= piece.Verified;
        CX_TRY(status);
        return piece.BytesFailed == 0 ? Status::Ok : Status::PatchVerificationFailed;
    }

    Status verify(const SRecord& record, _MEMOP_FEEDBACK& feedback) {
        std::vector<uint8_t> found(record.data.size());
        CX_TRY(m_target.device.MemoryRead(m_target.memory, 0, record.address, found.size(), found.data(),
                                          found.size(), &feedback));
        for (uint32_t i = 0; i < found.size(); ++i) {
            const _MEMOP_FEEDBACK::Failure byte{record.address + i, record.data[i], found[i]};
            if (i < _MEMOP_FEEDBACK::kEntries)
                feedback.Comparisons[i] = {byte.Expected != byte.Actual, byte.Address, byte.Expected,
                                           byte.Actual};
            judge(byte, feedback);
        }
        feedback.Verified = 1;
        return Status::Ok;
    }

    /// A file may write an address twice, so a match takes back an earlier difference there.
    void judge(const _MEMOP_FEEDBACK::Failure& byte, _MEMOP_FEEDBACK& feedback) {
        const auto log = [&](const char* label) {
            LogNumber3(kLevel, label, byte.Address, byte.Expected, byte.Actual);
        };
        if (byte.Expected == byte.Actual) {
            const size_t corrected = std::erase_if(m_failures, [&](const auto& earlier) {
                return earlier.Address == byte.Address && earlier.Actual == byte.Actual;
            });
            m_total.BytesFailed -= corrected;
            if (corrected != 0) log("ApplyPatch(corrected - byte)");
        } else if (isProtected(byte.Address, 1)) {
            log("ApplyPatch(verification failed - byte - ignored)");
            feedback.BytesIgnored = ++feedback.RecordBytesIgnored;
        } else {
            log("ApplyPatch(verification failed - byte)");
            feedback.BytesFailed = ++feedback.RecordBytesFailed;
            if (m_failures.size() < _MEMOP_FEEDBACK::kEntries) m_failures.push_back(byte);
        }
    }

    const PatchTarget& m_target;
    const uint32_t m_options;
    _MEMOP_FEEDBACK m_total;
    std::vector<_MEMOP_FEEDBACK::Failure> m_failures;
};

} // namespace

Status runMemoryPatch(const PatchTarget& target, uint32_t options, const SRecordSource& source,
                      void* feedback) {
    LogMessage(kLevel, "ApplyPatch(start)");
    LogNumber(kLevel, "ApplyPatch(options)", options);
    const bool isCheck = !(options & (kWrite | kVerify));
    if (isCheck || (options & (kStartAfresh | kFindProtected))) patchState().clear();

    PatchFile file;
    PatchRun run(target, options);
    const Status status = readSRecords(source, {"ApplyPatch", true}, [&](const SRecord& record) {
        file.add(record);
        if (target.memory == CXHID_MEMTYPE_EEPROM || target.memory == CXHID_MEMTYPE_OTP)
            warnOfMagicBytes(record);
        return isCheck || record.data.empty() ? Status::Ok : run.apply(record);
    });

    if (isCheck) {
        const __S37_FILE summary = file.classify();
        if (status == Status::Ok) patchState().protect(summary, summary.SerialNumberStringLength);
        copyRecord(feedback, summary);
    } else {
        copyRecord(feedback, run.summary(file.payloadBytes()));
    }
    if (status != Status::Ok) LogNumber(kLevel, "Failed to program S37 record", numberOf(status));
    LogMessage(kLevel, "ApplyPatch(end)");
    return status;
}

Status OTPVerifyPatchData(ICxAudioHidDev& device, uint32_t address, std::span<const uint8_t> data) {
    if (data.size() > 4) return Status::Ok;
    for (const uint8_t byte : data) {
        const uint32_t at = address++;
        uint8_t present = 0;
        CX_TRY(device.MemoryRead(CXHID_MEMTYPE_OTP, 0, at, 1, &present, 1, nullptr));
        if (present == 0) continue;
        const bool isVoidable =
            std::any_of(std::begin(kVoidableOtp), std::end(kVoidableOtp),
                        [=](const auto& range) { return at >= range.first && at <= range.last; });
        return isVoidable && byte == 0xFF ? Status::Ok : Status::OtpAlreadyProgrammed;
    }
    return Status::Ok;
}

} // namespace CxAudio
