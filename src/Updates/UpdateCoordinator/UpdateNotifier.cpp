#include "Updates/UpdateCoordinator/UpdateNotifier.h"

#include <future>
#include <vector>

namespace {

constexpr Corvex::Timer::duration_int kTickMilliseconds = 60000;

} // namespace

UpdateNotifier::UpdateNotifier(IUpdateCoordinator* coordinator) : m_coordinator(coordinator) {
    if (!m_coordinator) LOG_FATAL("UpdateNofier created without IUpdateCoordinator!");
}

void UpdateNotifier::Init() {
    FUNCLOG;
    if (m_coordinator) m_coordinator->RegisterUpdateListener(shared_from_this());
    LOG_DEBUG("Starting periodic timer.");
    m_timer.StartPeriodically([this] { NotifyListeners(); }, kTickMilliseconds);
}

void UpdateNotifier::Exit() {
    FUNCLOG;
    if (m_coordinator) m_coordinator->UnRegisterUpdateListener(shared_from_this());
    LOG_INFO("Stopping UpdateNotifier timer...");
    m_timer.Stop();
}

void UpdateNotifier::Subscribe(IUpdateNotifierListener* listener) {
    if (m_listeners.subscribe(listener) == m_listeners.RESULT_DONE) ++m_listenerCount;
}

void UpdateNotifier::CancelSubscription(IUpdateNotifierListener* listener) {
    if (m_listeners.cancel_subscription(listener) == m_listeners.RESULT_DONE) --m_listenerCount;
}

void UpdateNotifier::SetNotifyInterval(const char* updateId, uint64_t minutes) {
    FUNCLOG;
    if (updateId)
        m_schedule.SetNotifyInterval(updateId, minutes);
    else
        LOG_WARN("Update id is null.");
}

std::vector<IUpdateCoordinator::Info> UpdateNotifier::GetUpdates() {
    FUNCLOG;
    RefreshUpdates();
    return m_schedule.GetUpdates();
}

void UpdateNotifier::UpdateStatusChange(const UpdateExecutionInfo& info) {
    if (info.state == UpdateState::Failed || info.state == UpdateState::Done)
        refreshOnOwnThread();
    else
        LOG_DEBUG("UpdateStatusChange ignored.");
}

void UpdateNotifier::UpdateReceived(const IUpdateCoordinator::Info&) {
    refreshOnOwnThread();
}

void UpdateNotifier::refreshOnOwnThread() {
    std::async(std::launch::async, [this] { RefreshUpdates(); }).wait();
}

void UpdateNotifier::RefreshUpdates() {
    FUNCLOG;
    if (!m_coordinator) return;
    LOG_DEBUG("Get updates from UpdateCoordinator.");
    const std::vector<IUpdateCoordinator::Info> updates = m_coordinator->GetUpdates();
    LOG_DEBUG("Set new updates.");
    m_schedule.SetUpdates(updates);
    m_listeners.fire_to_all(&IUpdateNotifierListener::UpdatesListed, updates);
    NotifyListeners();
}

void UpdateNotifier::NotifyListeners() {
    if (m_listenerCount <= 0) return;
    const std::vector<IUpdateCoordinator::Info> due = m_schedule.GetPastNotifications();
    if (due.empty()) return;
    m_listeners.fire_to_all(&IUpdateNotifierListener::ReceiveNotification,
                            due.size() == 1 ? due[0].description.c_str() : L"multiple");
    m_schedule.Reschedule(due);
}
