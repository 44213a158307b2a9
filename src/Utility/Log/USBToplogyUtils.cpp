#include "Utility/Log/USBToplogyUtils.h"

#include "Base/Trace.h"
#include "Platform/AttachedDevices.h"

#include <cstdio>
#include <ostream>
#include <string>
#include <vector>

namespace Corvex {
namespace {

constexpr uint16_t kMakersVendorId = 0x047F;
constexpr char kRule[] = "-------------------------\n";

/// What the two sections call the same things.
struct Labels {
    const char *title, *device, *version, *manufacturer;
};
constexpr Labels kUsb = {" -USB Topology Snapshot- \n",
                         "USB Device: ", "Device Release Number: ", "Vendor Name: "};
constexpr Labels kHid = {" -HID Topology Snapshot- \n", "HID Device: ", "Version: ", "Manufacturer: "};

void writeSection(std::ostream& out, const Labels& labels,
                  const std::vector<Platform::AttachedDevice>& devices) {
    const auto known = [](const std::string& text) { return text.empty() ? "Unknown" : text; };
    const auto hexadecimal = [](uint16_t number) {
        char text[8];
        std::snprintf(text, sizeof text, "0x%x", number);
        return std::string(text);
    };
    out << kRule << labels.title << kRule;
    int position = 0;
    for (const Platform::AttachedDevice& device : devices)
        out << labels.device << std::to_string(++position) << " (" << known(device.product) << ")\n"
            << "VID: " << hexadecimal(device.vendorId) << "\n"
            << "PID: " << hexadecimal(device.productId) << "\n"
            << labels.version << hexadecimal(device.version) << "\n"
            << labels.manufacturer << known(device.manufacturer) << "\n"
            << "Serial Number: " << known(device.serialNumber) << "\n"
            << kRule;
}

} // namespace

void USBToplogyUtils::writeUSBTopologyToFile(std::ostream& out, const std::filesystem::path& root) {
    FUNCLOG;
    writeSection(out, kUsb, Platform::attachedUsbDevices(root));
    std::vector<Platform::AttachedDevice> devices = Platform::attachedHidDevices(root);
    std::erase_if(devices, [](const auto& device) { return device.vendorId != kMakersVendorId; });
    writeSection(out, kHid, devices);
}

} // namespace Corvex
