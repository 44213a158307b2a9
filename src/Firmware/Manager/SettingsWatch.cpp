#include "Firmware/Manager/SettingsWatch.h"

#include "Api/Devices/IDevice.h"
#include "Firmware/Manager/UpdateRequesterImp.h"

SettingsWatch::SettingsWatch(IDeviceManager& manager, UpdateRequesterImp& requester)
    : m_manager(manager), m_requester(requester) {
    m_manager.registerCallback(this);
    look();
}

SettingsWatch::~SettingsWatch() {
    m_manager.unregisterCallback(this);
}

void SettingsWatch::onDeviceAdded(IDevice* device, const wchar_t*) {
    device->Release();
    look();
}

void SettingsWatch::look() {
    m_worker.post([this] { m_requester.writeBackSettings(); });
}
