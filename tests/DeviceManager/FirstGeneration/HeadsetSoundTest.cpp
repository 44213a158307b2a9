// Headset buttons and the computer's sound, with a sound server of the test's own.

#include "DeviceManager/Families/Chimehall/ChimehallCommand.h"
#include "DeviceManager/Families/Chimehall/ChimehallEvent.h"
#include "DeviceManager/Families/Orrin/OrrinCommand.h"
#include "DeviceManager/Families/Orrin/OrrinEvent.h"
#include "Platform/SoundDevices.h"
#include "tests/Support/EventRecorder.h"
#include "tests/Support/FamilyDevice.h"
#include "tests/Support/SoundServer.h"
#include "tests/Support/TemporaryHome.h"

#include <gtest/gtest.h>

#include <list>
#include <string>

using Platform::SoundDirection;

namespace {

class HeadsetSound : public testing::Test {
protected:
    static Platform::SoundDevice find(SoundDirection direction) {
        for (const Platform::SoundDevice& device : Platform::soundDevices(direction))
            if (device.name == (direction == SoundDirection::Output ? "out" : "in")) return device;
        return {};
    }
    static float volume() {
        return Platform::soundVolume(SoundDirection::Output, find(SoundDirection::Output).id).value().level;
    }
    static bool isMicrophoneMuted() {
        return Platform::soundVolume(SoundDirection::Input, find(SoundDirection::Input).id).value().isMuted;
    }
    /// Presses and releases the button and answers the device events.
    template <typename Headset>
    std::string press(Headset& headset, uint8_t usage) {
        DeviceEventsRecorder& recorder = m_recorders.emplace_back(headset.events());
        for (const Family::Bytes& report : {Family::buttons({usage}), Family::buttons({})})
            headset.events().setInputReport(report.data(), static_cast<int32_t>(report.size()));
        return recorder.log.take();
    }

    template <typename Command, typename Events>
    void testMuteButton(uint8_t usage);

    std::list<DeviceEventsRecorder> m_recorders; ///< They stay subscribed, so they outlive the devices.
    const TemporaryHome m_home;
    const SoundServer m_server{
        {"module-null-sink sink_name=out sink_properties=\"device.description='Virtual device'\"",
         "module-null-source source_name=in description='Virtual device'"}};
};

TEST_F(HeadsetSound, volumeButton) {
    Platform::setSoundLevel(SoundDirection::Output, find(SoundDirection::Output).id, 0.5F);
    {
        AttachedDevice<OrrinCommand, OrrinEvent> station(Family::device());
        station.command().registerCommand(REGISTRATION_EXSIGNCM);
        EXPECT_EQ(press(station, 0xB1), "button 1");
        EXPECT_NEAR(volume(), 0.5F, 0.005F);
    }
    AttachedDevice<ChimehallCommand, ChimehallEvent> ringer(Family::device());
    EXPECT_EQ(press(ringer, 0xB1), "button 1");
    EXPECT_NEAR(volume(), 0.5F + 1 / 15.0F, 0.005F);
}

TEST_F(HeadsetSound, onePressIsOneStepWhoeverIsAttached) {
    Platform::setSoundLevel(SoundDirection::Output, find(SoundDirection::Output).id, 0);
    AttachedDevice<ChimehallCommand, ChimehallEvent> ringer(Family::device());
    const auto second = ringer.openAgain();
    IDeviceEvents* events = nullptr;
    second->getDeviceEvents(&events);
    EventLog& firstLog = m_recorders.emplace_back(ringer.events()).log;
    EventLog& secondLog = m_recorders.emplace_back(*events).log;
    const auto pressUp = [&](int times) {
        for (int i = 0; i < times; ++i)
            for (const Family::Bytes& report : {Family::buttons({0xB1}), Family::buttons({})})
                ringer.unit.send(report);
    };

    pressUp(5);
    firstLog.take(5);
    secondLog.take(5);
    EXPECT_NEAR(volume(), 5 / 15.0F, 0.005F);
    ringer.device->detach();
    pressUp(1);
    secondLog.take(1);
    EXPECT_NEAR(volume(), 6 / 15.0F, 0.005F);
}

template <typename Command, typename Events>
void HeadsetSound::testMuteButton(uint8_t usage) {
    AttachedDevice<Command, Events> headset(Family::device());
    headset.command().registerCommand(REGISTRATION_EXSIGNCM);
    Platform::setSoundLevel(SoundDirection::Input, find(SoundDirection::Input).id, 0); // which mutes it
    headset.unit.answerWith(HidSocketDevice::GetFeature, HidSocketDevice::Failed);
    EXPECT_EQ(press(headset, usage), "") << "the device does not tell its mute state";
    EXPECT_TRUE(isMicrophoneMuted());
    headset.unit.answerWith(HidSocketDevice::GetFeature, HidSocketDevice::Done);
    headset.unit.setFeature({0xB5, 0});
    EXPECT_EQ(press(headset, usage), "mute 0; button 5");
    EXPECT_FALSE(isMicrophoneMuted());
}

TEST_F(HeadsetSound, muteButton) {
    testMuteButton<ChimehallCommand, ChimehallEvent>(0xB5);
    testMuteButton<OrrinCommand, OrrinEvent>(0x9C);
}

} // namespace
