#include "Api/Devices/ProductRange.h"
#include "Base/JsonDeSerializer.h"
#include "Firmware/Manager/DFUDevice.h"
#include "Portico/PatientWaits.h"
#include "Updates/UpdateCoordinator/FWCompareStrategies.h"
#include "Updates/UpdateCoordinator/WQCommandWrapper.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/ManagedDevices.h"
#include "tests/Support/VirtualWqDevice.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <map>
#include <optional>
#include <string>
#include <tuple>
#include <typeindex>
#include <vector>

namespace {

using namespace VirtualWq;
using enum IFWCompareStrategy::eCompareResult;
using Result = IFWCompareStrategy::FWCompareResult;

constexpr uint16_t kLanguage = 0x0E1A, kPartitionInfo = 0x0E1C, kComponentVersion = 0x0A27;

FWUComponent part(const char* type, const char* version, const char* language = "", int32_t headset = 0) {
    return {.version = version, .type = type, .languageId = language, .headsetId = headset};
}

Result check(const char* productId, std::vector<FWUComponent> components, const char* version = "") {
    FWUResponsePayload offer;
    offer.productId = productId;
    offer.version = version;
    offer.components = std::move(components);
    return FWVersionComparer::CheckVersion(offer);
}

struct Case {
    std::vector<FWUComponent> offer;
    IFWCompareStrategy::eCompareResult result;
};

void expectVerdicts(const char* productId, const std::vector<Case>& cases) {
    for (size_t row = 0; row < cases.size(); ++row)
        EXPECT_EQ(check(productId, cases[row].offer).result, cases[row].result) << "row " << row;
}

class FWVersionComparerTest : public testing::Test {
protected:
    /// Partition i holds language 1031 + i in version 0x10 + i; component c has version 0x20 + c.
    VirtualWqDevice& plug(uint16_t productId, Model model = Model::corded()) {
        for (auto& [address, node] : model.nodes)
            node.settings.insert(node.settings.end(), {{kPartitionInfo, {}}, {kComponentVersion, {}}});
        unit.emplace(std::move(model), productId);
        unit->wq().addHook([](const Packet& request) -> std::optional<WqResponder::Packets> {
            const Bytes asked = request.arguments();
            if (request.type != GetSetting || asked.empty()) return {};
            const uint8_t index = asked.back();
            if (request.id() == kPartitionInfo)
                return {{WqResponder::success(request,
                                              join({asked, u16(1031 + index), u16(0x10 + index), u16(0)}))}};
            if (request.id() == kComponentVersion)
                return {{WqResponder::success(request, join({asked, u16(0x20 + index), u16(0)}))}};
            return {};
        });
        unit->plug();
        EXPECT_TRUE(
            eventually([&] { return !DFUHelper::DFUDevice::detail::GetUsbDevPath(productId).empty(); }));
        return *unit;
    }

    const Platform::PatientWaits patience;
    ManagedDevices devices{5};
    std::optional<VirtualWqDevice> unit;
};

TEST(UpdateOffersTest, ReadsAnOfferAndTakesTheSetIdForAMissingVersion) {
    JsonDeSerializer reader(std::string(R"({"setid": "1.2", "displayName": "Gr\u00fcn", "size": 5000000000,
        "notificationInterval": 60, "id": 7, "csrVersion": "1F", "components": [{},
        {"type": "hs", "version": "A", "languageId": "1033", "headsetId": 4, "shouldReplug": true}]})"));
    const FWUResponsePayload offer = FWUResponsePayload::deserialize(reader);
    EXPECT_EQ(std::tie(offer.version, offer.id, offer.csrVersion), std::tuple("1.2", "", "1F"));
    EXPECT_EQ(offer.displayName, L"Gr\u00fcn");
    EXPECT_EQ(std::tie(offer.size, offer.notificationInterval), std::tuple(5000000000, 60U));
    EXPECT_FALSE(offer.allowDecline);
    ASSERT_EQ(offer.components.size(), 2U);
    const FWUComponent& last = offer.components.back();
    EXPECT_EQ(std::tie(last.type, last.version, last.languageId, last.headsetId, last.shouldReplug),
              std::tuple("hs", "A", "1033", 4, true));
}

TEST_F(FWVersionComparerTest, EachFamilyHasItsProducts) {
    std::map<std::type_index, int> counts;
    for (const ProductRange range :
         {ProductRange(0x100, 0x2FF), {0x4300, 0x43FF}, {0x8200, 0x820F}, {0xA500, 0xC0FF}})
        for (int productId = range.first; productId <= range.last; ++productId) {
            const IFWCompareStrategy& strategy = FWVersionComparer::getVersionComparer(productId);
            ++counts[typeid(strategy)];
        }
    EXPECT_EQ(counts[typeid(ComponentCompare)], 54);
    EXPECT_EQ(counts[typeid(GlimraCompare)], 21);
    EXPECT_EQ(counts[typeid(UloCompare)], 23);
    EXPECT_EQ(counts[typeid(KipFWVersionCompare)], 2);
    EXPECT_EQ(counts[typeid(SetIdCompare)], 8);
}

TEST_F(FWVersionComparerTest, AnAbsentDevice) {
    for (const char* productId : {"4300", "AD05", "117", "nonsense"})
        EXPECT_EQ(check(productId, {part("usb", "1")}), (Result{CR_SAME, "0"})) << productId;
    for (const char* productId : {"0xAF00", "130", "154"})
        EXPECT_EQ(check(productId, {part("usb", "1")}), (Result{CR_ERROR, "0"})) << productId;
    EXPECT_EQ(check("ACFE", {part("hs", "1")}), (Result{CR_ERROR, ""}));
}

// clang-format off
TEST_F(FWVersionComparerTest, StandardLetsTheNewestSuitableComponentDecide) {
    plug(0x0ABD);
    expectVerdicts("ABD", {
        {{part("usb", "11F")},                      CR_OLDER},
        {{part("dcx", "120")},                      CR_SAME},
        {{part("usb", "12A", "1033")},              CR_NEWER},
        {{part("usb", "12A", "1031")},              CR_OLDER},
        {{part("tuning", "FF", "", 77)},            CR_OLDER},
        {{part("pic", "FF"), part("other", "FFF")}, CR_OLDER},
    });
    EXPECT_EQ(check("ABD", {part("usb", "120"), part("base", "121")}), (Result{CR_NEWER, "120"}));
}

TEST_F(FWVersionComparerTest, NothingIsOfferedForAHeadsetThatIsAway) {
    VirtualWqDevice& base = plug(0x0ABD, Model::base());
    expectVerdicts("ABD", {{{part("hs", "215")}, CR_NEWER}});
    base.type("headset off");
    expectVerdicts("ABD", {{{part("hs", "215")}, CR_OLDER}});
}

TEST_F(FWVersionComparerTest, ComponentsAreComparedUntilOneDiffers) {
    plug(0x4304);
    const FWUComponent usb = part("usb", "120");
    expectVerdicts("4304", {
        {{part("bootloader", "FF"), part("usb", "11F")},                        CR_OLDER},
        {{part("usb", "121"), part("bootloader", "1")},                         CR_NEWER},
        {{usb, part("bt", "FF")},                                               CR_SAME},
        {{usb, part("bootloader", "23")},                                       CR_NEWER},
        {{part("bootloader", "22"), part("tuningpackage", "24")},               CR_OLDER},
        {{part("lang", "10", "1031"), part("lang", "13", "1033")},              CR_NEWER},
        {{part("lang", "FF", "2052")},                                          CR_SAME},
        {{part("tuning", "3")},                                                 CR_OLDER},
        {{part("tuning", "3"), part("tuning", "FF")},                           CR_NEWER},
    });
    EXPECT_EQ(check("4304", {usb}), (Result{CR_SAME, "120"}));
}

TEST_F(FWVersionComparerTest, GlimraGoesOnToTheLanguage) {
    VirtualWqDevice& headset = plug(0x0130);
    expectVerdicts("130", {
        {{part("bt", "11F"), part("lang", "FF", "1033")}, CR_OLDER},
        {{part("bt", "121")},                             CR_NEWER},
        {{part("bt", "120"), part("lang", "FF", "1031")}, CR_SAME},
        {{part("bt", "120"), part("lang", "13", "1033")}, CR_NEWER},
        {{part("lang", "12", "1033")},                    CR_SAME},
    });
    headset.wq().addFault({.effect = Fault::Refuse, .id = kLanguage});
    EXPECT_EQ(check("130", {part("bt", "120")}), (Result{CR_NEWER, "120"}));
}

TEST_F(FWVersionComparerTest, AHeadsetBehindABaseIsAskedThroughIt) {
    Model model = Model::base();
    std::ranges::find(model.nodes[kHeadsetAddress].settings, 0x0A02, &Setting::id)->value = u16(0x0154);
    plug(0x0ABD, model);
    expectVerdicts("154", {
        {{part("bt", "213")},           CR_OLDER},
        {{part("lang", "FF", "1033")},  CR_SAME},
        {{part("bt", "215")},           CR_NEWER},
    });
    const auto reader = WQCommandWrapper::create(0x0154);
    ASSERT_TRUE(reader);
    EXPECT_EQ(reader->GetVersion(VERSION_TYPE_TUNING), "214");
    unsigned int language = 0;
    EXPECT_EQ(reader->GetLangVersion(1033, language), DM_RESULT_SUCCESS);
    EXPECT_EQ(language, 0x12U);
    uint16_t bootloader = 0;
    EXPECT_EQ(reader->getBootloaderOrTuningVersion(bootloader, WQCommandWrapper::kBootloader), DM_RESULT_FAIL);
}

TEST_F(FWVersionComparerTest, KipComparesHeadsetTuningAndLanguage) {
    plug(0xACFE, Model::base());
    expectVerdicts("ACFE", {
        {{part("hs", "213"), part("lang", "FF", "1031")}, CR_OLDER},
        {{part("hs", "214")},                             CR_SAME},
        {{part("hs", "213"), part("tuning", "4")},        CR_NEWER},
        {{part("lang", "1", "English")},                  CR_ERROR},
    });
    EXPECT_EQ(check("ACFF", {part("hs", "215")}).result, CR_ERROR);
}
// clang-format on

TEST_F(FWVersionComparerTest, ASetIdIsComparedAsFarAsBothGo) {
    plug(0x0117);
    EXPECT_EQ(check("117", {}, "1.0"), (Result{CR_SAME, "1.0.78.2"}));
    EXPECT_EQ(check("117", {}, "1.0.77.9").result, CR_OLDER);
    EXPECT_EQ(check("117", {}, "1.0.7A").result, CR_NEWER);
}

} // namespace
