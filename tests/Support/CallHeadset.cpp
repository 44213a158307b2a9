#include "tests/Support/CallHeadset.h"

#include <algorithm>
#include <bit>

CallHeadset::CallHeadset(const Description& description) : VirtualDevice(description) {
    setFeature({3, kDeskrest});
    setFeature({4, 0});
}

CallHeadset::Description CallHeadset::describe(uint16_t productId) {
    using B = DescriptorBuilder;
    Description device;
    device.productId = productId;
    device.product = "Virtual headset";
    device.descriptor = B(0xFFA0, 3)
                            .buttons(B::Input, 1, {0xB7, 0xB5})
                            .buttons(B::Input, kStand, {0xD0})
                            .buttons(B::Output, kLights, {0x8D})
                            .buttons(B::Output, kLights + 1, {0x8F})
                            .buttons(B::Output, kLights + 2, {0x9E})
                            .buttons(B::Output, kLights + 3, {0xDC})
                            .buttons(B::Feature, 3, {0xA1, 0xA3})
                            .buttons(B::Feature, 4, {0xB5})
                            .build();
    return device;
}

void CallHeadset::talk() {
    send({1, 0x01});
    send({1, 0x00});
}

void CallHeadset::pressMute(bool mutes) {
    setFeature({4, mutes});
    send({1, 0x02});
    send({1, 0x00});
}

void CallHeadset::refuseNext(Output what) {
    const int light = std::countr_zero(static_cast<unsigned>(what));
    spoil(HidSocketDevice::OutputReport, static_cast<uint8_t>(kLights + light), HidSocketDevice::Failed);
}

bool CallHeadset::audioWasWritten() const {
    return std::ranges::any_of(written(), [](const Written& one) {
        return one.kind == HidSocketDevice::SetFeature && one.report[0] == 3;
    });
}

uint8_t CallHeadset::outputs() const {
    uint8_t on = 0;
    for (uint8_t i = 0; i < 4; ++i)
        on |= static_cast<uint8_t>(last(HidSocketDevice::OutputReport, kLights + i) << i);
    return on;
}

uint8_t CallHeadset::last(Request kind, uint8_t id) const {
    uint8_t value = 0;
    for (const Written& one : written())
        if (one.kind == kind && one.report[0] == id && one.status == HidSocketDevice::Done)
            value = one.report[1];
    return value;
}
