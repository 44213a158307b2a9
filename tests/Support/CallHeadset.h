#pragma once

#include "tests/Support/VirtualDevice.h"

/// Test helper: a first-generation headset with a talk button, a mute button and a cradle. Each button
/// and each output has a report of its own.
class CallHeadset : public VirtualDevice {
public:
    enum Output : uint8_t { SignedOn = 0x03, Ring = 0x04, InCall = 0x08 }; ///< 8D and 8F, 9E, DC

    explicit CallHeadset(uint16_t productId) : CallHeadset(describe(productId)) {}
    /// For one of several: each has a location and a serial number of its own.
    explicit CallHeadset(const Description& description);

    static Description describe(uint16_t productId);

    void talk();
    void pressMute(bool mutes);
    /// Out of its stand, where it was reported to be.
    void undock() {
        send({kStand, 0});
        send({kStand, 1});
    }

    void refuseNext(Output what); ///< the next report with this output, or with the first of `SignedOn`

    bool has(Output what) const { return (outputs() & what) == what; }
    bool isSignedOff() const { return (outputs() & SignedOn) == 0; }
    bool audioIsOn() const { return last(HidSocketDevice::SetFeature, 3) & kAudio; }
    bool audioWasWritten() const;
    bool isMuted() const { return last(HidSocketDevice::SetFeature, 4) != 0; }

private:
    static constexpr uint8_t kAudio = 0x01, kDeskrest = 0x02;
    static constexpr uint8_t kStand = 11, kLights = 12; ///< reports; each output has one from kLights on

    uint8_t outputs() const; ///< in the bits of `Output`

    uint8_t last(Request kind, uint8_t id) const;
};
