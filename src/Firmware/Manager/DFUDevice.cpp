#include "Firmware/Manager/DFUDevice.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/DeviceTest.h"
#include "Api/Devices/FirmwareProducts.h"
#include "Api/Devices/IConnectedDevice.h"
#include "Api/Devices/IDeviceExt.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/IHostCommandExt.h"
#include "Api/Devices/IPeripheralDevice.h"
#include "Api/Devices/InterfaceOf.h"
#include "Api/Devices/OwnedDeviceDecorator.h"
#include "Base/TypeConverter.h"
#include "DeviceManager/HID/HidAccess.h"
#include "Portico/Clock.h"

#include <algorithm>
#include <chrono>
#include <memory>
#include <span>

using namespace std::chrono_literals;

namespace DFUHelper::DFUDevice {

namespace {

using Devices = std::vector<OwnedDevice>;
using NonOperDevice = IDeviceManagerInternal::NonOperDevice;
using OwnedSettings = std::unique_ptr<IConnectedDeviceSettings, IDisposableDeleter>;

constexpr int32_t kMostNonopDevices = 10;
constexpr int kLeastBatteryMinutes = 60;

IDeviceManager* deviceManager() {
    IDeviceManager* manager = nullptr;
    return getDeviceManager(&manager) == DM_RESULT_SUCCESS ? manager : nullptr;
}

Devices devicesAt(uint32_t port, IDeviceManager* manager = deviceManager()) {
    Devices devices = detail::GetUsbDevices(manager);
    std::erase_if(devices, [=](const OwnedDevice& device) {
        return port != 0 &&
               hidal_private_get_location_id(DeviceDecorator(device.get()).getDevicePath()) != port;
    });
    return devices;
}

std::vector<NonOperDevice> bootloadersAt(uint32_t port) {
    auto bootloaders = detail::GetNonopDevices(kMostNonopDevices).value_or(std::vector<NonOperDevice>());
    std::erase_if(bootloaders, [=](const NonOperDevice& device) {
        return port != 0 && hidal_private_get_location_id(device.devicePath) != port;
    });
    return bootloaders;
}

/// Sets the device manager's filter while it lives.
class FilterSetting {
public:
    FilterSetting(IDeviceManager& manager, bool on)
        : m_manager(manager), m_wasOn(manager.getDeviceFilterEnabled()) {
        manager.setDeviceFilterEnabled(on);
    }
    ~FilterSetting() { m_manager.setDeviceFilterEnabled(m_wasOn); }
    FilterSetting(const FilterSetting&) = delete;
    FilterSetting& operator=(const FilterSetting&) = delete;

private:
    IDeviceManager& m_manager;
    const bool m_wasOn;
};

template <typename Interface>
Interface* commandOf(IDevice& device) {
    IHostCommand* command = nullptr;
    device.getHostCommand(&command);
    return interfaceOf<Interface>(command);
}

template <typename Ranges>
IDevice* firstIn(const Devices& devices, const Ranges& products) {
    for (const OwnedDevice& device : devices)
        if (isIn(products, device->getProductID())) return device.get();
    return nullptr;
}

IDevice* firstOf(const Devices& devices, PID_T pid) {
    const ProductRange product[] = {pid};
    return firstIn(devices, product);
}

auto countOf(const Devices& devices, PID_T pid) {
    return std::ranges::count(devices, pid, &IDevice::getProductID);
}

/// Returns the product connected behind `device`, or null. `device` owns the result.
IConnectedDevice* childOf(IDevice& device, PID_T pid) {
    for (const BorrowedConnectedDevice& child : GetConnectedDevices(&device))
        if (child->getProductID() == pid) return child.get();
    return nullptr;
}

/// Returns an empty text for a headset that tells none.
std::wstring serialNumberOfHeadset(IConnectedDevice& headset) {
    unsigned char bytes[16] = {};
    const bool isTold = headset.getSerialNumber(bytes, sizeof bytes) == DM_RESULT_SUCCESS;
    return isTold ? bcdtowstr(bytes, 2 * sizeof bytes) : L"";
}

/// Returns the serial numbers of the product's headsets behind `device`. Several may tell none.
std::vector<std::wstring> headsetsBehind(IDevice& device, PID_T pid) {
    std::vector<std::wstring> serialNumbers;
    for (const BorrowedConnectedDevice& child : GetConnectedDevices(&device))
        if (child->getProductID() == pid) serialNumbers.push_back(serialNumberOfHeadset(*child));
    return serialNumbers;
}

OwnedSettings settingsOf(IConnectedDevice& child) {
    IConnectedDeviceSettings* settings = nullptr;
    return OwnedSettings(child.getDeviceSettings(&settings) == DM_RESULT_SUCCESS ? settings : nullptr);
}

bool mayBe(const NonOperDevice& device, PID_T pid) {
    return std::ranges::count(std::span(device.candidateProductIds, device.candidateCount), pid) != 0;
}

IDevice* baseOfKip(const Devices& devices, PID_T pid) {
    LOG_DEBUG("Kip headset might be on base");
    IDevice* const base = firstIn(devices, ProductSet::basesOf(pid));
    if (base)
        LOG_DEBUG("Parent requested for %d, found %d", pid, base->getProductID());
    else
        LOG_DEBUG("No Naiadra found, but Kip's PID requested... it is not directly connected, looks like "
                  "wrong archive.");
    return base;
}

/// Returns the device behind which the product sits, or null when it is attached directly or is not found.
IDevice* parentAmong(const Devices& devices, PID_T pid) {
    if (firstOf(devices, pid)) return nullptr;
    if (isIn(ProductSet::kKip, pid)) return baseOfKip(devices, pid);
    const auto found =
        std::ranges::find_if(devices, [pid](const OwnedDevice& device) { return childOf(*device, pid); });
    return found == devices.end() ? nullptr : found->get();
}

// --- Prerequisites -----------------------------------------------------------------------------------------

/// A headset behind a base has no device object of its own, and passes this check.
DFUStartStatus checkBattery(PID_T pid) {
    try {
        OwnedDeviceDecorator device(pid);
        return IsBatteryOK(device, pid) ? DFU_START_OK : DFU_START_LOW_BATTERY;
    } catch (const std::exception& exception) {
        LOG_WARN(exception.what());
    } catch (...) {
        LOG_WARN("exception");
    }
    return DFU_START_OK;
}

DFUStartStatus checkBootloaders(const std::vector<NonOperDevice>& bootloaders, const Devices& devices,
                                PID_T pid, bool recovery) {
    if (bootloaders.size() > 1 || !recovery || firstOf(devices, pid)) return DFU_START_MORE_THAN_ONE_DEVICE;
    return mayBe(bootloaders.front(), pid) ? DFU_START_OK : DFU_START_NO_SUCH_DEVICE;
}

/// A headset that reports neither its readiness nor its battery counts as ready.
bool isReadyOverTheAir(IConnectedDevice& headset) {
    const OwnedSettings settings = settingsOf(headset);
    if (!settings) return true;
    if (bool isReady = false; settings->getOTADFUReady(isReady) == DM_RESULT_SUCCESS) return isReady;
    BTBatteryStatus status{};
    BTChargingStatus charging{};
    BatteryLevel level{};
    if (int minutes = 0; settings->getBatteryInfo(&status, &minutes, &charging, &level) == DM_RESULT_SUCCESS)
        return minutes >= kLeastBatteryMinutes;
    return settings->getBatteryLevel(level) != DM_RESULT_SUCCESS || level >= BATTERY_LEVEL_MEDIUM;
}

DFUStartStatus checkPeripheralAndBattery(IDevice& target, PID_T pid) {
    const auto* const peripheral = commandOf<IPeripheralDevice>(target);
    if (peripheral && peripheral->isPeripheralDevice() && !isIn(ProductSet::kHostReporting, pid))
        return DFU_START_PERIPHERAL_DEVICE;
    return checkBattery(pid);
}

DFUStartStatus checkBehind(IDevice& parent, PID_T pid) {
    if (DeviceTest::isOTADfuEnabled(pid)) {
        IConnectedDevice* const headset = childOf(parent, pid);
        if (!headset) return DFU_START_NO_SUCH_DEVICE;
        if (headsetsBehind(parent, pid).size() > 1) return DFU_START_MORE_THAN_ONE_DEVICE;
        return isReadyOverTheAir(*headset) ? checkPeripheralAndBattery(parent, pid) : DFU_START_LOW_BATTERY;
    }
    if (isIn(ProductSet::kKip, pid) && isIn(ProductSet::kNaiadra, parent.getProductID())) return DFU_START_OK;
    CustomLogWriter_info("WRONG DEVICE ATTACHED!",
                         ConvertTo<std::string>::From(parent.getProductID(), base::hex).c_str(),
                         ConvertTo<std::string>::From(parent.getVersionNumber(), base::hex).c_str(),
                         "wrongDevice", "N/A", "N/A");
    return DFU_START_NO_SUCH_DEVICE;
}

// --- The headset -------------------------------------------------------------------------------------------

/// Returns HEADSET_TYPE_UNKNOWN when the device does not report the type in time, and nothing when it cannot.
std::optional<HeadsetType> askHeadsetType(const OwnedDeviceDecorator& device) {
    FUNCLOG;
    device.device()->attach();
    IHostCommand* const command = device.getHostCommand();
    const auto* const extended = interfaceOf<IHostCommandExt>(command);
    if (!extended) return std::nullopt;
    command->registerCommand(REGISTRATION_ATTACH);
    const Platform::TimePoint deadline = Platform::deadlineAfter(5s);
    HeadsetType type = HEADSET_TYPE_UNKNOWN;
    DMResult result = DM_RESULT_DATA_NOT_AVAILABLE;
    while (result == DM_RESULT_DATA_NOT_AVAILABLE && Platform::now() < deadline) {
        Platform::sleepFor(100ms);
        result = extended->getHeadsetType(type);
        if (result != DM_RESULT_SUCCESS) LOG_WARN("Headset Type = %d", type);
    }
    command->registerCommand(REGISTRATION_DETACH);
    if (result == DM_RESULT_SUCCESS) return type;
    return result == DM_RESULT_DATA_NOT_AVAILABLE ? std::optional(HEADSET_TYPE_UNKNOWN) : std::nullopt;
}

} // namespace

std::vector<OwnedDevice> detail::takeDevices(IDeviceGroup* group) {
    const std::unique_ptr<IDeviceGroup, IDisposableDeleter> owned(group);
    Devices devices;
    while (OwnedDevice device{owned ? owned->getDevice() : nullptr})
        devices.push_back(std::move(device));
    return devices;
}

std::vector<OwnedDevice> detail::GetUsbDevices(IDeviceManager* manager) {
    IDeviceGroup* group = nullptr;
    return manager && manager->getDevices(&group) == DM_RESULT_SUCCESS ? takeDevices(group) : Devices();
}

std::vector<OwnedDevice> detail::findDevices(IDeviceManager* manager, eVendorID vendorId,
                                             eProductID productId, bool filter) {
    if (!manager) return {};
    const FilterSetting setting(*manager, filter);
    IDeviceGroup* group = nullptr;
    manager->getDevices(vendorId, productId, &group);
    return takeDevices(group);
}

OwnedDevice detail::findAtPort(IDeviceManager* manager, eVendorID vendorId, eProductID productId, bool filter,
                               const std::wstring& devicePath) {
    Devices devices = findDevices(manager, vendorId, productId, filter);
    LOG_INFO("Device count: %zu", devices.size());
    const uint32_t port = hidal_private_get_location_id(devicePath);
    const auto found = std::ranges::find_if(devices, [&](const OwnedDevice& each) {
        return devicePath.empty()
                   ? devices.size() == 1
                   : hidal_private_get_location_id(DeviceDecorator(each.get()).getDevicePath()) == port;
    });
    return found == devices.end() ? nullptr : std::move(*found);
}

std::optional<PID_T> detail::GetParent(PID_T pid) {
    const Devices devices = GetUsbDevices(deviceManager());
    IDevice* const parent = parentAmong(devices, pid);
    return parent ? std::optional(static_cast<PID_T>(parent->getProductID())) : std::nullopt;
}

std::wstring detail::GetUsbDevPath(PID_T pid, uint32_t port) {
    return xcptnet(std::wstring(), [&] {
        try {
            if (port == 0) return OwnedDeviceDecorator(pid).getDevicePath();
            const Devices devices = devicesAt(port);
            IDevice* const device = firstOf(devices, pid);
            return device ? DeviceDecorator(device).getDevicePath() : GetNonopDevPath(pid, port);
        } catch (const DevMgrExc&) {
            return GetNonopDevPath(pid, port);
        }
    });
}

std::optional<std::vector<NonOperDevice>> detail::GetNonopDevices(int32_t atMost) {
    IDeviceManagerInternal* manager = nullptr;
    std::vector<NonOperDevice> devices(static_cast<size_t>(atMost));
    int32_t count = 0;
    if (getDeviceManagerInternal(&manager) != DM_RESULT_SUCCESS || !manager ||
        manager->getNonOperDeviceInfo(atMost, &count, devices.data()) != DM_RESULT_SUCCESS)
        return std::nullopt;
    devices.resize(static_cast<size_t>(count));
    return devices;
}

std::wstring GetDevPath(PID_T pid, uint32_t port) {
    FUNCLOG;
    const Devices devices = devicesAt(port);
    IDevice* const parent = parentAmong(devices, pid);
    return parent ? DeviceDecorator(parent).getDevicePath() : detail::GetUsbDevPath(pid, port);
}

std::vector<std::wstring> pathsTo(PID_T pid) {
    std::vector<std::wstring> paths;
    for (const OwnedDevice& device : detail::GetUsbDevices(deviceManager()))
        if (device->getProductID() == pid || childOf(*device, pid))
            paths.push_back(DeviceDecorator(device.get()).getDevicePath());
    return paths;
}

ChosenDevice choose(PID_T pid, uint32_t port) {
    return {serialNumberOf(pid, port).value_or(L""), hidal_private_get_location_id(GetDevPath(pid, port))};
}

Place find(const ChosenDevice& chosen, PID_T pid, PID_T wanted) {
    const auto mayShow = [=](int shown) { return shown == pid || isOrMayBecome(shown, wanted); };
    Devices devices = detail::GetUsbDevices(deviceManager());
    // Of two with the same serial number, the one at the port is meant.
    std::ranges::stable_partition(devices, [&](const OwnedDevice& device) {
        return hidal_private_get_location_id(DeviceDecorator(device.get()).getDevicePath()) == chosen.port;
    });
    for (const OwnedDevice& device : devices)
        if (const int shown = device->getProductID(); mayShow(shown) && chosen.isSame(*device)) {
            const DeviceDecorator texts(device.get());
            return {texts.getDevicePath(), static_cast<PID_T>(shown), texts.getSerialNumber()};
        }
    for (const OwnedDevice& device : devices) {
        const std::wstring path = DeviceDecorator(device.get()).getDevicePath();
        if (isIn(ProductSet::kKip, pid) && isIn(ProductSet::basesOf(pid), device->getProductID()) &&
            chosen.isSame(path, L""))
            return {path, pid};
        if (!DeviceTest::isOTADfuEnabled(pid)) continue;
        for (const BorrowedConnectedDevice& headset : GetConnectedDevices(device.get())) {
            const std::wstring serialNumber = serialNumberOfHeadset(*headset);
            if (const int shown = headset->getProductID();
                mayShow(shown) && chosen.isSame(path, serialNumber))
                return {path, static_cast<PID_T>(shown), serialNumber};
        }
    }
    for (const NonOperDevice& device : bootloadersAt(chosen.port))
        if (mayBe(device, pid)) return {device.devicePath, pid, L"", true};
    return {L"", pid};
}

std::wstring GetNonopDevPath(PID_T pid, uint32_t port) {
    for (const NonOperDevice& device : bootloadersAt(port))
        if (mayBe(device, pid)) return device.devicePath;
    return {};
}

bool isBehindKVA6xx(IDevice& device) {
    const auto* const peripheral = commandOf<IPeripheralDevice>(device);
    uint32_t host = 0;
    return peripheral && peripheral->getHostDeviceProductId(host) == DM_RESULT_SUCCESS &&
           host == ProductId::kKVA6xx;
}

HeadsetType GetHeadsetID(OwnedDeviceDecorator& device, PID_T) {
    return askHeadsetType(device).value_or(HEADSET_TYPE_UNKNOWN);
}

bool isHeadsetAway(PID_T basePid) {
    return xcptnet(false, [&] {
        const std::optional<HeadsetType> type = askHeadsetType(OwnedDeviceDecorator(basePid));
        return type && (*type == HEADSET_TYPE_UNKNOWN || *type == kNoHeadset);
    });
}

bool IsBatteryOK(OwnedDeviceDecorator& device, PID_T) {
    const char* fault = nullptr;
    if (const auto* const extended = interfaceOf<IHostCommandExt>(device.getHostCommand())) {
        BTBatteryStatus status{};
        BTChargingStatus charging{};
        BatteryLevel level{};
        if (int minutes = 0; device.getBatteryInfo(status, minutes, charging) == DM_RESULT_SUCCESS) {
            if (minutes < kLeastBatteryMinutes) fault = "Battery life less than an hour";
        } else if (extended->getBatteryLevel(level) == DM_RESULT_SUCCESS && level < BATTERY_LEVEL_MEDIUM) {
            fault = "Battery level LOW/EMPTY";
        }
    }
    if (fault)
        LOG_WARN(fault);
    else
        LOG_INFO("Device battery ok.");
    return !fault;
}

DFUStartStatus CheckDevicePrereq(const PID_T& pid, bool recovery, uint32_t port) {
    FUNCLOG;
    IDeviceManager* const manager = deviceManager();
    if (!manager) return DFU_START_INTERNAL_ERROR;
    const Devices devices = devicesAt(port, manager);
    if (const auto bootloaders = bootloadersAt(port); !bootloaders.empty())
        return checkBootloaders(bootloaders, devices, pid, recovery);
    if (recovery) return DFU_START_NO_SUCH_DEVICE;
    if (devices.empty()) return DFU_START_NO_DEVICES;
    if (pid == ProductId::kKVA6xx) {
        IDevice* const peripheral = firstIn(devices, ProductSet::kHostReporting);
        if (peripheral && isBehindKVA6xx(*peripheral)) return DFU_START_OK;
    }

    IDevice* const parent = parentAmong(devices, pid);
    IDevice* const target = parent ? parent : firstOf(devices, pid);
    if (!target) return DFU_START_NO_SUCH_DEVICE;
    if (countOf(devices, static_cast<PID_T>(target->getProductID())) > 1)
        return DFU_START_MORE_THAN_ONE_DEVICE;
    return parent ? checkBehind(*parent, pid) : checkPeripheralAndBattery(*target, pid);
}

std::optional<std::wstring> serialNumberOf(PID_T pid, uint32_t port) {
    const Devices devices = devicesAt(port);
    if (IDevice* const device = firstOf(devices, pid)) return DeviceDecorator(device).getSerialNumber();
    if (!DeviceTest::isOTADfuEnabled(pid)) return std::nullopt;
    for (const OwnedDevice& device : devices)
        if (const auto headsets = headsetsBehind(*device, pid); !headsets.empty()) return headsets.front();
    return std::nullopt;
}

uint32_t portOf(PID_T pid) {
    return hidal_private_get_location_id(detail::GetUsbDevPath(pid));
}

bool isAttachedTwice(PID_T pid, uint32_t port) {
    const Devices devices = devicesAt(port);
    IDevice* const parent = DeviceTest::isOTADfuEnabled(pid) ? parentAmong(devices, pid) : nullptr;
    if (parent && headsetsBehind(*parent, pid).size() > 1) return true;
    const auto working = countOf(devices, pid);
    const auto isProduct = [pid](const NonOperDevice& device) { return mayBe(device, pid); };
    return working + std::ranges::count_if(bootloadersAt(port), isProduct) > 1;
}

} // namespace DFUHelper::DFUDevice
