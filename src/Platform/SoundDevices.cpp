#include "Platform/SoundDevices.h"

#include "Base/Guarded.h"
#include "Base/SerialQueue.h"
#include "Base/Trace.h"
#include "Platform/PulseSession.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

namespace Platform {
namespace {

struct Answers {
    std::string defaultOutput, defaultInput;
    std::vector<SoundDevice> devices;
};

std::string property(const pa_proplist* properties, const char* name) {
    const char* const value = pa_proplist_gets(properties, name);
    return value ? value : "";
}

/// Reads a hexadecimal property, with or without the prefix "0x".
uint32_t number(const pa_proplist* properties, const char* name) {
    return static_cast<uint32_t>(std::strtoul(property(properties, name).c_str(), nullptr, 16));
}

bool isMonitor(const pa_sink_info&) {
    return false;
}
bool isMonitor(const pa_source_info& info) {
    return info.monitor_of_sink != PA_INVALID_INDEX;
}

/// `Info` is pa_sink_info or pa_source_info.
template <typename Info>
void addDevice(Answers& answers, const Info& info, const std::string& defaultName) {
    answers.devices.push_back({
        .id = info.index + 1,
        .name = info.name,
        .description = info.description ? info.description : "",
        .product = property(info.proplist, PA_PROP_DEVICE_PRODUCT_NAME),
        .maker = property(info.proplist, PA_PROP_DEVICE_VENDOR_NAME),
        .vendorId = number(info.proplist, PA_PROP_DEVICE_VENDOR_ID),
        .productId = number(info.proplist, PA_PROP_DEVICE_PRODUCT_ID),
        .ownName = property(info.proplist, "alsa.card_name"),
        .bus = property(info.proplist, PA_PROP_DEVICE_BUS),
        .busPath = property(info.proplist, PA_PROP_DEVICE_BUS_PATH),
        .isBuiltIn = property(info.proplist, PA_PROP_DEVICE_FORM_FACTOR) == "internal",
        .isDefault = info.name == defaultName,
        .isMonitor = isMonitor(info),
    });
}

void receiveServer(pa_context*, const pa_server_info* info, void* context) {
    auto& answers = *static_cast<Answers*>(context);
    if (info && info->default_sink_name) answers.defaultOutput = info->default_sink_name;
    if (info && info->default_source_name) answers.defaultInput = info->default_source_name;
}

void receiveOutput(pa_context*, const pa_sink_info* info, int, void* context) {
    auto& answers = *static_cast<Answers*>(context);
    if (info) addDevice(answers, *info, answers.defaultOutput);
}

void receiveInput(pa_context*, const pa_source_info* info, int, void* context) {
    auto& answers = *static_cast<Answers*>(context);
    if (info) addDevice(answers, *info, answers.defaultInput);
}

struct VolumeAnswer {
    std::optional<SoundVolume> volume;
    uint8_t channels = 0;
};

template <typename Info>
void receiveVolume(pa_context*, const Info* info, int, void* context) {
    if (!info) return;
    const float level = static_cast<float>(pa_cvolume_max(&info->volume)) / PA_VOLUME_NORM;
    *static_cast<VolumeAnswer*>(context) = {SoundVolume{level, info->mute != 0}, info->volume.channels};
}

void receiveSuccess(pa_context*, int success, void* context) {
    *static_cast<bool*>(context) = success != 0;
}

/// What differs between the server's outputs and inputs.
struct DeviceQuestions {
    pa_operation* (*askVolume)(pa_context*, uint32_t index, VolumeAnswer& answer);
    decltype(&pa_context_set_sink_volume_by_index) setVolume;
    decltype(&pa_context_set_sink_mute_by_index) setMute;
};

const DeviceQuestions& questions(SoundDirection direction) {
    static constexpr DeviceQuestions kOutput{
        [](pa_context* context, uint32_t index, VolumeAnswer& answer) {
            return pa_context_get_sink_info_by_index(context, index, &receiveVolume, &answer);
        },
        &pa_context_set_sink_volume_by_index, &pa_context_set_sink_mute_by_index};
    static constexpr DeviceQuestions kInput{
        [](pa_context* context, uint32_t index, VolumeAnswer& answer) {
            return pa_context_get_source_info_by_index(context, index, &receiveVolume, &answer);
        },
        &pa_context_set_source_volume_by_index, &pa_context_set_source_mute_by_index};
    return direction == SoundDirection::Output ? kOutput : kInput;
}

VolumeAnswer askVolume(PulseSession& session, SoundDirection direction, uint32_t id) {
    VolumeAnswer answer;
    if (id != 0 && session.isConnected())
        session.wait(questions(direction).askVolume(session.context(), id - 1, answer));
    return answer;
}

} // namespace

bool hasSoundServer() {
    return PulseSession().isConnected();
}

std::vector<SoundDevice> soundDevices(SoundDirection direction) {
    PulseSession session;
    if (!session.isConnected()) {
        LOG_WARN("no sound server answers");
        return {};
    }
    Answers answers;
    session.wait(pa_context_get_server_info(session.context(), &receiveServer, &answers));
    session.wait(direction == SoundDirection::Output
                     ? pa_context_get_sink_info_list(session.context(), &receiveOutput, &answers)
                     : pa_context_get_source_info_list(session.context(), &receiveInput, &answers));
    return answers.devices;
}

std::optional<SoundDevice> defaultSoundDevice(SoundDirection direction) {
    const std::vector<SoundDevice> devices = soundDevices(direction);
    const auto found = std::ranges::find(devices, true, &SoundDevice::isDefault);
    return found == devices.end() ? std::nullopt : std::optional(*found);
}

std::optional<SoundVolume> soundVolume(SoundDirection direction, uint32_t id) {
    PulseSession session;
    return askVolume(session, direction, id).volume;
}

bool setSoundLevel(SoundDirection direction, uint32_t id, float level) {
    PulseSession session;
    const uint8_t channels = askVolume(session, direction, id).channels;
    if (channels == 0) return false;
    pa_cvolume volume;
    pa_cvolume_set(&volume, channels, static_cast<pa_volume_t>(std::lround(level * PA_VOLUME_NORM)));
    bool isSet = false, isMuteSet = false;
    const DeviceQuestions& device = questions(direction);
    session.wait(device.setVolume(session.context(), id - 1, &volume, &receiveSuccess, &isSet));
    if (!isSet) return false;
    // For each connection, PipeWire reads a sound card's state anew after a change, and a mute that comes
    // meanwhile misses the card. A new connection begins with the whole state.
    PulseSession settled;
    settled.wait(device.setMute(settled.context(), id - 1, level == 0, &receiveSuccess, &isMuteSet));
    if (!isMuteSet) LOG_WARN("the sound server refused to change the mute");
    return true;
}

float soundLevelFromDecibels(double decibels) {
    return static_cast<float>(pa_sw_volume_from_dB(decibels)) / PA_VOLUME_NORM;
}

SoundWatch::SoundWatch(std::function<void()> changed, Changes changes)
    : m_changed(std::move(changed)), m_changes(changes), m_session(std::make_unique<PulseSession>()) {
    if (!m_session->isConnected()) return;
    pa_context_set_subscribe_callback(
        m_session->context(),
        [](pa_context*, pa_subscription_event_type_t event, uint32_t, void* context) {
            auto& watch = *static_cast<SoundWatch*>(context);
            const int kind = event & PA_SUBSCRIPTION_EVENT_TYPE_MASK;
            if (kind == PA_SUBSCRIPTION_EVENT_REMOVE ||
                (kind == PA_SUBSCRIPTION_EVENT_NEW && watch.m_changes == ArrivalsAndRemovals))
                watch.m_hasChanges = true;
        },
        this);
    constexpr auto kDevices =
        static_cast<pa_subscription_mask_t>(PA_SUBSCRIPTION_MASK_SINK | PA_SUBSCRIPTION_MASK_SOURCE);
    bool isSubscribed = false;
    m_session->wait(pa_context_subscribe(m_session->context(), kDevices, &receiveSuccess, &isSubscribed));
    m_isWatching = isSubscribed;
    if (isSubscribed) m_thread = std::thread(&SoundWatch::run, this);
}

SoundWatch::~SoundWatch() {
    m_isEnding = true;
    m_session->wake();
    if (m_thread.joinable()) m_thread.join();
}

void SoundWatch::run() {
    setThreadName("SoundWatch");
    while (m_isWatching) {
        m_session->runUntil([this] { return m_isEnding || m_hasChanges || !m_session->isConnected(); });
        if (m_isEnding) return;
        m_isWatching = std::exchange(m_hasChanges, false) && m_session->isConnected();
        guarded("the listener for sound devices failed: ", m_changed);
    }
}

} // namespace Platform
