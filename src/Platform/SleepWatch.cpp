#include "Platform/SleepWatch.h"

#include "Base/Trace.h"

#include <cstring>
#include <systemd/sd-bus.h>

namespace Platform {

namespace {

int prepareForSleep(sd_bus_message* message, void* callback, sd_bus_error*) {
    int sleeping = 0;
    if (sd_bus_message_read(message, "b", &sleeping) >= 0)
        (*static_cast<const SleepWatch::Callback*>(callback))(sleeping != 0);
    return 0;
}

} // namespace

SleepWatch::SleepWatch(Callback callback) : m_callback(std::move(callback)), m_loop("Sleep_Watch_Thread") {
    int result = sd_bus_open_system(&m_bus);
    if (result >= 0)
        result = sd_bus_match_signal(m_bus, nullptr, "org.freedesktop.login1", "/org/freedesktop/login1",
                                     "org.freedesktop.login1.Manager", "PrepareForSleep", &prepareForSleep,
                                     const_cast<Callback*>(&m_callback));
    if (result < 0) {
        LOG_WARN("nobody tells of sleep and wake: %s", std::strerror(-result));
        return;
    }
    const auto process = [this] {
        int done = 0;
        while ((done = sd_bus_process(m_bus, nullptr)) > 0) {
        }
        return done == 0;
    };
    // Messages that arrived together with the answer to the subscription do not make the socket readable
    // again, so they are processed now.
    process();
    m_loop.watch(sd_bus_get_fd(m_bus), process);
}

SleepWatch::~SleepWatch() {
    m_loop.stop();
    sd_bus_flush_close_unref(m_bus);
}

} // namespace Platform
