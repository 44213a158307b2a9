#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>

/// The time by which the product waits and measures. It is the steady clock; a test can let it run faster, so
/// that the waits that devices need do not hold up the tests. Use it for every prescribed wait, hold-off and
/// deadline; use the wall clock only for times that people or files are told.
namespace Platform {

using Duration = std::chrono::steady_clock::duration;
using TimePoint = std::chrono::steady_clock::time_point;

TimePoint now();
void sleepFor(Duration duration);

/// How long `duration` really lasts now: for waits that the operating system does, such as poll().
Duration realDuration(Duration duration);

/// Waits until `predicate` holds, `duration` at most; answers the predicate's last value.
template <typename Predicate>
bool waitFor(std::condition_variable& changed, std::unique_lock<std::mutex>& lock, Duration duration,
             Predicate predicate) {
    return changed.wait_for(lock, realDuration(duration), predicate);
}

/// For tests: time runs `factor` times faster while this object lives. One at a time.
class FasterClock {
public:
    explicit FasterClock(int factor);
    ~FasterClock();
    FasterClock(const FasterClock&) = delete;
    FasterClock& operator=(const FasterClock&) = delete;
};

} // namespace Platform
