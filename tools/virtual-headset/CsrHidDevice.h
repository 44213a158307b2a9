#pragma once

#include "tools/virtual-headset/UpdatableDevice.h"
#include "tools/virtual-headset/WqResponder.h"

#include <optional>

/// A device with a CSR chip. Usage 0x97 of page 0xFFA2 (output report 0x10) or usage 0x57 of page 0xFFA0
/// (report 0x11) switches it into its loader, product 0xFFFE. The first two bytes of an image are its
/// version.
///
/// The real loader's protocol is known only to the chip maker's library. This one speaks that of the stand-in
/// tests/Modules/CsrHidDfuStandIn.cpp: output report 1 holds a letter, a count and that many bytes. 'B'
/// begins an image, 'D' adds to it, 'E' ends it and 'R' starts it.
class CsrHidDevice final : public UpdatableDevice {
public:
    /// What the new firmware says about copying its image internally. With `FailsLater` it does not answer
    /// the first question about it, and then behaves as with `Fails`. With `AsksLater` it does not answer the
    /// first four. With `TellsLater` it copies, and does not answer the first question about the result. With
    /// `CannotBeAsked` it copies by itself.
    enum class Copy { NotNeeded, Needed, AsksLater, Fails, FailsLater, TellsLater, NeverEnds, CannotBeAsked };

    /// `usagePage` is the page of the firmware's top-level collection. Only with 0xFFA2 does the product hear
    /// the end of a copy.
    explicit CsrHidDevice(PlayOptions options, Copy copy = Copy::Needed, uint16_t usagePage = 0xFFA2)
        : UpdatableDevice(std::move(options)), m_copy(copy), m_usagePage(usagePage) {}
    ~CsrHidDevice() override { powerOff(); }

    /// It has taken an image earlier, and was cut before it copied it.
    void oweCopy();
    bool owesCopy() const {
        const std::lock_guard lock(m_mutex);
        return m_isCopyDue;
    }
    /// Its firmware then also speaks WQ, in reports that are not counted. Call it before `plug`.
    VirtualWq::WqResponder& speakWq(VirtualWq::Node node);

private:
    HidSocketDevice::Description describe(Mode mode) const override;
    Status handle(Request request, Bytes& report) override;
    bool isCounted(const Bytes& report) const override;
    void forgetTransfer() override { m_transfer.reset(); }

    void obey(const Bytes& report);
    bool load(const Bytes& report);

    const Copy m_copy;
    const uint16_t m_usagePage;
    std::optional<Bytes> m_transfer;
    bool m_isCopyDue = false;
    int m_ignoredQuestions = 0;
    std::optional<VirtualWq::WqResponder> m_wq;
};
