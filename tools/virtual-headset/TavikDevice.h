#pragma once

#include "tools/virtual-headset/UpdatableDevice.h"

#include <chrono>

/// A corded device of the Tavik family. Report 0x61 switches it into its loader, product 0xAD02, which takes
/// an image line by line and starts it only when it agrees with its header. The first two bytes of the image
/// are its version.
class TavikDevice final : public UpdatableDevice {
public:
    /// Writing one line takes `lineTime`, so that a person has the time to pull the plug.
    explicit TavikDevice(PlayOptions options,
                         std::chrono::milliseconds lineTime = std::chrono::milliseconds(20))
        : UpdatableDevice(std::move(options)), m_lineTime(lineTime) {}
    ~TavikDevice() override { powerOff(); }

private:
    struct Transfer {
        bool hasBegun = false;
        uint32_t startAddress = 0;
        uint32_t endAddress = 0;
        uint8_t lines = 0;
        Bytes data;
    };

    HidSocketDevice::Description describe(Mode mode) const override;
    Status handle(Request request, Bytes& report) override;
    void forgetTransfer() override { m_transfer = {}; }

    bool begin(const Bytes& report);
    bool write(const Bytes& report);
    bool finish(const Bytes& report);

    const std::chrono::milliseconds m_lineTime;
    Transfer m_transfer;
};
