// Products of the shipped table come with the classes of their family.

#include "DeviceManager/Families/Chimehall/ChimehallCommand.h"
#include "DeviceManager/Families/Chimehall/ChimehallDeviceListener.h"
#include "DeviceManager/Families/Chimehall/ChimehallEvent.h"
#include "DeviceManager/Families/Cindrel/Cindrel5Command.h"
#include "DeviceManager/Families/Cindrel/Cindrel5Event.h"
#include "DeviceManager/Families/Cindrel/CindrelCommand.h"
#include "DeviceManager/Families/Cindrel/CindrelEvent.h"
#include "DeviceManager/Families/Orrin/OrrinCommand.h"
#include "DeviceManager/Families/Orrin/OrrinEvent.h"
#include "DeviceManager/Families/Ostrel/OstrelCommand.h"
#include "DeviceManager/Families/Ostrel/OstrelEvent.h"
#include "DeviceManager/Families/Ostrel/Vt6DongleCommand.h"
#include "DeviceManager/Families/Ostrel/Vt6HostCommand.h"
#include "DeviceManager/Families/Seaborne/SeaborneHostCommand.h"
#include "DeviceManager/FirstGeneration/BaseDeviceListener.h"
#include "tests/Support/ManagedDevices.h"

#include <gtest/gtest.h>

#include <map>
#include <memory>
#include <typeinfo>
#include <vector>

namespace {

using B = DescriptorBuilder;

struct Case {
    uint16_t productId;
    const std::type_info& command;
    const std::type_info& events;
    const std::type_info& listener;
};

TEST(FamilyClasses, comeWithTheProduct) {
    // clang-format off
    const Case cases[] = {
        {0x0410, typeid(ChimehallCommand),    typeid(ChimehallEvent), typeid(ChimehallDeviceListener)},
        {0x0413, typeid(OstrelCommand),       typeid(OstrelEvent),    typeid(BaseDeviceListener)},
        {0x0718, typeid(OstrelCommand),       typeid(OstrelEvent),    typeid(BaseDeviceListener)},
        {0x0417, typeid(Vt6DongleCommand),    typeid(OstrelEvent),    typeid(BaseDeviceListener)},
        {0x0418, typeid(Vt6DongleCommand),    typeid(OstrelEvent),    typeid(BaseDeviceListener)},
        {0x0C1A, typeid(Vt6HostCommand),      typeid(BaseDeviceEvents), typeid(BaseDeviceListener)},
        {0x0C15, typeid(SeaborneHostCommand), typeid(OstrelEvent),    typeid(BaseDeviceListener)},
        {0xAB12, typeid(OrrinCommand),        typeid(OrrinEvent),     typeid(BaseDeviceListener)},
        {0x0C13, typeid(CindrelCommand),      typeid(CindrelEvent),   typeid(BaseDeviceListener)},
        {0x0C14, typeid(Cindrel5Command),     typeid(Cindrel5Event),  typeid(BaseDeviceListener)},
    };
    // clang-format on
    ManagedDevices devices;
    ArrivalRecorder listener;
    devices.manager->registerCallback(&listener);
    std::vector<std::unique_ptr<VirtualDevice>> units;
    for (const Case& one : cases) {
        VirtualDevice::Description unit = VirtualDevice::standard();
        unit.productId = one.productId;
        unit.locationId = one.productId;
        if (one.productId == 0x0410) // its interface is that of a consumer control
            unit.descriptor = B(0x000C, 1).page(0xFFA0).buttons(B::Input, 1, {0xB4, 0xB7}).build();
        units.push_back(std::make_unique<VirtualDevice>(unit));
        units.back()->plug();
    }
    std::map<int, std::shared_ptr<IDevice>> arrived;
    for (const auto& arrival : listener.arrivals(std::size(cases)))
        arrived[arrival.device->getProductID()] = arrival.device;
    for (const Case& one : cases) {
        SCOPED_TRACE(one.productId);
        IDevice* const device = arrived[one.productId].get();
        ASSERT_TRUE(device);
        IHostCommand* command = nullptr;
        IDeviceEvents* events = nullptr;
        IDeviceListener* deviceListener = nullptr;
        device->getHostCommand(&command);
        device->getDeviceEvents(&events);
        device->getDeviceListener(&deviceListener);
        EXPECT_STREQ(typeid(*command).name(), one.command.name());
        EXPECT_STREQ(typeid(*events).name(), one.events.name());
        EXPECT_STREQ(typeid(*deviceListener).name(), one.listener.name());
    }
    devices.manager->unregisterCallback(&listener);
}

} // namespace
