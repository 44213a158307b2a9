#include "DeviceManager/Model/DeviceUsage.h"

#include "tests/Support/LogCapture.h"
#include "tests/Support/OpenVirtualDevice.h"

#include <gmock/gmock.h>

#include <chrono>

namespace {

constexpr uint16_t kPage = 0xFFA0;

using UsageOwner = std::unique_ptr<IDeviceUsage, IDisposableDeleter>;

class DeviceUsageTest : public ::testing::Test {
protected:
    UsageOwner make(ReportType type) { return UsageOwner(attributes.GetDeviceUsage(type)); }

    OpenVirtualDevice open;
    DeviceAttributes attributes{open.handle};
};

TEST_F(DeviceUsageTest, AttributesAnswerFromTheDescriptor) {
    EXPECT_EQ(attributes.GetDeviceCaps()->UsagePage, kPage);
    // clang-format off
    const struct {
        uint16_t usage;
        ReportType type;
        bool button, value;
    } cases[] = {
        {0xB7, ReportTypeInput,            true,  false},
        {0xB7, ReportTypeOutput,           false, false},
        {0x8D, ReportTypeOutput,           true,  false},
        {0xC2, ReportTypeFeature,          false, true},
        {0xC2, static_cast<ReportType>(3), false, false},
    };
    // clang-format on
    for (const auto& one : cases) {
        EXPECT_EQ(attributes.HasBtnUsage(one.usage, one.type), one.button) << std::hex << one.usage;
        EXPECT_EQ(attributes.HasBtnUsage(kPage, one.usage, one.type), one.button);
        EXPECT_EQ(attributes.HasValUsage(one.usage, one.type), one.value);
    }
    EXPECT_TRUE(attributes.HasUsage(0xB7));
    EXPECT_FALSE(attributes.HasUsage(0xB8));
    EXPECT_FALSE(attributes.HasUsage(0x000C, 0xB7));

    // The input and output report of usage 30 have 64 bytes.
    EXPECT_EQ(attributes.GetReportBufferSizeForUsage(kPage, 0x30, ReportTypeFeature), 64);
    EXPECT_EQ(attributes.GetReportBufferSizeForUsage(kPage, 0xC2, ReportTypeOutput), 0xFFFF);
    EXPECT_EQ(attributes.GetReportBufferSizeForUsage(kPage, 0x30, static_cast<ReportType>(3)), 0xFFFF);
    EXPECT_FALSE(attributes.IsConstant(0xC8));
    EXPECT_TRUE(DeviceAttributes::isCvxHid1UsagePageSupportedDevice(&attributes));
    EXPECT_FALSE(DeviceAttributes::isCvxHid2UsagePageSupportedDevice(&attributes));
    EXPECT_FALSE(DeviceAttributes::isCvxHid1UsagePageSupportedDevice(nullptr));
}

TEST_F(DeviceUsageTest, WritesTheReportOfTheFirstUsage) {
    const UsageOwner usage = make(ReportTypeOutput);
    uint8_t* report = nullptr;
    uint32_t length = 0;
    EXPECT_EQ(usage->GetReport(&report, &length), DM_RESULT_SUCCESS);
    EXPECT_EQ(length, attributes.GetDeviceCaps()->OutputReportByteLength);
    EXPECT_EQ(report[0], 0); // not prepared without a usage

    usage->AddUsage(kPage, 0x8D, 1);
    usage->AddUsage(kPage, 0x8F, 1);
    EXPECT_EQ(usage->SetUsage(), DM_RESULT_SUCCESS);
    EXPECT_EQ(usage->WriteReport(), DM_RESULT_SUCCESS);
    EXPECT_TRUE(open.device.waitForOutput({2, 0x03}));
    EXPECT_EQ(usage->SetOutputUsage(kPage, 0x8D), DM_RESULT_SUCCESS); // clears it
    EXPECT_EQ(usage->SetOutputUsage(kPage, 0xF2, 1), DM_RESULT_SUCCESS);
    EXPECT_EQ(usage->WriteReport(), DM_RESULT_SUCCESS);
    EXPECT_TRUE(open.device.waitForOutput({2, 0x06}));
}

TEST_F(DeviceUsageTest, ReadsAndChangesFeatures) {
    open.device.setFeature({6, 0x01});
    open.device.setFeature({4, 0xFF, 0x03});

    const UsageOwner button = make(ReportTypeFeature);
    button->AddUsage(0x000B, 0xB5); // FindUsage does not look at the page
    EXPECT_EQ(button->ReadFeature(), DM_RESULT_USAGE_NOT_FOUND);
    const UsageOwner feature = make(ReportTypeFeature);
    feature->AddUsage(kPage, 0xB5);
    EXPECT_EQ(feature->ReadFeature(), DM_RESULT_SUCCESS);
    EXPECT_EQ(feature->GetUsage(), DM_RESULT_SUCCESS);
    EXPECT_EQ(feature->FindUsage(0xB5)->value, 1u);
    EXPECT_EQ(button->FindUsage(0xB5)->UsagePage, 0x000B);
    EXPECT_EQ(feature->FindUsage(0xB6), nullptr);

    const UsageOwner value = make(ReportTypeFeature);
    value->AddUsage(kPage, 0xC2);
    EXPECT_EQ(value->ReadFeature(), DM_RESULT_SUCCESS);
    EXPECT_EQ(value->GetValue(), 0x3FFu);
    EXPECT_EQ(value->SetValue(0x1FF), DM_RESULT_SUCCESS);
    EXPECT_EQ(value->WriteReport(), DM_RESULT_SUCCESS);
    EXPECT_TRUE(open.device.waitForFeature({4, 0xFF, 0x01}));
}

TEST_F(DeviceUsageTest, MissingUsagesAndInputsAreNotWritten) {
    const LogCapture log;
    const UsageOwner missing = make(ReportTypeOutput);
    missing->AddUsage(kPage, 0xB7, 1); // an input usage
    uint8_t* report = nullptr;
    uint32_t length = 0;
    unsigned char id = 0;
    EXPECT_EQ(missing->GetReport(&report, &length), DM_RESULT_USAGE_NOT_FOUND);
    EXPECT_EQ(missing->WriteReport(), DM_RESULT_FAIL);
    EXPECT_EQ(missing->SetUsage(), DM_RESULT_FAIL);
    EXPECT_EQ(log.count("GetReport failed"), 1);
    EXPECT_EQ(missing->GetReportID(0xB7, id), DM_RESULT_NOT_FOUND);
    EXPECT_EQ(missing->GetReportID(0x30, id), DM_RESULT_SUCCESS);
    EXPECT_EQ(id, 5);

    const UsageOwner input = make(ReportTypeInput);
    input->AddUsage(kPage, 0xB7, 1);
    EXPECT_EQ(input->SetUsage(), DM_RESULT_SUCCESS);
    EXPECT_EQ(input->WriteReport(), DM_RESULT_FAIL);
    EXPECT_EQ(input->WriteReportWithDelay(), DM_RESULT_FAIL);
    EXPECT_TRUE(open.device.written().empty());
}

TEST_F(DeviceUsageTest, GivesTheDeviceItsTimeAlsoAfterAFailure) {
    attributes.SetDelayTime(25);
    open.device.answerWith(HidSocketDevice::SetFeature, HidSocketDevice::Failed);
    const UsageOwner usage = make(ReportTypeFeature);
    attributes.SetDelayTime(0); // counts for later objects only
    usage->AddUsage(kPage, 0xB5, 1);
    const Platform::TimePoint before = Platform::now();
    EXPECT_EQ(usage->WriteReportWithDelay(), DM_RESULT_FAIL);
    EXPECT_GE(Platform::now() - before, std::chrono::milliseconds(25));
}

TEST_F(DeviceUsageTest, ComparesUsageLists) {
    const UsageOwner usage = make(ReportTypeInput);
    const uint8_t pressed[] = {1, 0x03};
    USAGE previous[3] = {0xB5}, current[3] = {}, make[3] = {9, 9, 9}, brk[3] = {9, 9, 9};
    unsigned count = 3;
    EXPECT_EQ(usage->GetUsages(kPage, current, count, pressed, sizeof pressed), DM_RESULT_SUCCESS);
    EXPECT_EQ(count, 2u);
    EXPECT_EQ(usage->GetMakeBreakList(previous, current, make, brk, 3), DM_RESULT_SUCCESS);
    EXPECT_THAT(make, testing::ElementsAre(0xB7, 0, 0));
    EXPECT_THAT(brk, testing::ElementsAre(0, 0, 0));
    EXPECT_EQ(usage->GetBreakList(current, previous, brk, 3), DM_RESULT_SUCCESS);
    EXPECT_THAT(brk, testing::ElementsAre(0xB7, 0, 0));

    unsigned value = 0;
    EXPECT_EQ(usage->GetData(kPage, 0xB5, pressed, sizeof pressed, value), DM_RESULT_SUCCESS);
    EXPECT_EQ(value, 1u);
    EXPECT_NE(usage->GetData(kPage, 0x99, pressed, sizeof pressed, value), DM_RESULT_SUCCESS);
}

TEST(DeviceUsageResultTest, TranslatesTheHidLayersResults) {
    const LogCapture log;
    // clang-format off
    const std::pair<HIDAL_res, DMResult> cases[] = {
        {HIDAL_OK,                   DM_RESULT_SUCCESS},
        {HIDAL_ERROR,                DM_RESULT_FAIL},
        {HIDAL_BUFFER_TOO_SMALL,     DM_RESULT_BUFFER_TOO_SMALL},
        {HIDAL_INVALID_PARAMETER,    DM_RESULT_ILLEGAL_ARGUMENT},
        {HIDAL_USAGE_NOT_FOUND,      DM_RESULT_NOT_FOUND},
        {HIDAL_NOT_IMPLEMENTED,      DM_RESULT_NOT_SUPPORTED},
        {HIDAL_DEVICE_NOT_CONNECTED, DM_RESULT_FAIL},
        {static_cast<HIDAL_res>(30), DM_RESULT_FAIL},
    };
    // clang-format on
    for (const auto& [result, expected] : cases)
        EXPECT_EQ(toDMResult(result), expected) << result;
    EXPECT_EQ(log.count("HIDAL_res: Unknown HIDAL_res"), 1);
}

} // namespace
