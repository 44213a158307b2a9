// labels: threads
#include "Utility/Media/IWaveOutPlayer.h"

#include "Base/TypeConverter.h"
#include "tests/Support/SoundRecorder.h"
#include "tests/Support/SoundServer.h"
#include "tests/Support/TemporaryHome.h"

#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <functional>
#include <future>
#include <memory>
#include <string>

using namespace std::chrono_literals;

namespace {

using Player = std::unique_ptr<IWaveOutPlayer, decltype(&IWaveOutPlayer::freeInstance)>;

Player playerFor(const std::wstring& file) {
    return {IWaveOutPlayer::getInstance(file), &IWaveOutPlayer::freeInstance};
}

TEST(WaveOutPlayerTest, PlaysOnTheChosenOutput) {
    const TemporaryHome home;
    const SoundServer server(
        {"module-null-sink norewinds=1 sink_name=first sink_properties=\"device.product.name='Headset "
         "Model' device.vendor.id=0x047f device.product.id=c056\"",
         "module-null-sink norewinds=1 sink_name=second sink_properties=device.description=Speakers"});
    const SoundRecorder recorder({"first", "second"});
    const std::string folder = home.path() / "Töne";
    std::filesystem::create_directory(folder);
    const Player player = playerFor(writeTone(folder + "/short.wav", 0.1));
    EXPECT_EQ(player->Play(1), -1) << "not listed yet";
    ASSERT_EQ(player->getNumDevices(), 2);
    EXPECT_EQ(player->getNumDevices(), 2);
    EXPECT_EQ(player->getInterface(0), L"Headset Model#vid_47F_pid_C056");
    EXPECT_EQ(player->getInterface(1), L"Speakers#vid_0_pid_0");
    EXPECT_EQ(player->getInterface(2), L"");
    EXPECT_EQ(player->Play(1), 0);
    EXPECT_EQ(player->Play(-1), -1);
    EXPECT_EQ(player->Play(2), -1);
    const Player sameFile = playerFor(wide(folder + "/short.wav"));
    sameFile->getNumDevices();
    EXPECT_EQ(sameFile->Play(0), 0);
    EXPECT_EQ(recorder.waitFor("second first"), "second first");

    const Player missing = playerFor(L"/nowhere/ring.wav");
    missing->getNumDevices();
    EXPECT_EQ(missing->Play(0), -1);
}

TEST(WaveOutPlayerTest, EndsEarly) {
    const TemporaryHome home;
    const SoundServer server({});
    const uint32_t output = SoundServer::load("module-null-sink norewinds=1 sink_name=first");
    const Player player = playerFor(writeTone(home.path() / "long.wav", 30));
    ASSERT_EQ(player->getNumDevices(), 1);
    const auto playWhile = [&](const std::function<void()>& action) {
        const SoundRecorder recorder({"first"});
        std::future<int32_t> result = std::async(std::launch::async, [&] { return player->Play(0); });
        EXPECT_EQ(recorder.waitFor("first"), "first");
        action();
        return result;
    };
    std::future<int32_t> stopped = playWhile([&] { player->ForceStop(); });
    ASSERT_EQ(stopped.wait_for(10s), std::future_status::ready) << "the tone lasts for 30";
    EXPECT_EQ(stopped.get(), 0);

    const auto suspend = Platform::ChildProcess::start("pactl", {"suspend-sink", "first", "true"});
    suspend->wait();
    EXPECT_EQ(player->Play(0), -1) << "a sleeping output must not hold up the caller for good";
    Platform::ChildProcess::start("pactl", {"suspend-sink", "first", "false"})->wait();

    EXPECT_EQ(playWhile([&] { SoundServer::unload(output); }).get(), -1);
    EXPECT_EQ(player->getNumDevices(), 0);
}

} // namespace
