#include "DeviceManager/HID/ParserCreation.h"

#include "Api/Devices/ProductIds.h"
#include "Api/Devices/Usages.h"
#include "Base/Trace.h"
#include "DeviceManager/HID/InstalledDevices.h"
#include "Portico/Clock.h"

#include <cerrno>
#include <chrono>
#include <cwchar>
#include <vector>

using namespace std::chrono_literals;

namespace {

constexpr int kDescriptorAttempts = 3;

uint16_t usagePageOf(uint16_t productId) {
    boost::shared_ptr<DeviceConfig> entry;
    if (GetDeviceHandler(productId, entry) != DM_RESULT_SUCCESS) return kVendorPage;
    return static_cast<uint16_t>(std::wcstoul(entry->UsagePage.c_str(), nullptr, 16));
}

/// Chimehall has its vendor usages directly in its consumer collection.
bool hasMixedPages(uint16_t productId, uint16_t page) {
    return productId == ProductId::kChimehall && page == kConsumerPage;
}

std::shared_ptr<hid_parser>
hid_create_parser_for_device_with_descriptor_and_primary_page(const std::vector<uint8_t>& descriptor,
                                                              uint16_t page) {
    LOG_DEBUG("hidal:hid_create_parser_for_device_with_descriptor_and_primary_page: parse report descriptor "
              "with primary usage page: %d",
              page);
    const auto parser = std::make_shared<hid_parser>();
    if (parser->parse(descriptor.data(), static_cast<uint32_t>(descriptor.size()), page)) return parser;
    LOG_WARN("hidal:hid_create_parser_for_device_with_descriptor_and_primary_page: Unable to parse report "
             "descriptor for page: %d",
             page);
    return nullptr;
}

/// Asks the device for its descriptor, for when the system does not know it.
std::shared_ptr<const hid_parser> parserFromDevice(Platform::HidDevice& device, bool& retry) {
    LOG_DEBUG("hidal:hid_create_parser: Try to get HID report descriptor from IO service");
    std::vector<uint8_t> descriptor;
    for (int attempt = 1;; ++attempt) {
        LOG_DEBUG("hidal:hid_create_parser: Request device for HID report descriptor");
        const int error = device.requestDescriptor(descriptor);
        if (error == 0 && !descriptor.empty()) break;
        retry = error == ENODEV;
        if (retry) return nullptr;
        LOG_ERROR(
            "hidal:hid_create_parser: Request device for HID report descriptor failed, kern error: 0x%x",
            error);
        if (attempt == kDescriptorAttempts) return nullptr;
        LOG_DEBUG("hidal:hid_create_parser: Sleep 200 msec and retry...");
        Platform::sleepFor(200ms);
    }
    LOG_DEBUG("hidal:hid_create_parser: Received HID report descriptor");

    const auto parser =
        hid_create_parser_for_device_with_pid_and_descriptor(device.info().productId, descriptor);
    uint16_t page = 0;
    if (!parser) {
        LOG_WARN("hidal:hid_create_parser: Unable to parse report descriptor from CoreFoundation. Device is "
                 "not supported.");
        return nullptr;
    }
    if (parser->getPrimaryUsagePage(page) && page == device.info().primaryUsagePage) return parser;
    LOG_ERROR("hidal:hid_create_parser: HID report descriptor contains unknown primary page");
    return nullptr;
}

} // namespace

std::shared_ptr<const hid_parser>
hid_create_parser_for_device_with_pid_and_descriptor(uint16_t productId,
                                                     const std::vector<uint8_t>& descriptor) {
    const uint16_t page = usagePageOf(productId);
    if (const auto parser = hid_create_parser_for_device_with_descriptor_and_primary_page(descriptor, page)) {
        if (hasMixedPages(productId, page)) parser->mixPages();
        return parser;
    }
    return hid_create_parser_for_device_with_descriptor_and_primary_page(descriptor, 0);
}

std::shared_ptr<const hid_parser> hid_create_parser(Platform::HidDevice& device, bool& retry) {
    retry = false;
    const Platform::HidDeviceInfo& info = device.info();
    LOG_DEBUG("Device Product ID : %d", info.productId);
    if (info.descriptor.empty()) {
        LOG_WARN("hidal:hid_create_parser: Report descriptor is NULL by kIOHIDReportDescriptorKey. Try to "
                 "get report descriptor from CoreFoundation.");
        return parserFromDevice(device, retry);
    }
    auto parser = hid_create_parser_for_device_with_pid_and_descriptor(info.productId, info.descriptor);
    if (!parser)
        LOG_WARN("hidal:hid_create_parser: Unable to parse report descriptor from kIOHIDReportDescriptorKey. "
                 "This device is not supported.");
    return parser;
}

std::shared_ptr<const hid_parser> hid_create_parser_with_retry(Platform::HidDevice& device) {
    bool retry = false;
    auto parser = hid_create_parser(device, retry);
    if (parser || !retry) return parser;
    LOG_DEBUG("hidal:hid_create_parser_with_retry: Failed wait 0.5 sec and try again...");
    Platform::sleepFor(500ms);
    parser = hid_create_parser(device, retry);
    if (parser || !retry) return parser;
    LOG_DEBUG("hidal:hid_create_parser_with_retry: Failed wait 1 sec and try again...");
    Platform::sleepFor(1s);
    return hid_create_parser(device, retry);
}
