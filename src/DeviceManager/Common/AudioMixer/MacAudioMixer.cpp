#include "DeviceManager/Common/AudioMixer/MacAudioMixer.h"

#include "Base/Trace.h"
#include "Base/TypeConverter.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

using Platform::SoundDevice;
using Platform::SoundDirection;

namespace {

constexpr double kVolumeStep = 1.0 / 15;
constexpr float kUnmutedInputLevel = 0.75F;

/// Returns the devices whose product has this name. If there are none, it returns those that give themselves
/// this name, and last those whose description, which the user sees, is this name.
std::vector<uint32_t> idsNamed(SoundDirection direction, const std::string& name) {
    if (name.empty()) return {}; // it would match the many devices without a product name
    const std::vector<SoundDevice> devices = Platform::soundDevices(direction);
    std::vector<uint32_t> ids;
    for (const auto text : {&SoundDevice::product, &SoundDevice::ownName, &SoundDevice::description}) {
        for (const SoundDevice& device : devices)
            if (!device.isMonitor && device.*text == name) ids.push_back(device.id);
        if (!ids.empty()) break;
    }
    return ids;
}

/// The outputs and inputs that bear the headset's name. The headset is identified only when there is exactly
/// one of each.
struct Devices {
    explicit Devices(const std::string& name)
        : outputs(idsNamed(SoundDirection::Output, name)), inputs(idsNamed(SoundDirection::Input, name)) {}
    bool areKnown() const { return outputs.size() == 1 && inputs.size() == 1; }

    std::vector<uint32_t> outputs, inputs;
};

/// Runs the operation; an exception becomes a line in the log and the result `failed`.
template <typename Result, typename Operation>
Result guarded(const char* name, Result failed, Operation operation) {
    try {
        return operation();
    } catch (const std::exception& error) {
        LOG_ERROR("MacAudioMixer: %s(): Failed. Exception: %s", name, error.what());
        return failed;
    }
}

void warnIfRemoved(const char* operation, uint32_t id) {
    if (id == 0) LOG_WARN("MacAudioMixer: %s(): attached device is already removed", operation);
}

} // namespace

int32_t getAudioMixer(IAudioMixer** mixer) {
    if (!mixer) return -1;
    try {
        *mixer = new MacAudioMixer;
        return 0;
    } catch (const std::exception& error) {
        *mixer = nullptr;
        LOG_ERROR("getAudioMixer: Failed. Exception: %s", error.what());
        return -1;
    }
}

bool MacAudioMixer::attach(const wchar_t* name) {
    std::unique_ptr<Platform::SoundWatch> ended; // its thread is joined after unlocking
    return guarded("attach", false, [&] {
        const std::lock_guard lock(m_mutex);
        return attachLocked(utf8(name), ended);
    });
}

void MacAudioMixer::attachAgain() {
    std::unique_ptr<Platform::SoundWatch> ended; // its thread is joined after unlocking
    const std::lock_guard lock(m_mutex);
    if (!m_name.empty() && !isAttached()) attachLocked(m_name, ended);
}

bool MacAudioMixer::attachLocked(const std::string& name, std::unique_ptr<Platform::SoundWatch>& ended) {
    LOG_DEBUG("MacAudioMixer: attach(): " + name);
    if (isAttached()) {
        LOG_WARN("MacAudioMixer: attach(): already attached");
        return true;
    }
    m_output = m_input = 0;
    // The watch starts before the devices are looked up, so that none can leave unnoticed.
    ended = std::exchange(m_watch, std::make_unique<Platform::SoundWatch>([this] { onDeviceRemoved(); }));
    const Devices found(name);
    if (found.outputs.empty() && found.inputs.empty()) {
        LOG_WARN("MacAudioMixer: attach(): unable to find device");
        return false;
    }
    if (!found.areKnown()) {
        LOG_ERROR("MacAudioMixer: attach(): Failed. Unable to identify required device");
        return false;
    }
    if (!m_watch->isWatching()) {
        LOG_ERROR("MacAudioMixer: attach(): Failed. Unable to attach device listener");
        return false;
    }
    m_output = found.outputs.front();
    m_input = found.inputs.front();
    m_name = name;
    LOG_INFO("MacAudioMixer: attached successfully");
    return true;
}

void MacAudioMixer::detach() {
    std::unique_ptr<Platform::SoundWatch> ended; // its thread is joined after unlocking
    const std::lock_guard lock(m_mutex);
    ended = std::move(m_watch);
    m_output = m_input = 0;
    m_name.clear();
}

void MacAudioMixer::onDeviceRemoved() {
    const std::lock_guard lock(m_mutex);
    if (m_output == 0) return;
    // A server that has started anew may have given the same ids to other devices.
    if (m_watch->isWatching()) {
        if (Platform::soundVolume(SoundDirection::Output, m_output) &&
            Platform::soundVolume(SoundDirection::Input, m_input))
            return;
        // The server replaces the devices of a sound card when the user gives it another profile.
        if (const Devices found(m_name); found.areKnown()) {
            m_output = found.outputs.front();
            m_input = found.inputs.front();
            return;
        }
    }
    LOG_INFO("MacAudioMixer: attached device is unplugged");
    m_output = m_input = 0;
}

void MacAudioMixer::setMicrophoneMute(bool mute) {
    guarded("setMicrophoneMute", false, [&] {
        LOG_INFO("MacAudioMixer: setMicrophoneMute()=%d", mute);
        attachAgain();
        const std::lock_guard lock(m_mutex);
        warnIfRemoved("setMicrophoneMute", m_input);
        const bool isSet =
            Platform::setSoundLevel(SoundDirection::Input, m_input, mute ? 0 : kUnmutedInputLevel);
        if (!isSet) LOG_ERROR("MacAudioMixer: setMicrophoneMute(): set input volume failed");
        return isSet;
    });
}

bool MacAudioMixer::getMicrophoneMute() {
    return guarded("getMicrophoneMute", false, [&] {
        attachAgain();
        const std::lock_guard lock(m_mutex);
        warnIfRemoved("getMicrophoneMute", m_input);
        const std::optional<Platform::SoundVolume> volume =
            Platform::soundVolume(SoundDirection::Input, m_input);
        if (!volume) LOG_WARN("MacAudioMixer: getInputVolume(): get input mute for master channel failed");
        const bool isMuted = volume && volume->isMuted;
        LOG_INFO("MacAudioMixer: getMicrophoneMute()=%d", isMuted);
        return isMuted;
    });
}

void MacAudioMixer::incrementVolume() {
    changeVolume("incrementVolume", kVolumeStep);
}

void MacAudioMixer::decrementVolume() {
    changeVolume("decrementVolume", -kVolumeStep);
}

void MacAudioMixer::changeVolume(const char* operation, double step) {
    guarded(operation, false, [&] {
        attachAgain();
        const std::lock_guard lock(m_mutex);
        warnIfRemoved(operation, m_output);
        const std::optional<Platform::SoundVolume> volume =
            Platform::soundVolume(SoundDirection::Output, m_output);
        if (!volume) {
            LOG_ERROR("MacAudioMixer: %s(): unable to get output volume for attached device", operation);
            return false;
        }
        // The user may have amplified the output beyond its full volume. The step up must not take that back.
        const double loudest = std::max(1.0F, volume->level);
        const auto level = static_cast<float>(std::clamp(volume->level + step, 0.0, loudest));
        const bool isSet = Platform::setSoundLevel(SoundDirection::Output, m_output, level);
        if (!isSet)
            LOG_ERROR("MacAudioMixer: %s(): unable to set output volume for attached device", operation);
        return isSet;
    });
}

bool MacAudioMixer::setVolumeLevel(float level) {
    return guarded("setVolumeLevel", false, [&] {
        attachAgain();
        const std::lock_guard lock(m_mutex);
        warnIfRemoved("setVolumeLevel", m_output);
        if (m_output == 0) return false;
        const int decibels = static_cast<int16_t>(static_cast<int32_t>(level)) >> 8;
        const float scalar = std::clamp(Platform::soundLevelFromDecibels(decibels), 0.0F, 1.0F);
        const bool isSet = Platform::setSoundLevel(SoundDirection::Output, m_output, scalar);
        if (!isSet)
            LOG_ERROR("MacAudioMixer: setVolumeLevel(): unable to set output volume for attached device");
        return isSet;
    });
}
