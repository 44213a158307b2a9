#include "Portico/Clock.h"

#include "Portico/PatientWaits.h"

#include <algorithm>
#include <atomic>
#include <thread>

namespace Platform {
namespace {

std::atomic<int> factor{1};
/// The time that earlier faster clocks have gained. It is kept so that the clock never goes back.
std::atomic<Duration::rep> gained{0};
std::atomic<Duration::rep> fasterSince{0};
std::atomic<bool> isPatient{false};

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
    constexpr Duration kPatience = std::chrono::seconds(3);
    const Duration shortened = duration / factor.load();
    return isPatient ? std::max(shortened, std::min(duration, kPatience)) : shortened;
}

TimePoint deadlineAfter(Duration timeout) {
    return now() + realDuration(timeout) * factor.load();
}

void sleepFor(Duration duration) {
    // Shorter sleeps are skipped, because each would still cost the system's shortest sleep, about 0.1 ms.
    constexpr Duration kWorthASleep = std::chrono::microseconds(1);
    constexpr Duration kLongestPatientSleep = std::chrono::milliseconds(100);
    Duration real = duration / factor.load();
    if (isPatient) real = std::max(real, std::min(duration / 4, kLongestPatientSleep));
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

PatientWaits::PatientWaits() {
    isPatient = true;
}

PatientWaits::~PatientWaits() {
    isPatient = false;
}

} // namespace Platform
