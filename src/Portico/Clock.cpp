#include "Portico/Clock.h"

#include <atomic>
#include <thread>

namespace Platform {
namespace {

std::atomic<int> factor{1};
/// What fast times before added, so that the clock never goes back.
std::atomic<Duration::rep> gained{0};
std::atomic<Duration::rep> fasterSince{0};

Duration::rep realNow() {
    return std::chrono::steady_clock::now().time_since_epoch().count();
}

} // namespace

TimePoint now() {
    const Duration::rep real = realNow();
    const Duration::rep extra = gained + (factor - 1) * (real - fasterSince);
    return TimePoint(Duration(real + extra));
}

Duration realDuration(Duration duration) {
    return duration / factor.load();
}

void sleepFor(Duration duration) {
    // Below that a faster clock's waits would still cost the system's shortest sleep, about 0.1 ms.
    constexpr Duration kWorthASleep = std::chrono::microseconds(1);
    const Duration real = realDuration(duration);
    if (real >= kWorthASleep) std::this_thread::sleep_for(real);
}

FasterClock::FasterClock(int newFactor) {
    fasterSince = realNow();
    factor = newFactor;
}

FasterClock::~FasterClock() {
    gained += (factor - 1) * (realNow() - fasterSince);
    factor = 1;
}

} // namespace Platform
