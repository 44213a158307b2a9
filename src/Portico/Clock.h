#pragma once

#include "Portico/Export.h"

#include <chrono>
#include <condition_variable>
#include <mutex>

/// The time by which the product waits and measures. It is the steady clock; a test can let it run faster, so
/// that the waits that devices need do not hold up the tests. Use it for every wait, hold-off and
/// deadline; use the wall clock only for times that people read or files keep. It exists once in a process,
/// in libPortico.
namespace Platform {

using Duration = std::chrono::steady_clock::duration;
using TimePoint = std::chrono::steady_clock::time_point;

TESSEL_API TimePoint now();
TESSEL_API void sleepFor(Duration duration);

/// Returns how long `duration` lasts in real time at the clock's present speed. Use it for waits that the
/// operating system does, such as poll().
TESSEL_API Duration realDuration(Duration duration);

/// Returns the time at which a time-out that begins now ends. The time-out lasts as long as `waitFor` would
/// wait.
TESSEL_API TimePoint deadlineAfter(Duration timeout);

/// Waits until `predicate` holds, for `duration` at most, and returns the predicate's last value.
template <typename Predicate>
bool waitFor(std::condition_variable& changed, std::unique_lock<std::mutex>& lock, Duration duration,
             Predicate predicate) {
    return changed.wait_for(lock, realDuration(duration), predicate);
}

/// For tests: time runs `factor` times faster while this object lives. Only one such object may exist at a
/// time.
class TESSEL_API FasterClock {
public:
    explicit FasterClock(int factor);
    ~FasterClock();
    FasterClock(const FasterClock&) = delete;
    FasterClock& operator=(const FasterClock&) = delete;
};

} // namespace Platform
