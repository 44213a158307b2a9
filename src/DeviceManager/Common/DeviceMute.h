#pragma once

#include "Api/Devices/DMResult.h"
#include "Api/Devices/DeviceEnums.h"
#include "Base/Observable.h"
#include "Base/SerialQueue.h"
#include "DeviceManager/Common/AnswerAfterReport.h"
#include "Portico/Clock.h"

#include <condition_variable>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

class IHostCommand;

/// Whether the microphone of one device is muted. This is the only place that knows it: all objects of the
/// device share it by `sharedByDevice`, until the device is removed. It also knows which lines the device has
/// open, because each output report repeats both (`OutputReports`).
///
/// The state is the one that the device reported or took last. Each change is told to every user once, in
/// order, whoever made it and whether or not the device reports it. So the writer hears of its own change
/// too. A reported change is told on the thread that reports it, any other one on a thread of this object. No
/// lock is held meanwhile.
///
/// All operations may be called from any thread.
class DeviceMute : public std::enable_shared_from_this<DeviceMute> {
public:
    /// An object of the device. One that only hears of changes leaves the first three as they are.
    class User {
    public:
        /// Asks the device. Returns DM_RESULT_NOT_SUPPORTED when it cannot tell.
        virtual DMResult readMute(bool&) const { return DM_RESULT_NOT_SUPPORTED; }
        virtual DMResult writeMute(bool) { return DM_RESULT_NOT_SUPPORTED; }
        /// Sends the device the state that it has.
        virtual DMResult repeatMute() { return DM_RESULT_NOT_SUPPORTED; }
        virtual void muteChanged(bool muted) = 0;
        /// Calls `join` of the device's mute. A constructor must not do that: a change may come on another
        /// thread at once, and meet an incomplete object. So the device manager does it afterwards.
        virtual void joinMute() = 0;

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
    /// The device has left questions unanswered. It is asked now, if it can tell. A microphone that is open
    /// by then, without a press of the mute button, counts as a lost mute.
    DMResult refresh();
    /// The device may have lost its state: its headset was switched off, or the computer slept. It is asked
    /// again soon, on another thread, if it can tell.
    void askAgain();
    /// The audio link has opened or closed, or the headset is in range again. Some headsets open their
    /// microphone then and do not report it, so the device is asked soon, on another thread. As some do not
    /// report their link either, this is to be called for each call that rings, too.
    void linkChanged();
    /// The last call on the device has ended. The device need not take a mute that was meant for that call,
    /// so it is not tried again. Some headsets lose their mute with the call as they do with the link.
    void callEnded();
    /// Returns nothing until the device has told its state or taken one.
    std::optional<bool> known() const;
    /// Whether the device has ignored a mute that is still being tried again.
    bool isIgnored() const;
    /// Whether the microphone is open because the device has lost its mute with the audio link.
    bool isLost() const;

    /// A wish of the computer. It is compared with the last wish, where that has not reached the device yet,
    /// and otherwise with the known state; without a difference nothing is sent. The device gets its changes
    /// a second apart: one that comes sooner is held back until then, and the result is DM_RESULT_SUCCESS. A
    /// newer wish replaces it, and a change that the device reports cancels it. What the device refuses is
    /// tried again each second, for ten seconds.
    ///
    /// A device may also ignore what it has taken, so it is asked a second later, if it can tell. Everybody
    /// then hears its true state, and a mute that it has ignored is tried again in the same way.
    DMResult set(User& user, bool mute);

    /// The device has reported its state. Every object decodes every report, but only the first call for a
    /// report counts. So an object that is late does not bring an older state back.
    void reported(bool muted);
    /// Asks the device for the state after the report that is being decoded; see `AnswerAfterReport`. Without
    /// an answer it returns nothing, the report counts as a press of the mute button, and the device is asked
    /// again.
    std::optional<bool> readAfterReport(const IHostCommand* command);
    /// The device has reported only a press of its mute button, and cannot be asked: it has the other state
    /// now.
    void pressed();
    /// The report that is being decoded tells of a press of the mute button. The new state comes with it or
    /// is reported within a second.
    void keyPressed();

    /// The number of changes that the device has reported. `written` gets the one from before the write.
    uint64_t reports() const;
    /// The device has taken this state. A change that it has reported since is newer, and stays.
    void written(bool muted, uint64_t reports);
    /// Held while a report to the device is made and sent: there is one at a time, and each starts from what
    /// the one before has changed. Many reports also hold the mute bit and repeat the state that was known
    /// when they were made. When the user presses the mute button meanwhile, such a report may undo that. The
    /// device then gets the user's state once more.
    class Report {
    public:
        Report(DeviceMute& mute, bool repeatsMute);
        ~Report();
        Report(const Report&) = delete;
        Report& operator=(const Report&) = delete;

    private:
        DeviceMute& m_mute;
        const std::unique_lock<std::recursive_mutex> m_lock;
        const bool m_repeatsMute;
    };

    /// Whether the line is open; nothing until that is reported or written. The audio link of a headset
    /// without other lines is LINE_TYPE_VOIP.
    std::optional<bool> isOpen(LineType line) const;
    void lineChanged(LineType line, bool isOpen);

private:
    struct Wish {
        User* user; ///< null when any user may write it, and a press of the mute button cancels it
        bool mute;
        int secondsLeft;        ///< for more tries
        bool isIgnored = false; ///< by the device so far, so its state decides what counts and is told
        bool isSent = false;    ///< and the device will be asked whether it has followed
    };

    /// Takes the state from a report or an answer; without a value the state has turned over.
    void take(std::optional<bool> muted, bool hasLinkChanged = false);

    // The caller of these five holds `m_exchangeMutex`.
    DMResult ask(const User& user);
    DMResult askAnybody(bool hasLinkChanged = false);
    void keepOpen();
    DMResult write(const Wish& wish);
    void check(const Wish& wish);

    // The caller of these three holds `m_mutex`.
    void holdBack(const Wish& wish);
    void wait();
    void cancelPending(); ///< the user has decided since

    void afterWait(); ///< a second after the last write
    void tell();
    void tellSoon(); ///< on the queue's thread

    AnswerAfterReport<std::optional<bool>> m_answer;

    std::mutex m_exchangeMutex; ///< held over each question to the device and each wish, to keep their order
    std::recursive_mutex m_reportMutex; ///< held by a `Report`
    mutable std::mutex m_mutex;         ///< guards what follows, up to the empty line
    std::condition_variable m_pendingChanged;
    std::optional<bool> m_muted;
    bool m_isLost = false;
    bool m_willAsk = false;           ///< because the link has changed
    bool m_told = false;              ///< as long as nobody is told, everybody takes the microphone for open
    std::map<LineType, bool> m_lines; ///< whether each is open
    bool m_isTelling = false;
    uint64_t m_lastReport = 0;     ///< the HID layer's number of the last report that counted
    uint64_t m_reportAtWrite = 0;  ///< the last number at the end of the last write; the highest during one
    uint64_t m_reportAtRepeat = 0; ///< the same for a report that repeated the state
    bool m_repeated = false;       ///< what that report says, unless the device has changed it since
    uint64_t m_keyReport = 0;      ///< the number of the last report with a press of the mute button
    Platform::TimePoint m_keyTime;
    uint64_t m_reports = 0;
    std::optional<Wish> m_pending; ///< the last wish, while it is held back or may still be ignored
    bool m_isWaiting = false;      ///< a task waits to go on with it
    Platform::TimePoint m_lastWrite;
    std::vector<User*> m_joined; ///< used for a question only under `m_exchangeMutex`

    Observable<User> m_users;
    std::unique_ptr<Platform::SerialQueue> m_queue;
    std::unique_ptr<Platform::SerialQueue> m_waits; ///< for the task that waits
};
