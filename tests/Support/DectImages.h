#pragma once

#include "tools/virtual-headset/DectDevice.h"

#include <string>
#include <vector>

/// Image files for `DectDevice`, dated 2024-12-31 23:59.
namespace DectImages {

using Bytes = DectDevice::Bytes;

struct Block {
    uint32_t address;
    Bytes data;
};

/// Bytes that do not repeat soon.
Bytes pattern(size_t size);
/// Its high area has these blocks and is for `deviceId`; its low area has 7 bytes for another device.
std::string firmware(const std::vector<Block>& blocks, uint32_t deviceId = DectDevice::kDeviceId);
std::string stream(const Bytes& body);

} // namespace DectImages
