#include "tests/Support/Usb/SimulatedFlashChip.h"

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

namespace {

using Bytes = FlashImage::Bytes;

constexpr size_t kBlock = FlashImage::kBlock;
constexpr size_t kReportSize = 62;
constexpr size_t kDataOffset = 10;
constexpr size_t kFileHead = 12;

constexpr int kRefused = -1;
constexpr int kTooLarge = -1049;
constexpr int kNotApplicable = -1058;

Bytes bytesIn(const SimulatedFlashChip::Command& command, size_t firstWord, size_t count) {
    const auto* const bytes = reinterpret_cast<const uint8_t*>(command.words.data());
    return {bytes + 4 * firstWord, bytes + std::min(4 * firstWord + count, sizeof command.words)};
}

void append(Bytes& bytes, const Bytes& more) {
    bytes.insert(bytes.end(), more.begin(), more.end());
}

} // namespace

FlashImage FlashImage::sample(uint8_t seed, uint32_t version) {
    FlashImage image;
    for (const size_t header : {0, 1}) {
        const size_t at = header * kBlock;
        image.record(header, 'E', 1, 0xFFFFFFFF)
            .put(at + 6, 1024, 2)
            .put(at + 8, header == 0 ? 1 : 0xFFFF, 2);
        image.put(at + 0x10, version, 4).put(at + 0x14, seed, 4);
        image.put(at + 0x2C, header == 0 || version < kPartitioned ? 2 : 512, 2).put(at + 0x2E, 1021, 2);
    }
    image.record(2, 'M', 1).record(3, 'F', 1, 7).record(4, 'K', 508).record(5, 'O', 1);
    std::ranges::copy(firmware(seed), &image.bytes[3 * kBlock + kFileHead]);
    return image;
}

Bytes FlashImage::firmware(uint8_t seed) {
    Bytes bytes(kBlock - kFileHead);
    for (size_t index = 0; index < bytes.size(); ++index)
        bytes[index] = static_cast<uint8_t>(seed + index % 251);
    return bytes;
}

FlashImage& FlashImage::record(size_t block, char letter, uint16_t size, uint32_t fileId) {
    bytes.resize(std::max(bytes.size(), (block + 1) * kBlock), 0xFF);
    const size_t at = block * kBlock;
    return put(at, 0x534653, 3).put(at + 3, letter, 1).put(at + 4, size, 4).put(at + 8, fileId, 4);
}

FlashImage& FlashImage::put(size_t address, uint32_t number, size_t width) {
    std::memcpy(&bytes.at(address), &number, width);
    return *this;
}

FlashImage& FlashImage::erase(size_t block) {
    std::fill_n(&bytes.at(block * kBlock), kBlock, 0xFF);
    return *this;
}

uint32_t FlashImage::number(size_t address, size_t width) const {
    uint32_t number = 0;
    std::memcpy(&number, &bytes.at(address), width);
    return number;
}

char FlashImage::letter(size_t block) const {
    return number(block * kBlock, 3) == 0x534653 ? static_cast<char>(bytes[block * kBlock + 3]) : '-';
}

Bytes FlashImage::blocks(size_t first, size_t count) const {
    return {bytes.begin() + first * kBlock, bytes.begin() + (first + count) * kBlock};
}

SimulatedFlashChip::SecondChip::SecondChip() {
    std::ranges::copy(Bytes{3, 2, 5, 0, 0, 4}, &registers[0x1000]);
}

void SimulatedFlashChip::SecondChip::write(uint16_t address, uint8_t value) {
    registers[address] = value;
    if (address != 0x400 || (value & 0x82) != 0x82) return;
    const size_t start = registers[0x2FC] | registers[0x2FD] << 8 | registers[0x2FE] << 16;
    for (size_t index = 0; index <= registers[0x2FF]; ++index) {
        uint8_t& cell = eeprom[(start + index) % eeprom.size()];
        uint8_t& window = registers[0x300 + index];
        cell = window = value & 1 ? window : cell;
    }
    registers[0x400] &= 0x7F;
}

SimulatedFlashChip::SimulatedFlashChip(uint32_t version)
    : SimulatedChip("CAPE_V01", kReportSize, kReportSize), flash(FlashImage::sample(0, version)) {
    flash.bytes.resize(1024 * kBlock, 0xFF);
    if (version >= FlashImage::kPartitioned) flash.put(kBlock + 3, '@', 1);
}

Bytes SimulatedFlashChip::runningFirmware() const {
    for (const size_t header : {0, 1}) {
        if (flash.letter(header) != 'E') continue;
        const Bytes file = flash.blocks(flash.number(header * kBlock + 0x2C, 2) + 1);
        return {file.begin() + kFileHead, file.end()};
    }
    return {};
}

std::vector<uint32_t> SimulatedFlashChip::wordsOf(uint16_t id, size_t index) const {
    std::vector<uint32_t> words;
    for (const Command& command : commands)
        if (command.id == id) words.push_back(command.words[index]);
    return words;
}

void SimulatedFlashChip::powerOn() {
    bufferSize = 0;
    m_reply.assign(kReportSize, 0);
}

bool SimulatedFlashChip::outputReport(const Bytes& report) {
    if (report.size() != kReportSize || report[0] != 1 || report[1] != 0) return false;
    Command command;
    uint32_t module = 0;
    std::memcpy(&command.count, &report[2], 2);
    std::memcpy(&command.id, &report[4], 2);
    std::memcpy(&module, &report[6], 4);
    std::memcpy(command.words.data(), &report[kDataOffset], sizeof command.words);
    commands.push_back(command);

    m_reply = report;
    m_reply[5] |= 0x80;
    m_readsOfReply = 0;
    auto count = static_cast<int16_t>(module == (command.id == 1 ? 0xB72D3300 : 0xB32D2300) ? obey(command)
                                                                                            : kRefused);
    if (forcedCounts.contains(command.id)) count = forcedCounts[command.id];
    std::memcpy(&m_reply[2], &count, 2);
    return true;
}

Bytes SimulatedFlashChip::inputReport(uint8_t id) {
    if (id != 1) return {};
    Bytes report = m_readsOfReply++ < replyDelay ? Bytes(kReportSize) : m_reply;
    report.resize(kReportSize);
    report[0] = id;
    return report;
}

int SimulatedFlashChip::answer(const void* bytes, size_t size) {
    std::copy_n(static_cast<const uint8_t*>(bytes), size, &m_reply[kDataOffset]);
    return static_cast<int>(size / 4);
}

int SimulatedFlashChip::obey(const Command& command) {
    const auto& words = command.words;
    switch (command.id) {
    case 0x001:
    case 0x0AF:
    case 0x1AF:
        return 0;
    case 0x103: {
        const auto four = words[0] == 0 ? version : std::array<uint32_t, 4>{20823};
        return answer(four.data(), sizeof four);
    }
    case 0x106:
        return answer(0);
    case 0x0C8:
        m_pending.clear();
        return 0;
    case 0x0C9:
        append(m_pending, bytesIn(command, 0, 4 * command.count));
        return 0;
    case 0x0CA:
        receivedFirmware = m_pending;
        return 0;
    case 0x0CB:
        if (words[0] == 2) serialDescriptor.assign(m_pending.begin(), m_pending.begin() + m_pending.at(0));
        m_pending.assign(512, 0);
        return 0;
    case 0x03A:
        std::ranges::copy(bytesIn(command, 2, 2 * (command.count - 2)), &m_pending.at(4 * words[1]));
        return 0;
    case 0x13A: {
        const size_t size = std::clamp<size_t>(words[2], 1, 52);
        if (words[1] + size > serialDescriptor.size()) return kRefused;
        answer(&serialDescriptor[words[1]], size);
        return static_cast<int>(size);
    }
    case 0x008:
    case 0x009:
    case 0x00A:
    case 0x109:
        return obeyI2c(command);
    default:
        return obeyFlash(command);
    }
}

int SimulatedFlashChip::obeyFlash(const Command& command) {
    if (command.id == 0x00C) {
        if (command.count == 0) return kNotApplicable;
        if (command.words[2] > largestBuffer) return kTooLarge;
        bufferSize = command.words[2];
        m_spiBuffer.clear();
        return 0;
    }
    if (bufferSize == 0) return kRefused;
    const size_t address = command.words[1], size = command.words[2];
    const bool fits = size <= bufferSize && address + size <= flash.bytes.size();
    switch (command.id) {
    case 0x10B:
        return answer(flashId);
    case 0x010:
        isProtected = command.words[1] != 0;
        return 0;
    case 0x00F:
        if (address >= flash.bytes.size()) return kRefused;
        if (!isProtected) flash.erase(address / kBlock);
        return 0;
    case 0x00D:
        append(m_spiBuffer, bytesIn(command, 1, 4 * (command.count - 1)));
        return 0;
    case 0x00E: {
        const Bytes data = std::exchange(m_spiBuffer, {});
        if (!fits || data.size() != size) return kRefused;
        for (size_t index = 0; index < size && !isProtected; ++index)
            flash.bytes[address + index] &= data[index] ^ (badCell == address + index);
        return 0;
    }
    case 0x10E:
        if (!fits) return kRefused;
        m_spiBuffer.assign(flash.bytes.data() + address, flash.bytes.data() + address + size);
        return 0;
    case 0x10D: {
        const int count = answer(m_spiBuffer.data(), std::min<size_t>(m_spiBuffer.size(), 52));
        m_spiBuffer.erase(m_spiBuffer.begin(), m_spiBuffer.begin() + 4 * count);
        return count;
    }
    default:
        return kRefused;
    }
}

int SimulatedFlashChip::obeyI2c(const Command& command) {
    if (command.count == 0) return kNotApplicable;
    I2cChannel& channel = m_i2c.at(command.words[0]);
    if (command.id == 0x109) return answer(channel.data);
    if (command.id == 0x008) channel.slave = command.words[4];
    if (command.id == 0x009) channel.data = command.words[3];
    if (command.id != 0x00A) return 0;

    // The bus carries the address with its high byte first. Where nobody answers it reads as ones.
    const auto address = static_cast<uint16_t>(channel.data << 8 | (channel.data >> 8 & 0xFF));
    const bool isAnswered = second && second->slave == channel.slave;
    if (command.words[0] == 0)
        channel.data = isAnswered ? second->registers[address] : 0xFF;
    else if (isAnswered)
        second->write(address, static_cast<uint8_t>(channel.data >> 16));
    return 0;
}
