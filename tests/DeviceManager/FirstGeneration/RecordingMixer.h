#pragma once

#include "Api/Devices/IAudioMixer.h"
#include "tests/DeviceManager/FirstGeneration/EventRecorder.h"

/// Takes the part of the sound system in the test that includes it: every device gets this mixer.
struct RecordingMixer : IAudioMixer {
    void Release() override { calls.add("release"); }
    bool attach(const wchar_t* name) override {
        calls.add("attach ", std::string(name, name + std::wcslen(name)));
        return known;
    }
    void detach() override { calls.add("detach"); }
    void setMicrophoneMute(bool mute) override { calls.add("mute ", muted = mute); }
    bool getMicrophoneMute() override { return muted; }
    void decrementVolume() override { calls.add("down"); }
    void incrementVolume() override { calls.add("up"); }

    bool known = false;
    bool muted = true;
    EventLog calls;
} mixer;

int32_t getAudioMixer(IAudioMixer** result) {
    *result = &mixer;
    return 0;
}
