#pragma once

#include "DeviceManager/HID/HidParser.h"
#include "Platform/HidBus.h"

#include <memory>
#include <vector>

/// These make the parser of a device that has just been opened. When they cannot, they log why and return
/// null.

/// Tries up to three times, with 1.5 seconds of waiting, while the device cannot be asked yet.
std::shared_ptr<const hid_parser> hid_create_parser_with_retry(Platform::HidDevice& device);

/// Makes one attempt. `retry` says whether another one is worthwhile.
std::shared_ptr<const hid_parser> hid_create_parser(Platform::HidDevice& device, bool& retry);

/// Parses with the usage page that the product is known to serve, else with the descriptor's own first page.
std::shared_ptr<const hid_parser>
hid_create_parser_for_device_with_pid_and_descriptor(uint16_t productId,
                                                     const std::vector<uint8_t>& descriptor);
