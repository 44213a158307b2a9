#include "DeviceManager/Common/HeadsetMixer.h"

#include "Api/Devices/IDevice.h"
#include "Base/Trace.h"

#include <atomic>
#include <iterator>

namespace {

std::atomic<IAudioMixer*> s_substitute = nullptr;

} // namespace

void HeadsetMixer::substitute(IAudioMixer* mixer) {
    s_substitute = mixer;
}

void HeadsetMixer::Detach::operator()(IAudioMixer* mixer) const {
    mixer->detach();
    mixer->Release();
}

HeadsetMixer::~HeadsetMixer() = default;

IAudioMixer& HeadsetMixer::mixer() {
    if (m_mixer) return *m_mixer;
    LOG_INFO("Attaching to audio mixer");
    IAudioMixer* found = s_substitute;
    if (!found && (getAudioMixer(&found) == -1 || !found)) return m_none;
    wchar_t name[1024] = {};
    m_device->getProductName(name, std::size(name));
    if (found->attach(name)) {
        m_mixer.reset(found);
        return *found;
    }
    LOG_WARN("Mixer Attach failed");
    found->Release();
    return m_none;
}

void HeadsetMixer::increaseVolume() {
    IAudioMixer& found = mixer();
    if (m_mixer) LOG_DEBUG("Incrementing audio mixer volume");
    found.incrementVolume();
}

void HeadsetMixer::decreaseVolume() {
    IAudioMixer& found = mixer();
    if (m_mixer) LOG_DEBUG("Decrementing audio mixer volume");
    found.decrementVolume();
}

void HeadsetMixer::muteMicrophone(bool mute) {
    IAudioMixer& found = mixer();
    if (found.getMicrophoneMute() == mute) return;
    if (m_mixer) LOG_DEBUG("Setting audio mixer mute: ");
    found.setMicrophoneMute(mute);
}
