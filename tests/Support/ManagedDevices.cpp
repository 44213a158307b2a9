#include "tests/Support/ManagedDevices.h"

#include <filesystem>
#include <mutex>
#include <utility>

ManagedDevices::ManagedDevices(int clockFactor) : m_fast(clockFactor) {
    namespace fs = std::filesystem;
    const fs::path resources =
        m_home.path() / "Corvex Atrium/Contents/Frameworks/Tesselkit.framework/Resources";
    fs::create_directories(resources);
    fs::copy_file(fs::path(__FILE__).parent_path() / "../../Resources/CorvexDevices.xml",
                  resources / "CorvexDevices.xml");
    start();
}

void ManagedDevices::start() {
    manager = DeviceManager::instance();
    SetupDeviceBehaviour(*manager);
}

void ManagedDevices::stop() {
    if (manager) std::exchange(manager, nullptr)->Release();
}

void ArrivalRecorder::onDeviceAdded(IDevice* device, const wchar_t* path) {
    const std::lock_guard lock(m_mutex);
    m_arrivals.push_back({{device, IDisposableDeleter()}, path});
    m_changed.notify_all();
}

void ArrivalRecorder::onDeviceRemoved(const wchar_t* path) {
    const std::lock_guard lock(m_mutex);
    m_removals.push_back(path);
    m_changed.notify_all();
}
