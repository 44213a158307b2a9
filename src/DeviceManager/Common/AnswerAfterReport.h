#pragma once

#include "DeviceManager/HID/HidAccess.h"

#include <cstdint>
#include <mutex>

/// What a device answers when it is asked for a state whose change it has only reported. One answer serves
/// all reports that came before the question, and all objects of the device, which share this object: a key
/// that bounces brings more reports than the device could answer.
///
/// May be used from any thread. The question is asked under a lock, so that the other objects wait for its
/// answer.
template <typename Answer>
class AnswerAfterReport {
public:
    /// Returns the answer that holds after the report that is being decoded. Calls `ask` when there is none
    /// yet, and always when no report is being decoded.
    template <typename Question>
    Answer get(const Question& ask) {
        const uint64_t report = hidal_current_report_number();
        const std::lock_guard lock(m_mutex);
        if (report == 0 || report > m_lastReport) {
            m_lastReport = hidal_last_report_number();
            m_answer = ask();
        }
        return m_answer;
    }

private:
    std::mutex m_mutex;
    uint64_t m_lastReport = 0; ///< the number of the last report before the question
    Answer m_answer{};
};
