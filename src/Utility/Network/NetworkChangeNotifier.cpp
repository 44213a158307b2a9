#include "Utility/Network/NetworkChangeNotifier.h"

#include "Base/BlockingQueue.h"
#include "Base/Observable.h"
#include "Base/SerialQueue.h"
#include "Base/Trace.h"
#include "Platform/Network.h"

#include <atomic>
#include <string>
#include <thread>

namespace corvex {
namespace {

enum eBlockingQueueMessage : int32_t { eExit, eNetworkChanged };

/// One thread takes the system's notices and only queues them; the worker tells the listeners.
class MacNetworkChangeNotifier : public INetworkChangeNotifier {
public:
    bool Init() override {
        FUNCLOG;
        if (m_initialised) return true;
        try {
            m_watch = std::make_unique<Platform::NetworkWatch>();
        } catch (const std::exception& error) {
            LOG_ERROR(std::string("SCDynamicStoreSetNotificationKeys() failed:: ") + error.what());
            return false;
        }
        m_noticeThread = std::thread([this] {
            Platform::setThreadName("NetworkNotices");
            m_watch->run([this] { m_queue.Enqueue(eNetworkChanged); });
        });
        m_worker = std::thread([this] { Run(); });
        m_initialised = true;
        return true;
    }

    bool Exit() override {
        FUNCLOG;
        m_initialised = false;
        if (m_noticeThread.joinable()) {
            m_watch->stop();
            m_noticeThread.join();
        }
        if (m_worker.joinable()) {
            m_queue.Enqueue(eExit);
            m_worker.join();
        }
        m_watch.reset();
        return true;
    }

    bool registerCallback(INetworkChangeListener* listener) override {
        FUNCLOG;
        if (!listener || !m_initialised) return false;
        m_listeners.subscribe(listener);
        return true;
    }

    bool unregisterCallback(INetworkChangeListener* listener) override {
        FUNCLOG;
        if (!listener || !m_initialised) return false;
        m_listeners.cancel_subscription(listener);
        return true;
    }

private:
    void Run() {
        Platform::setThreadName("NetworkChanges");
        for (;;) {
            eBlockingQueueMessage message = eExit;
            m_queue.Dequeue(message);
            if (message == eExit) return;
            LOG_INFO("Notifying listeners that network interface has changed.");
            m_listeners.fire_to_all(&INetworkChangeListener::onNetworkInterfaceChanged);
        }
    }

    std::atomic<bool> m_initialised{false};
    std::unique_ptr<Platform::NetworkWatch> m_watch;
    std::thread m_noticeThread;
    std::thread m_worker;
    Observable<INetworkChangeListener> m_listeners;
    Corvex::BlockingQueue<eBlockingQueueMessage> m_queue;
};

} // namespace

std::unique_ptr<INetworkChangeNotifier> createNetworkChangeNotifier() {
    FUNCLOG;
    return std::make_unique<MacNetworkChangeNotifier>();
}

} // namespace corvex
