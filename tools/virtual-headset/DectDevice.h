#pragma once

#include "tools/virtual-headset/UpdatableDevice.h"

#include <thread>
#include <vector>

/// A DECT base that fetches its firmware by mails. It asks for the image in pieces of 64 bytes, keeps it, and
/// takes its date only when the checksums agree. While an update is unfinished it announces on each new
/// connection that it has restarted.
class DectDevice final : public UpdatableDevice {
public:
    enum class Kind {
        Base,         ///< stays on the bus, and ends with its status
        StreamBase,   ///< takes a stream image, which ends with a record of type 9
        Venlo,        ///< is written in its loader, 0D9A:005D, and restarts afterwards
        VenloInPlace, ///< stays on the bus, and restarts afterwards
    };

    // What an image must name to be for this device. The GUID of its stream image is 16 times `kGuidByte`.
    static constexpr uint32_t kDeviceId = 0x00C0FFEE;
    static constexpr uint32_t kFlashStart = 0x1000;
    static constexpr uint32_t kFlashSize = 0x80000;
    static constexpr uint8_t kGuidByte = 0x47;

    explicit DectDevice(PlayOptions options, Kind kind = Kind::Base);
    ~DectDevice() override { powerOff(); }

    /// Sends any bytes as a mail.
    void sendMail(const Bytes& mail);
    /// Until it restarts, it acknowledges reports but answers no mail.
    void fallSilent();
    /// From now on a byte of its flash keeps no value. The product's checksums never match, so it begins
    /// again, or restarts with its old date when it is a Venlo.
    void breakFlash();
    /// Restarts, whatever it has got.
    void restartAs(Mode mode);

    static uint16_t checksumOf(const Bytes& data);
    /// Appends a little-endian number.
    static void append(Bytes& bytes, size_t value, size_t width);

private:
    struct Piece {
        uint32_t address;
        uint32_t size;
        size_t offset; ///< in the image
    };
    struct Transfer {
        bool isEnabled = false;
        bool hasAsked = false;
        Bytes mail; ///< as far as it has come
        size_t mailLength = 0;
        uint32_t context = 0;
        Bytes date;
        std::vector<Piece> pieces;
        size_t written = 0;
        size_t verified = 0;
        Bytes data;
    };

    HidSocketDevice::Description describe(Mode mode) const override;
    Status handle(Request request, Bytes& report) override;
    void forgetTransfer() override;

    uint8_t reportId() const;
    Bytes identity() const;
    void takeMail(const Bytes& mail);
    void enable(bool isOn);
    void offerStream();
    void askForUpdate();
    void takeRanges(const Bytes& mail);
    void takeBlock(const Bytes& mail);
    void takeChecksum(const Bytes& mail);
    void takeChunk(const Bytes& mail);
    void askForNext();
    void failVerification();
    void announceRestarts(const std::stop_token& stop);

    const Kind m_kind;
    Bytes m_date = {0x20, 0x01, 0x01, 0x00, 0x00};
    bool m_isUnfinished = false;
    bool m_isSilent = false;
    bool m_isFlashBroken = false;
    Transfer m_transfer;
    std::jthread m_announcer;
};
