#pragma once

#include "Api/Devices/IAudioMixer.h"
#include "DeviceManager/Common/HeadsetMixer.h"
#include "tests/Support/EventRecorder.h"

#include <cwchar>
#include <string>

/// Takes the part of the sound system while it lives: every device gets this mixer. Make it before the
/// devices, which use it until they end.
struct RecordingMixer : IAudioMixer, IAudioMixerExt {
    RecordingMixer() { HeadsetMixer::substitute(this); }
    ~RecordingMixer() override { HeadsetMixer::substitute(nullptr); }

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
    bool getAtriumModifiedMuteState() override { return false; }
    bool setVolumeLevel(float level) override {
        calls.add("level ", static_cast<int>(level));
        return true;
    }

    bool known = false;
    bool muted = true;
    EventLog calls;
};
