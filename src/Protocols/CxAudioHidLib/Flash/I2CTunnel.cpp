#include "Protocols/CxAudioHidLib/Flash/I2CTunnel.h"

#include "Protocols/CxAudioHidLib/Utils.h"

namespace CxAudio {
namespace {

bool carriesOneByte(const I2CTunnel::Channel& channel) {
    if (channel.SubAddressWidth > 2) return false;
    if (channel.channelId == CXHID_OPERATION_WRITE) return channel.NumInBytes == channel.SubAddressWidth + 1;
    return channel.NumInBytes >= channel.SubAddressWidth && channel.NumOutBytes == 1;
}

} // namespace

Status I2CTunnel::I2CTunnelConfigure(const Channel& channel) {
    const auto [id, option, inBytes, outBytes, slave, flag, width, speed] = channel;
    CX_TRY(CxUtilsCheckPreConditions({{!m_isAvailable, Status::NotImplemented},
                                      {id >= m_I2C.size(), Status::InvalidParameter},
                                      {slave == 0 || flag > 1 || speed == 0, Status::InvalidConfiguration},
                                      {width < 1 || width > 3, Status::InvalidConfiguration}}));
    const CommandChannel::Quiet quiet(m_commands);
    CX_TRY(
        m_commands.send(CommandId::I2cConfigure, {id, option, inBytes, outBytes, slave, flag, width, speed}));
    m_I2C[id] = channel;
    return Status::Ok;
}

Status I2CTunnel::I2CTunnelOperation(Operation operation, uint32_t subAddress, uint8_t* buffer,
                                     uint32_t length) {
    CX_TRY(CxUtilsCheckPreConditions(
        {{!m_isAvailable, Status::NotImplemented}, {operation >= m_I2C.size(), Status::InvalidOperation}}));
    const std::optional<Channel>& channel = m_I2C[operation];
    CX_TRY(CxUtilsCheckPreConditions({{!channel || !carriesOneByte(*channel), Status::InvalidConfiguration},
                                      {!buffer, Status::InvalidBuffer},
                                      {length == 0, Status::InvalidBufferSize}}));

    // The word's low byte goes first on the bus.
    const uint32_t width = channel->SubAddressWidth;
    uint32_t word = width == 1 ? subAddress : (subAddress & 0xFF) << 8 | (subAddress >> 8 & 0xFF);
    if (operation == CXHID_OPERATION_WRITE) word += uint32_t{*buffer} << 8 * width;
    CX_TRY(m_commands.send(CommandId::I2cSetData, {operation, 0, 1, word}));
    CX_TRY(m_commands.send(CommandId::I2cTransfer, {operation}));
    return operation == CXHID_OPERATION_READ
               ? m_commands.get(CommandId::I2cGetData, {operation, 0, 1}, buffer)
               : Status::Ok;
}

Status I2CTunnel::I2CTunnelWrite(uint8_t, uint32_t subAddress, const void* data, uint32_t length) {
    uint8_t byte = data && length != 0 ? *static_cast<const uint8_t*>(data) : 0;
    return I2CTunnelOperation(CXHID_OPERATION_WRITE, subAddress, data ? &byte : nullptr, length);
}

Status I2CTunnel::I2CTunnelRead(uint8_t, uint32_t subAddress, void* buffer, uint32_t length) {
    return I2CTunnelOperation(CXHID_OPERATION_READ, subAddress, static_cast<uint8_t*>(buffer), length);
}

Status I2CTunnel::I2CTunnelRegisterReadByte(uint8_t slave, uint32_t address, uint8_t* value) {
    return I2CTunnelRead(slave, address, value, 1);
}

Status I2CTunnel::I2CTunnelRegisterWriteByte(uint8_t slave, uint32_t address, uint8_t value) {
    return I2CTunnelWrite(slave, address, &value, 1);
}

Status I2CTunnel::accessRegister(Operation operation, uint32_t address, uint8_t* value) {
    const Status status = I2CTunnelOperation(operation, address, value, 1);
    _MEMOP_FEEDBACK feedback;
    feedback.Operation = operation;
    feedback.MemoryType = CXHID_MEMTYPE_REGISTERS;
    if (status == Status::Ok) {
        feedback.BytesExpected = feedback.BytesDone = feedback.LastBytes = 1;
        feedback.StartAddress = address;
        feedback.EndAddress = address + 1;
        feedback.Data[0] = *value;
    }
    return m_observer(feedback) ? status : Status::Aborted;
}

Status I2CTunnel::ReadRegister(uint32_t address, uint8_t* value) {
    return accessRegister(CXHID_OPERATION_READ, address, value);
}

Status I2CTunnel::WriteRegister(uint32_t address, uint8_t value) {
    return accessRegister(CXHID_OPERATION_WRITE, address, &value);
}

Status I2CTunnel::ReadRegisters(uint32_t first, uint32_t count, uint8_t* buffer) {
    for (uint32_t index = 0; index < count; ++index)
        CX_TRY(ReadRegister(first + index, buffer + index));
    return Status::Ok;
}

Status I2CTunnel::WriteRegisters(uint32_t first, uint32_t count, const uint8_t* buffer) {
    for (uint32_t index = 0; index < count; ++index)
        CX_TRY(WriteRegister(first + index, buffer[index]));
    return Status::Ok;
}

} // namespace CxAudio
