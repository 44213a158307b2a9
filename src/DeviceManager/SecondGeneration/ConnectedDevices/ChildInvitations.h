#pragma once

#include "Base/SerialQueue.h"
#include "DeviceManager/SecondGeneration/ConnectedDevices/WQConnectedDeviceAddress.h"
#include "DeviceManager/SecondGeneration/Session/WQSession.h"

#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <optional>

/// The devices that a base reports behind itself, from then until they leave. A headset that has just been
/// switched on may need many seconds before it answers. So each is invited to a WQ session until it has sent
/// its metadata, every 2 seconds for a minute and then once a minute, and only then it is announced.
/// Invitations take no turn of the session, so they hold nobody up.
///
/// Each host command has an object of its own, because each device object decodes every report. Those of one
/// device share their invitations. Any thread may use it.
class ChildInvitations {
public:
    /// The host command owns this object, and destroys it before its WQ session.
    explicit ChildInvitations(BaseHostCommand2& host);
    /// Waits for an invitation that is being written.
    ~ChildInvitations();

    /// Invites the device, and announces it once it has answered.
    void expect(const WQConnectedDeviceAddress& address);
    /// The same for a device that the base has just reported by itself. Its first minute begins anew.
    void arrived(const WQConnectedDeviceAddress& address);
    /// Forgets the device and those behind it.
    void drop(const WQAddress& address);
    /// Returns what the device can do, or nothing as long as it has not answered.
    std::optional<WQCapabilities> idsOf(const WQAddress& address) const;
    /// Whether the device answers. It waits only for one that was first invited less than half a second ago,
    /// or not yet.
    bool answers(const WQAddress& address);
    /// Invites nobody any more, and waits for nothing.
    void end();

private:
    using Route = WQSession::Route;
    struct Child {
        std::optional<WQConnectedDeviceAddress> toAnnounce;
        std::optional<WQCapabilities> ids; ///< those of its last answer, also while it is reported again
        bool isAwaited() const { return toAnnounce || !ids; }
    };
    class Unanswered;

    void answered(const Route& route, const std::optional<WQCapabilities>& ids);
    void inviteSoon();
    void inviteAll();

    BaseHostCommand2& m_host;
    const std::shared_ptr<Unanswered> m_unanswered;

    mutable std::mutex m_mutex; ///< guards what follows
    std::condition_variable m_changed;
    std::map<Route, Child> m_children;
    bool m_hasNew = false;
    bool m_isInviting = false;
    bool m_isEnding = false;
    std::unique_ptr<Platform::SerialQueue> m_worker; ///< null until the first invitation
};
