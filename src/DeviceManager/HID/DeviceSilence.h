#pragma once

#include "Portico/Clock.h"

#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

/// Keeps a device that has stopped answering from holding up its callers again and again.
///
/// The device counts as silent once a request has waited for its time-out in vain, and until it answers or
/// sends anything. Requests then fail at once. After a pause the next one is sent as a probe, on a thread of
/// its own, so that its caller waits half a second at most. The first request of all is a probe too, which
/// has a second. There is one object for each attachment of a device.
class DeviceSilence : public std::enable_shared_from_this<DeviceSilence> {
public:
    using Report = std::vector<uint8_t>;
    /// Returns 0 or an errno number. It may outlive its caller, so it owns all that it uses.
    using Request = std::function<int(Report& report)>;

    /// The error of a request that was not sent, or not awaited, because the device is silent.
    static constexpr int kSilent = EHOSTDOWN;

    /// Runs the request unless the device is silent. Only one thread at a time may call it.
    int run(const Request& request, Report& report);
    /// Notes that the device has sent an input report. Any thread may call it and the next two.
    void heard();
    bool refusesRequests() const; ///< false while the layer is patient
    bool isSilent() const;

private:
    int runAndNote(const Request& request, Report& report);
    int probe(const Request& request, Report& report, std::chrono::milliseconds limit);
    void beginSilence(); ///< under the lock

    mutable std::mutex m_mutex;
    std::condition_variable m_probeEnded;
    bool m_isNew = true; ///< has had no request yet
    bool m_isSilent = false;
    bool m_isProbing = false;
    bool m_wasHeard = false; ///< since the last probe began
    Platform::TimePoint m_nextProbe;
};
