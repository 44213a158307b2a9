#include "Protocols/CxAudioHidLib/Flash/CommandChannel.h"

#include "Portico/Clock.h"
#include "Protocols/CxAudioHidLib/Log.h"
#include "Protocols/CxAudioHidLib/UsbTransport.h"

#include <algorithm>
#include <chrono>
#include <cstring>

namespace CxAudio {
namespace {

constexpr uint8_t kReportId = 1;
constexpr uint32_t kPacketOffset = 2;
constexpr uint32_t kPacketSize = sizeof(CAPE_FW_FULL_COMMAND);
constexpr uint32_t kReportSize = kPacketOffset + kPacketSize;

constexpr uint32_t kMostReads = 1000;
constexpr uint32_t kUsualReads = 10;
constexpr std::chrono::microseconds kReadInterval{625};

constexpr uint32_t kMainModule = 0xB32D2300;
constexpr uint32_t kStreamerModule = 0xB72D3300;
constexpr uint32_t kPriorityModule = 0x033BF300;

void logError(const CAPE_FW_FULL_COMMAND& reply) {
    using LogLevel::kError;
    LogNumber(kError, "CxAudioHidDev20805::SendCommand(response.command_id)", reply.command_id);
    LogNumber(kError, "CxAudioHidDev20805::SendCommand(response.app_module_id)", reply.app_module_id);
    LogNumberInt(kError, "CxAudioHidDev20805::SendCommand(response.num_32b_words)", reply.num_32b_words);
}

} // namespace

CAPE_FW_FULL_COMMAND makeCommand(CommandId id, std::initializer_list<uint32_t> words) {
    CAPE_FW_FULL_COMMAND command{};
    command.num_32b_words = static_cast<int16_t>(std::min(words.size(), command.data.size()));
    command.command_id = static_cast<uint16_t>(id);
    command.app_module_id = id == CommandId::StreamerReset ? kStreamerModule
                            : id == CommandId::AppPriority ? kPriorityModule
                                                           : kMainModule;
    std::copy_n(words.begin(), command.num_32b_words, command.data.begin());
    return command;
}

Status CommandChannel::Write(const void* bytes, uint32_t length) {
    if (!bytes) return Status::InvalidBuffer;
    if (length == 0) return Status::InvalidBufferSize;
    for (size_t done = 0; done < length; done += kPacketSize) {
        uint8_t report[kReportSize] = {kReportId};
        std::copy_n(static_cast<const uint8_t*>(bytes) + done, std::min<size_t>(kPacketSize, length - done),
                    report + kPacketOffset);
        CX_TRY(m_chip.WriteOutputReport(report, kReportSize, nullptr));
    }
    return Status::Ok;
}

Status CommandChannel::Read(void* buffer, uint32_t length) {
    if (!buffer) return Status::InvalidBuffer;
    if (length < kPacketSize) return length == 0 ? Status::InvalidBufferSize : Status::InsufficientBufferSize;
    uint8_t report[kReportSize];
    if (CxAudioHidLibUSBReadInputReport(kReportId, report, kReportSize) < int{kReportSize})
        return Status::DeviceReadError;
    std::memcpy(buffer, report + kPacketOffset, kPacketSize);
    return Status::Ok;
}

Status CommandChannel::SendCommand(const CAPE_FW_FULL_COMMAND& command, CAPE_FW_FULL_COMMAND* reply,
                                   ModuleReturnCodeTag* code) {
    const Answer answer = ask(command);
    if (reply) *reply = answer.reply;
    if (code) *code = answer.code;
    return answer.status;
}

CommandChannel::Answer CommandChannel::ask(const CAPE_FW_FULL_COMMAND& command) {
    Answer answer;
    answer.status = Write(&command, kPacketSize);
    if (answer.status == Status::Ok) answer.status = awaitReply(answer.reply);
    if (answer.status == Status::Ok && answer.reply.num_32b_words < 0) {
        if (!m_LogForCheckSection) logError(answer.reply);
        answer.status = Status::CommandFailed;
        answer.code = answer.reply.num_32b_words;
    }
    return answer;
}

bool CommandChannel::knows(CommandId id) {
    const Answer answer = ask(id);
    return answer.status == Status::Ok || answer.code == ReturnCode::kNotApplicable;
}

Status CommandChannel::awaitReply(CAPE_FW_FULL_COMMAND& reply) {
    for (uint32_t reads = 1; reads <= kMostReads; ++reads) {
        CX_TRY(Read(&reply, kPacketSize));
        if (reply.reply) {
            if (reads > kUsualReads)
                LogNumber(LogLevel::kWarning, "CxAudioHidDev20805::SendCommand(nTries)", reads);
            return Status::Ok;
        }
        Platform::sleepFor(kReadInterval);
    }
    if (!m_LogForCheckSection) LogMessage(LogLevel::kError, "CxAudioHidDev20805::SendCommand(no reply)");
    return Status::DeviceReadError;
}

} // namespace CxAudio
