#pragma once

#include "Plugins/Softphones/Bramble/CallBridge.h"

#include <memory>
#include <thread>

namespace Jabber {

/// The plug-in inside Jabber, from `initialize` to `uninitialize`. Jabber's callbacks only queue events; one
/// worker handles them, and the host's requests, in the order of their arrival.
class CVXBramble {
public:
    /// Returns 0 on success, also when the plug-in runs already. Returns -1 on failure, and then leaves
    /// nothing running or registered. Neither this nor `uninitialize` throws; one thread at a time calls
    /// them, and not from a callback.
    static int initialize(accessoryAPIEntryPoint_t entryPoint) noexcept;
    /// Reports the remaining calls as ended. Afterwards the library has no thread, and may be unloaded.
    static void uninitialize() noexcept;

private:
    CVXBramble() = default;

    /// Returns null while the plug-in does not run.
    static std::shared_ptr<CVXBramble> getInstance();
    static Accessory_CallControlCallback_v1_0_t* callbacks();
    template <typename Work>
    static short withInstance(Work work) noexcept;
    /// A callback that adds the call to the list in `State`, unless that is JabberCallNone, and queues
    /// `Event`. With `OnlyWhenNew` it queues nothing for a call that was listed already.
    template <CVXJabberEventType Event, CVXJabberCallState State = JabberCallNone, bool OnlyWhenNew = false>
    static short onCall(Accessory_CallInfo_v1_0_t* info, Accessory_CallInfo_v1_0_t**, int);
    template <CVXJabberEventType Event>
    static short onMute();
    static short onActiveDeviceChanged(Accessory_AccessoryType, const char* device, const char*);

    bool initializeJabberPoints(accessoryAPIEntryPoint_t entryPoint);
    void unInitializeJabberPoints();
    void pluginThread();

    /// Keeps the object until `uninitialize`. A static owner would destroy it under its running worker when
    /// Jabber ends without that call.
    std::shared_ptr<CVXBramble> m_self;
    JabberClient m_jabber;
    const std::shared_ptr<CVXJabberTesselProxy> m_host = CVXJabberTesselProxy::getInstance();
    CVXJabberTesselProxy::EventQueue m_events;
    CallBridge m_bridge{m_jabber, *m_host, m_events};
    bool m_isRegistered = false;
    std::thread m_worker;
};

} // namespace Jabber
