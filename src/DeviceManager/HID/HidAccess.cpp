#include "DeviceManager/HID/HidAccess.h"

#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "DeviceManager/HID/DeviceNotification.h"
#include "DeviceManager/HID/HIDAL_Device.h"
#include "DeviceManager/HID/ParserCreation.h"
#include "DeviceManager/HID/UsbDeviceNotifications.h"
#include "Portico/Clock.h"

#include <algorithm>
#include <chrono>
#include <map>
#include <mutex>

using namespace std::chrono_literals;

namespace {

using DevicePtr = std::shared_ptr<HIDAL_Device>;
using PlatformDevice = std::shared_ptr<Platform::HidDevice>;

struct Layer {
    /// Keeps `hidal_init` and `hidal_deinit`, which are slow, from overlapping. No handler takes this lock.
    std::mutex startMutex;
    /// Keeps an arrival and a `hidal_open` from both attaching a device that has come back.
    std::mutex attachMutex;

    /// Guards the fields below, and the open counts and readers of the devices.
    std::mutex openDevicesLocker;
    std::map<std::wstring, DevicePtr> openDevices;
    /// Devices from before a shut-down that callers have not closed yet.
    std::vector<DevicePtr> orphans;
    std::shared_ptr<HIDAL_DeviceNotification> deviceNotification;
    std::unique_ptr<DeviceNotification> defaultHIDDeviceNotification;
};

/// Never destroyed: a device may be closed while the program ends.
Layer& layer() {
    static Layer& layer = *new Layer;
    return layer;
}

std::shared_ptr<HIDAL_DeviceNotification> watcher() {
    const std::lock_guard lock(layer().openDevicesLocker);
    return layer().deviceNotification;
}

DevicePtr openDevice(const std::wstring& path) {
    const std::lock_guard lock(layer().openDevicesLocker);
    const auto found = layer().openDevices.find(path);
    return found == layer().openDevices.end() ? nullptr : found->second;
}

/// Drops one reference to the device, and closes it for good with the last one.
void release(const DevicePtr& device) {
    {
        const std::lock_guard lock(layer().openDevicesLocker);
        const int count = --device->openCount;
        LOG_DEBUG("hidal:hidal_close: RefCount = %d", count);
        if (count >= 1) return;
        std::erase(layer().orphans, device);
        std::erase_if(layer().openDevices, [&](const auto& entry) { return entry.second == device; });
        device->reportReader.reset();
    }
    LOG_DEBUG("hidal:hidal_close: Cleanup device");
    device->close();
}

// --- Input reports, on the bus's reading thread ------------------------------------------------------------

bool isOnUsagePage(const HIDAL_Device& device, uint8_t reportId) {
    const auto parser = device.parser->parser();
    DeviceCaps caps;
    uint16_t page = 0;
    return parser && parser->getDeviceCaps(&caps) &&
           parser->getUsagePageToThatBelongsReportWithId(reportId, page) && page == caps.UsagePage;
}

void hid_input_report_callback(const DevicePtr& device, const std::vector<uint8_t>& report) {
    if (report.empty()) return;
    device->silence()->heard();
    device->noteSilence();
    std::shared_ptr<HIDAL_ReportReader> reader;
    {
        const std::lock_guard lock(layer().openDevicesLocker);
        const auto known = layer().openDevices.find(device->path);
        if (known == layer().openDevices.end() || known->second != device) {
            LOG_WARN("hidal:hid_input_report_callback: Received input report from invalid device");
            return;
        }
        const bool isHeldByACaller = device->openCount >= 2;
        if (!isHeldByACaller) return;
        reader = device->reportReader;
    }
    // This is the only line for a report: each object of the device decodes it again.
    const bool isOurs = isOnUsagePage(*device, report[0]);
    hidal::dump(isOurs ? "hidal:hid_input_report_callback: We have got this input report <- "
                       : "hidal:hid_input_report_callback: Report is ignored as from unknown usage page: ",
                report.data(), report.size());
    if (!isOurs) return;
    device->keepReport(report);
    if (reader) reader->OnDataReceived(report);
}

void tellOfAnswer(const DevicePtr& device) {
    if (!device) return;
    LOG_INFO("hidal: The device answers again: " + utf8(device->path));
    std::unique_lock lock(layer().openDevicesLocker);
    const std::shared_ptr<HIDAL_ReportReader> reader = device->reportReader;
    lock.unlock();
    if (reader) reader->OnAnswersAgain();
}

void receiveInput(const DevicePtr& device, const PlatformDevice& platformDevice) {
    platformDevice->setInputCallback([weak = std::weak_ptr(device)](const std::vector<uint8_t>& report) {
        if (const DevicePtr device = weak.lock()) hid_input_report_callback(device, report);
    });
}

// --- Arrival and removal, on "hidalSerialQueue" or ahead of it in `hidal_open` -----------------------------

PlatformDevice hid_open_device_with_path(const std::wstring& path) {
    LOG_DEBUG("hidal:hid_open_device_with_path: Open device with path: " + utf8(path));
    const auto watching = watcher();
    PlatformDevice device = watching ? watching->OpenHIDDeviceWithPath(path) : nullptr;
    if (!device) LOG_ERROR("hidal:hid_open_device_with_path: Unable to open device with path: " + utf8(path));
    return device;
}

/// Attaches a device that has come back while a caller still holds it.
void attachAgain(const std::wstring& path) {
    const std::lock_guard attaching(layer().attachMutex);
    const DevicePtr device = openDevice(path);
    if (!device) return;
    LOG_DEBUG("hidal:hid_device_notification_callback: Open hid device on add: " + utf8(path));
    const PlatformDevice platformDevice = hid_open_device_with_path(path);
    if (!platformDevice) {
        LOG_ERROR("hidal:hid_device_notification_callback: Error. Unable to open device on add.");
        return;
    }
    const PlatformDevice present = device->attached();
    // It has been opened since it arrived, and is attached already.
    if (present && present->info().number == platformDevice->info().number) return;

    const auto parser = hid_create_parser_with_retry(*platformDevice);
    if (!parser)
        LOG_ERROR("hidal:hid_device_notification_callback: Create HID parser is failed. Use old one.");
    {
        const std::lock_guard lock(layer().openDevicesLocker);
        const auto known = layer().openDevices.find(path);
        const bool isStillHeld = known != layer().openDevices.end() && known->second == device;
        if (!isStillHeld) return;
        if (!device->detach()) ++device->openCount;
        if (parser) device->parser->replace(parser);
        device->attach(platformDevice);
    }
    receiveInput(device, platformDevice);
}

void detachRemoved(const std::wstring& path) {
    const DevicePtr device = openDevice(path);
    const PlatformDevice platformDevice = device ? device->attached() : nullptr;
    const auto watching = watcher();
    // If the platform device is still present, it was opened after the device had come back, and this removal
    // concerns its predecessor.
    if (!platformDevice || !watching || watching->IsPresent(*platformDevice)) return;
    if (!device->detach(platformDevice.get())) return;
    LOG_DEBUG("hidal:hid_device_notification_callback: Close hid device on removal: " + utf8(path));
    release(device);
}

void reanimateOpenDevices() {
    std::vector<std::wstring> paths;
    {
        const std::lock_guard lock(layer().openDevicesLocker);
        for (const auto& [path, device] : layer().openDevices)
            if (HIDAL_DeviceReanimator::needsReanimation(path)) paths.push_back(path);
    }
    HIDAL_DeviceReanimator::reanimateDevices(paths);
}

void hid_device_notification_callback(eDeviceNotificationEvent event, const wchar_t* path) {
    if (event == DeviceArrival) attachAgain(path);
    if (event == DeviceRemoval) detachRemoved(path);
    if (event == SystemResuming) reanimateOpenDevices();
}

std::unique_ptr<DeviceNotification> makeNotificator(const char* name, DeviceType type) {
    return std::make_unique<DeviceNotification>(name, type, watcher());
}

bool start() {
    try {
        const auto watching = std::make_shared<HIDAL_DeviceNotification>(
            &hid_device_notification_callback, std::make_shared<Platform::SerialQueue>("hidalSerialQueue"));
        {
            const std::lock_guard lock(layer().openDevicesLocker);
            layer().deviceNotification = watching;
        }
        return watching->StartListen();
    } catch (const std::exception& error) {
        LOG_ERROR("no thread for HID devices: %s", error.what());
        return false;
    }
}

void stop() {
    std::shared_ptr<HIDAL_DeviceNotification> watching;
    std::unique_ptr<DeviceNotification> listener;
    std::vector<DevicePtr> devices;
    {
        const std::lock_guard lock(layer().openDevicesLocker);
        watching.swap(layer().deviceNotification);
        listener.swap(layer().defaultHIDDeviceNotification);
        for (auto& [path, device] : layer().openDevices)
            devices.push_back(device);
        layer().openDevices.clear();
        layer().orphans.insert(layer().orphans.end(), devices.begin(), devices.end());
    }
    for (const DevicePtr& device : devices) {
        device->valid = false;
        if (device->detach()) release(device);
    }
    listener.reset();
    if (watching) watching->StopListen();
}

} // namespace

DevicePtr hidal::find(const HIDAL_Device* device) {
    if (!device) return nullptr;
    const std::lock_guard lock(layer().openDevicesLocker);
    for (const auto& [path, open] : layer().openDevices)
        if (open.get() == device) return open;
    const auto orphan = std::ranges::find(layer().orphans, device, &DevicePtr::get);
    return orphan == layer().orphans.end() ? nullptr : *orphan;
}

// --- The layer and its watcher -----------------------------------------------------------------------------

int hidal_init() {
    FUNCLOG;
    const std::lock_guard starting(layer().startMutex);
    if (watcher()) {
        LOG_WARN("hidal:hidal_init: HIDAL already initialized");
        return 0;
    }
    if (start()) return 0;
    LOG_ERROR("hidal:hidal_init: HIDAL initialize failed - start device notifier failed");
    stop();
    return -1;
}

void hidal_deinit() {
    FUNCLOG;
    const std::lock_guard stopping(layer().startMutex);
    hidal_set_patient(false);
    stop();
}

std::unique_ptr<IDeviceNotification> hidal_make_notificator() {
    return makeNotificator("HIDNotificator", DeviceType::Hid);
}

std::unique_ptr<IDeviceNotification> csr_make_notificator() {
    return makeNotificator("CSRNotificator", DeviceType::CsrDfu);
}

std::unique_ptr<IDeviceNotification> usbraw_make_notificator() {
    return makeNotificator("USBRawNotificator", DeviceType::UsbRaw);
}

IDeviceNotification* hidal_get_device_notifier() {
    const std::lock_guard lock(layer().openDevicesLocker);
    auto& listener = layer().defaultHIDDeviceNotification;
    if (listener || !layer().deviceNotification) return listener.get();
    listener = std::make_unique<DeviceNotification>("DefaultMacHidalHIDDeviceNotification", DeviceType::Hid,
                                                    layer().deviceNotification);
    if (listener->Init() != 0) listener.reset();
    return listener.get();
}

std::vector<std::wstring> hidal_get_all_paths() {
    const auto watching = watcher();
    return watching ? watching->GetAllAttachedHIDDevicesPath() : std::vector<std::wstring>{};
}

std::vector<std::wstring> csr_get_all_paths() {
    const auto watching = watcher();
    return watching ? watching->GetAllAttachedDevicesPath(DeviceType::CsrDfu) : std::vector<std::wstring>{};
}

std::vector<std::wstring> usbraw_get_all_paths() {
    const auto watching = watcher();
    return watching ? watching->GetAllAttachedDevicesPath(DeviceType::UsbRaw) : std::vector<std::wstring>{};
}

// --- Opening and closing -----------------------------------------------------------------------------------

namespace {

/// The PNX device answers only some time after it has been opened; one whose pipe is broken has to start
/// anew.
bool isPnxDeviceReady(Platform::HidDevice& device) {
    LOG_DEBUG("hidal:hidal_open: USB device interface is successfully open. Sleep for 3 secs and check pipe "
              "error...");
    Platform::sleepFor(3s);
    uint8_t report[256] = {2};
    size_t received = 0;
    if (device.getInputReport(report, sizeof(report), received) == 0) return true;
    LOG_ERROR("hidal:hidal_open: USB device pipe error. Device can't be open. Force reset USB device.");
    Platform::sleepFor(500ms);
    device.reset();
    return false;
}

DevicePtr reuse(const std::wstring& path) {
    const std::lock_guard lock(layer().openDevicesLocker);
    const auto found = layer().openDevices.find(path);
    if (found == layer().openDevices.end()) return nullptr;
    const int count = ++found->second->openCount;
    LOG_DEBUG("hidal:hidal_open: Device is already open, reuse it. RefCount = %d", count);
    return found->second;
}

/// Opens the device and makes its parser. Returns null unless the device is usable.
DevicePtr makeDevice(const std::wstring& path) {
    PlatformDevice platformDevice = hid_open_device_with_path(path);
    if (!platformDevice) {
        LOG_WARN("hidal:hidal_open: Device is not found. Waiting 100 msec and try again...");
        Platform::sleepFor(100ms);
        platformDevice = hid_open_device_with_path(path);
    }
    if (!platformDevice) {
        LOG_ERROR("hidal:hidal_open: Unable to open device with path: " + utf8(path));
        return nullptr;
    }
    const auto parser = hid_create_parser_with_retry(*platformDevice);
    if (hidal::isPnxDevice(path) && !isPnxDeviceReady(*platformDevice)) return nullptr;
    if (!parser) {
        LOG_ERROR("hidal:hidal_open: Unable to create hid parser for device with path: " + utf8(path));
        return nullptr;
    }
    LOG_DEBUG("maxInputReportLength: %d", platformDevice->info().maxInputReportSize);
    if (platformDevice->info().maxInputReportSize == 0) {
        LOG_DEBUG("hidal:hidal_open: Device->inputReportBuffer.buffer is NULL!");
        return nullptr;
    }
    auto device = std::make_shared<HIDAL_Device>(path, parser);
    device->onAnswersAgain = [weak = std::weak_ptr(device)] { tellOfAnswer(weak.lock()); };
    device->attach(platformDevice);
    return device;
}

/// Enters the device among the open ones and returns it. When another thread has opened the same path
/// meanwhile, it returns that thread's device.
DevicePtr enter(const DevicePtr& device, const std::shared_ptr<HIDAL_DeviceNotification>& watching) {
    {
        const std::lock_guard lock(layer().openDevicesLocker);
        if (layer().deviceNotification != watching) return nullptr; // shut down meanwhile
        if (layer().openDevices.try_emplace(device->path, device).second) {
            device->openCount = 2; // the caller's and one for being attached
            return device;
        }
    }
    return reuse(device->path);
}

HIDAL_Device* open(const std::wstring& path) {
    LOG_DEBUG("hidal:hidal_open: path = " + utf8(path));
    const auto watching = watcher();
    if (const DevicePtr known = reuse(path)) {
        // A device that has come back is listed before its removal and its arrival are handled, and whoever
        // finds it in the list expects it to work.
        const PlatformDevice last = known->attached();
        const bool isAttached = last && watching && watching->IsPresent(*last);
        if (!isAttached && watching && watching->IsDeviceAttached(path)) {
            attachAgain(path);
            detachRemoved(path); // it may have left again meanwhile
        }
        return known.get();
    }
    const DevicePtr made = makeDevice(path);
    const DevicePtr device = made ? enter(made, watching) : nullptr;
    if (!device) {
        LOG_DEBUG("hidal:hidal_open: Failed for path: " + utf8(path));
        return nullptr;
    }
    const PlatformDevice platformDevice = device->attached();
    if (device == made && platformDevice) {
        receiveInput(device, platformDevice);
        // The handler of its removal may have run before it could find the device.
        if (!watching->IsPresent(*platformDevice) && device->detach(platformDevice.get())) release(device);
    }
    return device.get();
}

} // namespace

HIDAL_Device* hidal_open(const wchar_t* path) {
    FUNCLOG;
    if (!path) return nullptr;
    try {
        return open(path);
    } catch (const std::exception& error) {
        LOG_ERROR("a device cannot be opened: %s", error.what());
        return nullptr;
    }
}

void hidal_close(HIDAL_Device* device) {
    FUNCLOG;
    const DevicePtr open = hidal::find(device);
    if (!open) return;
    LOG_DEBUG("hidal:hidal_close: path: " + utf8(open->path));
    release(open);
}

std::shared_ptr<IReportReader> GetReportReader(const std::wstring& path, uint16_t inputReportLength) {
    FUNCLOG;
    if (inputReportLength == 0) return nullptr;
    std::shared_ptr<HIDAL_ReportReader> source;
    {
        const std::lock_guard lock(layer().openDevicesLocker);
        const auto found = layer().openDevices.find(path);
        if (found == layer().openDevices.end()) {
            LOG_WARN("hidal:hidal_private_get_report_reader: Device is not open");
            return nullptr;
        }
        if (!found->second->reportReader)
            found->second->reportReader = std::make_shared<HIDAL_ReportReader>(path);
        source = found->second->reportReader;
    }
    try {
        return std::make_shared<ReportReader>(source);
    } catch (const std::exception& error) {
        LOG_ERROR("hidal:hidal_private_get_report_reader: Unable to create/start report reader: %s",
                  error.what());
        return nullptr;
    }
}
