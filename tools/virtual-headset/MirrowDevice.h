#pragma once

#include "tools/virtual-headset/UpdatableDevice.h"

#include <chrono>
#include <thread>
#include <utility>

/// A Mirrow device. Command 0x51 switches it into its bootloader, product 0xFF75, which calls until it is
/// greeted and then takes framed records. The first byte of a record's body tells its kind: 'D' adds the rest
/// to the image, 'E' ends the image, and any other is refused. The first two bytes of the image are its
/// version.
class MirrowDevice final : public UpdatableDevice {
public:
    struct Quirks {
        std::chrono::milliseconds workTime{}; ///< for each record
        size_t slowRecord = 0;                ///< counted from 1; it takes `slowTime`
        std::chrono::milliseconds slowTime{};
        size_t fatalRecord = 0; ///< in place of taking it, it restarts with its old firmware
    };

    explicit MirrowDevice(PlayOptions options) : MirrowDevice(std::move(options), Quirks()) {}
    MirrowDevice(PlayOptions options, Quirks quirks);
    ~MirrowDevice() override;

private:
    struct Transfer {
        bool isGreeted = false;
        bool isInFrame = false;
        bool isEscaped = false;
        Bytes body;
        Bytes data;
        size_t records = 0;
    };

    HidSocketDevice::Description describe(Mode mode) const override;
    Status handle(Request request, Bytes& report) override;
    void forgetTransfer() override { m_transfer = {}; }

    void obey(uint8_t command);
    void receive(uint8_t byte);
    void takeRecord(const Bytes& body);
    void tick();
    void reply(Bytes report);

    const Quirks m_quirks;
    Transfer m_transfer;
    std::jthread m_ticker;
};
