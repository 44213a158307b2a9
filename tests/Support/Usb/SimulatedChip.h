#pragma once

#include "tests/Support/Usb/SimulatedUsbBus.h"
#include "tools/virtual-headset/HidSocketDevice.h"

#include <functional>
#include <memory>
#include <string>

/// What all simulated audio chips share: the USB descriptors, the strings 41 and 50, HID reports over the
/// control endpoint, and faults on demand. A derived class speaks one protocol in these reports. Set the
/// public data before the chip is plugged in, or under `lock()`.
class SimulatedChip : public SimulatedUsbDevice {
public:
    static constexpr uint8_t kHidInterface = 3;

    uint16_t vendorId = 0x047F;
    uint16_t productId = 0xC02F;
    std::string identification; ///< string 41; an empty one is missing
    std::string capabilities;   ///< string 50, the same
    /// What the report descriptor says, with the report id.
    uint8_t inputLength;
    uint8_t outputLength;

    /// With a path the chip is a headset: a device on that virtual HID bus while its interface is not
    /// claimed. It looks broken there unless `isBootable`.
    std::string hidSocket;

    // Faults. Reports of both directions are counted from 1, over all connections.

    size_t reportCount = 0;
    /// Runs before the chip acts on a report, with its number. An answer other than Done loses the report.
    std::function<Reply(size_t number, bool isOutput)> onReport;
    /// Runs when it has acted. It may call `unplug`, which loses the answer.
    std::function<void(size_t number)> afterReport;
    /// Input reports are cut to this length.
    size_t longestInput = 255;

    /// Whether the chip would start with what its memory holds now.
    virtual bool isBootable() const { return true; }

protected:
    SimulatedChip(std::string identification, uint8_t inputLength, uint8_t outputLength);

    /// Reports begin with their id. False, or an empty report, stalls the request.
    virtual bool outputReport(const Bytes& report) = 0;
    virtual Bytes inputReport(uint8_t id) = 0;
    /// The chip has been plugged in, and forgets what does not outlive the power.
    virtual void powerOn() {}

private:
    Description describe() override;
    Reply control(const Platform::UsbSetup& setup, Bytes& data) override;
    void driverChanged(uint8_t interface, bool bound) override;
    Reply report(const Platform::UsbSetup& setup, Bytes& data);
    Bytes reportDescriptor() const;

    bool m_hasStarted = true;
    std::unique_ptr<HidSocketDevice> m_headset;
};
