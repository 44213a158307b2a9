#pragma once

#include "tests/Support/Usb/SimulatedChip.h"

#include <array>
#include <map>
#include <optional>
#include <string>
#include <vector>

/// The bytes of a flash image, or of a whole flash.
struct FlashImage {
    using Bytes = SimulatedChip::Bytes;
    static constexpr size_t kBlock = 4096;
    static constexpr uint32_t kPartitioned = 0x00030000;
    static constexpr uint32_t kUnpartitioned = 0x00020000;

    /// For a flash of 1024 blocks, whose partitions start at 2 and 512. The two headers are followed by one
    /// block each of encapsulation, a file with `firmware(seed)`, padding and the end.
    static FlashImage sample(uint8_t seed, uint32_t version = kPartitioned);
    static Bytes firmware(uint8_t seed);

    /// Starts a region in this block, which is added when it is missing.
    FlashImage& record(size_t block, char letter, uint16_t size, uint32_t fileId = 0);
    /// Stores a little-endian number.
    FlashImage& put(size_t address, uint32_t number, size_t width);
    FlashImage& erase(size_t block);

    uint32_t number(size_t address, size_t width) const;
    /// The letter of the block's record, or '-'.
    char letter(size_t block) const;
    Bytes blocks(size_t first, size_t count = 1) const;
    std::string text() const { return {bytes.begin(), bytes.end()}; }

    Bytes bytes;
};

/// An audio chip of device type 8: a command channel, an SPI flash of 4 MiB in which a write only clears
/// bits, and an I2C bus. It begins with `FlashImage::sample(0)` in partition 0, protected.
class SimulatedFlashChip : public SimulatedChip {
public:
    struct Command {
        uint16_t id;
        int16_t count;
        std::array<uint32_t, 13> words;
    };

    /// A chip on the I2C bus, whose EEPROM is reached through a window in its registers.
    struct SecondChip {
        SecondChip();
        void write(uint16_t address, uint8_t value);

        uint8_t slave = 0x54;
        Bytes registers = Bytes(0x10000);
        Bytes eeprom = Bytes(0x10000, 0xFF);
    };

    explicit SimulatedFlashChip(uint32_t version = FlashImage::kPartitioned);

    /// The file in the partition of the first valid header; empty without one.
    Bytes runningFirmware() const;
    bool isBootable() const override { return !runningFirmware().empty(); }
    /// One word of each command with this id so far.
    std::vector<uint32_t> wordsOf(uint16_t id, size_t index) const;

    FlashImage flash;
    uint32_t flashId = 0x1640C8;
    uint32_t largestBuffer = 2048;
    uint32_t bufferSize = 0; ///< 0 while the flash is closed
    bool isProtected = true; ///< erases and writes are then taken, and do nothing
    std::array<uint32_t, 4> version = {5, 1, 2, 3};
    Bytes serialDescriptor = {2, 3};
    Bytes receivedFirmware; ///< of the last ".hid" file that was ended
    std::optional<SecondChip> second;
    std::vector<Command> commands;

    /// This cell stores its lowest bit flipped.
    std::optional<uint32_t> badCell;
    /// So many reads of each reply find it not ready.
    size_t replyDelay = 0;
    /// By command id: the count or error code that replaces that of its reply. The command is still obeyed.
    std::map<uint16_t, int16_t> forcedCounts;

private:
    struct I2cChannel {
        uint32_t slave = 0;
        uint32_t data = 0;
    };

    bool outputReport(const Bytes& report) override;
    Bytes inputReport(uint8_t id) override;
    void powerOn() override;

    /// These answer the reply's count, or an error code.
    int obey(const Command& command);
    int obeyFlash(const Command& command);
    int obeyI2c(const Command& command);
    int answer(const void* bytes, size_t size);
    int answer(uint32_t word) { return answer(&word, sizeof word); }

    Bytes m_reply;
    size_t m_readsOfReply = 0;
    Bytes m_spiBuffer;
    Bytes m_pending; ///< a serial number or a firmware that is not complete yet
    std::array<I2cChannel, 2> m_i2c;
};
