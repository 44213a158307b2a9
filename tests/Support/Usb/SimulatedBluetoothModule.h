#pragma once

#include "Base/SerialQueue.h"
#include "tests/Support/Usb/SimulatedDfuDevice.h"
#include "tools/virtual-headset/HidSocketDevice.h"

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

/// The whole Bluetooth module. With a complete flash it starts in HID mode, where it is also a device on the
/// virtual HID bus. Its switch usage brings it into run-time mode, where its keys can be read and written,
/// and a reset there brings it back. A download resets the keys.
class SimulatedBluetoothModule : public SimulatedDfuDevice {
public:
    using Keys = std::map<uint16_t, std::vector<uint16_t>>;

    SimulatedBluetoothModule() : SimulatedDfuDevice(Mode::RunTime) {}

    /// Plugs it in anew, so that it forgets its mode.
    void powerOn();
    /// Unplugs it, and ends its threads. Call it before the bus ends.
    void powerOff();
    /// Tries again for a HID bus that was not there at the arrival. False while it is missing.
    bool joinHidBus();

    bool isInHidMode = true;
    /// The switch is the feature FFA0/0x08 and not the output FFA2/0x98.
    bool hasFirstSwitch = false;
    bool staysOffHidBus = false;
    int resetsToMiss = 0; ///< in HCI mode, where it then stays
    /// It tells the number in HID mode only.
    std::string serialNumber = "M1";
    std::vector<uint16_t> address; ///< the key 1, which a download leaves alone; empty when it is not told
    std::optional<uint16_t> releaseOfImage; ///< what it shows once an image has been written
    Keys keys;
    Keys defaultKeys;
    std::set<uint16_t> unreadableKeys;
    std::set<uint16_t> unwritableKeys;
    std::set<uint16_t> keysCutShort; ///< the answer lacks the value's last word
    std::set<uint16_t> silentKeys;   ///< a request to write one of them gets no answer
    bool repeatsAnswers = false;     ///< so that each request first meets the answer to the one before

    /// What it was asked, in order: "switch", "read 2a" (for the value of that key), "write 2a", "detach",
    /// "block" and "reset".
    std::vector<std::string> steps;
    /// Runs before each step is done. It may change the fields or unplug the module.
    std::function<void(const std::string& step)> onStep;

protected:
    Description describe() override;
    Reply control(const Platform::UsbSetup& setup, Bytes& data) override;
    bool reset() override;
    void driverChanged(uint8_t interface, bool bound) override;
    void downloadBegins() override;

private:
    /// False when the module has left meanwhile.
    bool step(const std::string& name);
    Reply command(const Bytes& frame);
    bool obey(std::vector<uint16_t>& packet);

    Platform::SerialQueue m_switcher{"ModuleSwitch"};
    std::unique_ptr<HidSocketDevice> m_hid;
};
