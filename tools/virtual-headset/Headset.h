#pragma once

#include "tools/virtual-headset/HeadsetSettings.h"
#include "tools/virtual-headset/HidSocketDevice.h"
#include "tools/virtual-headset/PlayedDevice.h"
#include "tools/virtual-headset/SpreadButtons.h"

#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

/// A first-generation headset with a charging stand and a wearing sensor. Its buttons are pressed by calls;
/// what the product asks of it comes back as sentences.
class Headset : public PlayedDevice {
public:
    explicit Headset(PlayOptions options);
    ~Headset() override { Headset::unplug(); }

    void plug() override;
    void unplug() override;
    std::vector<Command> commands() override;

    void talk();
    /// Mutes or unmutes the microphone, as the button does.
    void mute();
    void dock(bool isDocked);
    /// 0 empty to 4 full.
    void charge(uint8_t level);
    void wear(bool isWorn);

private:
    HidSocketDevice::Status answer(HidSocketDevice::Request request, HidSocketDevice::Report& report);
    HidSocketDevice::Status answerForSettings(HidSocketDevice::Request request,
                                              HidSocketDevice::Report& report);
    uint8_t* dataOf(uint8_t reportId);
    void tellChanges(uint8_t reportId, uint8_t before, uint8_t after);
    void press(uint8_t button);
    void sendInput();
    std::vector<uint8_t> descriptor();

    const std::string m_socketPath;
    const uint16_t m_productId;
    const std::function<void(const std::string&)> m_say;
    const std::shared_ptr<Temper> m_temper;

    std::mutex m_mutex; ///< guards what follows; each report has one byte of data
    uint8_t m_input = 0;
    uint8_t m_output = 0;
    uint8_t m_switches = 0;
    uint8_t m_battery = 4;
    uint8_t m_wearing;
    SpreadButtons m_inputButtons;
    SpreadButtons m_outputButtons;
    HeadsetSettings m_settings{m_say}; ///< outlives the plug, and has reports of its own

    std::unique_ptr<HidSocketDevice> m_device;
};
