#include "tests/Support/Usb/SimulatedPatchChip.h"

#include <algorithm>
#include <numeric>
#include <string>

namespace {

struct Family {
    const char* identification;
    uint8_t inputLength;
    uint8_t outputLength;
    uint16_t sizeCodeRegister;
    uint8_t signature;
};
// clang-format off
constexpr Family kFamilies[] = {
    {"CAT_V033",       3,  6, 0x0100, '1'},
    {"CHAN_V02",      33, 37, 0x1293, '2'},
    {"CATP_V016",     33, 37, 0x123B, '3'},
    {"TIKI_V001",      3,  6, 0x149B, '5'},
    {"SHERMAN_V001",  33, 37, 0x1283, '7'},
    {"ANDRUS_V001",   35, 39, 0x128B, '8'},
    {"FREEMAN_V0301", 35, 39, 0x128B, 'A'},
    {"FREEMAN_V0201", 35, 39, 0x128B, '9'},
};
// clang-format on

} // namespace

SimulatedPatchChip::SimulatedPatchChip(int type)
    : SimulatedChip(kFamilies[type].identification, kFamilies[type].inputLength,
                    kFamilies[type].outputLength),
      m_type(type) {
    const uint8_t sizeCode = isEarly() ? 5 : 8;
    eeprom.resize(256 << sizeCode);
    eeprom[0] = 0x4C;
    eeprom[1] = registers[kFamilies[type].sizeCodeRegister] = sizeCode;
    registers[0x1001] = 0x16; // firmware 00.16.00.00
    registers[0x1005] = 2;    // the chip's id
    registers[0x04B8] = 4;    // revision B1
}

std::string SimulatedPatchChip::record(uint32_t address, const Bytes& data) {
    Bytes bytes{static_cast<uint8_t>(data.size() + 5)};
    for (const int shift : {24, 16, 8, 0})
        bytes.push_back(static_cast<uint8_t>(address >> shift));
    bytes.insert(bytes.end(), data.begin(), data.end());
    bytes.push_back(static_cast<uint8_t>(0xFF - std::accumulate(bytes.begin(), bytes.end(), 0)));
    std::string line = "S3";
    for (const uint8_t byte : bytes)
        line += {"0123456789ABCDEF"[byte >> 4], "0123456789ABCDEF"[byte & 15]};
    return line + "\n";
}

SimulatedPatchChip::Bytes SimulatedPatchChip::sampleBytes(int type) {
    Bytes bytes(32);
    std::iota(bytes.begin(), bytes.end(), 0x80);
    bytes.insert(bytes.end(), {'C', 'X', kFamilies[type].signature, 1, 2, 3, 4, 5});
    return bytes;
}

std::string SimulatedPatchChip::samplePatch(int type) {
    const Bytes bytes = sampleBytes(type);
    return record(0x200, {bytes.begin(), bytes.begin() + 32}) +
           record(0x220, {bytes.begin() + 32, bytes.end()}) + "S70500000000FA\n";
}

SimulatedPatchChip::Bytes SimulatedPatchChip::eepromAt(size_t address, size_t count) const {
    const auto guard = lock();
    return {eeprom.begin() + address, eeprom.begin() + address + count};
}

void SimulatedPatchChip::powerOn() {
    registers[0x1000] = 0;
    m_isUpgraderRunning = false;
    m_answer.clear();
}

uint8_t SimulatedPatchChip::access(Bytes& memory, uint32_t address, const uint8_t* byte) {
    uint8_t& cell = memory[address % memory.size()];
    if (byte && &memory == &eeprom) {
        ++eepromWrites;
        unpreparedWrites += !(registers[0x1000] & 0x80);
        if (m_type != 0 || m_isUpgraderRunning) cell = *byte ^ (badCell == address);
    } else if (byte) {
        cell = *byte;
    }
    return cell;
}

bool SimulatedPatchChip::outputReport(const Bytes& report) {
    return report.size() == outputLength && (isEarly() ? takeEarly(report) : takeLater(report));
}

bool SimulatedPatchChip::takeEarly(const Bytes& report) {
    if (report[0] != 8 ||
        report[5] != static_cast<uint8_t>(4 * 0xFF - report[1] - report[2] - report[3] - report[4]))
        return false;
    const uint32_t address = (report[1] & 0x1F) << 8 | report[2];
    m_answer = {
        9, 0,
        access(report[1] & 0x20 ? eeprom : registers, address, report[1] & 0x80 ? &report[4] : nullptr)};

    if (m_type == 0 && playsUpgrader && registers[0x15E1] == 0x4C && registers[0x166B] == 0x4C) {
        m_isUpgraderRunning = true;
        std::fill_n(&registers[0x15E1], 3, 0x60);
        std::ranges::copy(Bytes{'L', 'L', 5, 1}, &registers[0x166E]);
    }
    return true;
}

bool SimulatedPatchChip::takeLater(const Bytes& report) {
    const uint8_t flags = report[1], count = report[2];
    if (report[0] == 6) return takeTunnelRequest(report);
    if (report[0] != 4 || count > 32) return false;
    Bytes& memory = flags & 0x20 ? eeprom : flags & 0x08 ? otp : registers;
    const uint32_t address = (flags & 0x10) << 12 | report[3] << 8 | report[4];
    const bool isWrite = flags & 0x40;
    Bytes answer{5};
    for (uint32_t i = 0; i < count; ++i)
        answer.push_back(access(memory, address + i, isWrite ? &report[5 + i] : nullptr));
    answer.resize(inputLength);
    // A write leaves the answer to the last read in place.
    if (!isWrite) m_answer = answer;
    return true;
}

bool SimulatedPatchChip::takeTunnelRequest(const Bytes& report) {
    const size_t count = report[1] & 0x3F, address = report[3] << 8 | report[4];
    m_answer.clear();
    if (report[2] >> 1 != kI2cSlave) return true;
    if (count > 32 || address + count > i2cRegisters.size()) return false;
    if (report[2] & 1) {
        m_answer.resize(inputLength, 7);
        std::copy_n(&i2cRegisters[address], count, &m_answer[1]);
    } else {
        std::copy_n(&report[5], count, &i2cRegisters[address]);
    }
    return true;
}

SimulatedPatchChip::Bytes SimulatedPatchChip::inputReport(uint8_t id) {
    return !m_answer.empty() && m_answer[0] == id ? m_answer : Bytes{};
}
