#pragma once

#include "Api/Devices/IAudioMixer.h"

/// Stands in for a sound device that is not there or must not be touched: it only remembers the mute flag.
/// Its holder owns it, so `Release` does nothing.
class NullAudioMixer final : public IAudioMixer {
public:
    void Release() override {}
    bool attach(const wchar_t* name) override { return name != nullptr; }
    void detach() override {}
    void setMicrophoneMute(bool mute) override { m_muted = mute; }
    bool getMicrophoneMute() override { return m_muted; }
    void decrementVolume() override {}
    void incrementVolume() override {}

private:
    bool m_muted = false;
};
