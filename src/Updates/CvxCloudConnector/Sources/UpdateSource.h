#pragma once

#include "Portico/Clock.h"
#include "Updates/CvxCloudConnector/Sources/UpdateReceiver.h"

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <thread>
#include <vector>

class IConnectedDeviceProvider;

namespace Cloud {

/// What the cloud and a network share have in common: a thread that polls every `GetPollDelay` minutes and on
/// request, and ends each poll with `OnUpdatePoll`. May be used from any thread. A derived class stops the
/// polling before it is destroyed.
class UpdateSource {
public:
    /// These two start a poll at the user's request, in which updates that were taken before are taken again.
    /// They return at once. While the source is stopped, the poll waits for its start.
    void CheckForUpdates();
    void CheckForFWUpdate(const std::string& productId); ///< hexadecimal

    /// Not owned; null removes it. Waits while a poll asks the old one.
    void SetConnectedDeviceProvider(IConnectedDeviceProvider* provider);

protected:
    enum class Outcome {
        Succeeded,
        Failed,
        None, ///< there is nothing to ask, or the source is ending; the listeners are not told
    };

    explicit UpdateSource(const SourceServices& services)
        : m_services(services), m_receiver(services, [this] { return isEnding(); }) {}
    virtual ~UpdateSource() = default;

    void startPolling();
    /// Waits for the step that a poll is in.
    void stopPolling();
    void requestPoll(Platform::Duration after = {});

    /// The operations from here on run on the polling thread.
    virtual Outcome poll(bool userAsked) = 0;
    /// Follows each poll, once the listeners know its outcome. What may take long belongs here, where it
    /// holds up neither the settings nor the user's check.
    virtual void afterPoll() = 0;
    bool isEnding() const { return m_ending; }
    /// Asks each device for its version.
    std::vector<UpdateTarget> findTargets();
    /// Returns whether an updated device still has to be plugged in again. Until then it reports its old
    /// version.
    static bool isReconnectDue();

    const SourceServices m_services;
    UpdateReceiver m_receiver; ///< for the polling thread

private:
    struct UserChecks {
        bool everything = false;
        std::set<int32_t> firmware;
    };

    void run();
    /// Waits until the next poll is due and returns the user's pending checks. Returns nothing when the
    /// source is ending.
    std::optional<UserChecks> waitForTurn();
    void pollAndTell(const UserChecks& checks);
    void addChildren(int32_t originProductId, std::vector<UpdateTarget>& targets);

    std::mutex m_providerMutex; ///< held while the provider is asked, so that it cannot go away
    IConnectedDeviceProvider* m_provider = nullptr;

    std::mutex m_mutex; ///< guards the two below, and changes of `m_ending`
    std::optional<Platform::TimePoint> m_requestedTime;
    UserChecks m_checks;
    std::atomic<bool> m_ending = false;
    std::condition_variable m_changed;
    std::thread m_thread;
};

} // namespace Cloud
