#include "Plugins/Firmware/Birch/Birch.h"
#include "Plugins/Firmware/Zephra/VireoDFU.h"
#include "tests/Plugins/Firmware/Common/ByCable/ByCableFixture.h"
#include "tools/virtual-headset/CsrHidDevice.h"
#include "tools/virtual-headset/WqIds.h"

#include <gmock/gmock.h>

#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace {

using namespace VirtualWq;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr PID_T kVireo = 0x0117;
constexpr uint16_t kPartition = 0x0E1C;
const char* const kSucceeded = "Firmware update succeeded.";

class CsrFamilyTest : public ByCableFixture {
protected:
    CsrFamilyTest() { installCsrHidLibrary(CSR_HID_DFU_STAND_IN); }

    /// It holds 0x409 in partition 2 and 0x40C in partition 7, both in version 1.2.
    void plug(PID_T pid, uint16_t page = 0xFFA2) {
        device.emplace(onTheVirtualBus(pid), CsrHidDevice::Copy::NotNeeded, page);
        if (pid == kVireo) {
            wq = &device->speakWq({.settings = {{Id::kBattery, {}}, {kPartition, {}}}});
            charge(120);
            wq->addHook([](const Packet& request) -> std::optional<WqResponder::Packets> {
                if (request.id() != kPartition) return {};
                const uint32_t index = numberAt(request.arguments(), 0, 2);
                const uint16_t language = index == 2 ? 0x409 : index == 7 ? 0x40C : 0;
                return {{WqResponder::success(
                    request, join({request.arguments(), u16(language), u16(0x0102), u16(0)}))}};
            });
        }
        updates.plug(*device, pid);
    }
    void charge(uint16_t minutes) { wq->setValue(Id::kBattery, join({{4, 5, 0}, u16(minutes), {1}})); }

    template <typename Handler>
    Reports update(PID_T pid, const wchar_t* version = L"1.3", int language = 0) {
        return runHandler(make<Handler>(component(pid, L"usb", version, language), image));
    }

    /// The languages that remain of the firmware and three packs in version 1.3.
    template <typename Handler>
    std::vector<int> filter(const wchar_t* choice) {
        std::vector<DFUFileDescriptor> plan;
        for (const int language : {0, 0x409, 0x40C, 0x407})
            plan.push_back({.type = language ? DFU_FILE_LANGUAGE : DFU_FILE_USB,
                            .version = "1.3",
                            .languageId = language});
        const std::unique_ptr<IFWUpdate, IDisposableDeleter> handler(make<Handler>({.pid = kVireo}));
        handler->DFUFileDescriptorFilter(
            plan, {DFUParam::make(choice ? DFUParam::kLanguageId : L"other", choice ? choice : L"1")});
        std::vector<int> languages;
        for (const DFUFileDescriptor& each : plan)
            languages.push_back(each.languageId);
        return languages;
    }

    template <typename Handler>
    void expectUpdate(PID_T pid, uint16_t page, uint8_t switchReport) {
        plug(pid, page);
        EXPECT_EQ(update<Handler>(pid).back(), kSucceeded);
        EXPECT_THAT(device->reports(), testing::Contains(Bytes{switchReport, 1}));
        EXPECT_EQ(device->image(), image);
    }

    const Bytes image = Bytes(100, 2);
    std::optional<CsrHidDevice> device;
    WqResponder* wq = nullptr;
};

// clang-format off
TEST_F(CsrFamilyTest, SelvaneSwitchesOnTheVendorPage) { expectUpdate<SelvaneDFU>(0x011A, 0xFFA0, 0x11); }
TEST_F(CsrFamilyTest, AzuroSwitchesOnTheVendorPage)   { expectUpdate<AzuroDFU>(0x011B, 0xFFA2, 0x11); }
TEST_F(CsrFamilyTest, VireoSwitchesAsUsual)           { expectUpdate<VireoDFU>(kVireo, 0xFFA2, 0x10); }
TEST_F(CsrFamilyTest, GlimraSwitchesAsUsual)          { expectUpdate<GlimraDFU>(0x0141, 0xFFA2, 0x10); }
TEST_F(CsrFamilyTest, KeltraSwitchesAsUsual)          { expectUpdate<KeltraDFU>(0xA511, 0xFFA2, 0x10); }
TEST_F(CsrFamilyTest, FornaxSwitchesAsUsual)          { expectUpdate<FornaxDFU>(0x02FA, 0xFFA2, 0x10); }
// clang-format on

TEST_F(CsrFamilyTest, WhatADeviceDoesNotNeedSucceedsWithoutAChange) {
    plug(kVireo);
    EXPECT_THAT(update<AzuroDFU>(kVireo), ElementsAre("started", kSucceeded));
    for (const wchar_t* notNewer : {L"1.2", L"9.1.2.", L"258", L""})
        EXPECT_THAT(update<VireoDFU>(kVireo, notNewer, 0x40C), ElementsAre("started", kSucceeded));
    EXPECT_THAT(update<VireoDFU>(kVireo, L"1.3", 0x407), ElementsAre("started", kSucceeded));
    EXPECT_THAT(device->reports(), IsEmpty());
}

TEST_F(CsrFamilyTest, VireoNeedsAPackThatItHasNotCopiedYet) {
    plug(kVireo);
    device->oweCopy();
    EXPECT_THAT(update<VireoDFU>(kVireo, L"1.1", 0x40C), ElementsAre("started", kSucceeded));
    EXPECT_THAT(device->reports(), IsEmpty());
    EXPECT_EQ(update<VireoDFU>(kVireo, L"1.2", 0x40C).back(), kSucceeded);
    EXPECT_EQ(device->image(), image);
}

TEST_F(CsrFamilyTest, VireoFailsWhenItCannotTell) {
    const auto failsWith = [](const std::string& reason) {
        return ElementsAre("started", "CSR HID firmware update failed: " + reason);
    };
    plug(kVireo);
    for (const wchar_t* version : {L"1..2", L"a.1", L"65536"})
        EXPECT_THAT(update<VireoDFU>(kVireo, version),
                    failsWith("Error in language ID or version number in rules.json file"));
    wq->addFault({.effect = Fault::Refuse, .id = kPartition});
    EXPECT_THAT(update<VireoDFU>(kVireo, L"1.3", 0x409), failsWith("Could not read partition info."));
    charge(119);
    EXPECT_THAT(update<VireoDFU>(kVireo).back(), testing::HasSubstr("failed: Battery"));
    wq->addFault({.effect = Fault::Refuse, .id = Id::kBattery});
    EXPECT_THAT(update<VireoDFU>(kVireo), failsWith("Could not read battery info."));
    EXPECT_THAT(device->reports(), IsEmpty());
}

TEST_F(CsrFamilyTest, ALanguagePackOfAnyTypeLeavesTheVersionAsItIs) {
    plug(0x0127);
    EXPECT_EQ(update<KeltraDFU>(0x0127, L"3").back(), kSucceeded);
    EXPECT_EQ(update<KeltraDFU>(0x0127, L"3").back(),
              "CSR HID firmware update failed: Device has refused the image.");
    EXPECT_EQ(update<KeltraDFU>(0x0127, L"3", 0x407).back(), kSucceeded);
}

TEST_F(CsrFamilyTest, FiltersKeepTheChosenLanguage) {
    using Languages = std::vector<int>;
    // clang-format off
    const struct {
        const wchar_t* choice;
        Languages ofWholeImages, ofPacks;
    } cases[] = {
        {nullptr,   {0},     {0, 0x409}},
        {L"French", {0},     {0, 0x409}},
        {L"0x40C",  {0x40C}, {0, 0x40C}},
        {L"1031",   {0x407}, {0, 0x407}},
        {L"0x411",  {},      {0}},
    };
    // clang-format on
    for (const auto& [choice, ofWholeImages, ofPacks] : cases) {
        EXPECT_THAT(
            (std::vector{filter<SelvaneDFU>(choice), filter<AzuroDFU>(choice), filter<KeltraDFU>(choice)}),
            testing::Each(ofWholeImages));
        EXPECT_THAT((std::vector{filter<GlimraDFU>(choice), filter<Birch>(choice)}), testing::Each(ofPacks));
        EXPECT_EQ(filter<FornaxDFU>(choice).size(), 4u);
    }
}

TEST_F(CsrFamilyTest, VireosFilterKeepsWhatTheDeviceHoldsInAnOlderVersion) {
    EXPECT_EQ(filter<VireoDFU>(nullptr).size(), 4u);
    plug(kVireo);
    EXPECT_THAT(filter<VireoDFU>(nullptr), ElementsAre(0, 0x409, 0x40C));
    wq->addFault({.effect = Fault::Refuse, .id = kPartition, .times = 1});
    EXPECT_THAT(filter<VireoDFU>(nullptr), ElementsAre(0, 0x409, 0x40C)) << "refused once";
    charge(119);
    EXPECT_THAT(filter<VireoDFU>(nullptr), ElementsAre(0));
}

} // namespace
