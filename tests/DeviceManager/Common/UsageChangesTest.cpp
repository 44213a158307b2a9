#include "DeviceManager/Common/UsageChanges.h"

#include "DeviceManager/Common/SharedByDevice.h"
#include "tests/Support/AttachedDevice.h"

#include <gtest/gtest.h>

#include <array>
#include <memory>
#include <vector>

namespace {

using B = DescriptorBuilder;

constexpr uint8_t kInput = 1, kState = 6; // report ids

VirtualDevice::Description describe() {
    VirtualDevice::Description description = VirtualDevice::standard();
    description.descriptor =
        B(0xFFA0, 3)
            // talk, two places and six links
            .buttons(B::Input, kInput, {0xB7, 0xD0, 0x78, 0x82, 0xA1, 0xA5, 0xA0, 0x54, 0xD4})
            .buttons(B::Feature, kState, {0xB5})
            .build();
    return description;
}

class UsageChangesTest : public testing::Test {
protected:
    UsageChanges update(uint16_t buttons) {
        const std::array<uint8_t, 3> report{kInput, static_cast<uint8_t>(buttons),
                                            static_cast<uint8_t>(buttons >> 8)};
        return m_usages.update(*m_input, report.data(), report.size()).value();
    }

    AttachedDevice<> headset{describe(), [](VirtualDevice& unit) { unit.setFeature({kState, 0}); }};
    const std::shared_ptr<DeviceMute> mute = sharedByDevice<DeviceMute>(headset.device.get());

private:
    ActiveUsages m_usages{headset.device.get()};
    const std::unique_ptr<IDeviceUsage, IDisposableDeleter> m_input{
        headset.device->getDeviceAttributes()->GetDeviceUsage(ReportTypeInput)};
};

TEST_F(UsageChangesTest, AFirstReportDoesNotMoveTheHeadset) {
    EXPECT_EQ(update(0x07).made, std::vector<USAGE>{0xB7});
    EXPECT_EQ(update(0x00).broken, (std::vector<USAGE>{0xB7, 0xD0, 0x78}));
    EXPECT_EQ(update(0x06).made, (std::vector<USAGE>{0xD0, 0x78}));
}

TEST_F(UsageChangesTest, AMuteIsLostWithALinkThatChanges) {
    // The first report tells of nothing but links, and each later one that the next link has closed.
    for (uint16_t links = 0x1F8; links != 0; links &= links - 1) {
        mute->reported(true); // The headset is open by now.
        update(links);
        EXPECT_TRUE(eventually([&] { return mute->isLost(); })) << "open links: " << links;
    }
}

TEST_F(UsageChangesTest, AMuteIsNotLostWithAFirstReportThatTellsOfMore) {
    mute->reported(true); // The headset is open by now.
    update(0x1F9);
    mute->askAgain();
    ASSERT_TRUE(eventually([&] { return mute->known() == false; }));
    EXPECT_FALSE(mute->isLost()) << "The links may have been there for long.";
}

} // namespace
