#pragma once

#include "Protocols/CxAudioHidLib/Flash/CommandChannel.h"

#include <array>
#include <functional>
#include <optional>

namespace CxAudio {

/// Transfers single bytes on the I2C bus behind the command channel. A transfer goes to the slave that its
/// channel is configured for; the `slave` arguments are ignored. A firmware without the tunnel gives
/// NotImplemented.
class I2CTunnel final : public FacetsOfChip<ICxAudioHidDevI2C, ICxDevRegIO> {
public:
    struct Channel {
        uint32_t channelId; ///< the Operation that it carries
        uint32_t option;
        uint32_t NumInBytes;  ///< to the bus: sub-address and data
        uint32_t NumOutBytes; ///< from the bus
        uint32_t slave;
        uint32_t flag;
        uint32_t SubAddressWidth; ///< 3 can be configured, but no transfer carries it
        uint32_t speed;           ///< in Hz
    };

    /// Is called for each access to a register, and returns whether to go on.
    using Observer = std::function<bool(const _MEMOP_FEEDBACK&)>;

    I2CTunnel(ICxAudioHidDev& chip, CommandChannel& commands, Observer observer)
        : FacetsOfChip(chip), m_commands(commands), m_observer(std::move(observer)) {}

    void probe() { m_isAvailable = m_commands.knows(CommandId::I2cConfigure); }
    bool isAvailable() const { return m_isAvailable; }

    Status I2CTunnelConfigure(const Channel& channel);
    Status I2CTunnelOperation(Operation operation, uint32_t subAddress, uint8_t* buffer, uint32_t length);

    Status I2CTunnelConfigure(int, int) override { return Status::Ok; }
    Status I2CTunnelWrite(uint8_t slave, uint32_t subAddress, const void* data, uint32_t length) override;
    Status I2CTunnelRead(uint8_t slave, uint32_t subAddress, void* buffer, uint32_t length) override;
    Status I2CTunnelRegisterReadByte(uint8_t slave, uint32_t address, uint8_t* value) override;
    Status I2CTunnelRegisterWriteByte(uint8_t slave, uint32_t address, uint8_t value) override;

    Status ReadRegister(uint32_t address, uint8_t* value) override;
    Status WriteRegister(uint32_t address, uint8_t value) override;
    Status ReadRegisters(uint32_t first, uint32_t count, uint8_t* buffer) override;
    Status WriteRegisters(uint32_t first, uint32_t count, const uint8_t* buffer) override;

private:
    Status accessRegister(Operation operation, uint32_t address, uint8_t* value);

    CommandChannel& m_commands;
    const Observer m_observer;
    bool m_isAvailable = false;
    std::array<std::optional<Channel>, 2> m_I2C;
};

} // namespace CxAudio
