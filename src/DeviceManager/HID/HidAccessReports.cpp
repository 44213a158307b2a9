#include "Api/Devices/ProductIds.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "DeviceManager/HID/HIDAL_Device.h"
#include "Portico/Clock.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cwchar>
#include <iterator>
#include <memory>
#include <regex>
#include <string>
#include <vector>

using namespace std::chrono_literals;

namespace {

using PlatformDevice = std::shared_ptr<Platform::HidDevice>;

constexpr uint32_t kPnxDevice = uint32_t{ProductId::kPnxBootloader} << 16 | kPnxVendorId;
/// First-generation command reports that carry the settings password.
constexpr uint8_t kSetPassword = 0x10;
constexpr uint8_t kPasswordAnswer = 0x11;

// clang-format off
constexpr const char* kResultTexts[] = {
    "OK",
    "Error",
    "Invalid parser",
    "Invalid report length",
    "Incompatible report ID",
    "Buffer too small",
    "Usage not found",
    "Value out of range",
    "Button not pressed",
    "Null",
    "Bad logical or physical values",
    "Internal error",
    "Not value array",
    "Is value array",
    "Data index not found",
    "Data index out of range",
    "Report does not exist",
    "Not implemented",
    "No such device",
    "No such device attribute",
    "CRC error",
    "Invalid user buffer",
    "Invalid memory access",
    "Device not connected",
    "Invalid parameter",
    "Device not functioning",
};
// clang-format on

PlatformDevice attached(const HIDAL_Device* device) {
    const auto open = hidal::find(device);
    return open && open->valid ? open->attached() : nullptr;
}

std::wstring textOf(const HIDAL_Device* device, std::string Platform::HidDeviceInfo::*text) {
    const PlatformDevice platformDevice = attached(device);
    return platformDevice ? wide(platformDevice->info().*text) : std::wstring{};
}

/// Returns the hexadecimal numbers in the pattern's groups, or an empty list without a match.
std::vector<uint32_t> numbersOf(const std::wstring& path, const std::wregex& pattern) {
    std::vector<uint32_t> numbers;
    std::wsmatch match;
    if (!std::regex_search(path, match, pattern)) return numbers;
    for (size_t group = 1; group < match.size(); ++group)
        numbers.push_back(static_cast<uint32_t>(std::wcstoul(match[group].str().c_str(), nullptr, 16)));
    return numbers;
}

/// Returns the report's length according to the descriptor, but never more than the caller's `length`.
size_t sentLength(const HIDAL_Device& device, uint8_t mainTag, const uint8_t* report, size_t length) {
    const auto parser = device.parser->parser();
    uint32_t size = 0;
    if (!parser || !parser->getReportBufferSize(report[0], mainTag, size)) return length;
    return std::min<size_t>(length, size_t{size} + 1);
}

} // namespace

const char* hidal_result_text(HIDAL_res result) {
    const auto index = static_cast<size_t>(result);
    return index < std::size(kResultTexts) ? kResultTexts[index] : "Unknown HIDAL_res";
}

std::string hidal_report_text(const uint8_t* report, size_t length) {
    const uint8_t code = length > 1 ? report[1] : 0;
    // Some devices take a new password without its length before it.
    const size_t open = code == kSetPassword ? 2 : code == kPasswordAnswer ? 3 : length;
    const size_t shown = std::min(open, length);
    std::string text = bcdtostr_spaced(report, static_cast<uint32_t>(2 * shown));
    for (size_t i = shown; i < length; ++i)
        text += "** ";
    return text;
}

void hidal::dump(const char* prefix, const uint8_t* report, size_t length) {
    if (LogWriter_enabled(LogLevelInfo)) LOG_INFO(prefix + hidal_report_text(report, length) + ".");
}

// --- Paths -------------------------------------------------------------------------------------------------

uint32_t hidal_get_vid_pid(const std::wstring& path) {
    static const std::wregex pattern(L"vid_([0-9a-f]+)_pid_([0-9a-f]+)");
    const std::vector<uint32_t> ids = numbersOf(path, pattern);
    return ids.empty() ? 0 : ids[1] << 16 | (ids[0] & 0xFFFF);
}

uint32_t hidal_private_get_location_id(const std::wstring& path) {
    static const std::wregex pattern(L"lid_([0-9a-f]+)");
    const std::vector<uint32_t> location = numbersOf(path, pattern);
    return location.empty() ? 0 : location[0];
}

bool hidal_is_corvex_device(const wchar_t* path) {
    return path && std::wcsstr(path, L"vid_047f");
}
bool hidal_is_orvanecom_device(const wchar_t* path) {
    return path && std::wcsstr(path, L"vid_095d");
}
bool hidal_is_dell_device(const wchar_t* path) {
    return path && std::wcsstr(path, L"vid_413c");
}

bool hidal::isPnxDevice(const std::wstring& path) {
    return hidal_get_vid_pid(path) == kPnxDevice;
}

// --- Facts of a device -------------------------------------------------------------------------------------

HIDAL_res hidal_get_attributes(HIDAL_Device* device, HID_Info* info) {
    const PlatformDevice platformDevice = attached(device);
    if (!platformDevice || !info) return HIDAL_ERROR;
    const Platform::HidDeviceInfo& known = platformDevice->info();
    *info = {known.vendorId, known.productId, known.versionNumber};
    return HIDAL_OK;
}

HIDAL_res hidal_get_product_info(HIDAL_Device* device, Product_Info* info) {
    const PlatformDevice platformDevice = attached(device);
    if (!platformDevice || !info) return HIDAL_ERROR;
    const Platform::HidDeviceInfo& known = platformDevice->info();
    *info = {wide(known.product), wide(known.manufacturer), wide(known.serialNumber)};
    return HIDAL_OK;
}

std::wstring hidal_get_product_name(HIDAL_Device* device) {
    return textOf(device, &Platform::HidDeviceInfo::product);
}
std::wstring hidal_get_manufacturer_name(HIDAL_Device* device) {
    return textOf(device, &Platform::HidDeviceInfo::manufacturer);
}
std::wstring hidal_get_serial_number(HIDAL_Device* device) {
    return textOf(device, &Platform::HidDeviceInfo::serialNumber);
}
std::wstring hidal_get_physical_descriptor(HIDAL_Device*) {
    return {};
}
std::wstring hidal_get_device_string(HIDAL_Device*, int) {
    return {};
}

std::wstring hidal_get_path(HIDAL_Device* device) {
    const auto open = hidal::find(device);
    return open ? open->path : std::wstring{};
}

std::shared_ptr<HIDAL_Parser> hidal_get_parser(HIDAL_Device* device) {
    const auto open = hidal::find(device);
    return open && open->valid ? open->parser : nullptr;
}

HIDAL_Device* hidal_get_device(HIDAL_Parser* parser) {
    return parser ? parser->device.load() : nullptr;
}

uint32_t hidal_get_number_of_input_buffers(HIDAL_Device*) {
    return 1;
}
HIDAL_res hidal_set_number_of_input_buffers(HIDAL_Device*, uint32_t) {
    return HIDAL_NOT_IMPLEMENTED;
}

bool hidal_is_silent(HIDAL_Device* device) {
    const auto open = hidal::find(device);
    return !open || !open->valid || !open->attached() || open->silence()->refusesRequests();
}

// --- Output reports ----------------------------------------------------------------------------------------

namespace {

bool isGone(const HIDAL_Device& device) {
    return !device.valid || !device.attached();
}

/// Whoever uses a device signs off from it when it has been unplugged, so this is no error.
HIDAL_res refuseAsGone(const char* operation) {
    LOG_INFO("hidal:%s: Device was disconnected", operation);
    return HIDAL_ERROR;
}

/// Waits half a second, or less when the device leaves.
void waitToRetry(const HIDAL_Device& device) {
    for (int step = 0; step < 5 && !isGone(device); ++step)
        Platform::sleepFor(100ms);
}

} // namespace

HIDAL_res hidal_private_set_output_report_with_retry(HIDAL_Device* handle, const uint8_t* report,
                                                     int32_t length, int attempts) {
    const auto device = hidal::find(handle);
    if (length <= 0 || !device || !report) return HIDAL_ERROR;
    constexpr char kSelf[] = "hidal_private_set_output_report_with_retry";
    if (isGone(*device)) return refuseAsGone(kSelf);
    if (attempts <= 0) return HIDAL_ERROR;
    hidal::dump("hidal:hidal_private_set_output_report_with_retry: Writing output report -> ", report,
                static_cast<size_t>(length));
    const bool hasId = report[0] != 0;
    const size_t sent = hasId ? sentLength(*device, hid_parser::Output, report, static_cast<size_t>(length))
                              : static_cast<size_t>(length);

    for (; attempts > 0; --attempts) {
        LOG_INFO("hidal:hidal_private_set_output_report_with_retry: Retry Value is %d", attempts);
        if (isGone(*device)) return refuseAsGone(kSelf);
        const int error = device->write(&Platform::HidDevice::setOutputReport, report, sent);
        switch (error) {
        case 0:
            return HIDAL_OK;
        case EOVERFLOW:
            LOG_INFO("hidal:hidal_private_set_output_report_with_retry: Received a kIOReturnOverrun - Sleep "
                     "for 500 ms and return HIDAL_OK.");
            Platform::sleepFor(500ms);
            return HIDAL_OK;
        case ETIMEDOUT:
            LOG_ERROR("hidal:hidal_private_set_output_report_with_retry: Received a kIOReturnNotResponding - "
                      "Sleep for few milli seconds and retrying.");
            if (device->silence()->refusesRequests()) return HIDAL_ERROR;
            waitToRetry(*device);
            break;
        case ENODEV:
            return refuseAsGone(kSelf);
        default:
            LOG_ERROR("hidal:hidal_private_set_output_report_with_retry: Unable to write output report, "
                      "error: 0x%x",
                      error);
            return HIDAL_ERROR;
        }
    }
    return HIDAL_ERROR;
}

HIDAL_res hidal_set_output_report(HIDAL_Device* device, const uint8_t* report, int32_t length) {
    constexpr int kAttempts = 2;
    const HIDAL_res result = hidal_private_set_output_report_with_retry(device, report, length, kAttempts);
    if (result != HIDAL_OK) LOG_INFO("hidal:hidal_set_output_report: Failed");
    return result;
}

HIDAL_res hidal_write_output(HIDAL_Device* device, const uint8_t* report, int32_t length) {
    return hidal_set_output_report(device, report, length);
}
HIDAL_res hidal_write_raw_output(HIDAL_Device* device, const uint8_t* report, int32_t length) {
    return hidal_set_output_report(device, report, length);
}
HIDAL_res hidal_write_output_control_transfer(HIDAL_Device* device, const uint8_t* report, int32_t length) {
    return hidal_set_output_report(device, report, length);
}

// --- Feature and input reports -----------------------------------------------------------------------------

HIDAL_res hidal_set_feature(HIDAL_Device* handle, const uint8_t* report, int32_t length) {
    const auto device = hidal::find(handle);
    if (!device || !report || length <= 0) return HIDAL_ERROR;
    if (isGone(*device)) return refuseAsGone("hidal_set_feature");
    hidal::dump("hidal:hidal_set_feature: Writing feature report -> ", report, static_cast<size_t>(length));
    const size_t sent = sentLength(*device, hid_parser::Feature, report, static_cast<size_t>(length));
    const int error = device->write(&Platform::HidDevice::setFeatureReport, report, sent);
    if (error == 0) return HIDAL_OK;
    if (error == ENODEV) return refuseAsGone("hidal_set_feature");
    LOG_ERROR("hidal:hidal_set_feature: Unable to write feature report to device, error: 0x%x", error);
    return HIDAL_ERROR;
}

HIDAL_res hidal_write_feature(HIDAL_Device* device, const uint8_t* report, int32_t length) {
    return hidal_set_feature(device, report, length);
}

HIDAL_res hidal_get_feature(HIDAL_Device* handle, uint8_t* buffer, int32_t length) {
    const auto device = hidal::find(handle);
    if (!device || !buffer || length <= 0) return HIDAL_ERROR;
    if (isGone(*device)) return refuseAsGone("hidal_get_feature");
    const auto size = static_cast<size_t>(length);
    const uint8_t id = buffer[0];
    hidal::dump("hidal:hidal_get_feature: Getting feature report buffer -> ", buffer, size);
    size_t received = 0;
    const int error = device->read(&Platform::HidDevice::getFeatureReport, buffer, size, received);
    if (error == ENODEV) return refuseAsGone("hidal_get_feature");
    if (error != 0) {
        LOG_ERROR("hidal:hidal_get_feature: Unable to get feature report from device, error: 0x%x", error);
        return HIDAL_ERROR;
    }
    hidal::dump("hidal:hidal_get_feature: We have got this feature report <- ", buffer, size);
    // Callers change what they read and write it back: an empty report, or a late answer to another request,
    // would cost the device its settings.
    if (received > 1 && buffer[0] == id) return HIDAL_OK;
    LOG_ERROR("hidal:hidal_get_feature: The device answered with another report");
    return HIDAL_ERROR;
}

namespace {

/// Returns the number of bytes read, or -1 when the read fails twice or brings nothing.
int readPnxInputReport(HIDAL_Device& device, uint8_t* buffer, size_t length) {
    size_t received = 0;
    const auto read = [&] {
        return device.read(&Platform::HidDevice::getInputReport, buffer, length, received);
    };
    int error = read();
    if (error != 0) {
        LOG_ERROR("hidal:hid_read_input_report_from_usb_interface: DeviceRequest() failed with error: 0x%x",
                  error);
        LOG_DEBUG("hidal:hid_read_input_report_from_usb_interface: sleep for 100 msecs and try again...");
        Platform::sleepFor(100ms);
        error = read();
    }
    if (error != 0)
        LOG_ERROR("hidal:hid_read_input_report_from_usb_interface: retry for DeviceRequest() failed with "
                  "error: 0x%x",
                  error);
    if (error == 0 && received > 0) return static_cast<int>(received);
    LOG_ERROR("hidal:hid_nonblocking_read_input_report: hid_read_input_report_from_usb_interface failed");
    return -1;
}

int hid_nonblocking_read_input_report(HIDAL_Device& device, uint8_t* buffer, size_t length) {
    if (hidal::isPnxDevice(device.path)) return readPnxInputReport(device, buffer, length);
    Platform::sleepFor(100ms);
    if (!device.valid) return -1;
    const std::vector<uint8_t> last = device.lastReport(buffer[0]);
    std::copy_n(last.begin(), std::min(length, last.size()), buffer);
    return static_cast<int>(std::min(length, last.size()));
}

} // namespace

HIDAL_res hidal_get_input_report(HIDAL_Device* handle, uint8_t* buffer, int32_t length) {
    const auto device = hidal::find(handle);
    if (!device || !buffer || length <= 0 || !device->valid) return HIDAL_ERROR;
    const auto size = static_cast<size_t>(length);
    hidal::dump("hidal:hidal_get_input_report: Direct getting input report buffer from device -> ", buffer,
                size);
    std::fill(buffer + 1, buffer + size, uint8_t{0});
    const int received = hid_nonblocking_read_input_report(*device, buffer, size);
    if (received < 0) {
        LOG_ERROR("hidal:hidal_get_input_report: Some error occurred during read input report. Probably "
                  "device was disconnected");
        return HIDAL_ERROR;
    }
    if (received == 0)
        LOG_INFO(
            "hidal:hidal_get_input_report: There is no available input reports for now, nothing is readed");
    else
        hidal::dump("hidal:hidal_get_input_report: We have got this input report <- ", buffer, size);
    return HIDAL_OK;
}
