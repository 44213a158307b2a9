#pragma once

#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceManager.h"
#include "DeviceManager/Manager/DeviceBehaviour.h"
#include "DeviceManager/Manager/DeviceManager.h"
#include "Portico/Clock.h"
#include "Utility/Installation/TesselFrameworkUtil.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/TemporaryHome.h"
#include "tests/Support/VirtualDevice.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

/// Test helper: the device manager as the runtime starts it, with the shipped table of products, on a virtual
/// bus. The product's waits are `clockFactor` times shorter.
class ManagedDevices {
public:
    explicit ManagedDevices(int clockFactor = 20);
    ~ManagedDevices() { stop(); }

    void start();
    void stop();

    DeviceManager* manager = nullptr;

private:
    const TemporaryHome m_home;
    const Corvex::InstalledProgram m_program{m_home.path() / "Corvex Atrium"};
    const Platform::FasterClock m_fast;
    const VirtualBus m_bus;
};

/// Keeps the devices that it is told of.
class ArrivalRecorder : public IDeviceManagerCallback {
public:
    struct Arrival {
        std::shared_ptr<IDevice> device;
        std::wstring path;
    };

    void onDeviceAdded(IDevice* device, const wchar_t* path) override;
    void onDeviceRemoved(const wchar_t* path) override;
    void onSystemSuspending() override { ++suspended; }
    void onSystemResuming() override { ++resumed; }

    /// All arrivals or removals so far, once there are `count`; fewer when that takes over kWaitLimit.
    std::vector<Arrival> arrivals(size_t count) { return wait(m_arrivals, count); }
    std::vector<std::wstring> removals(size_t count) { return wait(m_removals, count); }

    std::atomic<int> suspended = 0, resumed = 0;

private:
    template <typename Items>
    Items wait(const Items& items, size_t count) {
        std::unique_lock lock(m_mutex);
        m_changed.wait_for(lock, kWaitLimit, [&] { return items.size() >= count; });
        return items;
    }

    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::vector<Arrival> m_arrivals;
    std::vector<std::wstring> m_removals;
};
