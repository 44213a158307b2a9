#include "Base/Trace.h"
#include "DeviceManager/SecondGeneration/Session/WQSession.h"

#include <vector>

namespace {

using Target = WQSession::Target;

struct Step {
    uint16_t code;
    uint8_t messageType;
    int valueElement = 0; ///< the element of the answer that the caller gets
    bool isAnswered = true;
};

constexpr uint8_t kUloForm = 0;
constexpr uint8_t kNamedForm = 1;

// clang-format off
constexpr Step kOpenForRead     = { 0, kNamedForm, 1};
constexpr Step kOpenForWrite    = { 1, kNamedForm, 1};
constexpr Step kClose           = { 2, kNamedForm};
constexpr Step kReadBlock       = { 5, kNamedForm};
constexpr Step kWriteBlock      = { 6, kNamedForm};
constexpr Step kChecksum        = { 7, kNamedForm, 2};
constexpr Step kResetFileSystem = { 8, kNamedForm};
constexpr Step kWriteBlockNoAck = { 9, kNamedForm, 0, false};
constexpr Step kCloseWithCrc    = {10, kNamedForm};
constexpr Step kUloOpenForRead  = { 0, kUloForm, 1};
constexpr Step kUloOpenForWrite = { 1, kUloForm, 1};
constexpr Step kUloClose        = { 2, kUloForm};
constexpr Step kUloWriteBlock   = { 6, kUloForm};
// clang-format on

DMResult run(const WQSession& session, const Target& data, const Step& step,
             const std::vector<WQElementPtr>& arguments, uint32_t* value = nullptr) {
    WQPacket packet(WQSession::addressOf(data), static_cast<WQMessageType>(step.messageType), step.code);
    packet.setPacketType(WQ_PACKET_FILE_TRANSFER);
    for (const WQElementPtr& argument : arguments)
        packet.addPayloadElement(argument);
    if (!step.isAnswered) return session.FileTransferNoResponseX(packet, data);
    const DMResult result = session.FileTransferResponseX(packet, data);
    if (result != DM_RESULT_SUCCESS || !value) return result;
    const uint32_t* const answered = WQConvert::find<uint32_t>(packet.getPayloadElement(step.valueElement));
    if (!answered) return DM_RESULT_FAIL;
    *value = *answered;
    return DM_RESULT_SUCCESS;
}

DMResult openNamed(const WQSession& session, const Target& data, const Step& step, const char* name,
                   uint32_t a, uint32_t b, uint32_t& handle) {
    if (!name) return DM_RESULT_ILLEGAL_ARGUMENT;
    return run(session, data, step, {pWQString(name), pWQ(a), pWQ(b)}, &handle);
}

DMResult writeBlock(const WQSession& session, const Target& data, const Step& step, uint32_t handle,
                    uint32_t offset, const uint8_t* bytes, uint32_t length) {
    if (!bytes && length > 0) return DM_RESULT_ILLEGAL_ARGUMENT;
    if (length > WQPacket::kMaxLength) return DM_RESULT_FAIL;
    std::vector<WQElementPtr> arguments = {pWQ(handle), pWQ(offset), pWQ(length)};
    for (uint32_t i = 0; i < length; ++i)
        arguments.push_back(pWQ(bytes[i]));
    return run(session, data, step, arguments);
}

} // namespace

DMResult WQSession::OpenFileForReadX(const char* name, uint32_t a, uint32_t b, uint32_t& handle,
                                     const Target& data) const {
    FUNCLOG;
    return openNamed(*this, data, kOpenForRead, name, a, b, handle);
}

DMResult WQSession::OpenFileForWriteX(const char* name, uint32_t a, uint32_t b, uint32_t& handle,
                                      const Target& data) const {
    FUNCLOG;
    return openNamed(*this, data, kOpenForWrite, name, a, b, handle);
}

DMResult WQSession::CloseFileX(uint32_t handle, const Target& data) const {
    FUNCLOG;
    return run(*this, data, kClose, {pWQ(handle)});
}

DMResult WQSession::CloseFileWithCRCX(uint32_t handle, uint32_t crc, const Target& data) const {
    FUNCLOG;
    return run(*this, data, kCloseWithCrc, {pWQ(handle), pWQ(crc)});
}

DMResult WQSession::ReadNextBlockX(uint32_t handle, const Target& data) const {
    FUNCLOG;
    return run(*this, data, kReadBlock, {pWQ(handle)});
}

DMResult WQSession::WriteNextBlockX(uint32_t handle, uint32_t offset, const uint8_t* bytes, uint32_t length,
                                    const Target& data) const {
    FUNCLOG;
    return writeBlock(*this, data, kWriteBlock, handle, offset, bytes, length);
}

DMResult WQSession::WriteNextBlockNoAckX(uint32_t handle, uint32_t offset, const uint8_t* bytes,
                                         uint32_t length, const Target& data) const {
    FUNCLOG;
    return writeBlock(*this, data, kWriteBlockNoAck, handle, offset, bytes, length);
}

DMResult WQSession::ChecksumFileX(uint32_t handle, uint32_t& checksum, const Target& data) const {
    FUNCLOG;
    return run(*this, data, kChecksum, {pWQ(handle)}, &checksum);
}

DMResult WQSession::ResetFileSystemX(const Target& data) const {
    FUNCLOG;
    return run(*this, data, kResetFileSystem, {});
}

DMResult WQSession::OpenUloFileForReadX(const char*, uint32_t a, uint32_t b, uint32_t& handle,
                                        const Target& data) const {
    FUNCLOG;
    return run(*this, data, kUloOpenForRead, {pWQ(a), pWQ(b)}, &handle);
}

DMResult WQSession::OpenUloFileForWriteX(const char*, uint32_t a, uint32_t b, uint32_t& handle,
                                         const Target& data) const {
    FUNCLOG;
    return run(*this, data, kUloOpenForWrite, {pWQ(a), pWQ(b)}, &handle);
}

DMResult WQSession::CloseUloFileX(uint32_t handle, const Target& data) const {
    FUNCLOG;
    return run(*this, data, kUloClose, {pWQ(handle)});
}

DMResult WQSession::WriteNextUloBlockX(uint32_t handle, uint32_t offset, const uint8_t* bytes,
                                       uint32_t length, const Target& data) const {
    FUNCLOG;
    return writeBlock(*this, data, kUloWriteBlock, handle, offset, bytes, length);
}
