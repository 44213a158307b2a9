#include "Protocols/UsbDfu/RunLoop.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <memory>
#include <mutex>

namespace xj {

void RunLoopCall::setRunLoop(Platform::SerialQueue* runLoop) {
    if (runLoop == m_runLoop) return;
    wait();
    m_runLoop = runLoop;
}

void RunLoopCall::async(std::function<void()> function) {
    ++m_pending;
    const auto run = [this, function = std::move(function)] {
        const std::shared_ptr<void> counter(nullptr, [this](void*) { --m_pending; });
        function();
    };
    Platform::SerialQueue* const queue = m_runLoop;
    if (!queue || queue->isCurrent() || !queue->post(run)) run();
}

void RunLoopCall::wait() const {
    if (Platform::SerialQueue* const queue = m_runLoop; queue && hasPendingCalls()) queue->runAndWait([] {});
}

void PostedCalls::post(std::function<void()> function) {
    m_runLoop.post([gate = m_gate, function = std::move(function)] {
        const std::lock_guard lock(gate->mutex);
        if (gate->isOpen) function();
    });
}

void PostedCalls::end() {
    const std::lock_guard lock(m_gate->mutex);
    m_gate->isOpen = false;
}

void RunLoopTimer::schedule(Callback callback, std::chrono::system_clock::time_point date) {
    delay(std::move(callback),
          std::chrono::duration<double>(date - std::chrono::system_clock::now()).count());
}

void RunLoopTimer::start(Callback callback, double seconds, bool repeats) {
    cancel();
    m_calls = std::make_unique<PostedCalls>(m_runLoop);
    const auto fire = [calls = m_calls.get(), callback = std::move(callback)] { calls->post(callback); };
    const auto milliseconds = static_cast<int64_t>(std::ceil(std::max(seconds, 0.0) * 1000));
    if (repeats)
        m_timer.StartPeriodically(fire, milliseconds);
    else
        m_timer.StartOnce(fire, milliseconds);
}

void RunLoopTimer::cancel() {
    m_timer.Stop();
    m_calls.reset();
}

} // namespace xj
