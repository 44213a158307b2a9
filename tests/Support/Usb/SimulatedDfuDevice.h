#pragma once

#include "tests/Support/Usb/SimulatedUsbBus.h"

#include <functional>
#include <optional>
#include <vector>

/// The Bluetooth module 047F:0106, release 0x0123, as far as it speaks USB DFU 1.1. In run-time mode
/// interface 0 is the DFU interface and interface 1 the Bluetooth one, with the interrupt endpoint 0x81. A
/// reset after DFU_DETACH brings it into DFU mode; a reset in DFU mode brings it back unless its flash is
/// incomplete.
///
/// Take `lock()` to touch the fields while somebody else may talk to it. What the descriptors show counts
/// from the next arrival on.
class SimulatedDfuDevice : public SimulatedUsbDevice {
public:
    enum class Mode { RunTime, Dfu };
    enum Request : uint8_t { kDetach, kDnload, kUpload, kGetStatus, kClrStatus, kGetState, kAbort };
    enum State : uint8_t {
        kAppIdle,
        kAppDetach,
        kIdle,
        kDownloadSync,
        kDownloadBusy,
        kDownloadIdle,
        kManifestSync,
        kManifest,
        kManifestWaitReset,
        kUploadIdle,
        kError,
    };
    struct Block {
        uint16_t number;
        Bytes data;
        bool operator==(const Block&) const = default;
    };
    static constexpr uint8_t kManifestationTolerant = 4;
    static constexpr uint8_t kEventEndpoint = 0x81;

    explicit SimulatedDfuDevice(Mode mode = Mode::Dfu) : mode(mode) {}

    Mode mode;
    uint16_t vendorId = 0x047F;
    uint16_t productId = 0x0106;
    std::optional<uint16_t> dfuModeProductId; ///< where it is another one
    uint16_t release = 0x0123;
    uint8_t attributes = 0x0F;
    uint16_t detachTimeoutMs = 1000;
    uint16_t transferSize = 64;
    /// Above 0 it is in dfuDNBUSY after each block, for that long as it says.
    uint32_t pollTimeoutMs = 0;
    bool staysInDfuMode = false;
    std::optional<State> hangsIn; ///< it never leaves this state by itself

    Bytes flash;
    bool isFlashComplete = true; ///< false from the first block of a download to the one of length 0
    State state = kIdle;
    uint8_t status = 0;

    /// Sees every DFU request first. It may change the fields or unplug the device; a reply replaces the
    /// device's own.
    std::function<std::optional<Reply>(const Platform::UsbSetup&)> fault;
    /// Enters dfuERROR, and gives the stall that goes with it.
    Reply fail(uint8_t errorStatus);

    std::vector<Block> blocks;          ///< of all downloads
    std::vector<uint16_t> detachValues; ///< wValue of each DFU_DETACH

protected:
    Description describe() override;
    /// Stalls what is no DFU request.
    Reply control(const Platform::UsbSetup& setup, Bytes& data) override;
    bool reset() override;
    /// The first block of a download has come.
    virtual void downloadBegins() {}

private:
    Reply download(uint16_t number, const Bytes& data);
    Reply upload(Bytes& data);
    void advance();

    size_t m_uploaded = 0;
    bool m_hasManifested = false;
};
