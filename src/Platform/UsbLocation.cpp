#include "Platform/UsbLocation.h"

#include <cstdio>
#include <vector>

namespace Platform {

uint32_t usbLocationId(unsigned bus, const uint8_t ports[], size_t portCount) {
    constexpr size_t kDigits = 6;
    uint32_t location = bus << 24;
    for (size_t i = 0; i < portCount && i < kDigits; ++i)
        location |= (ports[i] & 0xFU) << (4 * (kDigits - 1 - i));
    return location;
}

uint32_t usbLocationId(const std::string& systemName) {
    unsigned bus = 0;
    int read = 0;
    if (std::sscanf(systemName.c_str(), "%u-%n", &bus, &read) != 1 || read == 0) return 0;
    std::vector<uint8_t> ports;
    const char* rest = systemName.c_str() + read;
    for (unsigned port = 0; std::sscanf(rest, "%u%n", &port, &read) == 1; rest += *rest == '.') {
        ports.push_back(static_cast<uint8_t>(port));
        rest += read;
    }
    return usbLocationId(bus, ports.data(), ports.size());
}

uint32_t locationIdOfAddress(const std::string& address) {
    constexpr uint32_t kNoUsbBus = 0xFF000000;
    uint32_t hash = 2166136261; // FNV-1a: the number must be the same at every start
    for (const char c : address)
        hash = (hash ^ static_cast<uint8_t>(c)) * 16777619;
    return kNoUsbBus | (hash ^ hash >> 24);
}

} // namespace Platform
