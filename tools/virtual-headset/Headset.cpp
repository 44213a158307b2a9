#include "tools/virtual-headset/Headset.h"

#include "tools/virtual-headset/DescriptorBuilder.h"

#include <unistd.h>
#include <utility>
#include <vector>

namespace {

constexpr uint16_t kPlainProduct = 0x0C10;

enum ReportId : uint8_t { Input = 1, Output = 2, Switches = 3, Battery = 4, Wearing = 10 };

// Bits of the input report, in the order of the descriptor.
constexpr uint8_t kTalk = 0x01;
constexpr uint8_t kMute = 0x02;
constexpr uint8_t kUndocked = 0x04;
constexpr uint8_t kBatteryChanged = 0x08;
constexpr uint8_t kLinkOpened = 0x10;

constexpr uint8_t kSignedOn = 0x01; // of the output report
constexpr uint8_t kLinkOpen = 0x01; // of the switches
constexpr uint8_t kMicrophoneOff = 0x02;
constexpr uint8_t kWorn = 1; // values of the wearing report
constexpr uint8_t kNotWorn = 2;

struct Meaning {
    uint8_t reportId;
    uint8_t bit;
    const char* on;
    const char* off;
};

// clang-format off
constexpr Meaning kMeanings[] = {
    {Output,   kSignedOn,      "the product has signed on",         "the product has signed off"},
    {Output,   0x04,           "it rings",                          "it stops ringing"},
    {Output,   0x08,           "a call is active",                  "the call is over"},
    {Switches, kLinkOpen,      "the audio link is open",            "the audio link is closed"},
    {Switches, kMicrophoneOff, "the product mutes the microphone",  "the product opens the microphone"},
};
// clang-format on

} // namespace

Headset::Headset(PlayOptions options)
    : m_socketPath(std::move(options.socketPath)), m_productId(options.productId),
      m_say(std::move(options.say)), m_temper(std::move(options.temper)), m_wearing(kNotWorn),
      m_inputButtons(DescriptorBuilder::Input, Input, 0x20, options.hasSpreadButtons),
      m_outputButtons(DescriptorBuilder::Output, Output, 0x30, options.hasSpreadButtons) {}

std::vector<uint8_t> Headset::descriptor() {
    using B = DescriptorBuilder;
    B builder(0xFFA0, 3);
    m_inputButtons.describe(builder, {0xB7, 0xB5, 0xD0, 0x80, 0xA1});
    m_outputButtons.describe(builder, {0x8D, 0x8F, 0x9E, 0xDC});
    builder.buttons(B::Feature, Switches, {0xA1, 0xB5})
        .value(B::Feature, Battery, 0x80, 8)
        .value(B::Input, Wearing, 0x71, 8);
    HeadsetSettings::describe(builder);
    return builder.build();
}

std::vector<PlayedDevice::Command> Headset::commands() {
    return {
        plain("talk", "press the call button", [this] { talk(); }),
        plain("mute", "press the mute button", [this] { mute(); }),
        plain("dock", "put the headset into its stand", [this] { dock(true); }),
        plain("undock", "take it out", [this] { dock(false); }),
        plain("don", "put the headset on", [this] { wear(true); }),
        plain("doff", "take it off", [this] { wear(false); }),
        battery([this](uint8_t level) { charge(level); }),
    };
}

void Headset::plug() {
    unplug();
    HidSocketDevice::Description device;
    device.productId = m_productId;
    device.locationId = static_cast<uint32_t>(::getpid()); // several can be plugged in at once
    device.product = "Virtual headset";
    device.serialNumber = "V0001";
    device.descriptor = descriptor();
    auto plugged = std::make_unique<HidSocketDevice>(
        m_socketPath, device,
        Temper::over(m_temper, [this](HidSocketDevice::Request request,
                                      HidSocketDevice::Report& report) { return answer(request, report); }),
        [this] { m_say("unplugged"); });
    {
        const std::lock_guard lock(m_mutex);
        m_input = kUndocked;
        m_output = 0;
        m_switches = 0;
        m_device = std::move(plugged);
    }
    m_say("plugged in");
}

void Headset::unplug() {
    std::unique_ptr<HidSocketDevice> unplugged;
    const std::lock_guard lock(m_mutex);
    unplugged.swap(m_device);
}

void Headset::talk() {
    press(kTalk);
}

void Headset::mute() {
    bool isMuted = false;
    {
        const std::lock_guard lock(m_mutex);
        m_switches ^= kMicrophoneOff;
        isMuted = (m_switches & kMicrophoneOff) != 0;
    }
    press(kMute);
    m_say(isMuted ? "the microphone is muted" : "the microphone is open");
}

void Headset::dock(bool isDocked) {
    {
        const std::lock_guard lock(m_mutex);
        m_input = static_cast<uint8_t>(isDocked ? m_input & ~kUndocked : m_input | kUndocked);
    }
    sendInput();
}

void Headset::charge(uint8_t level) {
    {
        const std::lock_guard lock(m_mutex);
        m_battery = level;
        m_input ^= kBatteryChanged;
    }
    sendInput();
    if (m_productId == kPlainProduct) m_say("the product shows no battery of this kind; base2 has one");
}

void Headset::wear(bool isWorn) {
    const std::lock_guard lock(m_mutex);
    m_wearing = isWorn ? kWorn : kNotWorn;
    if (m_device) m_device->sendInput({Wearing, m_wearing});
}

void Headset::press(uint8_t button) {
    for (int step = 0; step < 2; ++step) {
        {
            const std::lock_guard lock(m_mutex);
            m_input ^= button;
        }
        sendInput();
    }
}

void Headset::sendInput() {
    const std::lock_guard lock(m_mutex);
    if (!m_device) return;
    for (const HidSocketDevice::Report& report : m_inputButtons.split({Input, m_input}))
        m_device->sendInput(report);
}

HidSocketDevice::Status Headset::answer(HidSocketDevice::Request request, HidSocketDevice::Report& report) {
    if (request == HidSocketDevice::OutputReport) report = m_outputButtons.join(report);
    const uint8_t id = report.empty() ? 0 : report[0];
    uint8_t before = 0;
    uint8_t after = 0;
    {
        const std::lock_guard lock(m_mutex);
        uint8_t* const data = dataOf(id);
        if (!data) return answerForSettings(request, report);
        if (request == HidSocketDevice::GetFeature || request == HidSocketDevice::GetInputReport) {
            report = {id, *data};
            return HidSocketDevice::Done;
        }
        if (report.size() < 2) return HidSocketDevice::Failed;
        before = std::exchange(*data, report[1]);
        after = report[1];
        const bool hasLink = (m_switches & kLinkOpen) != 0;
        m_input = static_cast<uint8_t>(hasLink ? m_input | kLinkOpened : m_input & ~kLinkOpened);
    }
    tellChanges(id, before, after);
    const bool signsOn = id == Output && (after & ~before & kSignedOn) != 0;
    const bool changesLink = id == Switches && ((before ^ after) & kLinkOpen) != 0;
    // Whoever signs on learns whether it is in its stand.
    if (signsOn || changesLink) sendInput();
    return HidSocketDevice::Done;
}

/// Null for a report of the settings.
uint8_t* Headset::dataOf(uint8_t reportId) {
    // clang-format off
    switch (reportId) {
    case Input:    return &m_input;
    case Output:   return &m_output;
    case Switches: return &m_switches;
    case Battery:  return &m_battery;
    case Wearing:  return &m_wearing;
    default:       return nullptr;
    }
    // clang-format on
}

/// Needs the lock.
HidSocketDevice::Status Headset::answerForSettings(HidSocketDevice::Request request,
                                                   HidSocketDevice::Report& report) {
    if (report.empty()) return HidSocketDevice::Failed;
    if (request == HidSocketDevice::OutputReport && report[0] == HeadsetSettings::Commands) {
        const auto reply = m_settings.perform(report);
        if (reply && m_device) m_device->sendInput(*reply);
        return HidSocketDevice::Done;
    }
    if (request == HidSocketDevice::SetFeature && m_settings.writeFeature(report))
        return HidSocketDevice::Done;
    const auto feature = m_settings.readFeature(report[0]);
    if (request != HidSocketDevice::GetFeature || !feature) return HidSocketDevice::Failed;
    report = *feature;
    return HidSocketDevice::Done;
}

void Headset::tellChanges(uint8_t reportId, uint8_t before, uint8_t after) {
    for (const Meaning& meaning : kMeanings)
        if (meaning.reportId == reportId && ((before ^ after) & meaning.bit) != 0)
            m_say((after & meaning.bit) != 0 ? meaning.on : meaning.off);
}
