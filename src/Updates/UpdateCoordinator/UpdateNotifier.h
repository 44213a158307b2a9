#pragma once

#include "Api/Updates/IUpdateNotifier.h"
#include "Base/Observable.h"
#include "Base/Timer.h"
#include "Updates/UpdateCoordinator/NotificationsSchedule.h"

#include <atomic>
#include <memory>
#include <vector>

/// Reminds its listeners of the coordinator's waiting updates: when the list changes, and once a minute. It
/// must be held by a shared pointer.
class UpdateNotifier final : public IUpdateNotifier,
                             public UpdateCoordinatorListener,
                             public std::enable_shared_from_this<UpdateNotifier> {
public:
    /// The coordinator outlives it. With null there are never any updates.
    explicit UpdateNotifier(IUpdateCoordinator* coordinator);

    /// `Init` starts the timer and begins to listen to the coordinator; `Exit` ends both.
    void Init();
    void Exit();

    // IUpdateNotifier
    void Subscribe(IUpdateNotifierListener* listener) override;
    void CancelSubscription(IUpdateNotifierListener* listener) override;
    void SetNotifyInterval(const char* updateId, uint64_t minutes) override;
    std::vector<IUpdateCoordinator::Info> GetUpdates() override;

    // UpdateCoordinatorListener
    void UpdateStatusChange(const UpdateExecutionInfo& info) override;
    void UpdateReceived(const IUpdateCoordinator::Info& info) override;

private:
    void RefreshUpdates();
    void refreshOnOwnThread();
    /// Reminds the listeners of the updates that are due. Without a listener these stay due: the tray has
    /// none while a device is updated.
    void NotifyListeners();

    Observable<IUpdateNotifierListener> m_listeners;
    std::atomic<int> m_listenerCount = 0;
    IUpdateCoordinator* const m_coordinator;
    StandardClock m_clock;
    NotificationsSchedule m_schedule{&m_clock};
    Corvex::Timer m_timer{"Timer_UpdateNotifier"};
};
