#pragma once

#include "Api/Devices/IAudioMixer.h"
#include "Platform/SoundDevices.h"

#include <memory>
#include <mutex>
#include <string>

/// The mixer over the sound server. Its audio device is one output and one input that bear the headset's
/// name; when one leaves the server and no other takes its place, or the server ends, the mixer detaches
/// itself, and each later use tries to attach it again. The system's default devices are never touched.
class MacAudioMixer : public IAudioMixer, public IAudioMixerExt {
public:
    ~MacAudioMixer() override { MacAudioMixer::detach(); }

    void Release() override { delete this; }
    bool attach(const wchar_t* name) override;
    void detach() override;
    /// Unmuting always sets the input to three quarters of its full volume.
    void setMicrophoneMute(bool mute) override;
    bool getMicrophoneMute() override;
    void decrementVolume() override;
    void incrementVolume() override;

    bool getAtriumModifiedMuteState() override { return false; }
    bool setVolumeLevel(float level) override;

private:
    bool isAttached() const { return m_output != 0 && m_watch->isWatching(); } ///< needs the lock
    void attachAgain();
    bool attachLocked(const std::string& name, std::unique_ptr<Platform::SoundWatch>& ended);
    void onDeviceRemoved();
    void changeVolume(const char* operation, double step);

    /// Guards the fields, and makes reading and writing a volume one step. A watch is never destroyed under
    /// it.
    std::mutex m_mutex;
    std::string m_name; ///< empty before the first `attach` and after `detach`
    uint32_t m_output = 0;
    uint32_t m_input = 0;
    /// After the device's removal, which the watch reports on its own thread, it is kept until the next
    /// attach or detach.
    std::unique_ptr<Platform::SoundWatch> m_watch;
};
