// labels: threads
#include "Api/Devices/IAudioMixer.h"

#include "Platform/SoundDevices.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/SoundServer.h"
#include "tests/Support/TemporaryHome.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cstdio>
#include <optional>
#include <string>
#include <utility>
#include <vector>

using Platform::SoundDirection;

namespace {

constexpr char kOutput[] = "module-null-sink sink_name=out sink_properties=\"device.product.name='Hörer 7' "
                           "device.description=Other\"";
constexpr char kInput[] = "module-null-source source_name=in description='Hörer 7'";

/// A computer with speakers, a microphone and a headset.
class AudioMixerTest : public ::testing::Test {
protected:
    AudioMixerTest() { EXPECT_EQ(getAudioMixer(&m_mixer), 0); }
    ~AudioMixerTest() override { m_mixer->Release(); }

    static Platform::SoundDevice find(SoundDirection direction, const std::string& name) {
        for (const Platform::SoundDevice& device : Platform::soundDevices(direction))
            if (device.name == name) return device;
        return {};
    }
    /// "0.33" or "0.00 muted"
    static std::string volume(SoundDirection direction, const std::string& name) {
        const auto volume = Platform::soundVolume(direction, find(direction, name).id);
        char text[16] = "gone";
        if (volume)
            std::snprintf(text, sizeof text, "%.2f%s", volume->level, volume->isMuted ? " muted" : "");
        return text;
    }
    static void setOutput(float level) {
        Platform::setSoundLevel(SoundDirection::Output, find(SoundDirection::Output, "out").id, level);
    }
    static std::string output() { return volume(SoundDirection::Output, "out"); }
    static std::string input() { return volume(SoundDirection::Input, "in"); }
    static std::string defaults() {
        return Platform::defaultSoundDevice(SoundDirection::Output).value().name + " " +
               Platform::defaultSoundDevice(SoundDirection::Input).value().name;
    }

    const TemporaryHome m_home;
    std::optional<SoundServer> m_server{std::vector<std::string>{"module-null-sink sink_name=speakers",
                                                                 "module-null-source source_name=mic"}};
    const uint32_t m_output = SoundServer::load(kOutput);
    const uint32_t m_input = SoundServer::load(kInput);
    const LogCapture m_log;
    IAudioMixer* m_mixer = nullptr;
};

TEST_F(AudioMixerTest, StepsVolumeAndMutesTheMicrophone) {
    const std::string defaultsBefore = defaults();
    EXPECT_FALSE(m_mixer->attach(L"Nobody"));
    EXPECT_FALSE(m_mixer->attach(L""));
    EXPECT_EQ(m_log.count("MacAudioMixer: attach(): unable to find device"), 2);
    EXPECT_TRUE(m_mixer->attach(L"Hörer 7"));
    EXPECT_TRUE(m_mixer->attach(L"Nobody")) << "it stays with its device";

    setOutput(0.95F);
    m_mixer->incrementVolume();
    EXPECT_EQ(output(), "1.00");
    m_mixer->incrementVolume();
    EXPECT_EQ(output(), "1.00");
    setOutput(1.3F); // the desktop allows it
    m_mixer->incrementVolume();
    EXPECT_EQ(output(), "1.30");
    m_mixer->decrementVolume();
    EXPECT_EQ(output(), "1.23");
    setOutput(0.03F);
    m_mixer->decrementVolume();
    EXPECT_EQ(output(), "0.00 muted");
    m_mixer->incrementVolume();
    EXPECT_EQ(output(), "0.07");

    auto* const levels = dynamic_cast<IAudioMixerExt*>(m_mixer);
    // clang-format off
    const std::pair<float, std::string> decibels[] = {
        {0xF600, "0.68"}, // -10 dB
        {-2560,  "0.68"},
        {255,    "1.00"}, // 0 dB and a fraction
        {0x7F00, "1.00"},
    };
    // clang-format on
    for (const auto& [level, expected] : decibels) {
        EXPECT_TRUE(levels->setVolumeLevel(level));
        EXPECT_EQ(output(), expected) << level;
    }

    m_mixer->setMicrophoneMute(true);
    EXPECT_TRUE(m_mixer->getMicrophoneMute());
    EXPECT_EQ(input(), "0.00 muted");
    m_mixer->setMicrophoneMute(false);
    EXPECT_FALSE(m_mixer->getMicrophoneMute());
    EXPECT_EQ(input(), "0.75");
    EXPECT_EQ(defaults(), defaultsBefore);
}

TEST_F(AudioMixerTest, LeavesAnUnpluggedDevice) {
    ASSERT_TRUE(m_mixer->attach(L"Hörer 7"));
    SoundServer::unload(SoundServer::load("module-null-sink sink_name=another"));
    SoundServer::unload(m_output);
    SoundServer::unload(m_input);
    EXPECT_TRUE(eventually([&] { return m_log.count("MacAudioMixer: attached device is unplugged") != 0; }));
    EXPECT_EQ(m_log.count("MacAudioMixer: attached device is unplugged"), 1);

    m_mixer->incrementVolume();
    EXPECT_EQ(m_log.count("MacAudioMixer: incrementVolume(): attached device is already removed"), 1);
    EXPECT_EQ(
        m_log.count("MacAudioMixer: incrementVolume(): unable to get output volume for attached device"), 1);
    EXPECT_FALSE(dynamic_cast<IAudioMixerExt*>(m_mixer)->setVolumeLevel(0));
    EXPECT_FALSE(m_mixer->getMicrophoneMute());
    EXPECT_FALSE(m_mixer->attach(L"Hörer 7"));

    SoundServer::load(kOutput);
    EXPECT_FALSE(m_mixer->attach(L"Hörer 7")) << "a headset has both directions";
    SoundServer::load(kInput);
    EXPECT_TRUE(m_mixer->attach(L"Hörer 7"));
    setOutput(0.5F);
    m_mixer->decrementVolume();
    EXPECT_EQ(output(), "0.43");
}

TEST_F(AudioMixerTest, FollowsAReplacedDevice) {
    ASSERT_TRUE(m_mixer->attach(L"Hörer 7"));
    SoundServer::load("module-null-sink sink_name=next sink_properties=\"device.product.name='Hörer 7'\"");
    SoundServer::unload(m_output);
    std::string volume;
    EXPECT_TRUE(eventually([&] {
        m_mixer->decrementVolume();
        volume = AudioMixerTest::volume(SoundDirection::Output, "next");
        return volume == "0.93";
    }));
    EXPECT_EQ(volume, "0.93");
}

TEST_F(AudioMixerTest, ComesBackWithTheSoundServer) {
    ASSERT_TRUE(m_mixer->attach(L"Hörer 7"));
    for (int restart = 1; restart <= 2; ++restart) {
        m_server.reset();
        ASSERT_TRUE(eventually(
            [&] { return m_log.count("MacAudioMixer: attached device is unplugged") == restart; }));
        m_server.emplace(std::vector<std::string>{kOutput, kInput});
        setOutput(0.5F);
        m_mixer->decrementVolume();
        ASSERT_EQ(output(), "0.43");
        m_mixer->setMicrophoneMute(false);
        EXPECT_EQ(input(), "0.75");
    }
}

TEST_F(AudioMixerTest, KnowsADeviceByTheNameThatItGivesItself) {
    SoundServer::load("module-null-sink sink_name=usb "
                      "sink_properties=\"device.product.name=Listed alsa.card_name='Hörer 8'\"");
    SoundServer::load("module-null-source source_name=usb-in description='Hörer 8'");
    EXPECT_TRUE(m_mixer->attach(L"Hörer 8"));
}

TEST_F(AudioMixerTest, RefusesTwoDevicesOfOneName) {
    SoundServer::load(kInput);
    EXPECT_FALSE(m_mixer->attach(L"Hörer 7"));
    EXPECT_EQ(m_log.count("MacAudioMixer: attach(): Failed. Unable to identify required device"), 1);
}

TEST(AudioMixer, NeedsAPlaceAndASoundServer) {
    EXPECT_EQ(getAudioMixer(nullptr), -1);
    setenv("PULSE_SERVER", "unix:/nowhere", true);
    IAudioMixer* mixer = nullptr;
    ASSERT_EQ(getAudioMixer(&mixer), 0);
    EXPECT_FALSE(mixer->attach(L"Hörer 7"));
    mixer->incrementVolume();
    mixer->Release();
}

TEST(PulseSession, IsWokenWhileItTurnsToWait) {
    constexpr std::chrono::seconds kLimit{10};
    Platform::PulseSession session;
    bool isWoken = false;
    const auto begin = std::chrono::steady_clock::now();
    session.runUntil(
        [&] {
            if (!isWoken) session.wake(); // as another thread does, just after the question
            return std::exchange(isWoken, true);
        },
        kLimit);
    EXPECT_LT(std::chrono::steady_clock::now() - begin, kLimit);
}

} // namespace
