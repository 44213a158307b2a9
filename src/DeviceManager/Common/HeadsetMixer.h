#pragma once

#include "DeviceManager/Common/AudioMixer/NullAudioMixer.h"

#include <memory>

class IDevice;

/// The computer's sound device that belongs to a headset: the headset's buttons change its volume and unmute
/// its microphone. Looked up by the product name at the first need; while the sound system does not list it,
/// a step does nothing and the next one looks again. Any thread may call it.
///
/// Every object of a device decodes every report, and each has a mixer. Of the steps that they ask for while
/// they decode the same report, on their report threads, only those of the first are made. The mixers of one
/// device share a lock, which is held while the sound system is called.
class HeadsetMixer {
public:
    explicit HeadsetMixer(IDevice* device);
    ~HeadsetMixer(); ///< lets the sound device go

    /// For tests: from now on every look-up takes `mixer` in place of one from `getAudioMixer`; null ends
    /// that. The mixer must outlive the objects that attach to it. May be called on any thread.
    static void substitute(IAudioMixer* mixer);

    bool isAttached() const;
    void increaseVolume();
    void decreaseVolume();
    void muteMicrophone(bool mute);
    /// `level` is the headset's own; see IAudioMixerExt.
    void setVolumeLevel(float level);

private:
    struct Detach {
        void operator()(IAudioMixer* mixer) const;
    };

    struct Shared;

    // Both need the lock.
    IAudioMixer& mixer(); ///< the null mixer while there is none
    bool claimReport();   ///< false when another object has acted on the current report, or on a later one

    IDevice* const m_device;
    const std::shared_ptr<Shared> m_shared;
    std::unique_ptr<IAudioMixer, Detach> m_mixer;
    NullAudioMixer m_none;
};
