#pragma once

#include "tools/virtual-headset/UpdatableDevice.h"

#include <chrono>
#include <optional>

/// The Bluetooth chip of a Marivo base, which is written through the data pipe (report 3) of the running
/// base.
class BC5Device final : public UpdatableDevice {
public:
    struct Quirks {
        size_t badBlock = 0;   ///< counted from 1; it and every retry are answered with status 3
        size_t mutedBlock = 0; ///< it is taken, but only its retry is acknowledged
        bool refusesImage = false;
        bool diesOfImage = false;             ///< it restarts in place of its verdict
        std::chrono::milliseconds workTime{}; ///< for each report
        size_t slowBlock = 0;                 ///< it takes `slowTime`
        std::chrono::milliseconds slowTime{};
        size_t repeatedBlock = 0; ///< its report times out though it has arrived, so that it comes twice
    };

    explicit BC5Device(PlayOptions options) : BC5Device(std::move(options), Quirks()) {}
    BC5Device(PlayOptions options, Quirks quirks) : UpdatableDevice(std::move(options)), m_quirks(quirks) {}
    ~BC5Device() override { powerOff(); }

private:
    HidSocketDevice::Description describe(Mode mode) const override;
    Status handle(Request request, Bytes& report) override;
    void forgetTransfer() override { m_transfer.reset(); }

    std::chrono::milliseconds timeFor(const Bytes& report) const;
    void obey(const Bytes& report);
    void write(const Bytes& report);
    void acknowledge(uint8_t message, uint8_t status);

    const Quirks m_quirks;
    std::optional<Bytes> m_transfer;
    size_t m_blocks = 0;
    bool m_hasTimedOut = false;
    uint8_t m_status = 0;
};
