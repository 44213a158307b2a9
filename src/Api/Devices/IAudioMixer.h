#pragma once

#include "Api/Devices/IDisposable.h"
#include "Portico/Export.h"

#include <cstdint>

/// Ties one headset to the computer's sound system: its buttons step the volume of its audio device and its
/// mute mutes that device's input. Made by `getAudioMixer`; the caller ends it with `Release`. May be used
/// from any thread. Without a successful `attach` the operations log a warning and do nothing.
class IAudioMixer : public IDisposable {
public:
    /// `name` is the product name under which the sound system lists the headset. Returns false when the
    /// sound system lists no such device. On a mixer that is attached already it changes nothing and returns
    /// true.
    virtual bool attach(const wchar_t* name) = 0;
    virtual void detach() = 0;
    virtual void setMicrophoneMute(bool mute) = 0;
    virtual bool getMicrophoneMute() = 0;
    virtual void decrementVolume() = 0;
    virtual void incrementVolume() = 0;
};

/// Further operations of a mixer. Reach them by a `dynamic_cast` from `IAudioMixer`.
class IAudioMixerExt {
public:
    virtual bool getAtriumModifiedMuteState() = 0;
    /// Sets the output volume to the headset's own level. `level` holds a signed 16-bit value whose high byte
    /// is the volume in whole decibels.
    virtual bool setVolumeLevel(float level) = 0;

protected:
    virtual ~IAudioMixerExt() = default;
};

/// Stores a new mixer in `*mixer` and returns 0. On failure it stores null and returns -1.
TESSEL_API int32_t getAudioMixer(IAudioMixer** mixer);
