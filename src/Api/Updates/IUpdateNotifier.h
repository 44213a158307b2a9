#pragma once

class IUpdateNotifierListener {
public:
    /// Runs on the notifier's timer thread. `text` names the one update whose reminder is due; it is
    /// "multiple" when several are.
    virtual void ReceiveNotification(const wchar_t* const& text) = 0;

protected:
    ~IUpdateNotifierListener() = default;
};

/// Reminds of updates that are waiting. May be called from any thread. Listeners are not owned.
class IUpdateNotifier {
public:
    virtual void Subscribe(IUpdateNotifierListener* listener) = 0;
    virtual void CancelSubscription(IUpdateNotifierListener* listener) = 0;

protected:
    ~IUpdateNotifier() = default;
};
