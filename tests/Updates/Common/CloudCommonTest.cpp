#include "Updates/Common/CloudCommon.h"

#include "Api/Devices/DeviceDecorator.h"
#include "Config/ConfigurationManager.h"
#include "Utility/Installation/TesselFrameworkUtil.h"
#include "tests/Support/AttachedDevice.h"
#include "tests/Support/FamilyDevice.h"
#include "tests/Support/TemporaryHome.h"

#include <gmock/gmock.h>

#include <array>
#include <map>

namespace {

using namespace CloudCommon;

TEST(CloudCommon, Texts) {
    for (const auto& [url, tenant] :
         std::map<std::string, std::string>{{"https://tenant1.example.test/a", "tenant1"},
                                            {"see http://a.b", "a"},
                                            {"https://localhost/a.b", ""},
                                            {"https://my-tenant.example.test", ""},
                                            {"ftp://tenant1.example.test", ""}})
        EXPECT_EQ(GetTenantName(url), tenant) << url;
    EXPECT_EQ(FixSerialNumber(L"x1-2_Ab\u0141"), "12Ab");
    EXPECT_THAT(GetCurrentTimestampISOFormatted(),
                testing::MatchesRegex(R"(2[0-9]{3}(-[0-9]{2}){2}T[0-9:]{8}(\.[0-9]{6})?Z)"));
}

TEST(CloudCommon, TheClientKeyIsRememberedUntilAUserIsNamed) {
    const TemporaryHome home;
    const Corvex::InstalledProgram program{home.path() / "Corvex Atrium"};
    EXPECT_EQ(GetClientKey("tenant", L"", false), "") << "there is no system id yet";
    EXPECT_EQ(GetClientId(nullptr, L"", false), "");

    ConfigurationManager configuration;
    configuration.LoadConfiguration();
    const std::string own = GetClientId(&configuration, L"", false);
    EXPECT_THAT(own, testing::MatchesRegex("[0-9]+"));
    EXPECT_EQ(GetClientKey("another tenant", L"", false), own);
    const std::string others = GetClientId(&configuration, L"somebody else", false);
    EXPECT_NE(others, own);
    EXPECT_EQ(GetClientKey("tenant", L"", false), others);
}

/// Answers versions from a table, and has neither a set id nor a model id.
class VersionedCommand : public BaseHostCommand {
public:
    using BaseHostCommand::BaseHostCommand;
    DMResult getVersion(VersionType type, wchar_t* text, uint32_t length) const override {
        wcsncpy(text, versions.at(type - 1), length);
        return *text ? DM_RESULT_SUCCESS : DM_RESULT_FAIL;
    }
    std::array<const wchar_t*, 5> versions{};
};

TEST(CloudCommon, ADeviceWithoutIdsIsKnownByItsProductAndItsVersions) {
    const Platform::FasterClock fast(20);
    AttachedDevice<VersionedCommand> headset(Family::device(0x0ABC));
    EXPECT_EQ(GetModelId(DeviceDecorator(headset.device.get())), "ABC");
    EXPECT_EQ(GetHeadsetModelId(DeviceDecorator(headset.device.get())), -1);
    EXPECT_THAT(MakeFeaturesSupported(&headset.command(), 0), testing::IsEmpty());
    // clang-format off
    const struct {
        int productId;
        std::array<const wchar_t*, 5> versions; ///< USB, base, remote, Bluetooth, tuning
        const char* setId;
    } cases[] = {
        {0x0ABC, {L"1", L"2", L"3", L"4", L"5"}, "1.2.3.5"},
        {0x0ABC, {L"1", L"1", L"0", L"4", L""},  "1"},
        {0x02E6, {L"1", L"",  L"3", L"4", L"5"}, "1.5"},
    };
    // clang-format on
    for (const auto& test : cases) {
        headset.command().versions = test.versions;
        EXPECT_EQ(MakeSetId(&headset.command(), test.productId), test.setId);
    }
}

} // namespace
