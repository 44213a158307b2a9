// The WQ packets of a second-generation device that become events.

#include "Api/Devices/DeviceTest.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceExt.h"
#include "Base/TypeConverter.h"
#include "DeviceManager/Common/HeadsetStateEvent.h"
#include "DeviceManager/SecondGeneration/ConnectedDevices/WQConnectedDevice.h"
#include "DeviceManager/SecondGeneration/Events/BaseDeviceEvents2.h"
#include "DeviceManager/SecondGeneration/HostCommand/BaseHostCommand2.h"
#include "DeviceManager/SecondGeneration/Settings/WQCodings.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <string>
#include <tuple>
#include <vector>

namespace {

using Bytes = std::vector<uint8_t>;

constexpr uint16_t kQuellGUID = 0x0A1E;
constexpr uint16_t kBattery = 0x0A1A;
constexpr uint16_t kCallStatus = 0x0E22;
constexpr uint16_t kFeatureLock = 0x0F12;

/// The events that only a present headset sends.
constexpr uint16_t kHeadsetEvents[] = {0x0200, 0x040A, 0x0816, 0x0A1C};
/// The settings that only a present headset knows: its wearing state and its battery.
constexpr uint16_t kHeadsetSettings[] = {0x0202, kBattery};

/// The events that only tell that a setting has changed. Most have the id under which it is written, which is
/// 0 for a setting that has none.
constexpr uint16_t kSettingEvents[] = {
#define SETTING(id, ID, name, group, Type, code, ...) code,
#include "Api/Settings/DeviceSettingList.inc"
    0x0800, 0x0A08, 0x0A12, 0x0A16, 0x0F02, 0x0F04, 0x0F06,
};

/// Returns the elements from `first` on, or nothing when one is missing or of another type.
template <typename... Types>
std::optional<std::tuple<Types...>> elementsOf(const WQPacket& packet, int first) {
    int index = first;
    if (!(WQConvert::find<Types>(packet.getPayloadElement(index++)) && ...)) return std::nullopt;
    index = first;
    const auto next = [&] { return packet.getPayloadElement(index++); };
    return std::tuple<Types...>{WQConvert::get<Types>(next())...}; // the braces keep the order
}

float measure(int16_t value) {
    return value / 256.0f;
}

MobileCallState ConvertCallStatusToMobileCallState(uint8_t status) {
    constexpr MobileCallState kStates[] = {MOBILE_CALL_STATE_IDLE, MOBILE_CALL_STATE_ONCALL,
                                           MOBILE_CALL_STATE_INCOMING, MOBILE_CALL_STATE_OUTGOING};
    return status < std::size(kStates) ? kStates[status] : MOBILE_CALL_STATE_IDLE;
}

} // namespace

/// One packet. The parameters of each step are the packet's elements after its id, and a packet that lacks
/// one of them is ignored. The event of a device behind the attached one goes to that child's listeners,
/// unless the step says otherwise.
class BaseDeviceEvents2::WQEvents {
public:
    WQEvents(BaseDeviceEvents2& events, const WQPacket& packet)
        : m_events(events), m_host(events.m_hostCommand), m_packet(packet),
          m_isRoot(WQSession::IsPacketFromRootAddress(packet)) {}

    void dispatchEvent();

    template <typename... Types>
    void run(void (WQEvents::*step)(Types...)) {
        if (const auto values = elementsOf<std::decay_t<Types>...>(m_packet, 1))
            std::apply([&](const auto&... each) { (this->*step)(each...); }, *values);
    }

    // ---- Answers that are events too

    void featureLock(const std::vector<uint16_t>& ids) {
        BaseEventArgs args{.length = kFeatureLockCount, .type = BASE_EVENT_TYPE_FEATURE_LOCK};
        std::copy_n(ids.begin(), std::min(ids.size(), std::size(args.featureLock)), args.featureLock);
        if (m_isRoot)
            m_events.m_baseEvents.fire(&IBaseEventsCallback::onBaseEventReceived, args);
        else if (const auto device = child())
            device->getConnectedDeviceEvents().fire(&IConnectedDeviceCallback::onBaseEventReceived, args);
    }

    void serialNumber(const Bytes& bytes) {
        BaseEventArgs args{.length = sizeof args.serialNumber, .type = BASE_EVENT_TYPE_SERIAL_NUMBER};
        if (bytes.size() <= sizeof args.serialNumber) std::ranges::copy(bytes, args.serialNumber);
        m_events.m_baseEvents.fire(&IBaseEventsCallback::onBaseEventReceived, args);
    }

    void charging(uint8_t, uint8_t, bool isCharging) {
        if (!m_isRoot)
            m_events.m_range->chargingReported(isCharging ? BT_CHARGING_STATUS_CONNECTED_AND_FAST_CHARGING
                                                          : BT_CHARGING_STATUS_CONNECTED_NOT_CHARGING);
    }

    void HandleHeadsetCallStatus(uint16_t ports);

private:
    template <auto Step>
    void call() {
        run(Step);
    }

    // ---- The headset

    /// The attached device's listeners hear of a child's state too.
    void wearingState(bool worn) {
        const HeadsetStateEventArgs args{.state = worn ? HEADSET_STATE_DON : HEADSET_STATE_DOFF};
        if (!m_isRoot) fireAtChild(args);
        fireAtRoot(args);
    }

    /// Devices send 0 for far, 1 for near and 2 for unknown. In the event, 0 is unknown and 2 is far.
    void proximity(uint8_t, uint8_t, uint8_t value) {
        fireAtRoot({.state = HEADSET_STATE_PROXIMITY, .proximity = value <= 2 ? 2 - value : value});
    }

    void connector(bool connected) {
        if (m_isRoot)
            fireAtRoot(withPath(connected ? HEADSET_STATE_QD_CONNECTED : HEADSET_STATE_QD_DISCONNECTED));
    }

    void muteAlert(uint8_t modeNumber, uint8_t parameterNumber) {
        MuteAlertMode mode{};
        MuteAlertParameter parameter{};
        if (!IntToEnum(modeNumber, mode) || !IntToEnum(parameterNumber, parameter)) return;
        const bool isVisible =
            mode == MUTE_ALERT_MODE_VOICE_ACTIVATED && parameter != MUTE_ALERT_PARAMETER_AUDIBLE;
        const HeadsetStateEventArgs args{.state = isVisible ? HEADSET_STATE_MUTE_ALERT_ENABLED
                                                            : HEADSET_STATE_MUTE_ALERT_DISABLED};
        m_isRoot ? fireAtRoot(args) : fireAtChild(args);
        HandleWQSettingsEventNotification();
    }

    void voiceOrSilence(uint8_t number) {
        VoiceSilenceDetectionMode mode{};
        if (!IntToEnum(number, mode) || mode == VOICE_SILENCE_DETECTION_MODE_0) return;
        const HeadsetState state = mode == VOICE_SILENCE_DETECTION_MODE_1 ? HEADSET_STATE_VOICE_MUTE_ALERT
                                                                          : HEADSET_STATE_SILENCE_DETECTED;
        m_isRoot ? fireAtRoot(withPath(state)) : fireAtChild({.state = state});
    }

    void battery(uint8_t level, uint8_t count, bool isCharging, uint16_t minutes) {
        charging(level, count, isCharging);
        HeadsetStateEventArgs args{.state = HEADSET_STATE_BATTERY_INFO};
        WQAccessors::BatteryInfo::decode(level, count, isCharging, minutes, &args.batteryStatus,
                                         &args.remainingTime, &args.chargingStatus, nullptr, &args.levelIndex,
                                         &args.levelCount);
        if (m_isRoot) return fireAtRoot(args);
        // A child's listeners may ask it questions, which fail on the report thread. So the worker fires the
        // event.
        if (const auto device = child())
            m_events.runLater([device, args] {
                device->getConnectedDeviceEvents().fire(&IConnectedDeviceCallback::onHeadsetStateChanged,
                                                        args);
            });
    }

    void transmitAudio(bool on) {
        m_events.fireBase(on ? BASE_EVENT_TYPE_TX_AUDIO_ON : BASE_EVENT_TYPE_TX_AUDIO_OFF);
        LOG_INFO("Transmit audio state event received");
    }

    void receiveAudio(bool on) {
        m_events.fireBase(on ? BASE_EVENT_TYPE_RX_AUDIO_ON : BASE_EVENT_TYPE_RX_AUDIO_OFF);
        LOG_INFO("Receive audio state event received");
    }

    // ---- Measurements, which go to the attached device's listeners, whichever device has taken them

    void acousticIncident(int16_t gain, uint16_t threshold, uint16_t limiters, uint32_t duration,
                          int16_t before, int16_t after) {
        m_events.m_audioIntelligence.fire(
            &IAudioIntelligenceEventsCallback::onAALAcousticIncidentReportRecieved,
            AALAcousticIncidentReportEventArgs{measure(gain), threshold, limiters, duration, measure(before),
                                               measure(after)});
    }

    void exposure(uint32_t period, uint32_t duration, int16_t threshold, int16_t before, int16_t after) {
        m_events.m_audioIntelligence.fire(
            &IAudioIntelligenceEventsCallback::onAALTWAReportRecieved,
            AALTWAReportEventArgs{period, duration, measure(threshold), measure(before), measure(after)});
    }

    void conversationDynamics(uint16_t a, uint16_t b, uint16_t c, uint16_t d) {
        ConversationDynamicsReportEventArgs args{.counters = {a, b, c, d}};
        int index = 1 + std::size(args.counters);
        for (float& value : args.measures) {
            const auto element = elementsOf<int16_t>(m_packet, index++);
            if (!element) return;
            value = measure(std::get<0>(*element));
        }
        m_events.m_audioIntelligence.fire(
            &IAudioIntelligenceEventsCallback::onConversationDynamicsReportRecieved, args);
    }

    void linkQuality(uint8_t version, uint16_t period, int16_t rssi, uint16_t lfom, const Bytes& raw) {
        m_events.fireLinkQuality({version, static_cast<float>(rssi), period, lfom}, raw.data(), raw.size());
    }

    // ---- Devices behind the attached one

    template <bool Connected>
    void HandleWQConnectedDisconnectedDeviceEvents(uint8_t port) {
        if (DeviceTest::IsConnectedDeviceSupport(m_events.m_device->getProductID())) return;
        m_host.headsetMayHaveChanged();
        const std::shared_ptr<WQAddress> route = behind(port);
        if (!route || WQAddress::ignorableAddress(route->getAddress())) return;
        const WQConnectedDeviceAddress address(&m_host, m_events.m_device, route.get(), sender().get(), port);
        if (Connected) return m_host.children().arrived(address);
        endMobileCallBehind(*route);
        m_host.children().drop(*route);
        m_host.announce(address, false);
    }

    /// A phone that has left cannot report the end of its call, so it is reported here.
    void endMobileCallBehind(const WQAddress& route) {
        const WQSession::Target phone = m_host.mobilePhone();
        if (!phone || !route.contains(phone->address.get()) || !m_host.getMobilePresenceNotificationSent())
            return;
        m_host.setMobilePresenceNotificationSent(false);
        m_events.m_mobilePresence.fire(&IMobilePresenceEventsCallback::onPresenceChanged,
                                       MobilePresenceEventArgs{.state = MOBILE_CALL_STATE_IDLE});
    }

    void HandleWQSettingsEventNotification() {
        ConnectedDeviceSettingsChangedEventArgs args;
        m_events.devicePath().copy(args.devicePath, std::size(args.devicePath) - 1);
        if (m_isRoot) {
            args.productId = static_cast<uint16_t>(m_events.m_device->getProductID());
            if (IDeviceExtInternal* const extension = m_host.extension())
                extension->ConnectedDeviceSettingsChanged(args);
        } else if (const auto device = child()) {
            args.productId = device->knownProductID();
            device->getConnectedDeviceEvents().fire(
                &IConnectedDeviceCallback::onConnectedDeviceSettingsChanged, args);
        }
    }

    std::shared_ptr<WQAddress> sender() const { return WQAddress::adjustAddress(m_packet.getAddress()); }
    std::shared_ptr<WQConnectedDevice> child() const { return WQConnectedDevice::find(m_host, *sender()); }

    /// Returns the route to the device on this port of the sender, or null when there can be none.
    std::shared_ptr<WQAddress> behind(uint8_t port) const {
        Bytes route;
        if (!WQAddress::adjustAddressWithPort(m_packet.getAddress()->getAddress(), port, route))
            return nullptr;
        return std::make_shared<WQType1Address>(route);
    }

    bool IsMobilePhoneWQAddress(uint8_t port) const {
        const std::shared_ptr<WQAddress> route = behind(port);
        const bool isPhone = route && m_host.isMobileWQAddress(route);
        LOG_DEBUG("isMobileWQAddress returned : %d", isPhone);
        return isPhone;
    }

    HeadsetStateEventArgs withPath(HeadsetState state) const {
        return makeHeadsetStateEventArgs(state, m_events.devicePath(), {});
    }
    void fireAtRoot(const HeadsetStateEventArgs& args) {
        m_events.m_deviceEventsExt.fire(&IDeviceEventsExtCallback::onHeadsetStateChanged, args);
    }
    void fireAtChild(const HeadsetStateEventArgs& args) {
        if (const auto device = child())
            device->getConnectedDeviceEvents().fire(&IConnectedDeviceCallback::onHeadsetStateChanged, args);
    }

    BaseDeviceEvents2& m_events;
    BaseHostCommand2& m_host;
    const WQPacket& m_packet;
    const bool m_isRoot;
};

void BaseDeviceEvents2::WQEvents::dispatchEvent() {
    using E = WQEvents;
    // clang-format off
    static constexpr std::pair<uint16_t, void (E::*)()> kEvents[] = {
        {0x0200,      &E::call<&E::wearingState>},
        {0x040A,      &E::call<&E::muteAlert>},
        {0x0806,      &E::call<&E::proximity>},
        {0x0816,      &E::call<&E::voiceOrSilence>},
        {0x0A1C,      &E::call<&E::battery>},
        {0x0C00,      &E::call<&E::HandleWQConnectedDisconnectedDeviceEvents<true>>},
        {0x0C02,      &E::call<&E::HandleWQConnectedDisconnectedDeviceEvents<false>>},
        {0x0E03,      &E::call<&E::transmitAudio>},
        {0x0E05,      &E::call<&E::receiveAudio>},
        {0x0E09,      &E::call<&E::connector>},
        {kCallStatus, &E::call<&E::HandleHeadsetCallStatus>},
        {0x0F05,      &E::call<&E::acousticIncident>},
        {0x0F0B,      &E::call<&E::exposure>},
        {0x0F11,      &E::call<&E::conversationDynamics>},
        {0x0F50,      &E::call<&E::linkQuality>},
    };
    // clang-format on
    const uint16_t id = m_packet.getId();
    for (const auto& [event, step] : kEvents)
        if (event == id) return (this->*step)();
    if (id != 0 && std::ranges::count(kSettingEvents, id) != 0) HandleWQSettingsEventNotification();
}

/// Each port has four elements: its number, its call status, the caller id and a second text.
void BaseDeviceEvents2::WQEvents::HandleHeadsetCallStatus(uint16_t ports) {
    constexpr uint8_t kNoStatus = 255;
    if (ports != 2) {
        LOG_INFO("HandleHeadsetCallStatus: %s", ports < 2 ? "No ports or Only one port" : "Num ports > 2");
        return;
    }
    auto mobile = elementsOf<uint8_t, uint8_t, std::string>(m_packet, 2);
    auto other = elementsOf<uint8_t, uint8_t, std::string>(m_packet, 6);
    if (!mobile || !other) return;
    if (!IsMobilePhoneWQAddress(std::get<0>(*mobile))) {
        std::swap(mobile, other);
        if (!IsMobilePhoneWQAddress(std::get<0>(*mobile))) return;
    }
    const auto& [port, status, callerIdBytes] = *mobile;
    if (status == kNoStatus || std::get<1>(*other) != 0) return;
    if (status == 0 && !m_host.getMobilePresenceNotificationSent()) return;

    const std::wstring callerIdText = WQAccessors::deviceText(callerIdBytes);
    const std::string callerId = utf8(callerIdText);
    m_host.setCallerId(callerIdText.c_str());
    MobilePresenceEventArgs args{.state = ConvertCallStatusToMobileCallState(status)};
    if (callerId.size() < std::size(args.callerId)) callerId.copy(args.callerId, callerId.size());
    m_host.setMobilePresenceNotificationSent(status != 0);
    m_events.m_mobilePresence.fire(&IMobilePresenceEventsCallback::onPresenceChanged, args);
}

DMResult BaseDeviceEvents2::packetReceived(const std::vector<uint8_t>& bytes) {
    WQPacket packet;
    wq_deque stream(bytes.begin(), bytes.end());
    if (packet.deserialize(stream) != WQPacket::kRead) return DM_RESULT_SUCCESS;
    WQEvents events(*this, packet);
    if (packet.getMessageType() == WQ_EVENT) {
        if (std::ranges::count(kHeadsetEvents, packet.getId()) != 0) headsetHeard();
        events.dispatchEvent();
        return DM_RESULT_SUCCESS;
    }
    const uint16_t setting = packet.getMessageType() == WQ_SETTING_SUCCESS ? packet.getId() : 0;
    // This event is fired before the session gets the answer, so that it has come when the exchange returns.
    if (setting == kFeatureLock) events.run(&WQEvents::featureLock);
    m_hostCommand.setWQData(CUSTOM_DATA_WQ_RECEIVED, bytes.data(), static_cast<int32_t>(bytes.size()));
    if (setting == kQuellGUID) events.run(&WQEvents::serialNumber);
    if (setting == kBattery) events.run(&WQEvents::charging);
    if (setting == kCallStatus) events.run(&WQEvents::HandleHeadsetCallStatus);
    if (std::ranges::count(kHeadsetSettings, setting) != 0) headsetHeard();
    return DM_RESULT_SUCCESS;
}
