#pragma once

#include "Api/Firmware/IUpdateRequester.h"

#include <mutex>
#include <utility>

/// The receiver that the user interface gets. It outlives every run, so that a late answer does no harm: it
/// passes one answer on to the run that has asked, and ignores all others.
class UIAnswerRelay final : public IDFU_UI_EventReceiver {
public:
    /// Asks the user to re-plug the device. The answer reaches `run` under the relay's lock, so `run` must
    /// only queue it. Without a handler the answer is `Cancelled`.
    void askToRePlug(IDFU_UI_Handler* handler, IDFU_UI_EventReceiver& run) {
        setAsking(&run);
        if (handler)
            handler->AskToRePlug(this);
        else
            Cancelled();
    }

    /// Withdraws an open question. No answer is on its way to the run afterwards.
    void withdraw() { setAsking(nullptr); }

    void PluggedIn() override { pass(&IDFU_UI_EventReceiver::PluggedIn); }
    void RePlugged() override { pass(&IDFU_UI_EventReceiver::RePlugged); }
    void Cancelled() override { pass(&IDFU_UI_EventReceiver::Cancelled); }

private:
    void setAsking(IDFU_UI_EventReceiver* run) {
        const std::lock_guard lock(m_mutex);
        m_asking = run;
    }

    void pass(void (IDFU_UI_EventReceiver::*answer)()) {
        const std::lock_guard lock(m_mutex);
        if (IDFU_UI_EventReceiver* const run = std::exchange(m_asking, nullptr)) (run->*answer)();
    }

    std::mutex m_mutex;
    IDFU_UI_EventReceiver* m_asking = nullptr;
};
