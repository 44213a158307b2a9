#pragma once

#include "Api/Devices/DMResult.h"
#include "Portico/Clock.h"

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <utility>

/// A value that a headset tells in an input report, some time after it was asked. `set` runs on the device's
/// report thread; `request` on any other, since it waits for that thread.
template <typename Value>
class RequestedValue {
public:
    void set(Value value) {
        const std::lock_guard lock(m_mutex);
        m_value = std::move(value);
        ++m_changes;
        m_changed.notify_all();
    }

    /// Sends the question with `ask` and waits up to a second for the next `set`. Returns
    /// DM_RESULT_DATA_NOT_AVAILABLE when none comes. When `ask` fails, it returns that result at once.
    template <typename Ask>
    DMResult request(Ask ask, Value& value) {
        using namespace std::chrono_literals;
        std::unique_lock lock(m_mutex);
        // The count is taken before the question, because an answer may come while that is still being sent.
        const uint32_t before = m_changes;
        lock.unlock();
        if (const DMResult result = ask()) return result;
        lock.lock();
        if (!Platform::waitFor(m_changed, lock, 1s, [&] { return m_changes != before; }))
            return DM_RESULT_DATA_NOT_AVAILABLE;
        value = m_value;
        return DM_RESULT_SUCCESS;
    }

private:
    std::mutex m_mutex;
    std::condition_variable m_changed;
    Value m_value{};
    uint32_t m_changes = 0;
};
