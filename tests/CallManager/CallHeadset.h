#pragma once

#include "tests/Support/VirtualDevice.h"

#include <algorithm>
#include <chrono>
#include <functional>
#include <thread>

/// Test helper: a first-generation headset with a talk button and a cradle.
class CallHeadset : public VirtualDevice {
public:
    enum Output : uint8_t { SignedOn = 0x03, Ring = 0x04, InCall = 0x08 }; ///< 8D and 8F, 9E, DC

    explicit CallHeadset(uint16_t productId) : VirtualDevice(describe(productId)) {
        setFeature({3, kDeskrest});
    }

    static Description describe(uint16_t productId) {
        using B = DescriptorBuilder;
        Description device;
        device.productId = productId;
        device.product = "Virtual headset";
        device.descriptor = B(0xFFA0, 3)
                                .buttons(B::Input, 1, {0xB7, 0xD0})
                                .buttons(B::Output, 2, {0x8D, 0x8F, 0x9E, 0xDC})
                                .buttons(B::Feature, 3, {0xA1, 0xA3})
                                .build();
        return device;
    }

    void talk() {
        send({1, 0x01});
        send({1, 0x00});
    }
    void undock() { send({1, 0x02}); }

    bool has(Output what) const { return (last(HidSocketDevice::OutputReport, 2) & what) == what; }
    bool isSignedOff() const { return (last(HidSocketDevice::OutputReport, 2) & SignedOn) == 0; }
    bool audioIsOn() const { return last(HidSocketDevice::SetFeature, 3) & kAudio; }
    bool audioWasWritten() const {
        return std::ranges::any_of(written(), [](const Written& one) {
            return one.kind == HidSocketDevice::SetFeature && one.report[0] == 3;
        });
    }

private:
    static constexpr uint8_t kAudio = 0x01, kDeskrest = 0x02;

    uint8_t last(Request kind, uint8_t id) const {
        uint8_t value = 0;
        for (const Written& one : written())
            if (one.kind == kind && one.report[0] == id) value = one.report[1];
        return value;
    }
};

/// Waits up to 10 seconds.
inline bool eventually(const std::function<bool()>& condition) {
    for (int attempt = 0; attempt < 1000; ++attempt) {
        if (condition()) return true;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return condition();
}
