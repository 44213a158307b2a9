#pragma once

#include "Api/Devices/IDeviceManager.h"
#include "DeviceManager/SecondGeneration/Session/WQSilence.h"

#include <map>
#include <memory>
#include <mutex>
#include <string>

/// Knows for each device path whether its WQ session is open, whether WQ traffic is allowed and who leaves
/// questions unanswered. All that is forgotten when the device arrives or leaves. All operations may be
/// called from any thread.
class WQController final : public IDeviceManagerCallback {
public:
    /// The device manager holds one as a member. While it lives, the manager can have a controller, which
    /// ends with it. It must end after the manager's last notification, and only one may exist at a time.
    class Lifetime {
    public:
        explicit Lifetime(IDeviceManager* manager);
        ~Lifetime();
        Lifetime(const Lifetime&) = delete;
        Lifetime& operator=(const Lifetime&) = delete;
    };

    /// Returns the manager's controller, which the first call makes and registers; null when the manager is
    /// null or has ended.
    static std::shared_ptr<WQController> of(IDeviceManager* manager);

    /// Registers with the manager, if there is one, and never unregisters.
    explicit WQController(IDeviceManager* manager);

    void onDeviceInit(const wchar_t* path);
    void onDeviceClose(const wchar_t* path);
    bool isDeviceInited(const wchar_t* path) const;
    void disableWQCommunication(const wchar_t* path);
    void enableWQCommunication(const wchar_t* path);
    bool isWQEnabled(const wchar_t* path) const;

    // See `WQSilence`. A firmware update is patient with everybody.
    Platform::Duration patience(const std::wstring& path, const WQSilence::Route& route,
                                Platform::Duration full) const;
    bool isSilent(const std::wstring& path, const WQSilence::Route& route) const;
    void unanswered(const std::wstring& path, const WQSilence::Route& route);
    void heard(const std::wstring& path, const WQSilence::Route& route);

    void onDeviceAdded(IDevice* device, const wchar_t* path) override;
    void onDeviceRemoved(const wchar_t* path) override;
    void onSystemSuspending() override {}
    void onSystemResuming() override {}

private:
    struct Device {
        bool isOpen = false;
        bool isEnabled = true;
        WQSilence silence;
    };

    Device known(const std::wstring& path) const;
    void forget(const wchar_t* path);

    mutable std::mutex m_mutex;
    std::map<std::wstring, Device> m_devices;
};
