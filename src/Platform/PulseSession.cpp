#include "Platform/PulseSession.h"

namespace Platform {
namespace {

constexpr std::chrono::seconds kLongestAnswer{3};

} // namespace

PulseSession::PulseSession()
    : m_loop(pa_mainloop_new()), m_context(pa_context_new(pa_mainloop_get_api(m_loop), "Corvex Atrium")) {
    if (pa_context_connect(m_context, nullptr, PA_CONTEXT_NOAUTOSPAWN, nullptr) < 0) return;
    runUntil([this] { return isConnected() || !PA_CONTEXT_IS_GOOD(pa_context_get_state(m_context)); },
             kLongestAnswer);
}

PulseSession::~PulseSession() {
    pa_context_disconnect(m_context);
    pa_context_unref(m_context);
    pa_mainloop_free(m_loop);
}

void PulseSession::wait(pa_operation* question) {
    if (!question) return;
    runUntil([question] { return pa_operation_get_state(question) != PA_OPERATION_RUNNING; }, kLongestAnswer);
    pa_operation_cancel(question);
    pa_operation_unref(question);
}

void PulseSession::runUntil(const std::function<bool()>& isDone) {
    while (!isDone() && runOnce(isDone, std::chrono::microseconds(-1)))
        continue;
}

void PulseSession::runUntil(const std::function<bool()>& isDone, std::chrono::microseconds limit) {
    using Clock = std::chrono::steady_clock;
    const Clock::time_point deadline = Clock::now() + limit;
    while (!isDone()) {
        const auto left = std::chrono::duration_cast<std::chrono::microseconds>(deadline - Clock::now());
        if (left.count() <= 0 || !runOnce(isDone, left)) return;
    }
}

bool PulseSession::runOnce(const std::function<bool()>& isDone, std::chrono::microseconds timeout) {
    if (pa_mainloop_prepare(m_loop, static_cast<int>(timeout.count())) < 0) return false;
    // `pa_mainloop_prepare` drops a wake-up that came after `isDone` was last asked, so it is asked again.
    if (isDone()) wake();
    return pa_mainloop_poll(m_loop) >= 0 && pa_mainloop_dispatch(m_loop) >= 0;
}

} // namespace Platform
