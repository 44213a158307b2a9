#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>

/// Counts the operations that use a host command without owning its device: those of the devices behind it,
/// and queued work. While one runs, the release of the device leaves the device object to
/// `ConnectedDeviceConnectDisconnectThreadObject`. May be used from any thread.
class RunningOperations {
public:
    /// Waits for the running operations.
    ~RunningOperations() {
        std::unique_lock lock(m_mutex);
        m_ended.wait(lock, [this] { return m_count == 0; });
    }

    /// The operation runs as long as a copy of the result lives.
    [[nodiscard]] std::shared_ptr<void> begin() {
        const std::lock_guard lock(m_mutex);
        ++m_count;
        return {this, [](RunningOperations* self) { self->end(); }};
    }

    bool any() const {
        const std::lock_guard lock(m_mutex);
        return m_count != 0;
    }

private:
    void end() {
        const std::lock_guard lock(m_mutex);
        if (--m_count == 0) m_ended.notify_all();
    }

    mutable std::mutex m_mutex;
    std::condition_variable m_ended;
    int m_count = 0;
};
