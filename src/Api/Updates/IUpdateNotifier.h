#pragma once

#include "Api/Updates/IUpdateCoordinator.h"

#include <vector>

class IUpdateNotifierListener {
public:
    /// Runs on a thread of the notifier, or inside `GetUpdates`. `text` names the one update whose reminder
    /// is due; it is "multiple" when several are.
    virtual void ReceiveNotification(const wchar_t* const& text) = 0;
    /// Tells all updates that are waiting, whenever the list may have changed. It runs on the same threads.
    virtual void UpdatesListed(const std::vector<IUpdateCoordinator::Info>& updates) = 0;

protected:
    ~IUpdateNotifierListener() = default;
};

/// Reminds of updates that are waiting. May be called from any thread. Listeners are not owned.
class IUpdateNotifier {
public:
    virtual void Subscribe(IUpdateNotifierListener* listener) = 0;
    virtual void CancelSubscription(IUpdateNotifierListener* listener) = 0;
    /// Puts the next reminder of the update off by `minutes`; 0 ends its reminders.
    virtual void SetNotifyInterval(const char* updateId, uint64_t minutes) = 0;
    /// The coordinator's updates as they are now. Reminders that are due go out first.
    virtual std::vector<IUpdateCoordinator::Info> GetUpdates() = 0;

protected:
    ~IUpdateNotifier() = default;
};
