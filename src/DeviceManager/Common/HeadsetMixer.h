#pragma once

#include "DeviceManager/Common/AudioMixer/NullAudioMixer.h"

#include <memory>

class IDevice;

/// The computer's sound device that belongs to a headset: the headset's buttons change its volume and unmute
/// its microphone. Looked up by the product name at the first need; while the sound system does not list it,
/// a step does nothing and the next one looks again. For one thread at a time.
class HeadsetMixer {
public:
    explicit HeadsetMixer(IDevice* device) : m_device(device) {}
    ~HeadsetMixer(); ///< lets the sound device go

    /// For tests: from now on every look-up takes `mixer` in place of one from `getAudioMixer`; null ends
    /// that. The mixer must outlive the objects that attach to it. May be called on any thread.
    static void substitute(IAudioMixer* mixer);

    bool isAttached() const { return m_mixer != nullptr; }
    void increaseVolume();
    void decreaseVolume();
    void muteMicrophone(bool mute);

private:
    struct Detach {
        void operator()(IAudioMixer* mixer) const;
    };

    IAudioMixer& mixer(); ///< the null mixer while there is none

    IDevice* const m_device;
    std::unique_ptr<IAudioMixer, Detach> m_mixer;
    NullAudioMixer m_none;
};
