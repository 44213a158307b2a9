// Lines settle: once nothing has happened for a second, each device's lines are compared with its calls.
//
// A device may refuse a command, follow it late or lose its radio link, so no command alone makes its lines
// right.
#include "CallManager/CallManager.h"

#include "CallManager/DeviceLines.h"
#include "CallManager/Handlers/ICallHandler.h"
#include "CallManager/UserPreference.h"

#include <algorithm>
#include <chrono>

using namespace std::chrono_literals;

namespace Corvex {

namespace {

constexpr auto kQuietTime = 1s;
constexpr int kMostCorrections = 3; ///< A device that follows none of them is left alone.

} // namespace

void CallManager::watchLines(bool isNews) {
    const std::lock_guard lock(m_mutex);
    if (isNews) m_lineCorrections = 0;
    if (m_lineCorrections == kMostCorrections) return;
    m_lines.post([this, change = ++m_changes, due = Platform::now() + kQuietTime] {
        if (change == m_changes && !exitsWithin(due - Platform::now())) settleLines(change);
    });
}

void CallManager::settleLines(int change) {
    FUNCLOG;
    struct Answer {
        std::shared_ptr<IDevice> device;
        LineKind kind;
        LineStates lines;
    };
    std::vector<Answer> answers; // The devices are released after the lock.
    {
        const std::lock_guard lock(m_mutex);
        for (const auto& device : m_deviceSet) {
            const bool hasCall = std::ranges::any_of(m_calls, [&](const auto& entry) {
                return entry.second->m_device == device.get() && !isUnanswered(entry.second->m_state);
            });
            if (hasCall || device->m_mustClose)
                answers.push_back({device->m_iDevice, device->lineKind(), {}});
        }
    }
    for (Answer& answer : answers)
        answer.lines = askLines(answer.device.get(), answer.kind);

    const std::lock_guard lock(m_mutex);
    if (change != m_changes) return; // The answers are older than that, and it has them asked again.
    bool areSettled = true;
    for (const Answer& answer : answers) {
        const auto device = std::ranges::find(m_deviceSet, answer.device, &DeviceInfo::m_iDevice);
        if (device != m_deviceSet.end() && !(*device)->m_callHandler->SettleLines(answer.lines))
            areSettled = false;
    }
    if (areSettled) return;
    ++m_lineCorrections;
    watchLines(false);
}

} // namespace Corvex
