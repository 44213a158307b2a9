// labels: threads
// The setter and the coordinator on a second-generation device and a child that have no transport.
#include "DevSettingCoordinator/DeviceSettingsCoordinator.h"
#include "Portico/Clock.h"
#include "tests/DevSettingCoordinator/SettingRecords.h"
#include "tests/DevSettingCoordinator/StoringDevices.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/TemporaryHome.h"

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <future>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <memory>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

using namespace std::chrono_literals;
using namespace DeviceSettings;

namespace {

using Texts = std::vector<std::string>;
using Ids = std::vector<NDevSettingId>;
using Failures = DeviceSettingSetter::Failures;

constexpr char kFile[] = "deviceABD.config";

class Settings : public testing::Test {
protected:
    DeviceSettingSetter attachedSetter(bool inDfuMode = false) {
        return {BoundDevice::attached(&device, inDfuMode), coordinator};
    }
    DeviceSettingSetter childSetter() { return coordinator.StartConnectedDeviceSettings(0, child); }

    const TemporaryHome home;
    const Platform::FasterClock fast{100};
    const LogCapture log{LogLevelInfo};
    SettingsStore store;
    StoringDevice device{store};
    const std::shared_ptr<IConnectedDevice> child = std::make_shared<StoringChild>(store);
    DeviceSettingsCoordinator coordinator;
};

/// The parameter tells whether the device is a child.
class SettingsOfBothKinds : public Settings, public testing::WithParamInterface<bool> {
protected:
    DeviceSettingSetter start() { return GetParam() ? childSetter() : attachedSetter(); }

    const std::vector<DevSettingDataLockable> list = {setting(8, "1", LOCK_STATE_LOCKED),
                                                      setting(47, "1", LOCK_STATE_UNLOCKED)};
};
INSTANTIATE_TEST_SUITE_P(, SettingsOfBothKinds, testing::Bool(),
                         [](const auto& kind) { return kind.param ? "Child" : "Attached"; });

TEST_P(SettingsOfBothKinds, ALockableWriteUnlocksWritesAndLocks) {
    store.locks = {0x0804};
    DeviceSettingSetter setter = start();
    EXPECT_EQ(setter.getLocked(), Ids{SETTING_CALLER_ID});
    EXPECT_EQ(setter.GroupSet(list, false), Failures());
    EXPECT_EQ(std::exchange(store.sent, {}), (Texts{"locks", "AnswerOnDon=1", "locks 0204"}));
    EXPECT_EQ(lockFileText(kFile), "{\n\t\"0\" : 8\n}\n");

    EXPECT_EQ(setter.GroupSet({setting(8, "0", LOCK_STATE_UNLOCKED)}, true), Failures());
    EXPECT_EQ(store.sent, (Texts{"locks", "AnswerOnDon=0", "locks"}));
    EXPECT_EQ(lockFileText(kFile), "null\n");
}

TEST_P(SettingsOfBothKinds, ALockThatTheDeviceReportsForTwoSettingsCanBeTakenBack) {
    const auto lock8 = setting(8, "1", LOCK_STATE_LOCKED);
    for (const auto& [id, value] :
         {std::pair(SETTING_MUTE_ALERT_MODE, "timed"), std::pair(SETTING_TONE_CONTROL_PSTN, "noBoost")}) {
        start().GroupSet({setting(id, value, LOCK_STATE_LOCKED)}, false);
        start().GroupSet({lock8}, false);
        EXPECT_EQ(store.locks.size(), 2u) << id;
        start().GroupSet({setting(id, value, LOCK_STATE_UNLOCKED)}, false);
        EXPECT_EQ(store.locks, SettingsStore::Codes{0x0204}) << id;
    }
}

TEST_P(SettingsOfBothKinds, TheDevicesOwnLocksSurviveAMissingAnswer) {
    enum Trouble { AnswersLate, AnswersOnlyTheSecondQuestion, RefusesTheFirstQuestion };
    for (const Trouble trouble : {AnswersLate, AnswersOnlyTheSecondQuestion, RefusesTheFirstQuestion}) {
        std::filesystem::remove(lockFile(kFile));
        store.locks = {0x0408};
        store.unansweredQuestions = trouble == AnswersLate ? 2 : trouble == AnswersOnlyTheSecondQuestion;
        store.refusedQuestions = trouble == RefusesTheFirstQuestion;
        DeviceSettingSetter setter = start();
        EXPECT_EQ(setter.getLocked(), Ids());
        if (trouble == AnswersLate) store.answerLocks();
        setter.GroupSet(list, false);
        EXPECT_EQ(store.sent.back(), "locks 0204 0408") << trouble;
        EXPECT_EQ(loadswlocks(kStoringProduct), (Locks{SETTING_AUTO_ANSWER_ON_DON, SETTING_SCO_TONE}));
    }
}

TEST_F(Settings, AFirstGenerationDeviceKeepsItsLocksWhenTheFirstQuestionIsNotSent) {
    device.command.isSecondGeneration = false;
    store.locks = {1 << 8};
    store.refusedQuestions = 1;
    DeviceSettingSetter setter = attachedSetter();
    setter.GroupSet({setting(4, "sound3", LOCK_STATE_LOCKED)}, false);
    const Locks stored = loadswlocks(kStoringProduct);
    EXPECT_TRUE(stored.contains(SETTING_RING_TONE_PSTN));
    EXPECT_TRUE(stored.contains(SETTING_RING_TONE_VOIP));
}

TEST_P(SettingsOfBothKinds, TheLastLocksAreSentWhateverFails) {
    store.unansweredQuestions = 2;
    store.onLocks = [](const SettingsStore::Codes& codes) {
        return codes.empty() ? throw std::runtime_error("broken") : DM_RESULT_FAIL;
    };
    EXPECT_EQ(start().GroupSet(list, false), Failures());
    EXPECT_EQ(store.sent, (Texts{"locks", "AnswerOnDon=1", "locks 0204", "locks 0204"}));
    EXPECT_EQ(log.count("The device did not take its locks"), 1);
    EXPECT_EQ(start().getLocked(), Ids{SETTING_AUTO_ANSWER_ON_DON});
}

TEST_P(SettingsOfBothKinds, ALockedSettingGetsItsValueBack) {
    const auto read = [this] {
        DeviceSettingSetter setter = start();
        for (const NDevSettingId id : {SETTING_AUTO_ANSWER_ON_DON, SETTING_EQ, SETTING_MUTE_TONE}) {
            DevSettingDataLockable data;
            data.id = id;
            setter.Get(data);
        }
        store.sent.clear();
        setter.restoreLockedValues();
        return store.sent;
    };
    start().GroupSet({setting(8, "1", LOCK_STATE_LOCKED), setting(SETTING_EQ, "bright", LOCK_STATE_LOCKED)},
                     false);
    EXPECT_EQ(read(), Texts());
    store.values["AnswerOnDon"] = store.values["Equalizer"] = 0;
    EXPECT_EQ(read(), (Texts{"locks", "AnswerOnDon=1", "Equalizer=2", "locks 0204 0F45"}));
    EXPECT_EQ(read(), Texts());

    start().GroupSet({setting(SETTING_EQ, "bright", LOCK_STATE_UNLOCKED)}, false);
    store.values["Equalizer"] = 0;
    EXPECT_EQ(read(), Texts()) << "its lock has been taken back";

    int writes = 0;
    do
        store.values["AnswerOnDon"] = 0; // as if the device had not taken it
    while (!read().empty() && ++writes < 10);
    EXPECT_EQ(writes, 3);
}

TEST_P(SettingsOfBothKinds, AReadUndoesNoPolicyThatHasComeMeanwhile) {
    const auto eq = setting(SETTING_EQ, "bright", LOCK_STATE_LOCKED);
    for (const LockState state : {LOCK_STATE_LOCKED, LOCK_STATE_UNLOCKED}) {
        start().GroupSet({setting(8, "1", LOCK_STATE_LOCKED), eq}, false);
        DeviceSettingSetter reader = start();
        start().GroupSet({setting(8, "0", state)}, true);
        store.values["Equalizer"] = 0;
        for (const NDevSettingId id : {SETTING_AUTO_ANSWER_ON_DON, SETTING_EQ}) {
            DevSettingDataLockable data;
            data.id = id;
            reader.Get(data);
        }
        reader.restoreLockedValues();
        EXPECT_EQ(store.values["Equalizer"], 2) << "lost";
        EXPECT_EQ(store.values["AnswerOnDon"], 0) << state;
        EXPECT_EQ(loadswlocks(kStoringProduct).contains(SETTING_AUTO_ANSWER_ON_DON),
                  state == LOCK_STATE_LOCKED);
    }
}

TEST_P(SettingsOfBothKinds, AValueIsGivenBackWithoutLockingMoreOnTheProductsOtherDevices) {
    start().GroupSet({setting(8, "1", LOCK_STATE_LOCKED)}, false);
    store.locks = {0x0204, 0x0F45}; // the second one has been taken back while this device was away
    store.values["AnswerOnDon"] = 0;
    DeviceSettingSetter reader = start();
    DevSettingDataLockable data;
    data.id = SETTING_AUTO_ANSWER_ON_DON;
    reader.Get(data);
    reader.restoreLockedValues();
    EXPECT_EQ(store.values["AnswerOnDon"], 1);
    EXPECT_EQ(loadswlocks(kStoringProduct), Locks{SETTING_AUTO_ANSWER_ON_DON});
}

TEST_P(SettingsOfBothKinds, TwoNamesOfOneSettingDoNotUndoEachOtherForEver) {
    start().GroupSet({setting(SETTING_MUTE_ALERT_MODE, "timed", LOCK_STATE_LOCKED)}, false);
    start().GroupSet({setting(SETTING_MUTE_ALERT, "voiceAudible", LOCK_STATE_LOCKED)}, false);
    const auto newest = store.values["MuteAlert"];
    store.sent.clear();
    for (int i = 0; i < 20; ++i) {
        DeviceSettingSetter reader = start();
        for (const NDevSettingId id : {SETTING_MUTE_ALERT, SETTING_MUTE_ALERT_MODE}) {
            DevSettingDataLockable data;
            data.id = id;
            reader.Get(data);
        }
        reader.restoreLockedValues();
    }
    EXPECT_EQ(std::ranges::count_if(store.sent, [](const auto& line) { return line.starts_with("Mute"); }),
              6);
    EXPECT_EQ(store.values["MuteAlert"], newest);
}

TEST_P(SettingsOfBothKinds, FailedWritesAreListed) {
    store.languages = 1;
    const std::vector<DevSettingData> plain = {setting(60, "x,6"), setting(51, "1033"), setting(1, "Off"),
                                               setting(8, "1")};
    EXPECT_EQ(start().GroupSet(plain), (Failures{{SETTING_AAL_REPORTING_THRESHOLD, SET_RETURN_FAIL},
                                                 {SETTING_LANGUAGE, SET_RETURN_UNSUPPORTED},
                                                 {SETTING_RING_TONE_VOLUME_VOIP, SET_RETURN_UNSUPPORTED}}));
    EXPECT_EQ(store.sent, Texts{"AnswerOnDon=1"});
    EXPECT_EQ(log.count("Error while applying device setting, id = 60"), 1);
    EXPECT_TRUE(start().IsPasswordOK("no answer"));
}

TEST_F(Settings, ASetterSignsOffExactlyOnce) {
    {
        DeviceSettingSetter first = attachedSetter();
        const DeviceSettingSetter second = std::move(first);
        EXPECT_TRUE(second.isHIDValid() && device.isAttached());
        EXPECT_EQ(first.Set(setting(8, "1")), SET_RETURN_FAIL);
    }
    EXPECT_EQ(std::exchange(device.command.registrations, {}),
              (std::vector{REGISTRATION_ATTACH, REGISTRATION_DETACH}));
    EXPECT_FALSE(device.isAttached());

    saveswlocks({SETTING_A2DP}, kStoringProduct);
    EXPECT_EQ(attachedSetter(true).getLocked(), Ids());
    EXPECT_TRUE(device.command.registrations.empty());

    device.commandResult = DM_RESULT_FAIL;
    EXPECT_ANY_THROW(attachedSetter());
    EXPECT_FALSE(device.isAttached());

    EXPECT_FALSE(coordinator.StartConnectedDeviceSettings(0, nullptr).GroupSet({}, false));
    EXPECT_EQ(log.count("Failed to set settings"), 1);
}

TEST_F(Settings, AFailedReadOnlyDropsItsSetting) {
    const size_t all = coordinator.GetDeviceSettings(0, child).size();
    store.readResults["AutoTransfer"] = DM_RESULT_FAIL;
    EXPECT_EQ(coordinator.GetDeviceSettings(0, child).size(), all - 1);
    EXPECT_EQ(coordinator.GetDevSetting(0, SETTING_AUTO_TRANSFER_CALL, child).lockState,
              LOCK_STATE_UNDETERMINED);
    store.throwsAt = "AnswerOnDon";
    EXPECT_EQ(coordinator.GetDeviceSettings(0xABD, child).size(), all - 2);
    EXPECT_EQ(log.count("Error while reading device setting, id = 8"), 1);
}

TEST_F(Settings, WhatASoftwareLockFileLocks) {
    const std::string none = std::to_string(SETTING_NONE);
    // clang-format off
    const std::pair<std::string, Locks> cases[] = {
        {R"({"0": 12, "1": 27})",                       {SETTING_AUDIO_SENSING, SETTING_AUDIO_BANDWIDTH_MOBILE}},
        {R"({"1": -1, "2": 1e30, "3": 12, "4": )" + none + "}", {SETTING_AUDIO_SENSING}},
        {R"({"0": 12, "1": "x", "2": 27})",             {SETTING_AUDIO_SENSING}},
        {R"({"3": 5})", {}}, {R"({"0": 12, )", {}}, {"no JSON", {}}, {"null", {}}, {"[1]", {}},
    };
    // clang-format on
    saveswlocks({}, kStoringProduct);
    for (const auto& [text, locks] : cases) {
        std::ofstream(lockFile(kFile)) << text;
        EXPECT_EQ(loadswlocks(kStoringProduct), locks) << text;
    }
    EXPECT_EQ(log.count("Failed to deserialize device settings lock data"), 1);
}

TEST_F(Settings, TheSoftwareLockFileIsWrittenInAnyHome) {
    const std::filesystem::path other = home.path() / "Jürgen";
    std::filesystem::create_directory(other);
    setenv("HOME", other.c_str(), true);
    saveswlocks({SETTING_A2DP}, 0);
    EXPECT_TRUE(lockFile("device.config").string().starts_with(other.string()));
    EXPECT_EQ(lockFileText("device.config"), "{\n\t\"0\" : 33\n}\n");

    std::filesystem::create_directories(lockFile(kFile) / "in the way");
    saveswlocks({SETTING_A2DP}, kStoringProduct);
    EXPECT_EQ(log.count("Failed to save locks to file."), 1);
}

struct Listener : DeviceSettingsCoordinatorListener, IDeviceSettingsStatusListener {
    void DeviceSettingsChanged() override { told.push_back(L"changed"); }
    void DeviceSettingsChanged(PID_T product, const wchar_t* serialNumber, std::wstring path) override {
        told.push_back(std::to_wstring(product) + L" " + serialNumber + L" " + path);
    }
    std::vector<std::wstring> told;
};

TEST_F(Settings, ListenersAreTold) {
    const auto listener = std::make_shared<Listener>();
    EXPECT_EQ(coordinator.RegisterListener(listener), 0);
    EXPECT_EQ(coordinator.RegisterListener(listener), -1);
    coordinator.SetDevSettStatusListener(listener.get());
    EXPECT_EQ(childSetter().GroupSet({}), Failures());
    coordinator.OnRestoreDefaultsApplied(7, L"S1", L"path");

    EXPECT_EQ(coordinator.UnRegisterListener(listener), 0);
    EXPECT_EQ(coordinator.UnRegisterListener(listener), -1);
    coordinator.SetDevSettStatusListener(nullptr);
    childSetter().GroupSet({});
    EXPECT_EQ(listener->told, (std::vector<std::wstring>{
                                  L"changed", L"2749 0a0a0a0a0a0a0a0a0a0a0a0a0a0a0a0a ", L"7 S1 path"}));
}

struct Provider : IConnectedDeviceProvider {
    std::vector<std::shared_ptr<IConnectedDevice>> getConnectedDevices(int32_t) override { return children; }
    std::shared_ptr<IConnectedDeviceData> getConnectedDeviceFromPid(int32_t) override { return nullptr; }
    std::vector<int32_t> getListOfConnectedDevices(int32_t) override { return {}; }
    void registerConnectedDeviceProviderListener(IConnectedDeviceProviderListener*) override {}
    void unregisterConnectedDeviceProviderListener(IConnectedDeviceProviderListener*) override {}

    std::vector<std::shared_ptr<IConnectedDevice>> children;
};

struct SecondChild : StoringChild {
    using StoringChild::StoringChild;
    DMResult getSerialNumber(unsigned char* buffer, int) override {
        std::fill_n(buffer, 16, uint8_t{0x0B});
        return DM_RESULT_SUCCESS;
    }
};

TEST_F(Settings, AChildThatKeepsNoLockedValueIsGivenUpAlthoughAnotherHasIt) {
    SettingsStore secondStore;
    const auto second = std::make_shared<SecondChild>(secondStore);
    childSetter().GroupSet({setting(8, "1", LOCK_STATE_LOCKED)}, false);
    for (int i = 0; i < 10; ++i) {
        secondStore.values["AnswerOnDon"] = 0;
        for (const std::shared_ptr<IConnectedDevice>& each :
             {child, std::shared_ptr<IConnectedDevice>(second)})
            coordinator.GetDevSetting(0, SETTING_AUTO_ANSWER_ON_DON, each);
    }
    EXPECT_EQ(std::ranges::count(secondStore.sent, "AnswerOnDon=1"), 3);
}

TEST_F(Settings, OfTwoChildrenTheSerialNumberTellsWhichIsMeant) {
    SettingsStore secondStore;
    Provider provider;
    provider.children = {child, std::make_shared<SecondChild>(secondStore)};
    coordinator.RegisterConnectedDeviceProvider(&provider);
    const auto write = [&](const std::wstring& digits) {
        std::wstring serialNumber;
        for (int i = 0; i < 16; ++i)
            serialNumber += digits;
        return coordinator.StartDeviceOrConnectedDeviceSettings(kStoringProduct, serialNumber)
            .GroupSet({setting(8, "1", LOCK_STATE_LOCKED)}, false);
    };
    EXPECT_EQ(write(L"0b"), Failures());
    EXPECT_THAT(secondStore.sent, testing::Contains("AnswerOnDon=1"));
    EXPECT_THAT(store.sent, testing::IsEmpty());
    EXPECT_EQ(write(L"0c"), std::nullopt) << "it has left";
    coordinator.RegisterConnectedDeviceProvider(nullptr);
}

struct SlowProvider final : Provider {
    std::vector<std::shared_ptr<IConnectedDevice>> getConnectedDevices(int32_t productId) override {
        asked.set_value();
        mayAnswer.wait();
        return Provider::getConnectedDevices(productId);
    }

    std::promise<void> asked;
    std::future<void> mayAnswer;
};

TEST_F(Settings, AProviderIsReplacedAndDestroyedDuringARead) {
    std::promise<void> answer;
    auto provider = std::make_unique<SlowProvider>();
    provider->children = {child};
    provider->mayAnswer = answer.get_future();
    const std::future<void> asked = provider->asked.get_future();
    coordinator.RegisterConnectedDeviceProvider(provider.get());

    auto read =
        std::async(std::launch::async, [&] { return coordinator.GetDevSett(kStoringProduct, SETTING_EQ); });
    asked.wait();
    const auto replaced = std::async(std::launch::async, [&] {
        coordinator.RegisterConnectedDeviceProvider(nullptr);
        provider.reset();
    });
    EXPECT_EQ(replaced.wait_for(100ms), std::future_status::timeout);
    answer.set_value();
    EXPECT_EQ(textOf(read.get().value()), "bass");
}

} // namespace
