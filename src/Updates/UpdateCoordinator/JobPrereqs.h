#pragma once

#include "Updates/UpdateCoordinator/UpdateJob.h"

#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

class DeviceSettingsCoordinator;

class ValidPrereq {
public:
    virtual ~ValidPrereq() = default;
    virtual explicit operator bool() const { return true; }
};

class WaitPrereq {
public:
    virtual ~WaitPrereq() = default;
    virtual WaitResult wait() const = 0;
    virtual void cancel_wait() const = 0;
};

/// Holds a job back while there is a call. A copy shares nothing with its original.
class CallManagerPrereq : public ValidPrereq, public WaitPrereq {
public:
    CallManagerPrereq() = default;
    CallManagerPrereq(const CallManagerPrereq&) : CallManagerPrereq() {}

    /// Blocks, without a time limit, until there is no call. Returns `Abandoned` when it is cancelled while
    /// there still is one. Without a session manager there are no calls. Only one thread may wait at a time.
    WaitResult wait() const override;
    /// May be called from any thread. It has no effect on a later `wait`.
    void cancel_wait() const override;

private:
    class CallStateListener;

    void set(bool& flag, bool value) const;

    mutable std::mutex m_mutex;
    mutable std::condition_variable m_changed;
    mutable bool m_waiting = false;
    mutable bool m_callEnded = false;
};

class FWUpdateJobPrereq : public CallManagerPrereq {
public:
    /// Some wireless products take their firmware only in narrow band and without audio sensing. These write
    /// those settings, and ignore every failure. The old values are noted before, and come back after the
    /// update.
    static void handleMarivoSettings(int productId, DeviceSettingsCoordinator* coordinator);
    static void handleOrrinSettings(int productId, DeviceSettingsCoordinator* coordinator);
    static void handleProductSettings(int productId, DeviceSettingsCoordinator* coordinator);

    /// Prepares the device for its update.
    std::function<void(int productId, DeviceSettingsCoordinator*)> settingsHandler = handleProductSettings;
};

class DevSettJobPrereq : public CallManagerPrereq {};
class SwSettJobPrereq : public CallManagerPrereq {};

struct ActiveProcessListPrereq {
    using ProcessNames = std::vector<std::wstring>;

    /// Tells which of the processes run. By default none counts as running.
    std::function<ProcessNames(const ProcessNames&)> activeProcessList = [](const ProcessNames&) {
        return ProcessNames();
    };
};
