#include "Platform/AttachedDevices.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string_view>

namespace Platform {
namespace {

namespace fs = std::filesystem;

std::vector<fs::path> entriesOf(const fs::path& folder) {
    std::error_code error;
    std::vector<fs::path> entries;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
        entries.push_back(entry->path());
    std::ranges::sort(entries);
    return entries;
}

std::string lineOf(const fs::path& file) {
    std::string line;
    std::getline(std::ifstream(file), line);
    return line;
}

bool isUsbDevice(const fs::path& folder) {
    std::error_code error;
    return fs::exists(folder / "idVendor", error);
}

AttachedDevice readUsbDevice(const fs::path& folder) {
    const auto number = [&](const char* name) {
        return static_cast<uint16_t>(std::strtoul(lineOf(folder / name).c_str(), nullptr, 16));
    };
    return {.product = lineOf(folder / "product"),
            .manufacturer = lineOf(folder / "manufacturer"),
            .serialNumber = lineOf(folder / "serial"),
            .vendorId = number("idVendor"),
            .productId = number("idProduct"),
            .version = number("bcdDevice")};
}

/// Returns the USB device that a HID interface belongs to. The path is empty for an interface on Bluetooth,
/// whose adapter may itself be a USB device.
fs::path usbDeviceOf(const fs::path& hid) {
    constexpr std::string_view kUsbBus = "0003:";
    if (!hid.filename().string().starts_with(kUsbBus)) return {};
    fs::path device = hid;
    while (device.has_relative_path() && !isUsbDevice(device))
        device = device.parent_path();
    return device.has_relative_path() ? device : fs::path();
}

/// Describes a HID device that is not on USB.
AttachedDevice readHidDevice(const fs::path& folder) {
    AttachedDevice device;
    std::ifstream properties(folder / "uevent");
    for (std::string name, value; std::getline(properties, name, '=') && std::getline(properties, value);) {
        unsigned vendorId = 0, productId = 0;
        if (name == "HID_ID" && std::sscanf(value.c_str(), "%*x:%x:%x", &vendorId, &productId) == 2) {
            device.vendorId = static_cast<uint16_t>(vendorId);
            device.productId = static_cast<uint16_t>(productId);
        }
        if (name == "HID_NAME") device.product = value;
        if (name == "HID_UNIQ") device.serialNumber = value;
    }
    return device;
}

} // namespace

std::vector<AttachedDevice> attachedUsbDevices(const fs::path& root) {
    std::vector<AttachedDevice> devices;
    for (const fs::path& entry : entriesOf(root / "sys/bus/usb/devices"))
        if (isUsbDevice(entry)) devices.push_back(readUsbDevice(entry)); // the others are interfaces
    return devices;
}

std::vector<AttachedDevice> attachedHidDevices(const fs::path& root) {
    std::vector<AttachedDevice> devices;
    for (const fs::path& entry : entriesOf(root / "sys/class/hidraw")) {
        std::error_code error;
        const fs::path device = fs::canonical(entry / "device", error);
        if (error) continue; // it was just unplugged
        const fs::path usb = usbDeviceOf(device);
        devices.push_back(usb.empty() ? readHidDevice(device) : readUsbDevice(usb));
    }
    return devices;
}

} // namespace Platform
