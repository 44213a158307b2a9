#pragma once

#include "Base/Timer.h"
#include "DeviceManager/Common/AudioMixer/NullAudioMixer.h"

#include <memory>

class IDevice;

/// The computer's sound device that belongs to a headset: the headset's buttons change its volume and unmute
/// its microphone. It is looked up by the product name when it is first needed. While the sound system does
/// not list it, an operation does nothing and the next one looks again. Any thread may call it.
///
/// Every object of a device decodes every report, and each has a mixer. So that one button press changes the
/// volume only once, only the first mixer that acts on a report changes it. The mixers of one device share a
/// lock, which is held while the sound system is called.
///
/// The sound system remembers a mute over an unplugging, but a headset does not. So the microphone that was
/// muted here when the headset left is opened when it is back.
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

    // The caller of `mixer` and `claimReport` holds the shared lock.
    IAudioMixer& mixer(); ///< `m_none` while the sound device is not found
    bool claimReport();   ///< false when another object has acted on the current report, or on a later one

    void openAfterReturn(); ///< on the timer's thread

    IDevice* const m_device;
    const std::shared_ptr<Shared> m_shared;
    std::unique_ptr<IAudioMixer, Detach> m_mixer;
    NullAudioMixer m_none;
    int m_triesLeft = 40;                                  ///< used by the timer only
    Corvex::Timer m_opening{"Timer_HeadsetMixer_Opening"}; // declared last, so that it stops first
};
