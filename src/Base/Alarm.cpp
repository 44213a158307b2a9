#include "Base/Alarm.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdint>
#include <sys/timerfd.h>
#include <system_error>
#include <unistd.h>

namespace Platform {

Alarm::Alarm() : m_timer(timerfd_create(CLOCK_BOOTTIME, TFD_CLOEXEC)) {
    if (m_timer < 0) throw std::system_error(errno, std::system_category(), "timerfd_create");
}

Alarm::~Alarm() {
    close(m_timer);
}

void Alarm::set(Duration delay) {
    using std::chrono::nanoseconds;
    constexpr std::int64_t kSecond = 1'000'000'000;
    // A delay of 0 would switch the timer off.
    const std::int64_t real = std::max<std::int64_t>(nanoseconds(realDuration(delay)).count(), 1);
    itimerspec time{};
    time.it_value = {real / kSecond, real % kSecond};
    timerfd_settime(m_timer, 0, &time, nullptr);
}

void Alarm::wait() {
    std::uint64_t rings = 0;
    while (read(m_timer, &rings, sizeof rings) < 0 && errno == EINTR) {
    }
}

} // namespace Platform
