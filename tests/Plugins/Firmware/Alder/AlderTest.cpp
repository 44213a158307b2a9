// labels: threads
#include "Plugins/Firmware/Alder/Alder.h"
#include "Base/Crypto.h"
#include "Firmware/Manager/DFUDevice.h"
#include "Firmware/Manager/DFUHandlerFactory.h"
#include "Portico/PatientWaits.h"
#include "tests/ClientRestAPI/LocalApiFixture.h"
#include "tests/Plugins/Firmware/Alder/ModuleFixture.h"

#include <gmock/gmock.h>

#include <atomic>
#include <fstream>
#include <memory>

namespace {

using namespace testing;

class AlderTest : public Test {
protected:
    explicit AlderTest(bool hasFirstSwitch = false, int clockFactor = 10) : updates(clockFactor) {
        module->hasFirstSwitch = hasFirstSwitch;
        linkDevicePlugins();
        EXPECT_TRUE(eventually([&] { return module->joinHidBus(); }));
        waitForModule();
    }

    static std::wstring waitForModule() {
        std::wstring path;
        EXPECT_TRUE(
            eventually([&] { return !(path = DFUHelper::DFUDevice::GetDevPath(kModuleId)).empty(); }));
        return path;
    }
    Alder* handlerFor(const std::wstring& file) {
        return new Alder(waitForModule().c_str(), file.c_str(), updates.devices.manager, nullptr, nullptr);
    }
    std::vector<std::string> update(const std::string& firmware = moduleFirmware()) {
        installKeyMap();
        return runHandler(handlerFor(firmwareFile(firmware)));
    }

    /// Both go through the real module.
    DFUHandlerFactory::Handler settingsHandler() {
        return makeSettingsHandler(kModuleId, *updates.devices.manager);
    }
    DMResult disableDonDoff(const DFUHandlerFactory::Handler& handler) {
        HCISetting settings[] = {{"unknown", "1"}, {"enableDonDoff", "disabled"}};
        return dynamic_cast<IHCISettings&>(*handler).setHCISettings(settings, 2);
    }
    std::string readSettings(unsigned room = 30) {
        std::vector<HCISetting> settings(room);
        std::string text = std::to_string(
            dynamic_cast<IHCISettings&>(*settingsHandler()).getHCISettings(settings.data(), room));
        for (const HCISetting& setting : std::span(settings).first(room))
            text += std::string(" ") + setting.name + "=" + setting.value;
        return text;
    }

    static std::vector<int> languagesKeptBy(IFWUpdate& handler,
                                            const std::vector<BTDeviceSettingParams>& request = {}) {
        std::vector<DFUFileDescriptor> plan;
        for (const int language : {1033, 0, 1031, 1036})
            plan.emplace_back().languageId = language;
        handler.DFUFileDescriptorFilter(plan, request);
        std::vector<int> languages;
        for (const DFUFileDescriptor& component : plan)
            languages.push_back(component.languageId);
        return languages;
    }

    PluggedModule module;
    const Platform::PatientWaits patient;
    FirmwareUpdates updates;
};

TEST_F(AlderTest, AnArchiveUpdatesTheModuleAndKeepsItsKeys) {
    std::atomic<bool> hadBackup = true;
    module->onStep = [&](const std::string& step) {
        hadBackup = hadBackup && (step != "block" || keyBackups().size() == 1);
    };
    const FirmwareUpdates::Request english{{DFUParam::make(DFUParam::kLanguageId, L"0x409")}};
    ASSERT_EQ(updates.request(kModuleId, moduleArchive().write(), english), kUpdateStarted);
    EXPECT_EQ(updates.recorder.takeRun().back(), "done");
    EXPECT_EQ(module.flash(), moduleImage());
    EXPECT_EQ(module.keys(), userKeys());
    EXPECT_TRUE(hadBackup);
    EXPECT_THAT(keyBackups(), IsEmpty());
    EXPECT_TRUE(module->isInHidMode);
}

TEST_F(AlderTest, ALanguageComponentFollowsWithTheKeyMapOfTheNewRelease) {
    installKeyMap();
    module->onStep = [&](const std::string& step) {
        if (step != "block" || module.count("block") != 1) return;
        module->releaseOfImage = 0x00A1; // it has no decimal digits, so its version is 0
        rename(recoveryFile("psmap_0106_0123.xml"), recoveryFile("psmap_0106_0000.xml"));
    };
    const UpdateArchive archive = UpdateArchive::of(
        kModuleId, {{"usb", moduleFirmware()}, {"lang", moduleFirmware(), R"("languageId": "0x407")"}});
    ASSERT_EQ(updates.request(kModuleId, archive), kUpdateStarted);
    EXPECT_EQ(updates.recorder.takeRun().back(), "done");
    EXPECT_EQ(module.count("block"), 2 * 4);
    EXPECT_EQ(module.keys(), userKeys());
}

struct AlderWithFirstSwitchTest : AlderTest {
    AlderWithFirstSwitchTest() : AlderTest(true) {}
};

TEST_F(AlderWithFirstSwitchTest, ReportsItsProgressAndOneCompletion) {
    EXPECT_THAT(update(), ElementsAre("0", "0", "42", "85", "100", "100", "100", "100", "0", "100",
                                      "Firmware update completed."));
}

TEST_F(AlderTest, WhatItCannotUseNeverTakesTheModuleOutOfHidMode) {
    const std::string failed = "Firmware update failed: ";
    EXPECT_THAT(runHandler(handlerFor(L"")), ElementsAre("Firmware update failed. Can not read settings."));
    EXPECT_THAT(update(moduleFirmware(0x0107)),
                ElementsAre("0", failed + "DfuEngine:download failed: Firmware was not downloaded"));
    EXPECT_THAT(update("x" + moduleFirmware()), ElementsAre(failed + "Firmware load is failed"));
    EXPECT_THAT(runHandler(handlerFor(L"/missing")), ElementsAre(failed + "DFU file not found."));
    EXPECT_EQ(module.count("switch"), 0);
}

TEST_F(AlderTest, AModuleThatStaysInDfuModeFailsAfterThreeDownloads) {
    module->staysInDfuMode = true;
    const std::vector<std::string> reports = update();
    EXPECT_THAT(reports, Contains(StartsWith("Firmware update")).Times(1));
    EXPECT_EQ(reports.back(), "Firmware update failed: DfuEngine:restart failed: Device was not restarted");
    EXPECT_EQ(module.count("block"), 3 * 4);
    EXPECT_THAT(keyBackups(), SizeIs(1));
}

struct AlderInMinutesTest : AlderTest {
    AlderInMinutesTest() : AlderTest(false, 200) {}
};

TEST_F(AlderInMinutesTest, AModuleThatStaysBusyGetsNoSecondAttempt) {
    module->hangsIn = SimulatedDfuDevice::kDownloadBusy;
    module->pollTimeoutMs = 1000;
    EXPECT_EQ(update().back(),
              "Firmware update failed: DfuEngine:download failed: Firmware was not downloaded");
    EXPECT_EQ(module.count("block"), 1);
}

TEST_F(AlderTest, ARetryAfterTheKeysWereRestoredRestoresThemAgain) {
    module->onStep = [&](const std::string& step) {
        if (step == "reset" && module.count("reset") == 3) module->state = SimulatedDfuDevice::kAppDetach;
    };
    EXPECT_EQ(update().back(), "Firmware update completed.");
    EXPECT_EQ(module.count("block"), 2 * 4);
    EXPECT_EQ(module.keys(), userKeys());
}

TEST_F(AlderTest, KeysThatFailDoNotCostTheOthers) {
    module->unreadableKeys = {0x2A};
    module->keysCutShort = {0x2C};
    module->unwritableKeys = {0x2D};
    EXPECT_EQ(update().back(), "Firmware update completed.");
    EXPECT_EQ(module.count("write 2a") + module.count("write 2c"), 0);
    EXPECT_EQ(module.keys()[0x2E], userKeys()[0x2E]);
    EXPECT_THAT(keyBackups(), SizeIs(1));
}

TEST_F(AlderTest, AKeyThatTheChipRefusesForAMomentIsWrittenAgain) {
    module->unwritableKeys = {0x2A};
    module->onStep = [&](const std::string& step) {
        if (step == "write 2a" && module.count(step) == 2) module->unwritableKeys.clear();
    };
    EXPECT_EQ(update().back(), "Firmware update completed.");
    EXPECT_EQ(module.keys(), userKeys());
    EXPECT_THAT(keyBackups(), IsEmpty());
}

TEST_F(AlderTest, AKeyForWhichTheChipNeverAnswersHasNotBeenRestored) {
    module->silentKeys = {0x2C};
    EXPECT_EQ(update().back(),
              "Firmware update failed: DfuEngine:restart failed: Device settings were not restored");
    EXPECT_EQ(module.count("block"), 4);
    EXPECT_THAT(keyBackups(), SizeIs(1));
    module->silentKeys.clear();
    EXPECT_EQ(update().back(), "Firmware update completed.");
    EXPECT_EQ(module.count("block"), 4);
    EXPECT_EQ(module.keys(), userKeys());
}

TEST_F(AlderTest, AModuleThatMissesItsLastResetGetsAnother) {
    module->onStep = [&](const std::string& step) {
        if (step == "reset" && module.count("reset") == 3) module->resetsToMiss = 1;
    };
    EXPECT_EQ(update().back(), "Firmware update completed.");
    EXPECT_TRUE(module->isInHidMode);
    EXPECT_EQ(module.count("block"), 4);

    module->onStep = nullptr;
    module->resetsToMiss = 100;
    EXPECT_EQ(update().back(), "Firmware update failed: DfuEngine:restart failed: Device was not restarted");
}

TEST_F(AlderTest, AnAnswerToAnEarlierRequestCostsNoKey) {
    module->repeatsAnswers = true;
    EXPECT_EQ(update().back(), "Firmware update completed.");
    EXPECT_EQ(module.keys(), userKeys());
}

TEST_F(AlderTest, KeysThatWereNotRestoredChooseTheLanguageAndReturnWithTheNextWrite) {
    module->unwritableKeys = {0x2A};
    ASSERT_EQ(update().back(), "Firmware update completed.");
    waitForModule();
    EXPECT_EQ(disableDonDoff(settingsHandler()), DM_RESULT_FAIL);
    EXPECT_THAT(languagesKeptBy(*settingsHandler()), ElementsAre(0, 1031));
    IFWUpdate* const recovery = new Alder(waitForModule().c_str(), nullptr, nullptr, nullptr, nullptr);
    EXPECT_THAT(languagesKeptBy(*recovery), ElementsAre(0, 1031));
    recovery->Release();

    module->unwritableKeys = {};
    EXPECT_EQ(disableDonDoff(settingsHandler()), DM_RESULT_SUCCESS);
    EXPECT_EQ(module.keys()[0x2A], userKeys()[0x2A]);
    EXPECT_THAT(module.keys()[0x2B], ElementsAre(0x1111, 0x2252));
    EXPECT_THAT(keyBackups(), IsEmpty());
}

TEST_F(AlderTest, AModuleWhoseKeysCannotBeSavedReturnsToHidMode) {
    installKeyMap();
    KeyBackup("M1", module->locationId()).save({});
    for (const std::filesystem::path& file : keyBackups()) {
        remove(file);
        create_directories(file / "in the way");
    }
    EXPECT_EQ(update().back(), "Firmware update failed: DfuEngine:detach failed: Device was not detached");
    EXPECT_EQ(module.count("block"), 0);
    EXPECT_TRUE(module->isInHidMode);
}

TEST_F(AlderTest, ADamagedBackupGivesWayToTheKeysThatTheChipHolds) {
    const std::string image = Crypto::sha512(moduleImage().data(), moduleImage().size());
    const auto damageBackup = [&](const std::string& writtenImage) {
        const KeyBackup keys("M1", module->locationId());
        keys.save({});
        keys.markAsOnlyCopy(writtenImage);
        for (const std::filesystem::path& file : keyBackups())
            std::ofstream(file) << "damaged";
    };
    for (const std::string& writtenImage : {std::string(), image}) {
        damageBackup(writtenImage);
        EXPECT_EQ(update().back(), "Firmware update completed.") << writtenImage;
        EXPECT_EQ(module.keys(), userKeys());
        EXPECT_THAT(keyBackups(), IsEmpty());
    }
    damageBackup("");
    EXPECT_EQ(disableDonDoff(settingsHandler()), DM_RESULT_SUCCESS);
    EXPECT_THAT(keyBackups(), IsEmpty());
}

TEST_F(AlderTest, AModuleThatIsPluggedInAgainAfterTheLastBlockStillGetsItsKeys) {
    module->onStep = [&](const std::string& step) {
        if (step == "reset" && module.count("reset") == 2) module->powerOn();
    };
    EXPECT_EQ(update().back(), "Firmware update completed.");
    EXPECT_EQ(module.count("block"), 4);
    EXPECT_EQ(module.keys(), userKeys());
    EXPECT_THAT(keyBackups(), IsEmpty());
}

/// The modules are told apart by their serial numbers, or by their Bluetooth addresses.
struct ExchangedModulesTest : AlderTest, WithParamInterface<bool> {};

INSTANTIATE_TEST_SUITE_P(Alder, ExchangedModulesTest, Bool(), [](const auto& info) {
    return std::string(info.param ? "BySerialNumber" : "ByAddress");
});

TEST_P(ExchangedModulesTest, EachGetsItsOwnKeysThoughAnotherOneIsUpdatedAtItsPort) {
    const auto name = [&](uint16_t number) {
        module->serialNumber = GetParam() ? "M" + std::to_string(number) : "";
        if (!GetParam()) module->address = {0x56, 0x1234, 0x02, number};
    };
    const auto exchange = [&](uint16_t number, const SimulatedBluetoothModule::Keys& keys) {
        name(number);
        module->keys = keys;
        module->powerOn();
    };
    name(1);
    module->powerOn();
    const std::wstring path = waitForModule();
    const auto defaultKeys = module->defaultKeys;
    auto otherKeys = userKeys();
    otherKeys[0x2A] = {0x040C};
    module->onStep = [&](const std::string& step) {
        if (step == "reset" && module.count("reset") == 2) exchange(2, otherKeys);
    };
    EXPECT_THAT(update().back(), StartsWith("Firmware update failed"));
    EXPECT_EQ(module.count("block"), 4);
    EXPECT_EQ(module.keys(), otherKeys);

    EXPECT_EQ(update().back(), "Firmware update completed.");
    EXPECT_EQ(module.keys(), otherKeys);
    EXPECT_THAT(keyBackups(), SizeIs(1));

    waitForModule();
    std::vector<DFUFileDescriptor> plan(1);
    plan[0].version = "9999";
    settingsHandler()->DFUFileDescriptorFilter(plan, {});
    EXPECT_EQ(plan[0].version, "9999") << "only the first module must not count as up to date";

    module->isFlashComplete = false;
    exchange(3, otherKeys);
    IFWUpdate* const recovery =
        new Alder(path.c_str(), firmwareFile(moduleFirmware()).c_str(), nullptr, nullptr, nullptr);
    const BTDeviceSettingParams isRecovery = DFUParam::make(DFUParam::kRecovery, L"true");
    recovery->setRestoreState(&isRecovery, 1, 0);
    EXPECT_EQ(runHandler(recovery).back(), "Firmware update completed.");
    EXPECT_EQ(module.keys(), defaultKeys);
    EXPECT_THAT(keyBackups(), SizeIs(1));

    exchange(1, defaultKeys);
    EXPECT_EQ(update().back(), "Firmware update completed.");
    EXPECT_EQ(module.keys(), userKeys());
    EXPECT_EQ(module.count("block"), 3 * 4);
}

TEST_F(AlderTest, AnotherProductThatTakesThePortGetsNoFirmware) {
    module->onStep = [&](const std::string& step) {
        if (step != "block" || module.count("block") != 1) return;
        module->productId = 0x0107;
        module->powerOn();
    };
    EXPECT_THAT(update().back(), StartsWith("Firmware update failed"));
    EXPECT_EQ(module.count("switch"), 1);
    EXPECT_NE(module.flash(), moduleImage());
}

TEST_F(AlderTest, ReadsTheSupportedSettingsThatTheChipGives) {
    EXPECT_EQ(readSettings(), "4");
    installKeyMap("<Map><PStoreSettings>");
    EXPECT_EQ(readSettings(), "4");
    installKeyMap();
    EXPECT_EQ(readSettings(), "0 language=0x407 enableDonDoff=enabled parlantaPhoneNumber=\n0123456789");
    module->unreadableKeys = {0x2A};
    EXPECT_EQ(readSettings(1), "0 enableDonDoff=enabled");
    module->unreadableKeys = {0x2A, 0x2B, 0x2C, 0x2D, 0x2E};
    EXPECT_EQ(readSettings(), "1");
    EXPECT_EQ(module.count("write 2b"), 0);
}

TEST_F(AlderTest, AWriteSucceedsOnlyWithTheKeysWrittenAndTheModuleBack) {
    installKeyMap();
    module->unwritableKeys = {0x2B};
    EXPECT_EQ(disableDonDoff(settingsHandler()), DM_RESULT_FAIL);
    module->unwritableKeys = {};
    EXPECT_EQ(disableDonDoff(settingsHandler()), DM_RESULT_SUCCESS);
    auto expected = userKeys();
    expected[0x2B] = {0x1111, 0x2252};
    EXPECT_EQ(module.keys(), expected);

    VirtualDevice headset(VirtualDevice::standard());
    module->staysOffHidBus = true;
    module->onStep = [&](const std::string& step) {
        if (step != "reset") return;
        module.bus.plug(std::make_shared<PlainUsbDevice>(0x046D, 0xC077), 3);
        headset.plug();
    };
    EXPECT_EQ(disableDonDoff(settingsHandler()), DM_RESULT_FAIL);
}

TEST_F(AlderTest, AWriteToAModuleInDfuModeFails) {
    installKeyMap();
    const auto handler = settingsHandler();
    module->isInHidMode = false;
    module->mode = SimulatedDfuDevice::Mode::Dfu;
    module->replug();
    EXPECT_EQ(disableDonDoff(handler), DM_RESULT_FAIL);
    EXPECT_EQ(module.keys(), userKeys());
}

TEST_F(AlderTest, ThePlanKeepsTheRequestedLanguageElseTheModulesElseEnglish) {
    const auto kept = [&](const std::vector<BTDeviceSettingParams>& request) {
        return languagesKeptBy(*settingsHandler(), request);
    };
    EXPECT_THAT(kept({}), ElementsAre(1033, 0));
    installKeyMap();
    EXPECT_THAT(kept({DFUParam::make(DFUParam::kLanguageId, L"0x40c")}), ElementsAre(0, 1036));
    EXPECT_THAT(kept({}), ElementsAre(0, 1031));

    const long switches = module.count("switch");
    std::vector<DFUFileDescriptor> withoutLanguage(1);
    settingsHandler()->DFUFileDescriptorFilter(withoutLanguage, {});
    EXPECT_EQ(module.count("switch"), switches);
}

class ModuleSettingsApiTest : public LocalApiFixture {
protected:
    ~ModuleSettingsApiTest() override { ShutDownTesselRuntime(); } // before the USB bus ends

    PluggedModule module;
    const Platform::PatientWaits patient;
};

TEST_F(ModuleSettingsApiTest, ThePageReadsAndChangesASetting) {
    linkDevicePlugins();
    start();
    ASSERT_TRUE(eventually([&] { return module->joinHidBus(); }));
    const std::string device = "?path=" + listed(kModuleId)["path"].asString();
    api("devices/readmodulesettings" + device);
    EXPECT_TRUE(eventually([&] { return api("devices/getmodulesettings" + device)["state"] == "noKeyMap"; }));
    installKeyMap();
    const auto donDoffAfter = [&](const std::string& request) {
        api(request);
        Json::Value answer;
        EXPECT_TRUE(eventually([&] {
            answer = api("devices/getmodulesettings" + device);
            return answer["state"] == "ready" || answer["state"] == "failed";
        }));
        EXPECT_EQ(answer["state"], "ready");
        for (const Json::Value& setting : answer["settings"])
            if (setting["name"] == "wearingStateSensorEnabled") return setting["value"];
        return answer;
    };
    EXPECT_EQ(donDoffAfter("devices/readmodulesettings" + device), true);
    EXPECT_EQ(
        donDoffAfter("devices/setmodulesetting" + device + "&name=wearingStateSensorEnabled&value=false"),
        false);
    EXPECT_THAT(module.keys()[0x2B], ElementsAre(0x1111, 0x2252));
}

} // namespace
