#pragma once

#include "Portico/Clock.h"

namespace Platform {

/// A wait of one thread that another thread can shorten. The time during which the computer sleeps counts
/// too.
class Alarm {
public:
    /// Throws std::system_error when the system has no timer left.
    Alarm();
    ~Alarm();
    Alarm(const Alarm&) = delete;
    Alarm& operator=(const Alarm&) = delete;

    /// Sets the alarm, replacing an earlier setting. With a delay of zero or less it rings at once.
    void set(Duration delay);
    /// Returns when the alarm rings; each setting rings once.
    void wait();

private:
    const int m_timer;
};

} // namespace Platform
