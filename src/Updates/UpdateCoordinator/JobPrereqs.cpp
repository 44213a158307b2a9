#include "Updates/UpdateCoordinator/JobPrereqs.h"

#include "Api/Devices/FirmwareProducts.h"
#include "Api/Sessions/ISessionManager.h"
#include "Api/Sessions/SessionManagerDecorator.h"
#include "Api/TesselRuntime.h"
#include "DevSettingCoordinator/DeviceSettingsCoordinator.h"
#include "Portico/Clock.h"

#include <chrono>
#include <mutex>
#include <vector>

namespace {

/// The calls are also polled, because a call that disappears with its session sends no event.
constexpr std::chrono::seconds kCallPollInterval{1};

void writeNarrowBand(int productId, DeviceSettingsCoordinator* coordinator,
                     std::initializer_list<NDevSettingId> bandwidths) {
    if (!coordinator) return;
    std::vector<DevSettingData> settings{{.id = SETTING_AUDIO_SENSING, .value = {.boolValue = false}}};
    for (const NDevSettingId id : bandwidths)
        settings.push_back({.id = id, .value = {.symbol = "narrowband"}});
    coordinator->StartDeviceSettings(static_cast<PID_T>(productId)).GroupSet(settings);
}

} // namespace

class CallManagerPrereq::CallStateListener final : public ISessionManagerEvents {
public:
    CallStateListener(const CallManagerPrereq& owner, ISessionManager* sessions)
        : m_owner(owner), m_sessions(sessions) {
        if (m_sessions) m_sessions->registerCallback(this);
    }
    ~CallStateListener() override {
        if (m_sessions) m_sessions->unregisterCallback(this);
    }

    bool OnCallStateChanged(const CallStateEventArgs& args) override {
        if (args.callState == CALL_ENDED) m_owner.set(m_owner.m_callEnded, true);
        return true;
    }
    bool OnDeviceStateChanged(const DeviceStateEventArgs&) override { return true; }

private:
    const CallManagerPrereq& m_owner;
    ISessionManager* const m_sessions;
};

WaitResult CallManagerPrereq::wait() const {
    FUNCLOG;
    ISessionManager* sessions = nullptr;
    getSessionManager(&sessions);
    const CallStateListener listener(*this, sessions);
    set(m_waiting, true);
    // The calls are counted without the mutex: the listener takes it under the call manager's lock.
    while (SessionManagerDecorator{sessions}.HasActiveCalls()) {
        std::unique_lock lock(m_mutex);
        if (!m_waiting) return WaitResult::Abandoned;
        Platform::waitFor(m_changed, lock, kCallPollInterval, [this] { return m_callEnded || !m_waiting; });
        m_callEnded = false;
    }
    return WaitResult::Run;
}

void CallManagerPrereq::cancel_wait() const {
    FUNCLOG;
    set(m_waiting, false);
}

void CallManagerPrereq::set(bool& flag, bool value) const {
    const std::lock_guard lock(m_mutex);
    flag = value;
    m_changed.notify_all();
}

void FWUpdateJobPrereq::handleMarivoSettings(int productId, DeviceSettingsCoordinator* coordinator) {
    FUNCLOG;
    writeNarrowBand(
        productId, coordinator,
        {SETTING_AUDIO_BANDWIDTH_VOIP, SETTING_AUDIO_BANDWIDTH_MOBILE, SETTING_AUDIO_BANDWIDTH_PSTN});
}

void FWUpdateJobPrereq::handleOrrinSettings(int productId, DeviceSettingsCoordinator* coordinator) {
    FUNCLOG;
    writeNarrowBand(productId, coordinator, {SETTING_AUDIO_BANDWIDTH_VOIP});
}

void FWUpdateJobPrereq::handleProductSettings(int productId, DeviceSettingsCoordinator* coordinator) {
    if (isIn(ProductSet::kNarrowBandMarivo, productId)) handleMarivoSettings(productId, coordinator);
    if (isIn(ProductSet::kOrrin, productId)) handleOrrinSettings(productId, coordinator);
}
