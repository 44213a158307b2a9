#pragma once

#include "Api/Devices/DMResult.h"
#include "Base/Timer.h"
#include "Portico/Clock.h"

#include <functional>
#include <mutex>
#include <optional>

/// Spaces the mute changes of one device: a change within a second of the last one is held back until the
/// second has passed, and a later request replaces the one held back. No change is lost. `set` may be called
/// from any thread, but not from the two device operations.
class DelayedMute {
public:
    using Read = std::function<DMResult(bool&)>;
    using Write = std::function<DMResult(bool)>;

    /// The operations read and write the device's mute; they are called one at a time, by the threads that
    /// call `set` and by the timer's.
    DelayedMute(const char* timerName, Read read, Write write);

    /// Returns the result of the read when that fails, and the result of the write when it happens at once.
    /// Otherwise it returns DM_RESULT_SUCCESS.
    DMResult set(bool mute);

private:
    void expired();

    const Read m_read;
    const Write m_write;
    std::mutex m_requestMutex; // one request at a time; never taken by the timer's thread
    // Held over the device operations, so that the device sees the changes in the order in which they are
    // made.
    std::mutex m_mutex;
    std::optional<bool> m_pending;
    Platform::TimePoint m_lastChange;
    Corvex::Timer m_timer; // declared last, so that it stops before the other members are destroyed
};
