#pragma once

#include "Api/Devices/IDeviceManager.h"

#include <memory>
#include <mutex>
#include <set>
#include <string>

/// Knows for each device path whether its WQ session is open and whether WQ traffic is allowed. A device
/// that arrives or leaves is closed and enabled again. All operations may be called from any thread.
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

    void onDeviceAdded(IDevice* device, const wchar_t* path) override;
    void onDeviceRemoved(const wchar_t* path) override;
    void onSystemSuspending() override {}
    void onSystemResuming() override {}

private:
    void forget(const wchar_t* path);

    mutable std::mutex m_mutex;
    std::set<std::wstring> m_inited;
    std::set<std::wstring> m_disabled;
};
