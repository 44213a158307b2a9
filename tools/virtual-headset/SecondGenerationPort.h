#pragma once

#include "tools/virtual-headset/HidSocketDevice.h"
#include "tools/virtual-headset/SecondGenerationModels.h"
#include "tools/virtual-headset/SpreadButtons.h"
#include "tools/virtual-headset/Temper.h"

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>

namespace VirtualWq {

/// The HID reports of a model on the virtual bus: it turns reports into usages and back, and keeps the state
/// of the usages, but knows nothing of what they mean. All operations may be called on any thread.
class SecondGenerationPort {
public:
    enum ReportId : uint8_t {
        InputButtons = 1,
        OutputButtons = 2,
        OutputValues = 3,
        FeatureButtons = 4,
        FeatureValues = 5,
        Versions = 6,
        Pipe = 7,
        Wq = WqResponder::kReportId,
    };

    /// These run on the connection's thread, without a lock.
    struct Listener {
        /// Sees every request of the bus first. Any status but Done ends the request with that status.
        std::function<HidSocketDevice::Status(HidSocketDevice::Request, const Bytes& report)> screen;
        /// An output button has changed, or an output value other than 0 has come.
        std::function<void(uint8_t usage, uint16_t value)> output;
        /// A report of the pipe or of WQ has come.
        std::function<void(const Bytes& report)> raw;
        std::function<void()> unplugged;
    };

    SecondGenerationPort(Model model, Listener listener, bool hasSpreadButtons = false,
                         std::shared_ptr<Temper> temper = {});
    ~SecondGenerationPort() { unplug(); }

    /// Fills in the descriptor. Throws when the product does not run.
    void plug(const std::string& socketPath, HidSocketDevice::Description description);
    /// Waits for the connection's thread, so it must not be called from there.
    void unplug();

    /// Sends any input report; it is lost while the device is unplugged.
    void send(const Bytes& report);
    /// These three send the report of the input buttons. A button that the model lacks changes nothing.
    void setInput(uint8_t usage, bool isOn);
    void toggleInput(uint8_t usage);
    /// Down and up again; while it is down, the dial pad's value is `key`.
    void press(uint8_t usage, uint8_t key = 0);
    void sendVersions();

    /// A feature button or value; 0 when the model has neither.
    uint16_t feature(uint8_t usage) const;
    /// Returns whether that has changed it. A feature that the model lacks is left out.
    bool setFeature(uint8_t usage, uint16_t value);
    bool isOutputOn(uint8_t usage) const;

private:
    HidSocketDevice::Status answer(HidSocketDevice::Request request, Bytes& report);
    void takeOutput(const Bytes& report);
    void changeInput(uint8_t usage, std::optional<bool> isOn, uint8_t key);

    // These need the lock.
    std::optional<Bytes> read(HidSocketDevice::Request request, uint8_t id) const;
    bool writeFeatures(const Bytes& report);
    Bytes inputReport() const;

    Bytes describe();

    const Listener m_listener;
    const std::shared_ptr<Temper> m_temper;
    mutable std::mutex
        m_mutex;   ///< guards what follows; an input report is sent under it, to keep their order
    Model m_model; ///< its features hold their present states
    std::set<uint8_t> m_inputs;
    std::set<uint8_t> m_outputs;
    SpreadButtons m_inputButtons;
    SpreadButtons m_outputButtons;
    uint8_t m_key = 0;
    std::unique_ptr<HidSocketDevice> m_device;
    std::mutex m_connection; ///< guards `m_device`; taken after the other
};

} // namespace VirtualWq
