#pragma once

#include "Api/Devices/DMResult.h"
#include "Base/Observable.h"
#include "Base/SerialQueue.h"
#include "Portico/Clock.h"

#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

/// Whether the microphone of one device is muted. This is the only place that knows it: all objects of the
/// device share it by `sharedByDevice`, until the device is removed. It also knows the device's audio link,
/// because each output report repeats both (`OutputReports`).
///
/// The state is the one that the device reported or took last. Each change is told to every user once, in
/// order, whoever made it and whether or not the device reports it. So the writer hears of its own change
/// too. A reported change is told on the thread that reports it, any other one on a thread of this object. No
/// lock is held meanwhile.
///
/// All operations may be called from any thread.
class DeviceMute : public std::enable_shared_from_this<DeviceMute> {
public:
    /// An object of the device. One that only hears of changes leaves the first two as they are.
    class User {
    public:
        /// Asks the device. Returns DM_RESULT_NOT_SUPPORTED when it cannot tell.
        virtual DMResult readMute(bool&) const { return DM_RESULT_NOT_SUPPORTED; }
        virtual DMResult writeMute(bool) { return DM_RESULT_NOT_SUPPORTED; }
        virtual void muteChanged(bool muted) = 0;

    protected:
        ~User() = default;
    };

    DeviceMute();
    ~DeviceMute();

    /// From now on the user hears of changes.
    void join(User& user);
    /// Writes at once what this user's wish still holds back. Afterwards the user is not called any more,
    /// except when this is called from inside `muteChanged`.
    void leave(User& user);

    /// Asks the device only while nothing is known. When it does not answer, `muted` is false and the result
    /// tells why.
    DMResult get(const User& user, bool& muted);
    /// The device may have lost its state: its headset was switched off, or the computer slept. It is asked
    /// again, soon, if it can tell.
    void askAgain();
    /// Returns nothing until the device has told its state or taken one.
    std::optional<bool> known() const;

    /// A wish of the computer. It is compared with the last wish, where that has not reached the device yet,
    /// and otherwise with the known state; without a difference nothing is sent. The device gets its changes
    /// a second apart: one that comes sooner is held back until then, and the result is DM_RESULT_SUCCESS. A
    /// newer wish replaces it, and a change that the device reports cancels it. What the device did not take
    /// is tried again each second, for ten seconds.
    DMResult set(User& user, bool mute);

    /// The device has reported its state. Every object decodes every report, but only the first call for a
    /// report counts. So an object that is late does not bring an older state back.
    void reported(bool muted);
    /// The device has reported only a press of its mute button, and cannot be asked: it has the other state
    /// now.
    void pressed();
    /// The report that is being decoded tells of a press of the mute button. The new state is read after it.
    void keyPressed();

    /// The number of changes that the device has reported. `written` gets the one from before the write.
    uint64_t reports() const;
    /// The device has taken this state. A change that it has reported since is newer, and stays.
    void written(bool muted, uint64_t reports);
    /// An output report that was sent for another reason is about to repeat the known state, or has done so.
    /// When the user mutes meanwhile, and the device is open afterwards, it is muted again.
    void repeating(bool isDone);

    std::optional<bool> link() const; ///< whether it is open; nothing until that is reported or written
    void linkChanged(bool open);

private:
    struct Wish {
        User* user;
        bool mute;
        int triesLeft;
    };

    void take(std::optional<bool> muted); ///< from a report; without a value the state has turned over

    // The caller of these two holds `m_exchangeMutex`.
    DMResult ask(const User& user);
    DMResult write(const Wish& wish);

    void holdBack(const Wish& wish); ///< the caller holds `m_mutex`
    void sendHeldBack();
    void tell();
    void tellSoon(); ///< on the queue's thread

    std::mutex m_exchangeMutex; ///< held over each question to the device and each write, to keep their order
    mutable std::mutex m_mutex; ///< guards what follows, up to the empty line
    std::condition_variable m_heldBackChanged;
    std::optional<bool> m_muted;
    bool m_told = false; ///< as long as nobody is told, everybody takes the microphone for open
    std::optional<bool> m_link;
    bool m_isTelling = false;
    uint64_t m_lastReport = 0;     ///< the HID layer's number of the last report that counted
    uint64_t m_reportAtWrite = 0;  ///< the last number at the end of the last write; the highest during one
    uint64_t m_reportAtRepeat = 0; ///< the same for an output report that repeated the state
    uint64_t m_keyReport = 0;      ///< the number of the last report with a press of the mute button
    uint64_t m_reports = 0;
    std::optional<Wish> m_heldBack;
    bool m_isWaiting = false; ///< a task waits to send what is held back
    Platform::TimePoint m_lastWrite;
    std::vector<User*> m_joined; ///< used for a question only under `m_exchangeMutex`

    Observable<User> m_users;
    std::unique_ptr<Platform::SerialQueue> m_queue;
};
