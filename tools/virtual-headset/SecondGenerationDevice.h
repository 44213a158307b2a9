#pragma once

#include "tools/virtual-headset/SecondGenerationPort.h"
#include "tools/virtual-headset/TuningDirectory.h"

#include <atomic>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace VirtualWq {

/// A second-generation device as a person uses it and as it reacts to the product. The model says which
/// device it is. Settings and locks outlive the plug. All operations may be called on any thread.
class SecondGenerationDevice : public PlayedDevice {
public:
    /// Lets a test watch and spoil the traffic. These run on the connection's thread.
    struct Observer {
        std::function<HidSocketDevice::Status(HidSocketDevice::Request, const Bytes& report)> screen = {};
        std::function<void(uint8_t usage, uint16_t value)> output = {};
        std::function<void(const Packet&)> request = {};
    };

    SecondGenerationDevice(PlayOptions options, Model model, Observer observer);
    ~SecondGenerationDevice() override;

    void plug() override;
    void unplug() override;
    /// Those for which the model has the parts.
    std::vector<Command> commands() override;

    /// What it tells the bus at the next `plug`.
    HidSocketDevice::Description& description() { return m_description; }
    SecondGenerationPort& hid() { return m_port; }
    WqResponder& wq() { return m_wq; }

    void mute();
    void dock(bool isDocked);
    void charge(uint8_t level);
    void wear(bool isWorn);
    void approach(bool isNear);
    void switchHeadset(bool isOn);
    void switchPhone(bool isOn);
    /// A key of the dial pad: a digit, '*', '#' or '+'. Returns false for any other.
    bool pressKey(char key);
    /// Chooses a name in the display's call list.
    void pick(const std::string& name, uint8_t softphoneId = 1);

    enum PhoneCall : uint8_t { Idle = 0, Active = 1, Ringing = 2, Dialing = 3 };
    void setPhoneCall(PhoneCall state, const std::string& number = {});

private:
    void takeOutput(uint8_t usage, uint16_t value);
    void countSignOn(bool isOn);
    void setMuted(bool isMuted);
    void takePipe(const Bytes& report);
    std::optional<WqResponder::Packets> answerPhone(const Packet& request);
    void tell(uint16_t event, const Bytes& elements);
    void sendBattery();

    const PlayOptions m_options;
    const Model m_model;
    const Observer m_observer;
    const Address m_worn; ///< the node with the sensor and the battery
    HidSocketDevice::Description m_description;
    std::atomic<int> m_signOns = 0;
    std::atomic<uint8_t> m_charge = 4;

    TuningDirectory m_tuning;
    SecondGenerationPort m_port;
    WqResponder m_wq;
};

} // namespace VirtualWq
