#pragma once

#include "Api/Devices/DeviceEnums.h"
#include "Firmware/Handlers/CommonDFU.h"

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <span>
#include <string>

/// The base of the handlers that write through the data pipe of a base's running firmware, where a DFU event
/// answers each request. They send all their reports themselves.
class PipeDFU : public CommonDFU {
protected:
    /// Only events of `answerType` are taken as answers.
    PipeDFU(std::wstring devicePath, std::wstring fileName, IDeviceManager* deviceManager,
            DFUEventType answerType);

    /// Also returns false for a device without DFU events.
    bool attach_device() override;
    /// Forgets the last answer and sends the message. Returns false when the write fails or the device has
    /// gone.
    bool send(CustomData kind, std::span<const uint8_t> message);
    /// Waits for an answer and returns the newest one since `send`. Without one it returns nothing: after the
    /// time-out, or at once when the device has gone.
    std::optional<DFUEventArgs> awaitAnswer(std::chrono::milliseconds timeout);
    void sendFailure(const wchar_t* reason);

private:
    void onDFUEventReceived(const DFUEventArgs& event) override;
    void onDeviceGone() override;

    const DFUEventType m_answerType;
    std::mutex m_answerMutex; ///< guards what follows
    std::condition_variable m_answered;
    std::optional<DFUEventArgs> m_answer;
    bool m_isGone = false;
};
