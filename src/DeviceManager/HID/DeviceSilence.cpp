#include "DeviceManager/HID/DeviceSilence.h"

#include "Base/SerialQueue.h"
#include "Base/Trace.h"
#include "DeviceManager/HID/HidAccess.h"

#include <atomic>
#include <chrono>
#include <future>
#include <mutex>
#include <thread>
#include <utility>

using namespace std::chrono_literals;

namespace {

constexpr auto kPause = 2s;

// A device's clock does not run faster in a test, so these are real time.
/// A time-out that is reported sooner has held up nobody, and the request may be repeated.
constexpr auto kLongWait = 2s;
constexpr auto kProbeWait = 500ms;
constexpr auto kFirstWait = 1s;

std::atomic<bool> s_isPatient = false;
std::atomic<bool> s_isHurried = false;

} // namespace

void hidal_set_patient(bool patient) {
    s_isPatient = patient;
    s_isHurried = false;
}

void hidal_hurry() {
    s_isPatient = false;
    s_isHurried = true;
}

bool hidal_is_hurried() {
    return s_isHurried;
}

bool hidal_is_patient() {
    return s_isPatient;
}

int DeviceSilence::run(const Request& request, Report& report) {
    std::unique_lock lock(m_mutex);
    const bool isFirst = std::exchange(m_isNew, false);
    if ((isFirst || m_isSilent) && !s_isPatient) {
        if (m_isProbing || Platform::now() < m_nextProbe) return kSilent;
        lock.unlock();
        return probe(request, report, isFirst ? kFirstWait : kProbeWait);
    }
    m_probeEnded.wait(lock, [this] { return !m_isProbing; }); // Requests keep their order.
    lock.unlock();
    return runAndNote(request, report);
}

void DeviceSilence::heard() {
    const std::lock_guard lock(m_mutex);
    m_isSilent = false;
    m_wasHeard = true;
}

bool DeviceSilence::refusesRequests() const {
    const std::lock_guard lock(m_mutex);
    return m_isSilent && !s_isPatient;
}

bool DeviceSilence::isSilent() const {
    const std::lock_guard lock(m_mutex);
    return m_isSilent;
}

int DeviceSilence::runAndNote(const Request& request, Report& report) {
    const auto start = std::chrono::steady_clock::now();
    const int error = request(report);
    const bool isSilent = error == ETIMEDOUT && std::chrono::steady_clock::now() - start >= kLongWait;
    const std::lock_guard lock(m_mutex);
    if (isSilent)
        beginSilence();
    else
        m_isSilent = false;
    return error;
}

void DeviceSilence::beginSilence() {
    if (!m_isSilent) LOG_WARN("The device does not answer: requests fail until it does");
    m_isSilent = true;
    m_nextProbe = Platform::now() + kPause;
}

int DeviceSilence::probe(const Request& request, Report& report, std::chrono::milliseconds limit) {
    const auto answer = std::make_shared<Report>(report);
    std::packaged_task<int()> task([this, request, answer] {
        Platform::setThreadName("HID_Probe");
        return runAndNote(request, *answer);
    });
    std::future<int> error = task.get_future();
    {
        // A request cannot be cancelled, so nobody joins the thread: it ends with the time-out at the latest.
        const std::lock_guard lock(m_mutex);
        std::thread([self = shared_from_this(), task = std::move(task)]() mutable {
            task();
            const std::lock_guard ending(self->m_mutex);
            self->m_isProbing = false;
            self->m_probeEnded.notify_all();
        }).detach();
        m_isProbing = true;
        m_wasHeard = false;
    }
    if (error.wait_for(limit) != std::future_status::ready) {
        const std::lock_guard lock(m_mutex);
        if (m_isProbing && !m_wasHeard) beginSilence();
        return kSilent;
    }
    report = *answer;
    return error.get();
}
