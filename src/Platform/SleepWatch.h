#pragma once

#include "Platform/PollLoop.h"

#include <functional>

struct sd_bus;

namespace Platform {

/// Tells when the computer is about to sleep and when it has woken. Without a login service it tells nothing
/// and writes one log line.
class SleepWatch {
public:
    using Callback = std::function<void(bool sleeping)>;

    /// Calls back on a thread of its own.
    explicit SleepWatch(Callback callback);
    /// Waits for a running callback; none comes later.
    ~SleepWatch();
    SleepWatch(const SleepWatch&) = delete;
    SleepWatch& operator=(const SleepWatch&) = delete;

private:
    const Callback m_callback;
    sd_bus* m_bus = nullptr;
    PollLoop m_loop;
};

} // namespace Platform
