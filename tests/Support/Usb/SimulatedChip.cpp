#include "tests/Support/Usb/SimulatedChip.h"

#include "tools/virtual-headset/DescriptorBuilder.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <stdexcept>
#include <string>

SimulatedChip::SimulatedChip(std::string identification, uint8_t inputLength, uint8_t outputLength)
    : identification(std::move(identification)), inputLength(inputLength), outputLength(outputLength) {}

SimulatedChip::Description SimulatedChip::describe() {
    powerOn();
    m_hasStarted = isBootable();
    Description description;
    description.descriptors =
        bytesOf("12 01 00 02 00 00 00 40 00 00 00 00 00 01 01 02 00 01 "
                "09 02 22 00 01 01 00 80 32 "
                "09 04 03 00 01 03 00 00 00 09 21 11 01 00 01 22 20 00 07 05 83 03 40 00 01");
    std::memcpy(&description.descriptors[8], &vendorId, 2);
    std::memcpy(&description.descriptors[10], &productId, 2);
    // clang-format off
    description.strings = {
        {1,  "Corvex"},
        {2,  "Corded headset"},
        {41, identification},
        {50, capabilities},
    };
    // clang-format on
    std::erase_if(description.strings, [](const auto& entry) { return entry.second.empty(); });
    description.drivers[kHidInterface] = "usbhid";
    return description;
}

SimulatedChip::Bytes SimulatedChip::reportDescriptor() const {
    const uint8_t in = inputLength - 1, out = outputLength - 1;
    // clang-format off
    return {0x05, 0x0C, 0x09, 0x01, 0xA1, 0x01, 0x15, 0x00, 0x26, 0xFF, 0x00, 0x75, 0x08,
            0x85, 0x04, 0x09, 0x00, 0x95, out, 0x91, 0x02,
            0x85, 0x05, 0x09, 0x00, 0x95, in,  0x81, 0x02, 0xC0};
    // clang-format on
}

SimulatedChip::Reply SimulatedChip::control(const Platform::UsbSetup& setup, Bytes& data) {
    if (setup.index != kHidInterface) return Reply::Stall;
    if (setup.requestType != 0x81 || setup.request != 6 || setup.value != 0x2200) return report(setup, data);
    data = reportDescriptor();
    return Reply::Done;
}

SimulatedChip::Reply SimulatedChip::report(const Platform::UsbSetup& setup, Bytes& data) {
    const bool isOutput =
        setup.requestType == 0x21 && setup.request == 9 && !data.empty() && setup.value == (0x200 | data[0]);
    const bool isInput = setup.requestType == 0xA1 && setup.request == 1 && setup.value >> 8 == 1;
    if (!isOutput && !isInput) return Reply::Stall;
    const size_t number = ++reportCount;
    if (const Reply reply = onReport ? onReport(number, isOutput) : Reply::Done; reply != Reply::Done)
        return reply;

    if (isInput) {
        data = inputReport(static_cast<uint8_t>(setup.value));
        data.resize(std::min(data.size(), longestInput));
    }
    const bool isTaken = isInput ? !data.empty() : outputReport(data);
    if (afterReport) afterReport(number);
    return isTaken ? Reply::Done : Reply::Stall;
}

void SimulatedChip::driverChanged(uint8_t, bool bound) {
    m_headset.reset();
    if (!bound || hidSocket.empty()) return;
    HidSocketDevice::Description headset{.vendorId = vendorId,
                                         .productId = productId,
                                         .locationId = locationId(),
                                         .product = "Corded headset",
                                         .serialNumber = "CHIP0001"};
    constexpr uint8_t kSignOn = 0x8D;
    // Without its firmware the chip shows nothing but its own collection.
    headset.descriptor = m_hasStarted ? DescriptorBuilder(0xFFA0, 3)
                                            .buttons(DescriptorBuilder::Output, 9, {kSignOn})
                                            .buttons(DescriptorBuilder::Input, 9, {kSignOn})
                                            .build()
                                      : reportDescriptor();
    try {
        m_headset = std::make_unique<HidSocketDevice>(hidSocket, headset,
                                                      [](auto, auto&) { return HidSocketDevice::Done; });
    } catch (const std::runtime_error&) {
        // The product has ended, or has not started yet.
    }
}
