#pragma once

#include "tools/virtual-headset/UpdatableDevice.h"

#include <optional>

/// A device with a PNX chip. Output usage 0x98 switches it into its loader, 04CC:ACED, which is polled for
/// its state and takes blocks of 2,048 bytes. The image that it keeps is filled up to whole blocks; its first
/// two bytes are its version.
class PnxDevice final : public UpdatableDevice {
public:
    struct Quirks {
        uint8_t result = 0;                     ///< the loader's verdict on the image
        std::optional<uint8_t> stuckState = {}; ///< the only state that it reports
        size_t refusedBlock = 0;                ///< it refuses this one, counted over all connections
        bool staysInLoader = false;             ///< it does not start the image that it has confirmed
    };

    explicit PnxDevice(PlayOptions options) : PnxDevice(std::move(options), Quirks()) {}
    PnxDevice(PlayOptions options, Quirks quirks) : UpdatableDevice(std::move(options)), m_quirks(quirks) {}
    ~PnxDevice() override { powerOff(); }

    /// A setting of the user, which is on at first. Its reports are not among `reports`.
    bool sensesAudio() const;

private:
    enum State : uint8_t { Sync = 3, Busy = 4, WantsBlock = 5, Manifest = 6 };

    HidSocketDevice::Description describe(Mode mode) const override;
    Status handle(Request request, Bytes& report) override;
    void forgetTransfer() override;
    bool isCounted(const Bytes& report) const override;

    Status handleSensing(Request request, Bytes& report);
    bool take(const Bytes& report);
    Bytes answer(uint8_t reportId);

    const Quirks m_quirks;
    State m_state = WantsBlock;
    Bytes m_transfer;
    size_t m_blocks = 0;
    bool m_sensesAudio = true;
};
