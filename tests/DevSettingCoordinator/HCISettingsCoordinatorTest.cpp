#include "DevSettingCoordinator/HCISettingsCoordinator.h"

#include "Api/Firmware/IHCISettings.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/ManagedDevices.h"

#include <cstring>
#include <gtest/gtest.h>
#include <stdexcept>
#include <tuple>

namespace {

using Settings = HCISettingsCoordinator::Settings;
using Entries = std::vector<std::pair<std::string, std::string>>;

struct PlainHandler : IDisposable {
    void Release() override {}
};

struct ModuleHandler : PlainHandler, IHCISettings {
    DMResult setHCISettings(HCISetting* settings, const unsigned& count) override {
        entries.clear();
        for (unsigned i = 0; i < count; ++i)
            entries.emplace_back(settings[i].name, settings[i].value);
        return result;
    }
    /// It claims more entries than there is room for, and does not terminate a text that fills its field.
    DMResult getHCISettings(HCISetting* settings, unsigned& count) override {
        for (size_t i = 0; i < entries.size(); ++i) {
            entries[i].first.copy(settings[i].name, sizeof settings[i].name);
            entries[i].second.copy(settings[i].value, sizeof settings[i].value);
        }
        count = 1000;
        return result;
    }

    Entries entries;
    DMResult result = DM_RESULT_SUCCESS;
};

class BluetoothModule : public testing::Test {
protected:
    HCISettingsCoordinator of(const std::string& productId) {
        return {productId, devices.manager, [this](int, IDeviceManager&) { return ++made, module; }};
    }

    const ManagedDevices devices;
    const std::shared_ptr<ModuleHandler> module = std::make_shared<ModuleHandler>();
    int made = 0;
};

TEST_F(BluetoothModule, ReadsUnderTheNamesOfTheUserInterface) {
    // clang-format off
    const std::pair<Entries, Settings> cases[] = {
        {{{"muteReminderTimeout", "0xa"}, {"language", "0x409"}, {"enableA2DP", "enabled"}, {"other", "1"}},
         {{"vMutePromptInternalValue", "600"}, {"vMutePromptInternalParent", "timed"}, {"language", "1033"}, {"A2DP", "true"}}},
        {{{"SetMuteOnFrequency", "0x15"}, {"enablemSBCWidebandMobile", "disabled"}},
         {{"vMutePromptInternalValue", "900"}, {"vMutePromptInternalParent", "timed"}, {"audioBandwidthMobile", "narrowband"}}},
        {{{"muteReminderTimeout", "0"}, {std::string(256, 'n'), std::string(256, 'v')}},
         {{"vMutePromptInternalValue", "0"}, {"vMutePromptInternalParent", "off"}}},
    };
    // clang-format on
    for (const auto& [entries, expected] : cases) {
        module->entries = entries;
        Settings found;
        EXPECT_EQ(of("115").getSettings({}, found), DM_RESULT_SUCCESS);
        EXPECT_EQ(found, expected);
    }
    module->result = DM_RESULT_NOT_FOUND;
    Settings found;
    EXPECT_EQ(of("115").getSettings({}, found), DM_RESULT_NOT_FOUND);
    EXPECT_TRUE(found.empty());
}

TEST_F(BluetoothModule, WritesUnderTheNamesOfTheModule) {
    const Settings reminder = {{"vMutePromptInternalParent", "timed"}, {"vMutePromptInternalValue", "600"}};
    // clang-format off
    const std::tuple<const char*, Settings, Entries> cases[] = {
        {"10A", reminder, {{"SetMuteOnFrequency", "0x0"}, {"SetMuteOnFrequency", "0x10"}}},
        {"115", reminder, {{"muteReminderTimeout", "0"}, {"muteReminderTimeout", "10"}}},
        {"10A", {{"vMutePromptInternalParent", "off"}}, {{"SetMuteOnFrequency", "0"}}},
        {"115", {{"A2DP", "TRUE"}, {"callerID", "true"}, {"language", "1033"}, {"other", "1"}},
                {{"enableA2DP", "disabled"}, {"enableIncomingCallerAnnouncement", "enabled"}, {"language", "1033"}, {"", "1"}}},
    };
    // clang-format on
    for (const auto& [product, settings, entries] : cases) {
        EXPECT_EQ(of(product).setSettings(settings), DM_RESULT_SUCCESS);
        EXPECT_EQ(module->entries, entries);
    }
}

TEST_F(BluetoothModule, WhatDoesNotFitNeverOpensTheModule) {
    Settings many;
    while (many.size() < 31)
        many[std::to_string(many.size())] = std::string(255, 'v');
    for (const Settings& settings :
         {many, Settings{{"language", std::string(256, '1')}}, Settings{{std::string(256, 'n'), "1"}}})
        EXPECT_EQ(of("115").setSettings(settings), DM_RESULT_FAIL);
    EXPECT_EQ(made, 0);
    many.erase("0");
    EXPECT_EQ(of("115").setSettings(many), DM_RESULT_SUCCESS);
    EXPECT_EQ(module->entries.size(), 30u);
}

TEST_F(BluetoothModule, AMissingHandlerIsLogged) {
    const std::pair<HCISettingsCoordinator::HandlerMaker, const char*> cases[] = {
        {nullptr, "Could not find handler"},
        {[](int, IDeviceManager&) { return std::make_shared<PlainHandler>(); },
         "Could not find HCI  settings interface"},
        {[](int, IDeviceManager&) -> std::shared_ptr<IDisposable> { throw std::runtime_error("no library"); },
         "Could not reach the Bluetooth module: no library"},
    };
    for (const auto& [maker, message] : cases) {
        const LogCapture log(LogLevelError);
        EXPECT_EQ(HCISettingsCoordinator(0x115, devices.manager, maker).setSettings({}), DM_RESULT_FAIL);
        EXPECT_EQ(log.count(message), 1) << message;
    }
}

} // namespace
