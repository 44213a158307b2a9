#pragma once

#include "tools/virtual-headset/HidSocketDevice.h"

#include <algorithm>
#include <chrono>
#include <memory>
#include <mutex>
#include <thread>
#include <utility>

/// What keeps a device from answering as it should, as real ones do now and then. It is shared by all
/// connections of a device, and may be used from any thread.
class Temper {
public:
    /// Answers nothing for so long, in real time; then the waiting request and the later ones.
    void beBusyFor(std::chrono::milliseconds time) {
        const std::lock_guard lock(m_mutex);
        m_busyUntil = std::chrono::steady_clock::now() + time;
    }
    /// Refuses the next request, without effect.
    void refuseOnce() {
        const std::lock_guard lock(m_mutex);
        m_refuses = true;
    }
    /// Answers the next read of a feature with values that nobody knows.
    void garbleOnce() {
        const std::lock_guard lock(m_mutex);
        m_garbles = true;
    }

    /// Lets `handler` answer in this temper.
    static HidSocketDevice::Handler over(std::shared_ptr<Temper> temper, HidSocketDevice::Handler handler) {
        if (!temper) return handler;
        return [temper, handler](HidSocketDevice::Request request, HidSocketDevice::Report& report) {
            std::this_thread::sleep_until(temper->busyUntil());
            if (temper->take(temper->m_refuses)) return HidSocketDevice::Failed;
            const HidSocketDevice::Status status = handler(request, report);
            if (request == HidSocketDevice::GetFeature && temper->take(temper->m_garbles))
                std::fill(report.begin() + 1, report.end(), uint8_t{0xFF});
            return status;
        };
    }

private:
    std::chrono::steady_clock::time_point busyUntil() {
        const std::lock_guard lock(m_mutex);
        return m_busyUntil;
    }
    bool take(bool& flag) {
        const std::lock_guard lock(m_mutex);
        return std::exchange(flag, false);
    }

    std::mutex m_mutex;
    std::chrono::steady_clock::time_point m_busyUntil;
    bool m_refuses = false;
    bool m_garbles = false;
};
