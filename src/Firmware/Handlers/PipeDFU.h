#pragma once

#include "Api/Devices/DeviceEnums.h"
#include "Firmware/Handlers/CommonDFU.h"

#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>
#include <span>
#include <string>

/// The base of the handlers that write through the data pipe of a base's running firmware, where a DFU event
/// answers each request. An answer may come after its time-out, and then waits in front of the next one. The
/// handlers send all their reports themselves.
class PipeDFU : public CommonDFU {
protected:
    /// Only events of `answerType` are taken as answers.
    PipeDFU(std::wstring devicePath, std::wstring fileName, IDeviceManager* deviceManager,
            DFUEventType answerType);

    /// Also returns false for a device without DFU events.
    bool attach_device() override;
    /// Returns false when the write fails or the device has gone.
    bool send(CustomData kind, std::span<const uint8_t> message);
    /// Takes the oldest answer, or waits for one. Without one it returns nothing: after the time-out, or at
    /// once when the device has gone.
    std::optional<DFUEventArgs> awaitAnswer(std::chrono::milliseconds timeout);
    /// Drops the answers that nobody has taken.
    void forgetAnswers();
    void sendFailure(const wchar_t* reason);

private:
    void onDFUEventReceived(const DFUEventArgs& event) override;
    void onDeviceGone() override;

    const DFUEventType m_answerType;
    std::mutex m_answerMutex; ///< guards what follows
    std::condition_variable m_answered;
    std::deque<DFUEventArgs> m_answers;
    bool m_isGone = false;
};
