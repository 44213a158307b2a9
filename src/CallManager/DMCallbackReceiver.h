#pragma once

#include "Api/Devices/IDeviceManager.h"
#include "Api/Devices/INotificationManager.h"

#include <condition_variable>
#include <mutex>

class ISessionManagerIntDevEvents;

namespace Corvex {

class CallManager;

/// Receives the events of the device manager and the notification manager for the call manager. An arrival
/// goes to the session manager's listeners first and to the call manager second, a removal in the opposite
/// order. All other events go to the call manager only.
///
/// A manager that is just delivering may call it after it was unregistered: once closed it ignores
/// everything, but the object must outlive the device manager's last delivery.
class DMCallbackReceiver : public IDeviceManagerCallback, public INotificationManagerIntEvents {
public:
    /// `sessionManager` may be null. Neither is owned.
    DMCallbackReceiver(CallManager* callManager, ISessionManagerIntDevEvents* sessionManager);
    virtual ~DMCallbackReceiver() = default;

    void onDeviceAdded(IDevice* device, const wchar_t* path) override;
    void onDeviceRemoved(const wchar_t* path) override;
    void onSystemSuspending() override;
    void onSystemResuming() override;
    void onFirmwareUpdateStarting() override;
    void onFirmwareUpdateEnded() override;

    /// Lets no further call in and waits until the running ones have returned. Never call it from inside one
    /// of them.
    void close();

private:
    class CallInFlight;

    CallManager* const m_callManager;
    ISessionManagerIntDevEvents* const m_sessionManager;
    std::mutex m_mutex;
    std::condition_variable m_callEnded;
    int m_callsInFlight = 0;
    bool m_closed = false;
};

} // namespace Corvex
