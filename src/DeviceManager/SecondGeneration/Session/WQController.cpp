#include "DeviceManager/SecondGeneration/Session/WQController.h"

#include "Api/Devices/IDevice.h"
#include "Base/Trace.h"

namespace {

struct LiveManager {
    std::mutex mutex;
    IDeviceManager* manager = nullptr;
    std::shared_ptr<WQController> controller;
};

/// Never destroyed: a manager that nobody released may still call its controller while the process ends.
LiveManager& live() {
    static auto* const one = new LiveManager;
    return *one;
}

void setLiveManager(IDeviceManager* manager) {
    const std::lock_guard lock(live().mutex);
    live().manager = manager;
    live().controller.reset();
}

} // namespace

WQController::Lifetime::Lifetime(IDeviceManager* manager) {
    setLiveManager(manager);
}

WQController::Lifetime::~Lifetime() {
    setLiveManager(nullptr);
}

std::shared_ptr<WQController> WQController::of(IDeviceManager* manager) {
    const std::lock_guard lock(live().mutex);
    if (!manager || manager != live().manager) return nullptr;
    if (!live().controller) live().controller = std::make_shared<WQController>(manager);
    return live().controller;
}

WQController::WQController(IDeviceManager* manager) {
    FUNCLOG;
    if (manager) manager->registerCallback(this);
}

void WQController::onDeviceInit(const wchar_t* path) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    m_inited.insert(path);
}

void WQController::onDeviceClose(const wchar_t* path) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    m_inited.erase(path);
}

bool WQController::isDeviceInited(const wchar_t* path) const {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    return m_inited.contains(path);
}

void WQController::disableWQCommunication(const wchar_t* path) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    m_disabled.insert(path);
}

void WQController::enableWQCommunication(const wchar_t* path) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    m_disabled.erase(path);
}

bool WQController::isWQEnabled(const wchar_t* path) const {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    return !m_disabled.contains(path);
}

void WQController::onDeviceAdded(IDevice* device, const wchar_t* path) {
    FUNCLOG;
    if (!device) return;
    forget(path);
    device->Release();
}

void WQController::onDeviceRemoved(const wchar_t* path) {
    FUNCLOG;
    forget(path);
}

void WQController::forget(const wchar_t* path) {
    const std::lock_guard lock(m_mutex);
    m_inited.erase(path);
    m_disabled.erase(path);
}
