#include "Plugins/Services/Foxglove/CDeviceContainer.h"

#include "Api/Devices/IATDCommand.h"
#include "Api/Devices/IDeviceSettingsExt.h"
#include "Api/Devices/IHostCommandExt.h"
#include "Api/Devices/InterfaceOf.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"

#include <algorithm>
#include <bit>
#include <chrono>
#include <span>
#include <vector>

namespace {

using namespace std::chrono_literals;

// clang-format off
constexpr const char* kHeadsetButtons[] = {
    "Unknown", "VolumeUp", "VolumeDown", "VolumeUpHeld", "VolumeDownHeld", "Mute", "MuteHeld", "Talk", "Audio", "Play",
    "Pause", "Next", "Previous", "FastForward", "Rewind", "Stop", "Flash", "Smart", "OffHook", "OnHook", "Key0", "Key1",
    "Key2", "Key3", "Key4", "Key5", "Key6", "Key7", "Key8", "Key9", "KeyStar", "KeyPound", "Speaker", "Reject",
};
constexpr const char* kHeadsetStates[] = {
    "Unknown", "MonoOn", "MonoOff", "StereoOn", "StereoOff", "MuteOn", "MuteOff", "BatteryLevel", "InRange", "OutRange",
    "Docked", "Undocked", "InConference", "Don", "Doff", "SerialNumber", "Near", "Far", "DockedCharging",
    "ProximityUnknown", "ProximityEnabled", "ProximityDisabled", "ProductName", "AAL Incident Report", "AAL TWA Report",
    "Conversation dynamics", "Production number is changed", "Production build is changed",
    "Production part number is changed", "Headset is connected", "Headset is disconnected", "Headset is connected",
    "Headset is disconnected",
};
constexpr const char* kBaseButtons[] = {
    "Unknown", "PSTNTalk", "VoipTalk", "Subscribe", "PSTNTalkHeld", "VoipTalkHeld", "SubscribeHeld",
    "PSTNTalkAndSubscribeHeld", "PSTNTalkAndVoipTalkHeld", "MakeCall", "MobileTalk", "TalkHeld",
    "PSTNTalkAndMobileTalkHeld", "VoipTalkAndMobileTalkHeld", "DialPad", "MakeCallFromCallLog",
};
constexpr const char* kBaseStates[] = {
    "Unknown", "PSTNLinkEstablished", "PSTNLinkDown", "VoipLinkEstablished", "VoipLinkDown", "AudioMixer",
    "RFLinkWideBand", "RFLinkNarrowBand", "MobileLinkEstablished", "MobleLinkDown", "InterfaceStateChanged",
    "AudioLocationChanged", "SerialNumber",
};
/// The caller id follows where a text ends in "= ".
constexpr const char* kATDStates[] = {
    "MobileCallEnded, CallerId = ", "MobileIncoming, CallerId = ", "MobileOutgoing, MobileCallerId = ",
    "MobileOnCall, CallerId = ", "PSTNIncomingCallRingOn", "PSTNIncomingCallRingOff", "DeskphoneHeadset",
    "MobileCallerId, CallerId = ",
};
// clang-format on

struct Kind {
    EventLogType type;
    const char* name;
    std::span<const char* const> values;
};
// clang-format off
constexpr Kind kKinds[] = {
    {EVENT_HEADSET_STATE,  "HeadsetStateChange",   kHeadsetStates},
    {EVENT_HEADSET_BUTTON, "HeadsetButtonPressed", kHeadsetButtons},
    {EVENT_BASE_STATE,     "BaseStateChange",      kBaseStates},
    {EVENT_BASE_BUTTON,    "BaseButtonPressed",    kBaseButtons},
    {EVENT_ATD_STATE,      "ATDStateChange",       kATDStates},
};
// clang-format on

/// The most events that one queue keeps, whatever the client asks for, because the client may never poll.
constexpr size_t kMostKept = 4096;

size_t queueIndex(EventLogType type) {
    return std::countr_zero(static_cast<unsigned>(type));
}

} // namespace

class CDeviceContainer::CDeviceEvent : public ITextSerializable {
public:
    CDeviceEvent(const Kind& kind, int value, std::string valueText, int order)
        : m_kind(kind), m_value(value), m_valueText(std::move(valueText)), m_order(order) {}

    void serialize(CJSONSerializer& serializer) const override {
        serializer.addValue("Event_Log_Type_Name", m_kind.name);
        serializer.addValue("Event_Log_Type_Id", static_cast<int>(m_kind.type));
        serializer.addValue("Event_Name", m_valueText);
        serializer.addValue("Event_Id", m_value);
        serializer.addValue("Age", m_age);
        serializer.addValue("Order", m_order);
    }

    int getOrder() const { return m_order; }
    /// Stores the event's age in milliseconds for the client, and returns it.
    int setAge(Platform::TimePoint now) {
        m_age = static_cast<int>((now - m_time) / 1ms);
        return m_age;
    }

private:
    const Kind& m_kind;
    const int m_value;
    const std::string m_valueText;
    const Platform::TimePoint m_time = Platform::now();
    int m_age = -1;
    const int m_order;
};

CDeviceContainer::CDeviceContainer(std::function<DevicePtr()> findDevice)
    : m_findDevice(std::move(findDevice)) {}

CDeviceContainer::~CDeviceContainer() {
    detach();
}

void CDeviceContainer::attach() {
    FUNCLOG;
    detach();
    {
        const std::lock_guard attaching(m_attachMutex);
        const Source source = findSource();
        {
            const std::lock_guard lock(m_mutex);
            m_source = source;
        }
        if (source.listener) source.listener->registerCallback(this);
    }
    const int result = registerForProximity(m_proximity);
    if (result != DM_RESULT_SUCCESS && result != DM_RESULT_NOT_SUPPORTED)
        LOG_ERROR("Failed to register for proximity events. Returned error code: %d", result);
}

void CDeviceContainer::detach() {
    const std::lock_guard attaching(m_attachMutex);
    Source source;
    {
        const std::lock_guard lock(m_mutex);
        std::swap(source, m_source);
    }
    if (source.listener) source.listener->unregisterCallback(this);
}

CDeviceContainer::Source CDeviceContainer::findSource() const {
    Source source;
    if (const DevicePtr device = m_findDevice()) {
        IDeviceListener* listener = nullptr;
        device->getDeviceListener(&listener);
        if (listener) source.listener = {device, listener};
    }
    if (const DevicePtr device = m_findDevice()) {
        IHostCommand* command = nullptr;
        device->getHostCommand(&command);
        if (command) source.command = {device, command};
    }
    return source;
}

void CDeviceContainer::onHeadsetButtonPressed(const DeviceListenerEventArgs& args) {
    buffer(EVENT_HEADSET_BUTTON, args.headsetButton);
}

void CDeviceContainer::onHeadsetStateChanged(const DeviceListenerEventArgs& args) {
    switch (args.headsetStateChange) {
    case HS_STATE_CHANGE_IN_RANGE:
        // This thread brings the device's answers, so it cannot wait for one.
        m_requests.post([this] { registerForProximity(m_proximity); });
        break;
    case HS_STATE_CHANGE_PROXIMITY_ENABLED:
        m_proximity = true;
        break;
    case HS_STATE_CHANGE_PROXIMITY_DISABLED:
        m_proximity = false;
        break;
    default:
        break;
    }
    buffer(EVENT_HEADSET_STATE, args.headsetStateChange);
}

void CDeviceContainer::onBaseButtonPressed(const DeviceListenerEventArgs& args) {
    buffer(EVENT_BASE_BUTTON, args.baseButton);
}

void CDeviceContainer::onBaseStateChanged(const DeviceListenerEventArgs& args) {
    buffer(EVENT_BASE_STATE, args.baseStateChange);
}

void CDeviceContainer::onATDStateChanged(const DeviceListenerEventArgs& args) {
    buffer(EVENT_ATD_STATE, args.atdStateChange, GetATDCallerId());
}

void CDeviceContainer::buffer(EventLogType type, int value, const std::string& suffix) {
    const Kind& kind = *std::find_if(std::begin(kKinds), std::end(kKinds),
                                     [type](const Kind& each) { return each.type == type; });
    const bool isKnown = value >= 0 && static_cast<size_t>(value) < kind.values.size();
    std::string text = isKnown ? kind.values[value] : "Unknown";
    if (text.ends_with("= ")) text += suffix;

    const std::lock_guard lock(m_mutex);
    auto& events = m_queues[queueIndex(type)].events;
    events.push_back(std::make_shared<CDeviceEvent>(kind, value, std::move(text), m_order++));
    if (events.size() > kMostKept) events.pop_front();
}

ListTextSerializable CDeviceContainer::takeEvents(int mask) {
    const Platform::TimePoint now = Platform::now();
    std::vector<std::shared_ptr<CDeviceEvent>> taken;
    changeQueues(mask, [&](Queue& queue) {
        int count = 0;
        for (auto event = queue.events.rbegin(); event != queue.events.rend() && count < queue.maxCount;
             ++event) {
            // A negative time to live means that events never expire.
            if ((*event)->setAge(now) > queue.timeToLive && queue.timeToLive >= 0) break;
            taken.push_back(*event);
            ++count;
        }
        queue.events.clear();
    });
    std::sort(taken.begin(), taken.end(),
              [](const auto& a, const auto& b) { return a->getOrder() > b->getOrder(); });
    return {taken.begin(), taken.end()};
}

void CDeviceContainer::updateEventTTL(int mask, int milliseconds) {
    changeQueues(mask, [=](Queue& queue) { queue.timeToLive = milliseconds; });
}

void CDeviceContainer::updateEventMaxCount(int mask, int count) {
    changeQueues(mask, [=](Queue& queue) { queue.maxCount = count; });
}

template <typename Change>
void CDeviceContainer::changeQueues(int mask, Change change) {
    const std::lock_guard lock(m_mutex);
    for (size_t i = 0; i < m_queues.size(); ++i) {
        if (mask >> i & 1) change(m_queues[i]);
    }
}

/// Returns null when the device's host command does not have this interface.
template <typename Interface>
std::shared_ptr<Interface> CDeviceContainer::hostCommand() {
    const std::lock_guard lock(m_mutex);
    return interfaceOf<Interface>(m_source.command);
}

int CDeviceContainer::registerForProximity(bool on) {
    const auto command = hostCommand<IHostCommandExt>();
    if (!command) return DM_RESULT_FAIL;
    if (const DMResult result = command->enableProximity(on)) return result;
    return command->getProximity();
}

int CDeviceContainer::registerForAudioIntelligence(bool on) {
    const auto command = hostCommand<IDeviceSettingsExt>();
    if (!command || command->setAcousticsReporting(ACOUSTICS_REPORT_TWA, on)) return DM_RESULT_FAIL;
    if (const DMResult result = command->setAcousticsReporting(ACOUSTICS_REPORT_INCIDENT, on)) return result;
    return command->setAcousticsReporting(ACOUSTICS_REPORT_CONVERSATION_DYNAMICS, on);
}

std::string CDeviceContainer::GetATDCallerId() {
    const auto command = hostCommand<IATDCommand>();
    const wchar_t* const callerId = command ? command->getCallerId() : nullptr;
    return callerId ? utf8(callerId) : "";
}
