// Start and end of the call manager.
#include "CallManager/CallManager.h"

#include "Api/Devices/IDeviceManager.h"
#include "Api/Devices/INotificationManager.h"
#include "Api/Sessions/ISessionManagerInt.h"
#include "CallManager/DMCallbackReceiver.h"
#include "CallManager/Handlers/ICallHandler.h"
#include "CallManager/Sessions/CMAudioPlayerManager.h"
#include "CallManager/UserPreference.h"

#include <chrono>

using namespace std::chrono_literals;

namespace Corvex {

namespace {

/// Keeps a closed receiver alive for good. A manager that was just notifying its listeners may still call it
/// after it has been unregistered.
void keepForLateCalls(std::shared_ptr<DMCallbackReceiver> receiver) {
    static std::mutex mutex;
    static auto& closed = *new std::vector<std::shared_ptr<DMCallbackReceiver>>;
    const std::lock_guard lock(mutex);
    closed.push_back(std::move(receiver));
}

} // namespace

CallManager::CallManager(IDeviceManager* deviceManager, ISessionManager* sessionManager,
                         INotificationManagerInt* notificationManager)
    : m_exitSentinelCall(std::make_shared<Call>(nullptr, nullptr, nullptr, false)),
      m_deviceManager(deviceManager), m_sessionManager(sessionManager),
      m_audioPlayerManager(std::make_unique<CMAudioPlayerManager>()),
      m_notificationManager(notificationManager) {
    FUNCLOG;
}

CallManager::~CallManager() {
    FUNCLOG;
    const std::lock_guard lastOperationHasEnded(m_mutex);
    for (const auto& [key, call] : m_calls) // the calls of a conference hold each other
        for (const ptCall& partner : call->GetConferenceCalls())
            call->RemoveConferenceCall(partner);
}

void CallManager::Init(ISessionManager* sessionManager) {
    FUNCLOG;
    LOG_INFO("CallManager Initialization");
    m_userPreference = std::make_shared<UserPreference>(this);

    std::packaged_task<void()> ring([this] { RingingQueueListenerStart(m_waitRingingQueue); });
    m_ringingThreadEnded = ring.get_future();
    m_ringingThread = std::thread(std::move(ring));
    m_deviceEventThread = std::thread([this] { DeviceEventProcessorStart(m_deviceEventQueue); });

    m_dmCallbackReceiver = std::make_shared<DMCallbackReceiver>(
        this, dynamic_cast<ISessionManagerIntDevEvents*>(sessionManager));
    if (m_deviceManager) {
        m_deviceManager->registerCallback(m_dmCallbackReceiver.get());
        attachWhenEnabled();
    }
    if (m_notificationManager)
        m_notificationManager->registerForNotificationEvents(m_dmCallbackReceiver.get());
}

void CallManager::Exit() {
    FUNCLOG;
    LOG_INFO("CallManager Exiting");
    while (m_ringingThread.joinable()) {
        {
            const std::lock_guard lock(m_mutex);
            m_exiting = true;
        }
        m_deviceAdded.notify_all();
        m_waitRingingQueue.Enqueue(m_exitSentinelCall);
        TakeRingingCall(); // The ringing thread may be waiting for the ringing call to end.
        if (m_ringingThreadEnded.wait_for(Platform::realDuration(1s)) == std::future_status::ready)
            m_ringingThread.join();
    }
    m_waitRingingQueue.Clear();
    {
        const std::lock_guard lock(m_mutex);
        m_muteAnswers.Stop();
    }
    if (m_deviceEventThread.joinable()) {
        m_deviceEventQueue.Clear(); // Handling a queued event may take seconds.
        m_deviceEventQueue.Enqueue(std::make_shared<CMDeviceEvent>());
        m_deviceEventThread.join();
    }

    if (m_dmCallbackReceiver) {
        m_dmCallbackReceiver->close(); // first, because the end of a firmware update registers it again
        if (m_notificationManager)
            m_notificationManager->unregisterForNotificationEvents(m_dmCallbackReceiver.get());
        if (m_deviceManager) m_deviceManager->unregisterCallback(m_dmCallbackReceiver.get());
        keepForLateCalls(std::move(m_dmCallbackReceiver));
    }
    m_lines.stop();
    m_waking.stop();
    m_refused.stop();
    {
        const std::lock_guard control(m_callControlMutex);
        DetachFromAllConnectedDevices();
    }
    m_arrivals.stop();
    m_worker.stop();
    delete this;
}

void CallManager::setOption(eSessionMgrOption, int32_t) {
    FUNCLOG;
}

} // namespace Corvex
