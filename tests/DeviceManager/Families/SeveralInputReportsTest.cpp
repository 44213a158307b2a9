// A device may spread its buttons and states over several input reports, whatever decodes them.

#include "DeviceManager/Families/Chimehall/ChimehallCommand.h"
#include "DeviceManager/Families/Chimehall/ChimehallEvent.h"
#include "DeviceManager/Families/Cindrel/Cindrel5Command.h"
#include "DeviceManager/Families/Cindrel/Cindrel5Event.h"
#include "DeviceManager/Families/Gorvath/VessaCommand.h"
#include "DeviceManager/Families/Gorvath/VessaEvent.h"
#include "DeviceManager/Families/Ostrel/OstrelCommand.h"
#include "DeviceManager/Families/Ostrel/OstrelEvent.h"
#include "tests/Support/FamilyTest.h"

#include <gmock/gmock.h>

#include <string>
#include <tuple>

namespace {

using testing::HasSubstr;
using testing::Not;

VirtualDevice::Description describe() {
    using B = DescriptorBuilder;
    VirtualDevice::Description device = VirtualDevice::standard();
    device.descriptor = B(0xFFA0, 3).buttons(B::Input, 1, {0xB7}).buttons(B::Input, 2, {0xA1, 0xD0}).build();
    return device;
}

template <typename Classes>
class SeveralInputReports
    : public FamilyTest<std::tuple_element_t<0, Classes>, std::tuple_element_t<1, Classes>> {
protected:
    SeveralInputReports() : SeveralInputReports::FamilyTest(describe()) {}
};

using Decoders = testing::Types<std::tuple<BaseHostCommand, BaseDeviceEvents>, //
                                std::tuple<ChimehallCommand, ChimehallEvent>,  //
                                std::tuple<Cindrel5Command, Cindrel5Event>,    //
                                std::tuple<OstrelCommand, OstrelEvent>,        //
                                std::tuple<VessaCommand, VessaEvent>>;
TYPED_TEST_SUITE(SeveralInputReports, Decoders);

TYPED_TEST(SeveralInputReports, DoNotReleaseEachOthersUsages) {
    const std::string first = this->receive({2, 3});
    EXPECT_THAT(first, HasSubstr("audio 1"));
    EXPECT_THAT(first, Not(HasSubstr("state 4"))) << "it was out of its stand before";

    const std::string pressed = this->receive({1, 1});
    EXPECT_THAT(pressed, HasSubstr("talk 7"));
    EXPECT_THAT(pressed, Not(HasSubstr("audio 2")));
    EXPECT_EQ(this->receive({2, 3}), "");
    EXPECT_EQ(this->receive({1, 0}), "");
    EXPECT_THAT(this->receive({2, 2}), HasSubstr("audio 2"));
}

} // namespace
