#include "DeviceManager/FirstGeneration/HeadsetMixer.h"

#include "DeviceManager/AudioMixer/IAudioMixer.h"
#include "DeviceManager/Interfaces/IDevice.h"
#include "Utility/Trace.h"

#include <iterator>

void HeadsetMixer::Detach::operator()(IAudioMixer* mixer) const {
    mixer->detach();
    mixer->Release();
}

HeadsetMixer::~HeadsetMixer() = default;

IAudioMixer* HeadsetMixer::mixer() {
    if (m_mixer) return m_mixer.get();
    IAudioMixer* found = nullptr;
    if (getAudioMixer(&found) == -1 || !found) return nullptr;
    wchar_t name[1024] = {};
    m_device->getProductName(name, std::size(name));
    if (found->attach(name)) {
        m_mixer.reset(found);
        return found;
    }
    LOG_WARN("Mixer Attach failed");
    found->Release();
    return nullptr;
}

void HeadsetMixer::increaseVolume() {
    if (IAudioMixer* const found = mixer()) found->incrementVolume();
}

void HeadsetMixer::decreaseVolume() {
    if (IAudioMixer* const found = mixer()) found->decrementVolume();
}

void HeadsetMixer::muteMicrophone(bool mute) {
    IAudioMixer* const found = mixer();
    if (found && found->getMicrophoneMute() != mute) found->setMicrophoneMute(mute);
}
