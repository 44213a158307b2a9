#pragma once

#include "Api/Devices/IDeviceManager.h"
#include "Base/SerialQueue.h"

class UpdateRequesterImp;

/// Sets right what a cut update has left changed in a device: at the program's start, and when a device
/// arrives while no update runs. The manager and the requester must outlive it.
class SettingsWatch final : private IDeviceManagerCallback {
public:
    SettingsWatch(IDeviceManager& manager, UpdateRequesterImp& requester);
    ~SettingsWatch();

private:
    void onDeviceAdded(IDevice* device, const wchar_t* path) override;
    void onDeviceRemoved(const wchar_t*) override {}
    void onSystemSuspending() override {}
    void onSystemResuming() override {}
    void look();

    IDeviceManager& m_manager;
    UpdateRequesterImp& m_requester;
    Platform::SerialQueue m_worker{"SettingsWatch"};
};
