// labels: threads
// What must hold before an update starts, and the products that are reached through another device.
#include "Api/Devices/FirmwareProducts.h"
#include "Firmware/Handlers/Dect/DectBaseDFU.h"
#include "Firmware/Handlers/Dect/VenloDFU.h"
#include "Firmware/Handlers/PnxDFU.h"
#include "Firmware/Handlers/TavikUsbDFU.h"
#include "Firmware/Manager/ChangedSettings.h"
#include "Firmware/Manager/DFUDevice.h"
#include "Firmware/Manager/SettingsWatch.h"
#include "Portico/PatientWaits.h"
#include "Updates/UpdateCoordinator/FWVersionComparer.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/FirmwareUpdates.h"
#include "tests/Support/VirtualWqDevice.h"
#include "tools/virtual-headset/DectDevice.h"
#include "tools/virtual-headset/TavikDevice.h"

#include <gmock/gmock.h>

#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <optional>
#include <string>
#include <vector>

namespace {

using namespace VirtualWq;
namespace DFUDevice = DFUHelper::DFUDevice;

constexpr PID_T kUnit = VirtualWqDevice::kProductId;
constexpr PID_T kHostReporting = 0xAF0E;
constexpr PID_T kOverTheAir = 0x0154;
constexpr PID_T kOnlyByCable = 0x0C19;

constexpr uint8_t kPeripheralUsage = 0x13;
constexpr uint8_t kHostUsage = 0x3C;
constexpr uint8_t kBatteryLevelUsage = 0x80;
constexpr uint16_t kSecureConnection = 0x0421;
constexpr uint16_t kReadyOverTheAir = 0x0818;
constexpr uint16_t kSerialNumber = 0x0A1E;
constexpr uint16_t kProductId = 0x0A02;
constexpr uint16_t kBattery = 0x0A1A;

Setting battery(uint8_t minutes) {
    return {kBattery, {4, 5, 0, 0, minutes, 1}};
}

Setting ready(bool isReady) {
    return {kReadyOverTheAir, {isReady}};
}

Model withBattery(uint8_t minutes) {
    return Model::bare({.settings = {battery(minutes)}});
}

Model withLevel(uint16_t level) {
    Model model = Model::bare();
    model.featureValues[kBatteryLevelUsage] = level;
    return model;
}

Model asPeripheral(Model model = Model::bare()) {
    model.featureButtons[kPeripheralUsage] = true;
    return model;
}

Model behindAdapter(uint16_t adapter) {
    Model model = asPeripheral();
    model.featureValues[kHostUsage] = adapter;
    model.outputButtons = {kHostUsage};
    return model;
}

/// A base whose headset tells of its battery only what `settings` holds.
Model baseWith(PID_T headset, std::vector<Setting> settings = {}) {
    Model model = Model::base();
    std::vector<Setting>& all = model.nodes[kHeadsetAddress].settings;
    std::erase_if(all, [](const Setting& each) { return each.id == kBattery || each.id == kProductId; });
    all.push_back({kProductId, u16(headset)});
    all.insert(all.end(), settings.begin(), settings.end());
    return model;
}

/// A base with another headset, which is announced before the one that is to be updated.
Model baseWithAnother(PID_T other) {
    Model model = baseWith(other);
    Node& headset = model.nodes[childOf(kRoot, portOf(kHeadsetAddress) + 1)];
    headset = baseWith(kOverTheAir).nodes[kHeadsetAddress];
    std::ranges::find(headset.settings, kSerialNumber, &Setting::id)->value.back() ^= 1;
    return model;
}

Model withoutNumbers(Model model) {
    for (auto& [address, node] : model.nodes)
        std::erase_if(node.settings, [](const Setting& each) { return each.id == kSerialNumber; });
    return model;
}

class FitForUpdateTest : public testing::Test {
protected:
    VirtualWqDevice& plug(const Model& model, PID_T pid = kUnit) {
        updates.plug(unit.emplace(model, pid).device(), pid);
        return *unit;
    }

    const Platform::PatientWaits patience;
    FirmwareUpdates updates{10};
    std::optional<VirtualWqDevice> unit;
};

struct Case {
    const char* name;
    Model (*model)();
    PID_T plugged;
    PID_T asked;
    DFUStartStatus status;

    friend void PrintTo(const Case& row, std::ostream* out) { *out << row.name; }
};

// clang-format off
constexpr Case kCases[] = {
    {"NoBattery",           [] { return Model::bare(); },                                     kUnit,          kUnit,              DFU_START_OK},
    {"AnHourLeft",          [] { return withBattery(60); },                                   kUnit,          kUnit,              DFU_START_OK},
    {"LessThanAnHour",      [] { return withBattery(59); },                                   kUnit,          kUnit,              DFU_START_LOW_BATTERY},
    {"MediumLevel",         [] { return withLevel(2); },                                      kUnit,          kUnit,              DFU_START_OK},
    {"LowLevel",            [] { return withLevel(1); },                                      kUnit,          kUnit,              DFU_START_LOW_BATTERY},
    {"Peripheral",          [] { return asPeripheral(); },                                    kUnit,          kUnit,              DFU_START_PERIPHERAL_DEVICE},
    {"PermittedPeripheral", [] { return asPeripheral(); },                                    kHostReporting, kHostReporting,     DFU_START_OK},
    {"HiddenAdapter",       [] { return behindAdapter(ProductId::kKVA6xx); },                 kHostReporting, ProductId::kKVA6xx, DFU_START_OK},
    {"AnotherAdapter",      [] { return behindAdapter(0xAD04); },                             kHostReporting, ProductId::kKVA6xx, DFU_START_NO_SUCH_DEVICE},
    {"HeadsetTellsNothing", [] { return baseWith(kOverTheAir); },                             kUnit,          kOverTheAir,        DFU_START_OK},
    {"HeadsetReady",        [] { return baseWith(kOverTheAir, {ready(true), battery(5)}); },   kUnit,          kOverTheAir,        DFU_START_OK},
    {"HeadsetNotReady",     [] { return baseWith(kOverTheAir, {ready(false), battery(90)}); }, kUnit,          kOverTheAir,        DFU_START_LOW_BATTERY},
    {"HeadsetWithAnHour",   [] { return baseWith(kOverTheAir, {battery(60)}); },              kUnit,          kOverTheAir,        DFU_START_OK},
    {"HeadsetWithLess",     [] { return baseWith(kOverTheAir, {battery(59)}); },              kUnit,          kOverTheAir,        DFU_START_LOW_BATTERY},
    {"SecondHeadset",       [] { return baseWithAnother(kOnlyByCable); },                     kUnit,          kOverTheAir,        DFU_START_OK},
    {"TwoHeadsetsOfAKind",  [] { return baseWithAnother(kOverTheAir); },                      kUnit,          kOverTheAir,        DFU_START_MORE_THAN_ONE_DEVICE},
    {"TwoWithoutNumbers",   [] { return withoutNumbers(baseWithAnother(kOverTheAir)); },      kUnit,          kOverTheAir,        DFU_START_MORE_THAN_ONE_DEVICE},
    {"BaseIsAPeripheral",   [] { return asPeripheral(baseWith(kOverTheAir)); },               kUnit,          kOverTheAir,        DFU_START_PERIPHERAL_DEVICE},
    {"HeadsetNeedsACable",  [] { return baseWith(kOnlyByCable); },                            kUnit,          kOnlyByCable,       DFU_START_NO_SUCH_DEVICE},
};
// clang-format on

struct FitForUpdateTable : FitForUpdateTest, testing::WithParamInterface<Case> {};
INSTANTIATE_TEST_SUITE_P(Devices, FitForUpdateTable, testing::ValuesIn(kCases),
                         testing::PrintToStringParamName());

TEST_P(FitForUpdateTable, DecideWhetherAnUpdateMayStart) {
    plug(GetParam().model(), GetParam().plugged);
    EXPECT_EQ(DFUDevice::CheckDevicePrereq(GetParam().asked, false), GetParam().status);
}

/// Makes the record that an update of the headset begins with.
RecoveryStore::Record beginRecord() {
    const std::string archive = UpdateArchive::of(kOverTheAir, {{"bt", "image"}}).write();
    return RecoveryStore::save_DFU_params(archive.c_str(), {.pid = kOverTheAir}, "", 0, "");
}

TEST_F(FitForUpdateTest, WhatACutUpdateHasChangedIsSetRightWhenTheProgramRunsAgain) {
    constexpr uint16_t kSingleRemoteLock = 0x0A4C;
    Model model = baseWith(kOverTheAir, {{kSecureConnection, {1}, kSecureConnection}});
    model.nodes[kRoot].commands.push_back(kSingleRemoteLock);
    const WqResponder& wq = plug(model).wq();
    ChangedSettings::prepare(beginRecord());
    EXPECT_EQ(wq.value(kSecureConnection, kHeadsetAddress), Bytes{0});
    unit->unplug();
    unit->forget();

    const SettingsWatch watch(*updates.devices.manager, updates.requester);
    unit->plug();
    EXPECT_TRUE(eventually([&] { return wq.value(kSecureConnection, kHeadsetAddress) == Bytes{1}; }));
    EXPECT_TRUE(unit->waitForPacket("10 07 00 00 00 05 0A 4C 00"));
    EXPECT_TRUE(eventually([] { return RecoveryStore::recordsOfChanges().empty(); }));
}

TEST_F(FitForUpdateTest, EachHeadsetKeepsItsOwnSecureConnection) {
    const auto headset = [](uint8_t value) {
        Model model = baseWith(kOverTheAir, {{kSecureConnection, {value}, kSecureConnection}});
        std::ranges::find(model.nodes[kHeadsetAddress].settings, kSerialNumber, &Setting::id)->value.back() =
            value;
        return model;
    };
    const WqResponder& wq = plug(headset(1)).wq();
    const RecoveryStore::Record record = beginRecord();
    VirtualWqDevice another(headset(0), kOnlyByCable);
    updates.plug(another.device(), kOnlyByCable);
    ChangedSettings::prepare(record);
    EXPECT_EQ(wq.value(kSecureConnection, kHeadsetAddress), Bytes{0});
    EXPECT_TRUE(ChangedSettings::writeBack(record));
    EXPECT_EQ(wq.value(kSecureConnection, kHeadsetAddress), Bytes{1});
    EXPECT_EQ(another.wq().value(kSecureConnection, kHeadsetAddress), Bytes{0});
}

TEST_F(FitForUpdateTest, OfTwoWithOneSerialNumberTheUpdatedOneGetsItsSecureConnectionBack) {
    const Model model = Model::bare({.settings = {{kSecureConnection, {1}, kSecureConnection}}});
    const WqResponder& wq = plug(model).wq();
    VirtualWqDevice another(model, kOnlyByCable);
    updates.plug(another.device(), kOnlyByCable);
    for (const PID_T pid : {kUnit, kOnlyByCable}) {
        const std::string archive = UpdateArchive::of(pid, {{"usb", "image"}}).write();
        const auto record = RecoveryStore::save_DFU_params(archive.c_str(), {.pid = pid}, "", 0, "");
        ChangedSettings::prepare(record);
        EXPECT_EQ(wq.value(kSecureConnection), Bytes{pid != kUnit});
        EXPECT_EQ(another.wq().value(kSecureConnection), Bytes{pid == kUnit});
        EXPECT_TRUE(ChangedSettings::writeBack(record));
    }
}

TEST_F(FitForUpdateTest, AHeadsetWithoutANumberGetsItsSecureConnectionBackUnderItsNewProductId) {
    constexpr PID_T kFormer = ProductId::kUloNonTeams, kNew = 0x015C;
    unit.emplace(Model::bare({.settings = {{kSecureConnection, {1}, kSecureConnection}}}), kFormer);
    unit->device().description().serialNumber = "";
    updates.plug(unit->device(), kFormer);
    const std::string archive = UpdateArchive::of(kFormer, {{"bt", "image"}}).write();
    const auto record = RecoveryStore::save_DFU_params(archive.c_str(), {.pid = kFormer}, "", 0, "");
    ChangedSettings::prepare(record);
    unit->unplug();
    unit->device().description().productId = kNew;
    updates.plug(unit->device(), kNew);
    EXPECT_TRUE(ChangedSettings::writeBack(record));
    EXPECT_EQ(unit->wq().value(kSecureConnection), Bytes{1});
}

TEST_F(FitForUpdateTest, OfTwoHeadsetsWithoutANumberAtOnePortEachKeepsItsSecureConnection) {
    unit.emplace(Model::bare({.settings = {{kSecureConnection, {1}, kSecureConnection}}}));
    unit->device().description().serialNumber = "";
    updates.plug(unit->device(), kUnit);
    const std::string archive = UpdateArchive::of(kUnit, {{"usb", "image"}}).write();
    const auto begin = [&] {
        return RecoveryStore::save_DFU_params(archive.c_str(), {.pid = kUnit}, "", 0, "");
    };
    const auto isSecure = [&] { return unit->wq().value(kSecureConnection) == Bytes{1}; };
    const RecoveryStore::Record record = begin();
    ChangedSettings::prepare(record);

    // The headset that works now may be another one, since the first may be in its bootloader.
    ChangedSettings::writeBackAll();
    EXPECT_FALSE(isSecure());
    EXPECT_NE(begin(), record);

    // A file transfer that was cut leaves it working, and only its next update gives the setting back.
    RecoveryStore::noteWorking(record);
    ChangedSettings::writeBackAll();
    EXPECT_FALSE(isSecure());
    EXPECT_EQ(begin(), record);
    EXPECT_TRUE(ChangedSettings::writeBack(record));
    EXPECT_TRUE(isSecure());
}

TEST_F(FitForUpdateTest, AHeadsetWithoutANumberKeepsItsSecureConnectionAtThePortOfOneWithANumber) {
    unit.emplace(Model::bare({.settings = {{kSecureConnection, {1}, kSecureConnection}}}));
    std::string& serialNumber = unit->device().description().serialNumber = "S1";
    updates.plug(unit->device(), kUnit);
    const std::string archive = UpdateArchive::of(kUnit, {{"usb", "image"}}).write();
    ChangedSettings::prepare(RecoveryStore::save_DFU_params(archive.c_str(), {.pid = kUnit}, "", 0, ""));
    unit->unplug();

    for (const char* const present : {"", "S1"}) {
        serialNumber = present;
        updates.plug(unit->device(), kUnit);
        ChangedSettings::writeBackAll();
        EXPECT_EQ(unit->wq().value(kSecureConnection), Bytes{!serialNumber.empty()});
        unit->unplug();
    }
}

TEST_F(FitForUpdateTest, AHeadsetIsReachedThroughItsOwnBase) {
    plug(baseWith(kOnlyByCable));
    VirtualWqDevice another(baseWith(kOverTheAir), kUnit);
    another.plug();
    EXPECT_TRUE(eventually([&] { return DFUDevice::GetDevPath(kOverTheAir) == another.path(); }));
}

TEST_F(FitForUpdateTest, ALanguageThatNoComponentHasIsNotUpToDate) {
    constexpr PID_T kPid = 0xC04C;
    plug(Model::bare(), kPid);
    const UpdateArchive::Component german{"usb", "image", R"("languageId": "0x407")"};
    EXPECT_EQ(updates.request(kPid, UpdateArchive::of(kPid, {german})).status, DFU_START_NOT_SUPPORTED);
}

TEST_F(FitForUpdateTest, AHiddenAdapterIsOfferedAnUpdateAndSwitchedByItsPeripheral) {
    constexpr PID_T kAdapter = ProductId::kKVA6xx;
    const UpdateArchive::Component firmware{"usb", ":020010000102EB\n"};
    const UpdateArchive archive = UpdateArchive::of(kAdapter, {firmware});

    // A cut update leaves the adapter in its loader and off the bus, where it waits for the peripheral's
    // word.
    TavikDevice adapter(onTheVirtualBus(kAdapter), {});
    adapter.dropOutAt(2);
    updates.plug(adapter, kAdapter);
    ASSERT_EQ(updates.request(kAdapter, archive), kUpdateStarted);
    ASSERT_EQ(updates.recorder.takeRun().back(), "failed 0");
    ASSERT_TRUE(eventually([&] { return DFUDevice::GetDevPath(kAdapter).empty(); }));

    const auto showLoader = [&](uint8_t usage, uint16_t value) {
        if (usage == kHostUsage && value == 1) updates.plug(adapter, kAdapter);
    };
    PlayOptions options = onTheVirtualBus(kHostReporting);
    options.say = [](const std::string&) {};
    SecondGenerationDevice peripheral(options, behindAdapter(kAdapter), {.output = showLoader});
    updates.plug(peripheral, kHostReporting);

    FWUResponsePayload offer;
    offer.productId = "AD05";
    offer.components.push_back({.version = "9999", .type = "usb"});
    EXPECT_EQ(FWVersionComparer::CheckVersion(offer).result, IFWCompareStrategy::CR_NEWER);
    ASSERT_EQ(updates.request(kAdapter, archive), kUpdateStarted);
    EXPECT_EQ(updates.recorder.takeRun().back(), "done");
    EXPECT_THAT(adapter.image(), testing::ElementsAre(1, 2));
}

TEST_F(FitForUpdateTest, AnAdapterDoesNotGetTheFirmwareOfAHeadsetThatHasLeft) {
    constexpr PID_T kPid = 0xAD04;
    std::atomic<bool> isSwitched = false;
    PlayOptions options = onTheVirtualBus(kHostReporting);
    options.say = [](const std::string&) {};
    SecondGenerationDevice peripheral(options, behindAdapter(ProductId::kKVA6xx),
                                      {.output = [&](uint8_t usage, uint16_t value) {
                                          if (usage == kHostUsage && value == 1) isSwitched = true;
                                      }});
    updates.plug(peripheral, kHostReporting);

    TavikDevice headset(onTheVirtualBus(kPid), {});
    headset.dropOutAt(2);
    updates.plug(headset, kPid);
    const std::string archive = UpdateArchive::of(kPid, {{"usb", ":020010000102EB\n"}}).write();
    ASSERT_EQ(updates.request(kPid, archive, {.maxAttempts = 2}), kUpdateStarted);
    EXPECT_EQ(updates.recorder.takeRun().back(), "failed 0");
    EXPECT_FALSE(isSwitched);
}

TEST_F(FitForUpdateTest, AFileThatFailsTheSkuCheckIsNotWritten) {
    constexpr PID_T kPid = 0xAB01;
    DectDevice device(onTheVirtualBus(kPid), DectDevice::Kind::Base);
    updates.plug(device, kPid);
    const std::wstring path = DFUDevice::GetDevPath(kPid);
    IDeviceManager* const manager = updates.devices.manager;
    // The check looks at the whole path, and a temporary folder's name might hold the product id.
    std::filesystem::current_path(std::getenv("HOME"));
    const wchar_t* const name = L"ab02_UC_1";
    std::ofstream("ab02_UC_1") << ":020010000102EB\n";

    for (IFWUpdate* const handler : std::initializer_list<IFWUpdate*>{
             new TavikUsbDFU(path.c_str(), name, manager), new PnxDFU(path.c_str(), name, manager),
             new Dect::OrrinBaseDFU(path.c_str(), name, manager),
             new Dect::MarivoBaseDFU(path.c_str(), name, manager),
             new Dect::VenloDFU(path.c_str(), name, manager)}) {
        SCOPED_TRACE(typeid(*handler).name());
        handler->setEnableSKUValidation(true);
        EXPECT_THAT(runHandler(handler), testing::ElementsAre(testing::EndsWith("SKU Validation failed")));
    }
    EXPECT_THAT(device.reports(), testing::IsEmpty());
}

} // namespace
