#pragma once

#include "tests/Support/Usb/SimulatedChip.h"

#include <optional>
#include <string>

/// An audio chip of the device types 0 to 7, whose memories are read and written by reports. It begins with a
/// valid, empty EEPROM: 8 KiB for the types 0 and 3, else 64 KiB.
class SimulatedPatchChip : public SimulatedChip {
public:
    explicit SimulatedPatchChip(int type);

    /// The line of an S3 record, with its line feed.
    static std::string record(uint32_t address, const Bytes& data);
    /// A patch file for this type: 32 bytes at 0x200, and 8 at 0x220 that begin with its signature.
    static std::string samplePatch(int type);
    /// The 40 bytes that it holds.
    static Bytes sampleBytes(int type);

    Bytes eepromAt(size_t address, size_t count) const;
    bool isBootable() const override { return eeprom[0] == 0x4C; }

    Bytes eeprom;
    Bytes registers = Bytes(0x10000);
    Bytes otp = Bytes(0x2000);
    /// The registers of the one device on the chip's I2C bus, whose address is `kI2cSlave`.
    Bytes i2cRegisters = Bytes(0x10000);
    static constexpr uint8_t kI2cSlave = 0x14;
    size_t eepromWrites = 0;
    /// The EEPROM writes that came while bit 7 of register 0x1000 was clear.
    size_t unpreparedWrites = 0;

    /// Type 0 only. Without it the chip ignores the code in its RAM, and its EEPROM cannot be written.
    bool playsUpgrader = true;
    /// This EEPROM cell stores its lowest bit flipped.
    std::optional<uint32_t> badCell;

private:
    bool outputReport(const Bytes& report) override;
    Bytes inputReport(uint8_t id) override;
    void powerOn() override;

    bool isEarly() const { return m_type == 0 || m_type == 3; }
    bool takeEarly(const Bytes& report);
    bool takeLater(const Bytes& report);
    bool takeTunnelRequest(const Bytes& report);
    /// Writes the byte, if there is one, and answers what the cell holds then.
    uint8_t access(Bytes& memory, uint32_t address, const uint8_t* byte);

    const int m_type;
    bool m_isUpgraderRunning = false;
    Bytes m_answer;
};
