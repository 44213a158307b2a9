#include "DeviceManager/Common/DelayedMute.h"

#include "Api/Devices/DevMgrExc.h"

#include <chrono>
#include <utility>

namespace {

constexpr std::chrono::milliseconds kHoldOff{1000};

} // namespace

DelayedMute::DelayedMute(const char* timerName, Read read, Write write)
    : m_read(std::move(read)), m_write(std::move(write)), m_lastChange(Platform::now() - kHoldOff),
      m_timer(timerName) {}

DMResult DelayedMute::set(bool mute) {
    const std::lock_guard request(m_requestMutex);
    std::unique_lock lock(m_mutex);
    LOG_INFO("Enter setMute value: %d", mute);

    bool current = false;
    if (const DMResult result = m_read(current); result != DM_RESULT_SUCCESS) return result;
    if (mute == m_pending.value_or(current)) return DM_RESULT_SUCCESS;

    const Platform::Duration left = m_lastChange + kHoldOff - Platform::now();
    if (left <= Platform::Duration::zero()) {
        // The timer may be about to send the value that was held back. After this it finds none.
        m_pending.reset();
        const DMResult result = m_write(mute);
        if (result == DM_RESULT_SUCCESS) m_lastChange = Platform::now();
        return result;
    }
    if (!m_pending) {
        // The timer's last callback may not have returned yet, and a timer that still runs does not start
        // again.
        lock.unlock();
        m_timer.Stop();
        lock.lock();
        m_timer.StartOnce([this] { expired(); }, std::chrono::ceil<std::chrono::milliseconds>(left).count());
    }
    m_pending = mute;
    return DM_RESULT_SUCCESS;
}

void DelayedMute::expired() {
    const std::lock_guard lock(m_mutex);
    if (!m_pending) return;
    const bool mute = *std::exchange(m_pending, std::nullopt);
    void_xcptnet([&] { m_write(mute); });
    m_lastChange = Platform::now();
}
