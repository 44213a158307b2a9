#include "DeviceManager/SecondGeneration/ConnectedDevices/ChildInvitations.h"

#include "Api/Devices/IDevice.h"
#include "DeviceManager/Common/SharedByDevice.h"
#include "DeviceManager/SecondGeneration/HostCommand/BaseHostCommand2.h"
#include "Portico/Clock.h"

#include <algorithm>
#include <chrono>
#include <utility>
#include <vector>

using namespace std::chrono_literals;

namespace {

constexpr Platform::Duration kInterval = 2s;
/// Who has not answered for so long is invited more rarely.
constexpr Platform::Duration kEagerTime = 1min;
constexpr Platform::Duration kRareInterval = 1min;
constexpr Platform::Duration kTimeToAnswer = 500ms;

} // namespace

/// When the devices that have not answered were invited, by whichever object of the attached device.
class ChildInvitations::Unanswered {
public:
    /// Whether it is time for an invitation, which the caller then sends.
    bool takeInvitation(const Route& route) {
        const Platform::TimePoint now = Platform::now();
        const std::lock_guard lock(m_mutex);
        const auto [invited, isFirst] = m_invited.try_emplace(route, Times{now, now});
        auto& [first, last] = invited->second;
        const Platform::Duration interval = now - first < kEagerTime ? kInterval : kRareInterval;
        // The objects do not wake at the same moment.
        if (!isFirst && now - last < interval - kInterval / 2) return false;
        last = now;
        return true;
    }

    Platform::Duration timeLeft(const Route& route) const {
        const std::lock_guard lock(m_mutex);
        const auto invited = m_invited.find(route);
        if (invited == m_invited.end()) return kTimeToAnswer;
        return std::max<Platform::Duration>(invited->second.first + kTimeToAnswer - Platform::now(), 0s);
    }

    void forget(const Route& route) {
        const std::lock_guard lock(m_mutex);
        m_invited.erase(route);
    }

    /// To be called by each object that decodes the report of the device.
    void beginAnew(const Route& route) {
        const std::lock_guard lock(m_mutex);
        const auto invited = m_invited.find(route);
        if (invited != m_invited.end() && Platform::now() - invited->second.first > kInterval)
            m_invited.erase(invited);
    }

private:
    struct Times {
        Platform::TimePoint first, last;
    };
    mutable std::mutex m_mutex; ///< nothing else is locked under it
    std::map<Route, Times> m_invited;
};

ChildInvitations::ChildInvitations(BaseHostCommand2& host)
    : m_host(host), m_unanswered(sharedByDevice<Unanswered>(host.wqSettings().device())) {
    host.wqSettings().setChildHandler(
        [this](const Route& route, const std::optional<WQCapabilities>& ids) { answered(route, ids); });
}

ChildInvitations::~ChildInvitations() {
    end();
}

void ChildInvitations::expect(const WQConnectedDeviceAddress& address) {
    const std::lock_guard lock(m_mutex);
    m_children[address.route()->getAddress()].toAnnounce.emplace(address);
    inviteSoon();
}

void ChildInvitations::arrived(const WQConnectedDeviceAddress& address) {
    m_unanswered->beginAnew(address.route()->getAddress());
    expect(address);
}

void ChildInvitations::drop(const WQAddress& address) {
    const std::lock_guard lock(m_mutex);
    std::erase_if(m_children, [&](const auto& child) {
        const WQType1Address route(child.first);
        if (!address.contains(&route)) return false;
        m_unanswered->forget(child.first);
        return true;
    });
}

std::optional<WQCapabilities> ChildInvitations::idsOf(const WQAddress& address) const {
    const std::lock_guard lock(m_mutex);
    const auto child = m_children.find(address.getAddress());
    return child == m_children.end() ? std::nullopt : child->second.ids;
}

bool ChildInvitations::answers(const WQAddress& address) {
    const Route route = address.getAddress();
    std::unique_lock lock(m_mutex);
    if (m_children.try_emplace(route).second) inviteSoon();
    const auto hasAnswered = [&] {
        const auto child = m_children.find(route);
        return child != m_children.end() && child->second.ids;
    };
    if (Platform::waitFor(m_changed, lock, m_unanswered->timeLeft(route), hasAnswered)) return true;
    // The base has not reported it to this object, which may not even hear of its end.
    std::erase_if(m_children, [&](const auto& child) {
        return child.first == route && !child.second.toAnnounce && !child.second.ids;
    });
    return false;
}

void ChildInvitations::end() {
    const std::lock_guard lock(m_mutex);
    m_isEnding = true;
    m_changed.notify_all();
}

/// Runs on the report thread. A device that refuses gives no ids, and is not invited again.
void ChildInvitations::answered(const Route& route, const std::optional<WQCapabilities>& ids) {
    m_unanswered->forget(route);
    std::unique_lock lock(m_mutex);
    const auto child = m_children.find(route);
    if (child == m_children.end() || !child->second.isAwaited()) return;
    const auto toAnnounce = std::exchange(child->second.toAnnounce, std::nullopt);
    if (ids) {
        child->second.ids = ids;
    } else {
        LOG_ERROR(" WQHostVersionNegotiation respose error");
        m_children.erase(child);
    }
    lock.unlock();
    m_changed.notify_all();
    if (ids && toAnnounce) m_host.announce(*toAnnounce, true);
}

void ChildInvitations::inviteSoon() {
    m_hasNew = true;
    m_changed.notify_all();
    if (std::exchange(m_isInviting, true)) return;
    if (!m_worker) m_worker = std::make_unique<Platform::SerialQueue>("Invitations");
    m_worker->post([this] { inviteAll(); });
}

/// Runs as long as somebody has not answered.
void ChildInvitations::inviteAll() {
    const WQSession& session = m_host.wqSettings();
    std::unique_lock lock(m_mutex);
    for (;;) {
        std::vector<Route> silent;
        for (const auto& [route, child] : m_children)
            if (child.isAwaited()) silent.push_back(route);
        m_isInviting = !silent.empty() && !m_isEnding;
        if (!m_isInviting) return;
        m_hasNew = false;
        lock.unlock();
        for (const Route& route : silent)
            if (session.device()->isAttached() && m_unanswered->takeInvitation(route)) session.invite(route);
        lock.lock();
        Platform::waitFor(m_changed, lock, kInterval, [this] { return m_hasNew || m_isEnding; });
    }
}
