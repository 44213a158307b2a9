#include "DeviceManager/FirstGeneration/HeadsetMixer.h"

#include "DeviceManager/Interfaces/IDevice.h"
#include "Utility/Trace.h"

#include <iterator>

void HeadsetMixer::Detach::operator()(IAudioMixer* mixer) const {
    mixer->detach();
    mixer->Release();
}

HeadsetMixer::~HeadsetMixer() = default;

IAudioMixer& HeadsetMixer::mixer() {
    if (m_mixer) return *m_mixer;
    IAudioMixer* found = nullptr;
    if (getAudioMixer(&found) == -1 || !found) return m_none;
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
    mixer().incrementVolume();
}

void HeadsetMixer::decreaseVolume() {
    mixer().decrementVolume();
}

void HeadsetMixer::muteMicrophone(bool mute) {
    IAudioMixer& found = mixer();
    if (found.getMicrophoneMute() != mute) found.setMicrophoneMute(mute);
}
