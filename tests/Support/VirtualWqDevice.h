#pragma once

#include "tests/Support/VirtualDevice.h"
#include "tools/virtual-headset/SecondGenerationDevice.h"

#include <chrono>
#include <map>
#include <mutex>
#include <string>
#include <vector>

/// A second-generation device in the test's own process: the one that `virtual-headset` plays, with a record
/// of all that the product sends. Make the `VirtualBus` (or `ManagedDevices`) first. Packets are written as
/// "10 06 00 …", without their fragment header.
///
///     using namespace VirtualWq;
///     VirtualWqDevice unit(Model::bare({.settings = {{0x0F16, {1}}}, .commands = {0x0F02}})); // or
///     Model::base() unit.plug();                                        // the product finds it under
///     unit.path() EXPECT_TRUE(unit.waitForPacket("10 06 00 00 00 02 0F 16")); unit.wq().setValue(0x0F16,
///     {2}); unit.wq().addFault({.effect = Fault::Refuse, .id = 0x0F16, .times = 1}); // or Silent, Hold
///     unit.answerLate(700ms, {.type = Metadata});
///     unit.answer("30 14 00 00 00 01 00 01", {"30 0A 00 00 00 01 80 01 00 00 00 07"}); // or wq().addHook(…)
///     unit.sendPacket("10 07 00 00 00 0A 0C 00 02");      // or wq().sendEvent(…), wq().connect(…)
///     unit.type("phone ring 5551234");                    // or hid().press(0xB7), hid().send(report)
///     EXPECT_TRUE(unit.waitForOutput(0x9E, 1));
class VirtualWqDevice {
public:
    using Bytes = VirtualWq::Bytes;
    using Request = HidSocketDevice::Request;
    using Status = HidSocketDevice::Status;

    /// This product id is in no table of the product.
    static constexpr uint16_t kProductId = 0x0ABD;

    /// Each device of a process has a location of its own.
    explicit VirtualWqDevice(VirtualWq::Model model = VirtualWq::Model::corded(),
                             uint16_t productId = kProductId);

    /// Waits up to 5 seconds for the bus.
    void plug();
    void unplug() { m_device.unplug(); }
    std::wstring path();

    VirtualWq::SecondGenerationDevice& device() { return m_device; }
    VirtualWq::WqResponder& wq() { return m_device.wq(); }
    VirtualWq::SecondGenerationPort& hid() { return m_device.hid(); }

    /// Runs a command of `virtual-headset`, and throws when the device has no such command.
    void type(const std::string& line);
    void sendPacket(const std::string& packet) { wq().send(VirtualWq::fromHex(packet)); }

    /// From now on, a request that begins with these bytes gets exactly these packets, well-formed or not. A
    /// later call for the same request wins. Faults that silence or delay do not apply to them.
    void answer(const std::string& requestStart, std::vector<std::string> packets);
    /// Delays the answers that `fault` matches; `delay` is a time of the product's clock as it runs now.
    void answerLate(std::chrono::milliseconds delay, VirtualWq::Fault fault = {});
    /// How all later HID requests of that kind end. A refused write is recorded in `written`, but has no
    /// effect.
    void answerWith(Request kind, Status status);

    // What the product has sent since the start or the last `forget`, in order.
    std::vector<VirtualWq::Packet> requests() const;
    std::vector<std::string> packets() const;
    /// Output and feature reports as they came, WQ fragments among them.
    std::vector<VirtualDevice::Written> written() const;
    /// The values written to an output usage; for a button, its changes as 1 and 0.
    std::vector<uint16_t> outputs(uint8_t usage) const;
    /// Whether the device has said a sentence that contains this text.
    bool hasSaid(const std::string& words) const;
    void forget();

    // These wait as `eventually` does, and also see what came before the call. A packet or a report may be
    // given by its first bytes.
    [[nodiscard]] bool waitForPacket(const std::string& start) const;
    [[nodiscard]] bool waitForReport(const Bytes& start) const;
    [[nodiscard]] bool waitForOutput(uint8_t usage, uint16_t value) const;
    [[nodiscard]] bool says(const std::string& words) const;

private:
    Status screen(Request kind, const Bytes& report);
    template <typename Item>
    void record(std::vector<Item>& items, Item item);

    mutable std::mutex m_mutex; ///< guards all but the device
    std::map<Request, Status> m_status;
    std::vector<VirtualWq::Packet> m_requests;
    std::vector<VirtualDevice::Written> m_written;
    std::vector<std::pair<uint8_t, uint16_t>> m_outputs;
    std::vector<std::string> m_sentences;

    VirtualWq::SecondGenerationDevice m_device;
};
