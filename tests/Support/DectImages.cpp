#include "tests/Support/DectImages.h"

#include <string>
#include <vector>

namespace DectImages {

namespace {

constexpr auto append = DectDevice::append;

void appendArea(Bytes& file, uint32_t deviceId, size_t blockCount) {
    for (const uint32_t number : {0U, DectDevice::kFlashStart, DectDevice::kFlashSize, deviceId})
        append(file, number, 4);
    file.insert(file.end(), {0x24, 0x12, 0x31, 0x23, 0x59, 0, 0, 0});
    append(file, blockCount, 4);
}

void appendBlock(Bytes& file, const Block& block) {
    append(file, block.address, 4);
    append(file, block.data.size(), 4);
    file.insert(file.end(), block.data.begin(), block.data.end());
    file.resize(file.size() + block.data.size() % 4 + 4, 0xEE);
}

} // namespace

Bytes pattern(size_t size) {
    Bytes bytes;
    while (bytes.size() < size)
        bytes.push_back(static_cast<uint8_t>(bytes.size() * 7 % 251));
    return bytes;
}

std::string firmware(const std::vector<Block>& blocks, uint32_t deviceId) {
    Bytes file{'F', 'W', 'U', 0};
    appendArea(file, 0x0BAD, 1);
    appendArea(file, deviceId, blocks.size());
    append(file, DectDevice::checksumOf(file), 4);
    appendBlock(file, {DectDevice::kFlashStart, Bytes(7, 0xBD)});
    for (const Block& block : blocks)
        appendBlock(file, block);
    return {file.begin(), file.end()};
}

std::string stream(const Bytes& body) {
    Bytes file;
    const auto record = [&](size_t type, const Bytes& data) {
        append(file, 4 + data.size(), 2);
        append(file, type, 2);
        file.insert(file.end(), data.begin(), data.end());
    };
    record(1, {'F', 'W', 'S', 4});
    record(2, Bytes(16, DectDevice::kGuidByte));
    record(3, {'B', 'a', 's', 'e', 0});
    record(4, {0xE8, 0x07, 12, 31, 23, 59});
    record(6, body);
    record(9, {});
    return {file.begin(), file.end()};
}

} // namespace DectImages
