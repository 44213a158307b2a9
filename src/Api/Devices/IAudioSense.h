#pragma once

/// Whether the device sees the computer use its microphone and speaker.
class IAudioSense {
public:
    virtual bool getWindowsMicrophone() const = 0;
    virtual bool getWindowsSpeaker() const = 0;

protected:
    virtual ~IAudioSense() = default;
};
