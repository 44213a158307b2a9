#include "tools/virtual-headset/SecondGenerationDevice.h"

#include "tools/virtual-headset/SecondGenerationUsages.h"
#include "tools/virtual-headset/WqIds.h"

#include <algorithm>
#include <boost/locale/encoding_utf.hpp>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace VirtualWq {

namespace {

using namespace Usage;

constexpr uint16_t kOn = 1;     // of most output values, where 2 is off
constexpr uint16_t kMuteOn = 2; // of the mute value, where 1 is off
constexpr uint16_t kLinkUp = 2;

struct Meaning {
    uint8_t usage;
    uint8_t toldBy; ///< the input button that toggles when the feature of this usage changes
    const char* on;
    const char* off;
};

// clang-format off
constexpr Meaning kButtons[] = {
    {kRing,       0,            "it rings",                      "it stops ringing"},
    {kCallActive, 0,            "a call is active",              "the call is over"},
};
constexpr Meaning kSwitches[] = {
    {kVoipLine,   kVoipLine,    "the computer's line is open",   "the computer's line is closed"},
    {kPstnLine,   kPstnLine,    "the desk phone's line is open", "the desk phone's line is closed"},
    {kMobileLine, kMobileLine,  "the mobile line is open",       "the mobile line is closed"},
    {kVoipHold,   kHoldChanged, "the computer's line is held",   "the computer's line is resumed"},
    {kPstnHold,   kHoldChanged, "the desk phone's line is held", "the desk phone's line is resumed"},
    {kMobileHold, kHoldChanged, "the mobile line is held",       "the mobile line is resumed"},
};
// clang-format on

// The second byte of a report on the pipe.
constexpr uint8_t kSerialNumberRequest = 0xDE;
constexpr uint8_t kDisplayMessage = 0xFF;
constexpr uint8_t kNamePicked = 0x0F;

Bytes lowByteFirst(size_t value) {
    return {static_cast<uint8_t>(value), static_cast<uint8_t>(value >> 8)};
}

Bytes pipeReport(const Bytes& message) {
    Bytes report = join({{SecondGenerationPort::Pipe}, message});
    report.resize(WqResponder::kReportLength);
    return report;
}

} // namespace

SecondGenerationDevice::SecondGenerationDevice(PlayOptions options, Model model, Observer observer)
    : m_options(std::move(options)), m_model(std::move(model)), m_observer(std::move(observer)),
      m_worn(m_model.nodes.contains(kHeadsetAddress) ? kHeadsetAddress : kRoot),
      m_tuning(m_model.tuningVersions, m_options.say),
      m_port(m_model,
             {[this](HidSocketDevice::Request request, const Bytes& report) {
                  return m_observer.screen ? m_observer.screen(request, report) : HidSocketDevice::Done;
              },
              [this](uint8_t usage, uint16_t value) { takeOutput(usage, value); },
              [this](const Bytes& report) {
                  report[0] == SecondGenerationPort::Wq ? m_wq.take(report) : takePipe(report);
              },
              [this] { m_options.say("unplugged"); }},
             m_options.hasSpreadButtons, m_options.temper),
      m_wq([this](const Bytes& report) { m_port.send(report); }, m_options.say, m_observer.request) {
    m_description.productId = m_options.productId;
    m_description.versionNumber = m_model.versionNumber;
    m_description.locationId = static_cast<uint32_t>(::getpid()); // several can be plugged in at once
    m_description.product = m_model.product;
    m_description.serialNumber = "V0002";
    for (const auto& [address, node] : m_model.nodes)
        m_wq.add(address, node);
    if (!m_model.tuningVersions.empty())
        m_wq.addHook([this](const Packet& request) { return m_tuning.answer(request); });
    m_wq.addHook([this](const Packet& request) { return answerPhone(request); });
}

SecondGenerationDevice::~SecondGenerationDevice() {
    m_port.unplug();
}

void SecondGenerationDevice::plug() {
    unplug();
    m_signOns = 0;
    for (const Meaning& each : kSwitches)
        m_port.setFeature(each.usage, 0);
    m_port.setFeature(kAudioLink, 0);
    m_port.setFeature(kMute, 0);
    m_port.plug(m_options.socketPath, m_description);
    m_options.say("plugged in");
}

void SecondGenerationDevice::unplug() {
    m_port.unplug();
    m_wq.reset();
}

std::vector<PlayedDevice::Command> SecondGenerationDevice::commands() {
    std::vector<Command> all = {
        plain("talk", "press the call button", [this] { m_port.press(kTalk); }),
        plain("reject", "reject the call", [this] { m_port.press(kReject); }),
        plain("mute", "press the mute button", [this] { mute(); }),
        plain("hang", "leave all WQ packets unanswered",
              [this] { m_wq.addFault({.effect = Fault::Silent}); }),
        plain("recover", "answer them again", [this] { m_wq.clearFaults(); }),
    };
    const auto addIf = [&](bool hasPart, std::initializer_list<Command> more) {
        if (hasPart) all.insert(all.end(), more);
    };
    const auto ring = [this](const std::string& number) {
        setPhoneCall(Ringing, number);
        return true;
    };
    const auto key = [this](const std::string& word) { return word.size() == 1 && pressKey(word[0]); };
    const auto choose = [this](const std::string& name) {
        constexpr uint8_t kOneX = 2; // the display's number for the softphone whose call list this is
        pick(name, kOneX);
        return true;
    };
    // clang-format off
    addIf(!m_wq.value(Id::kBattery, m_worn).empty(), {battery([this](uint8_t level) { charge(level); })});
    addIf(!m_wq.value(Id::kWorn, m_worn).empty(), {
        plain("don",         "put the headset on",             [this] { wear(true); }),
        plain("doff",        "take it off",                    [this] { wear(false); })});
    addIf(m_worn != kRoot, {
        plain("dock",        "put the headset into its stand", [this] { dock(true); }),
        plain("undock",      "take it out",                    [this] { dock(false); }),
        plain("near",        "come near to the base",          [this] { approach(true); }),
        plain("far",         "walk away from it",              [this] { approach(false); }),
        plain("headset on",  "switch the headset on",          [this] { switchHeadset(true); }),
        plain("headset off", "switch it off",                  [this] { switchHeadset(false); })});
    addIf(m_model.nodes.contains(kPhoneAddress), {
        plain("phone on",    "connect the mobile phone",       [this] { switchPhone(true); }),
        plain("phone off",   "disconnect it",                  [this] { switchPhone(false); }),
        {"phone ring NUMBER", "let it be called",              ring},
        plain("phone end",   "end its call",                   [this] { setPhoneCall(Idle); })});
    addIf(m_model.hasDialPad, {
        {"key K",            "press a key: 0 to 9, *, # or +", key},
        {"pick NAME",        "choose a name on the display; talk then calls it", choose}});
    // clang-format on
    return all;
}

void SecondGenerationDevice::mute() {
    const bool isMuted = m_port.feature(kMute) == 0;
    m_port.press(kMute);
    setMuted(isMuted);
    m_options.say(isMuted ? "the microphone is muted" : "the microphone is open");
}

void SecondGenerationDevice::setMuted(bool isMuted) {
    if (m_port.setFeature(kMute, isMuted)) m_port.toggleInput(kMuteChanged);
}

void SecondGenerationDevice::dock(bool isDocked) {
    if (!m_port.setFeature(kUndocked, !isDocked)) return;
    m_port.toggleInput(kUndocked);
    sendBattery();
}

void SecondGenerationDevice::charge(uint8_t level) {
    m_charge = level;
    m_port.setFeature(kBatteryLevel, level);
    sendBattery();
    m_port.toggleInput(kBatteryLevel);
}

void SecondGenerationDevice::sendBattery() {
    constexpr uint8_t kLevels = 5;
    constexpr int kMinutesPerLevel = 120;
    const uint8_t level = m_charge;
    const bool isCharging = m_model.featureButtons.contains(kUndocked) && m_port.feature(kUndocked) == 0;
    const Bytes state =
        join({Bytes{level, kLevels, isCharging}, u16(static_cast<uint16_t>(level * kMinutesPerLevel)), {1}});
    m_wq.setValue(Id::kBattery, state, m_worn);
    tell(Id::kBatteryChanged, state);
}

void SecondGenerationDevice::wear(bool isWorn) {
    m_wq.setValue(Id::kWorn, {isWorn}, m_worn);
    tell(Id::kWornChanged, {isWorn});
}

void SecondGenerationDevice::approach(bool isNear) {
    const Bytes signal = isNear ? Bytes{2, 60, 1} : Bytes{2, 85, 0};
    m_wq.setValue(Id::kSignalStrength, signal, m_worn);
    tell(Id::kProximity, signal);
}

/// Sends an event of the headset, unless that is switched off.
void SecondGenerationDevice::tell(uint16_t event, const Bytes& elements) {
    if (m_wq.isReachable(m_worn)) m_wq.sendEvent(event, elements, m_worn);
}

void SecondGenerationDevice::switchHeadset(bool isOn) {
    if (m_wq.isReachable(kHeadsetAddress) == isOn) return;
    m_wq.connect(kHeadsetAddress, isOn);
    m_port.setInput(kInRange, isOn);
    if (m_port.setFeature(kPhoneConnected, m_wq.isReachable(kPhoneAddress)))
        m_port.toggleInput(kPhoneConnected);
}

void SecondGenerationDevice::switchPhone(bool isOn) {
    if (!isOn) setPhoneCall(Idle);
    m_wq.connect(kPhoneAddress, isOn);
    if (m_port.setFeature(kPhoneConnected, m_wq.isReachable(kPhoneAddress)))
        m_port.toggleInput(kPhoneConnected);
}

/// The headset tells the calls on its two ports: the one towards the base, and the phone's.
void SecondGenerationDevice::setPhoneCall(PhoneCall state, const std::string& number) {
    if (!m_wq.isReachable(kPhoneAddress)) return;
    const Bytes status = join({u16(2), Bytes{portOf(kHeadsetAddress), Idle}, text(""), text(""),
                               Bytes{portOf(kPhoneAddress), state}, text(number), text("")});
    m_wq.setValue(Id::kCallStatus, status, kHeadsetAddress);
    tell(Id::kCallStatus, status);
}

bool SecondGenerationDevice::pressKey(char key) {
    // The position of a key is its value in the report.
    const size_t value = std::string_view(" 1234567890*#    +").find(key);
    if (key == ' ' || value == std::string_view::npos) return false;
    m_port.press(kDialPad, static_cast<uint8_t>(value));
    return true;
}

void SecondGenerationDevice::pick(const std::string& name, uint8_t softphoneId) {
    constexpr size_t kUnitsInOneReport = 27;
    Bytes payload{softphoneId};
    for (const char16_t unit : boost::locale::conv::utf_to_utf<char16_t>(name).substr(0, kUnitsInOneReport))
        payload = join({payload, lowByteFirst(unit)});
    const Bytes length = lowByteFirst(payload.size());
    m_port.send(pipeReport(join({Bytes{kDisplayMessage, 1, kNamePicked, 1}, length, length, payload})));
}

void SecondGenerationDevice::takeOutput(uint8_t usage, uint16_t value) {
    const bool isOn = value == kOn;
    const auto button = std::ranges::find(kButtons, usage, &Meaning::usage);
    const auto line = std::ranges::find(kSwitches, usage, &Meaning::usage);
    if (button != std::end(kButtons)) {
        m_options.say(isOn ? button->on : button->off);
    } else if (line != std::end(kSwitches) && m_port.setFeature(usage, isOn)) {
        m_options.say(isOn ? line->on : line->off);
        const bool hasLink =
            m_port.feature(kVoipLine) || m_port.feature(kPstnLine) || m_port.feature(kMobileLine);
        if (m_port.setFeature(kAudioLink, hasLink ? kLinkUp : 0)) m_port.setInput(kAudioLink, hasLink);
        m_port.toggleInput(line->toldBy);
    } else if (usage == kMute && (value == kMuteOn) != (m_port.feature(kMute) != 0)) {
        setMuted(value == kMuteOn);
        m_options.say(value == kMuteOn ? "the product mutes the microphone"
                                       : "the product opens the microphone");
    } else if (usage == kSignOn) {
        countSignOn(isOn);
    } else if (usage == kAskVersions && isOn) {
        m_port.sendVersions();
    }
    if (m_observer.output) m_observer.output(usage, value);
}

/// Every user of the device signs on for itself.
void SecondGenerationDevice::countSignOn(bool isOn) {
    if (isOn && m_signOns++ == 0) {
        m_options.say("the product has signed on");
        m_port.setInput(kInRange, m_wq.isReachable(m_worn));
    }
    if (!isOn && m_signOns > 0 && --m_signOns == 0) m_options.say("the product has signed off");
}

void SecondGenerationDevice::takePipe(const Bytes& report) {
    if (numberAt(report, 1, 1) != kSerialNumberRequest) return;
    const auto id = static_cast<uint16_t>(numberAt(report, 2, 2));
    const auto serial = m_model.pipeSerials.find(id);
    if (serial == m_model.pipeSerials.end()) return;
    const Bytes characters(serial->second.begin(), serial->second.end());
    m_port.send(pipeReport(join({{kSerialNumberRequest}, u16(id), {16}, characters})));
}

/// The phone's status comes before the answer to its command, which is left to the node.
std::optional<WqResponder::Packets> SecondGenerationDevice::answerPhone(const Packet& request) {
    if (request.address != kPhoneAddress || request.type != PerformCommand ||
        !m_wq.isReachable(kPhoneAddress))
        return {};
    const auto react = [&](PhoneCall state, const std::string& sentence, const std::string& number = {}) {
        m_options.say(sentence);
        setPhoneCall(state, number);
    };
    const std::string number = textAt(request.arguments(), 0);
    if (request.id() == Id::kAnswerCall) react(Active, "the phone answers its call");
    if (request.id() == Id::kEndCall) react(Idle, "the phone ends its call");
    if (request.id() == Id::kMakeCall) react(Dialing, "the phone dials " + number, number);
    if (request.id() == Id::kRedial) react(Dialing, "the phone dials its last number");
    return {};
}

} // namespace VirtualWq
