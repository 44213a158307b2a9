#include "CallManager/DMCallbackReceiver.h"

#include "Api/Devices/IDevice.h"
#include "Api/Sessions/ISessionManagerInt.h"
#include "CallManager/CallManager.h"

namespace Corvex {

class DMCallbackReceiver::CallInFlight {
public:
    explicit CallInFlight(DMCallbackReceiver& receiver) : m_receiver(receiver) {
        const std::lock_guard lock(m_receiver.m_mutex);
        m_letIn = !m_receiver.m_closed;
        if (m_letIn) ++m_receiver.m_callsInFlight;
    }
    ~CallInFlight() {
        if (!m_letIn) return;
        const std::lock_guard lock(m_receiver.m_mutex);
        --m_receiver.m_callsInFlight;
        m_receiver.m_callEnded.notify_all();
    }
    CallInFlight(const CallInFlight&) = delete;
    CallInFlight& operator=(const CallInFlight&) = delete;
    explicit operator bool() const { return m_letIn; }

private:
    DMCallbackReceiver& m_receiver;
    bool m_letIn;
};

DMCallbackReceiver::DMCallbackReceiver(CallManager* callManager, ISessionManagerIntDevEvents* sessionManager)
    : m_callManager(callManager), m_sessionManager(sessionManager) {}

void DMCallbackReceiver::onDeviceAdded(IDevice* device, const wchar_t* path) {
    FUNCLOG;
    const CallInFlight call(*this);
    if (!call) {
        if (device) device->Release();
        return;
    }
    if (m_sessionManager) m_sessionManager->onDeviceAdded(path);
    m_callManager->onDeviceAdded(device);
}

void DMCallbackReceiver::onDeviceRemoved(const wchar_t* path) {
    FUNCLOG;
    const CallInFlight call(*this);
    if (!call) return;
    m_callManager->onDeviceRemoved(path);
    if (m_sessionManager) m_sessionManager->onDeviceRemoved(path);
}

void DMCallbackReceiver::onSystemSuspending() {
    FUNCLOG;
    if (const CallInFlight call(*this); call) m_callManager->onSystemSuspending();
}

void DMCallbackReceiver::onSystemResuming() {
    FUNCLOG;
    if (const CallInFlight call(*this); call) m_callManager->onSystemResuming();
}

void DMCallbackReceiver::onFirmwareUpdateStarting() {
    FUNCLOG;
    if (const CallInFlight call(*this); call) m_callManager->onFirmwareUpdateStarting();
}

void DMCallbackReceiver::onFirmwareUpdateEnded() {
    FUNCLOG;
    if (const CallInFlight call(*this); call) m_callManager->onFirmwareUpdateEnded();
}

void DMCallbackReceiver::close() {
    FUNCLOG;
    std::unique_lock lock(m_mutex);
    m_closed = true;
    m_callEnded.wait(lock, [this] { return m_callsInFlight == 0; });
}

} // namespace Corvex
