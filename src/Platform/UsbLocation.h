#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace Platform {

/// The number that tells where a USB device is plugged in: the bus in the top byte, then one hexadecimal
/// digit for each port on the way. Device paths carry it, so every part of the product must take it from
/// here.
uint32_t usbLocationId(unsigned bus, const uint8_t ports[], size_t portCount);

/// Takes the system's name of the device, such as "3-1.4". Returns 0 for a text that is no such name.
uint32_t usbLocationId(const std::string& systemName);

/// Makes a location id out of the address of a device that is not on USB, such as one on Bluetooth. It
/// differs from all USB locations.
uint32_t locationIdOfAddress(const std::string& address);

} // namespace Platform
