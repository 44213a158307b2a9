#pragma once

#include "tests/Support/VirtualDevice.h"

/// Test helper: a first-generation headset with a talk button, a microphone switch and a cradle.
class CallHeadset : public VirtualDevice {
public:
    enum Output : uint8_t { SignedOn = 0x03, Ring = 0x04, InCall = 0x08 }; ///< 8D and 8F, 9E, DC

    explicit CallHeadset(uint16_t productId);

    static Description describe(uint16_t productId);

    void talk();
    /// Out of its stand, where it was reported to be.
    void undock() {
        send({1, 0x00});
        send({1, 0x02});
    }

    bool has(Output what) const { return (last(HidSocketDevice::OutputReport, 2) & what) == what; }
    bool isSignedOff() const { return (last(HidSocketDevice::OutputReport, 2) & SignedOn) == 0; }
    bool audioIsOn() const { return last(HidSocketDevice::SetFeature, 3) & kAudio; }
    bool audioWasWritten() const;
    bool isMuted() const { return last(HidSocketDevice::SetFeature, 4) != 0; }

private:
    static constexpr uint8_t kAudio = 0x01, kDeskrest = 0x02;

    uint8_t last(Request kind, uint8_t id) const;
};
