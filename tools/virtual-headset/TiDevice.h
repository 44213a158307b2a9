#pragma once

#include "tools/virtual-headset/TuningDirectory.h"
#include "tools/virtual-headset/UpdatableDevice.h"

#include <optional>

/// A second-generation device with a TI chip. It takes firmware over its HID pipe, and tuning files and a set
/// id over WQ. It has no loader: the image is installed at the restart, and its first two bytes are its
/// version. Its counted reports are those of the pipe and those steps of its `TuningDirectory` that fit one
/// report.
class TiDevice final : public UpdatableDevice {
public:
    struct Pipe {
        uint32_t size = 65;      ///< of the output report, with its id
        uint8_t inputId = 7;     ///< the output report has 7
        uint8_t blockStatus = 0; ///< what it answers to a block
    };

    TiDevice(PlayOptions options, Pipe pipe);
    explicit TiDevice(PlayOptions options) : TiDevice(std::move(options), Pipe()) {}
    ~TiDevice() override { powerOff(); }

    /// For values, hooks and refusals. Only a request may make it send.
    VirtualWq::WqResponder& wq() { return m_wq; }
    VirtualWq::TuningDirectory& tuning() { return m_tuning; }

private:
    HidSocketDevice::Description describe(Mode mode) const override;
    Status handle(Request request, Bytes& report) override;
    bool isCounted(const Bytes& report) const override;
    void forgetTransfer() override;

    void takePipe(const Bytes& request);
    bool takeBlock(const Bytes& request, Bytes& answer);
    std::optional<VirtualWq::WqResponder::Packets> answer(const VirtualWq::Packet& request);

    const Pipe m_pipe;
    bool m_isInUpdateMode = false;
    std::optional<Bytes> m_transfer;
    VirtualWq::TuningDirectory m_tuning;
    VirtualWq::WqResponder m_wq;
};
