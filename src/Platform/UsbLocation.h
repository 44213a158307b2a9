#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace Platform {

/// The number that tells where a USB device is plugged in: the bus in the top byte, then one hexadecimal
/// digit for each port on the way. Device paths carry it, so every part of the product must take it from
/// here.
uint32_t usbLocationId(unsigned bus, const uint8_t ports[], size_t portCount);

/// The same from the system's name of the device, "3-1.4"; 0 when it is none.
uint32_t usbLocationId(const std::string& systemName);

/// For a device without a place on USB, such as one on Bluetooth: a number made of its address, apart from
/// all USB locations.
uint32_t locationIdOfAddress(const std::string& address);

} // namespace Platform
