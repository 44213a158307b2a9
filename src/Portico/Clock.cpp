#include "Portico/Clock.h"

#include "Portico/PatientWaits.h"
#include "Portico/StoppedClock.h"

#include <algorithm>
#include <atomic>
#include <thread>

namespace Platform {
namespace {

/// How the clock runs from a moment on. It is replaced as a whole, so that no thread sees half of a change.
/// The earlier ones are kept, because a thread may still be reading one.
struct Speed {
    int factor = 1;
    Duration::rep since = 0;
    Duration::rep gained = 0; ///< until then; kept so that the clock never goes back
    const Speed* before = nullptr;
};

constexpr Speed kUsualSpeed;
std::atomic<const Speed*> speed{&kUsualSpeed};
std::atomic<bool> isPatient{false};

Duration::rep realNow() {
    return std::chrono::steady_clock::now().time_since_epoch().count();
}

Duration::rep gainedUntil(Duration::rep real, const Speed& at) {
    return at.gained + (at.factor - 1) * std::max<Duration::rep>(real - at.since, 0);
}

void setFactor(int factor) {
    const Speed* const before = speed;
    const Duration::rep real = realNow();
    speed = new Speed{factor, real, gainedUntil(real, *before), before};
}

/// By how much waits are shortened. They go on while the clock stands still.
int speedOfWaits() {
    return std::max(speed.load()->factor, 1);
}

} // namespace

TimePoint now() {
    const Duration::rep real = realNow();
    return TimePoint(Duration(real + gainedUntil(real, *speed)));
}

Duration realDuration(Duration duration) {
    constexpr Duration kPatience = std::chrono::seconds(3);
    const Duration shortened = duration / speedOfWaits();
    return isPatient ? std::max(shortened, std::min(duration, kPatience)) : shortened;
}

TimePoint deadlineAfter(Duration timeout) {
    return now() + realDuration(timeout) * speedOfWaits();
}

void sleepFor(Duration duration) {
    // Shorter sleeps are skipped, because each would still cost the system's shortest sleep, about 0.1 ms.
    constexpr Duration kWorthASleep = std::chrono::microseconds(1);
    constexpr Duration kLongestPatientSleep = std::chrono::milliseconds(100);
    Duration real = duration / speedOfWaits();
    if (isPatient) real = std::max(real, std::min(duration / 4, kLongestPatientSleep));
    if (real >= kWorthASleep) std::this_thread::sleep_for(real);
}

FasterClock::FasterClock(int factor) {
    setFactor(factor);
}

FasterClock::~FasterClock() {
    setFactor(1);
}

StoppedClock::StoppedClock() {
    setFactor(0);
}

StoppedClock::~StoppedClock() {
    setFactor(1);
}

PatientWaits::PatientWaits() {
    isPatient = true;
}

PatientWaits::~PatientWaits() {
    isPatient = false;
}

} // namespace Platform
