#pragma once

#include "Protocols/CxAudioHidLib/Flash/FlashFacets.h"

#include <initializer_list>
#include <utility>

namespace CxAudio {

/// The id of a command that reads a value is that of the command that sets it, plus 0x100.
enum class CommandId : uint16_t {
    // clang-format off
    StreamerReset = 0x001,
    FirmwareVersion = 0x103,
    WriteMemory = 0x006, ReadMemory = 0x106,
    I2cConfigure = 0x008,
    I2cSetData = 0x009, I2cGetData = 0x109,
    I2cTransfer = 0x00A,
    SpiId = 0x10B,
    SpiConfigure = 0x00C,
    SpiSetData = 0x00D, SpiGetData = 0x10D,
    SpiWrite = 0x00E, SpiRead = 0x10E,
    SpiErase = 0x00F,
    SpiProtect = 0x010,
    AppPriority = 0x024,
    SetUsbString = 0x03A, GetUsbString = 0x13A,
    StellanReset = 0x086,
    McuReset = 0x0AF, CanResetMcu = 0x1AF,
    UpdateStart = 0x0C8, UpdateWrite = 0x0C9, UpdateEnd = 0x0CA,
    SetSerialNumber = 0x0CB, GetSerialNumber = 0x1CB,
    SetLock = 0x0CC, GetLock = 0x1CC,
    Crc = 0x0CD,
    ActivePartition = 0x1CF,
    // clang-format on
};

/// Error codes of the firmware.
namespace ReturnCode {
constexpr ModuleReturnCodeTag kEraseFailed = -62;
constexpr ModuleReturnCodeTag kBufferTooLarge = -1049;
constexpr ModuleReturnCodeTag kNoSecondCrc = -1051;
constexpr ModuleReturnCodeTag kNotApplicable = -1058;
} // namespace ReturnCode

/// Builds a command with these data words, addressed to the firmware module that handles the id.
CAPE_FW_FULL_COMMAND makeCommand(CommandId id, std::initializer_list<uint32_t> words = {});

/// Sends commands to the firmware and reads their replies, both in HID report 1.
class CommandChannel final : public FacetsOfChip<ICxAudioHidDevIO, ICxAudioHidDevSendCmd> {
public:
    struct Answer {
        Status status = Status::Ok;
        ModuleReturnCodeTag code = 0;
        CAPE_FW_FULL_COMMAND reply = {};
    };

    /// While it lives, commands that fail are not logged.
    class Quiet {
    public:
        explicit Quiet(CommandChannel& channel)
            : m_flag(channel.m_LogForCheckSection), m_before(std::exchange(m_flag, true)) {}
        ~Quiet() { m_flag = m_before; }

    private:
        bool& m_flag;
        const bool m_before;
    };

    using FacetsOfChip::FacetsOfChip;

    Status Write(const void* bytes, uint32_t length) override;
    Status Read(void* buffer, uint32_t length) override;
    Status SendCommand(const CAPE_FW_FULL_COMMAND& command, CAPE_FW_FULL_COMMAND* reply,
                       ModuleReturnCodeTag* code) override;

    Answer ask(const CAPE_FW_FULL_COMMAND& command);
    Answer ask(CommandId id, std::initializer_list<uint32_t> words = {}) {
        return ask(makeCommand(id, words));
    }
    Status send(CommandId id, std::initializer_list<uint32_t> words = {}) { return ask(id, words).status; }
    /// Stores the reply's first word, cut to the value's width.
    template <typename Value>
    Status get(CommandId id, std::initializer_list<uint32_t> words, Value* value) {
        if (!value) return Status::InvalidBuffer;
        const Answer answer = ask(id, words);
        if (answer.status == Status::Ok) *value = static_cast<Value>(answer.reply.data[0]);
        return answer.status;
    }
    /// Whether the firmware knows a command. It is sent without words, so that it does nothing.
    bool knows(CommandId id);

private:
    Status awaitReply(CAPE_FW_FULL_COMMAND& reply);

    bool m_LogForCheckSection = false;
};

} // namespace CxAudio
