#include "DeviceManager/SecondGeneration/Session/WQController.h"

#include "Api/Devices/IDevice.h"
#include "Base/Trace.h"
#include "DeviceManager/HID/HidAccess.h"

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

WQController::Device WQController::known(const std::wstring& path) const {
    const std::lock_guard lock(m_mutex);
    const auto found = m_devices.find(path);
    return found == m_devices.end() ? Device() : found->second;
}

void WQController::onDeviceInit(const wchar_t* path) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    m_devices[path].isOpen = true;
}

void WQController::onDeviceClose(const wchar_t* path) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    m_devices[path].isOpen = false;
}

bool WQController::isDeviceInited(const wchar_t* path) const {
    FUNCLOG;
    return known(path).isOpen;
}

void WQController::disableWQCommunication(const wchar_t* path) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    m_devices[path].isEnabled = false;
}

void WQController::enableWQCommunication(const wchar_t* path) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    m_devices[path].isEnabled = true;
}

bool WQController::isWQEnabled(const wchar_t* path) const {
    FUNCLOG;
    return known(path).isEnabled;
}

Platform::Duration WQController::patience(const std::wstring& path, const WQSilence::Route& route,
                                          Platform::Duration full) const {
    return hidal_is_patient() ? full : known(path).silence.patience(route, full);
}

bool WQController::isSilent(const std::wstring& path, const WQSilence::Route& route) const {
    return !hidal_is_patient() && known(path).silence.isSilent(route);
}

void WQController::unanswered(const std::wstring& path, const WQSilence::Route& route) {
    const std::lock_guard lock(m_mutex);
    m_devices[path].silence.unanswered(route);
}

void WQController::heard(const std::wstring& path, const WQSilence::Route& route) {
    const std::lock_guard lock(m_mutex);
    m_devices[path].silence.heard(route);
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
    m_devices.erase(path);
}
