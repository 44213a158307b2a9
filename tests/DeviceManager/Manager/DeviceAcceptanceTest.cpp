#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "DeviceManager/Families/Gorvath/VessaCommand.h"
#include "DeviceManager/Families/Gorvath/VessaDeviceListener.h"
#include "DeviceManager/Families/Gorvath/VessaEvent.h"
#include "DeviceManager/Families/Marivo/MarivoCommand.h"
#include "DeviceManager/Families/Marivo/MarivoEvent.h"
#include "DeviceManager/Families/Venlo/VenloDeviceListener.h"
#include "DeviceManager/FirstGeneration/BaseHostCommand.h"
#include "DeviceManager/FirstGeneration/VideoBaseDeviceEvents.h"
#include "DeviceManager/FirstGeneration/VideoBaseDeviceListener.h"
#include "DeviceManager/FirstGeneration/VideoBaseHostCommand.h"
#include "DeviceManager/HID/InstalledDevices.h"
#include "tests/Support/EventRecorder.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/ManagedDevices.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cwchar>
#include <map>
#include <memory>
#include <set>
#include <stdexcept>
#include <string>
#include <vector>

namespace {

using B = DescriptorBuilder;

struct Case {
    uint16_t vendorId, productId, page;
    uint8_t usage;        ///< that the device has as an output button
    uint16_t usagePage;   ///< of that usage
    const wchar_t* name;  ///< internal name; null: not announced
    bool isBuilt = false; ///< although it is not announced
};

// clang-format off
constexpr Case kCases[] = {
    {0x047F, 0x0ABC, 0xFFA0, 0x8D, 0xFFA0, L"BaseDevice"},
    {0x047F, 0x0ABC, 0xFFA0, 0x8E, 0xFFA0, nullptr},             // speaks no known protocol
    {0x047F, 0x0ABC, 0xFFA2, 0x8F, 0xFFA2, L"BaseDevice2"},
    {0x047F, 0x0620, 0xFFA0, 0x8D, 0xFFA0, nullptr},             // explicitly unsupported
    {0x047F, 0xAEFF, 0xFFA0, 0x8D, 0xFFA0, nullptr, true},
    {0x047F, 0xAC20, 0xFFA0, 0x8D, 0xFFA0, L"Marivo"},
    {0x047F, 0xAC20, 0x000C, 0xB5, 0x000C, nullptr},             // not the interface of its entry
    {0x047F, 0x0410, 0x000C, 0xB4, 0xFFA0, L"Chimehall"},
    {0x047F, 0x0410, 0x000C, 0xB5, 0xFFA0, nullptr},
    {0x047F, 0x0410, 0xFFA2, 0x8F, 0xFFA2, L"Thalor"},
    {0x047F, 0x0410, 0xFFA0, 0x8D, 0xFFA0, nullptr},
    {0x095D, 0x3001, 0xFFA0, 0x8D, 0xFFA0, L"VideoBaseDevice"},
    {0x095D, 0x3002, 0xFFA0, 0x8D, 0xFFA0, nullptr},
    {0x413C, 0x0ABC, 0xFFA2, 0x8F, 0xFFA2, L"BaseDevice2"},
    {0x413C, 0x0ABC, 0xFFA0, 0x8D, 0xFFA0, nullptr, true},
    {0x413C, 0xA511, 0xFFA0, 0x8D, 0xFFA0, L"BaseDevice"},
    {0x0D9A, 0x0ABC, 0xFFA0, 0x8D, 0xFFA0, nullptr, true},       // a vendor that is watched but not announced
};
// clang-format on

VirtualDevice::Description describe(const Case& one, uint32_t location) {
    VirtualDevice::Description unit;
    unit.vendorId = one.vendorId;
    unit.productId = one.productId;
    unit.locationId = location;
    const auto kind = one.usage == 0xB4 || one.usage == 0xB5 ? B::Input : B::Output;
    unit.descriptor = B(one.page, 1).buttons(kind, 1, {one.usage}).value(B::Input, 2, 0x30, 8).build();
    // Usages of another page than the collection's: the page is changed right after the collection began.
    const uint8_t page[] = {0x06, static_cast<uint8_t>(one.usagePage),
                            static_cast<uint8_t>(one.usagePage >> 8)};
    unit.descriptor.insert(unit.descriptor.begin() + 7, std::begin(page), std::end(page));
    return unit;
}

std::wstring internalName(IDevice& device) {
    wchar_t name[64] = {};
    device.getInternalName(name, std::size(name));
    return name;
}

TEST(DeviceAcceptance, AnnouncesWhatIsSupported) {
    ManagedDevices devices;
    ArrivalRecorder listener;
    devices.manager->registerCallback(&listener);
    EXPECT_TRUE(devices.manager->getDeviceFilterEnabled());
    devices.manager->setDeviceFilterEnabled(false); // It concerns look-ups only.
    std::vector<std::unique_ptr<VirtualDevice>> units;
    std::map<std::wstring, std::wstring> expected, announced;
    for (const Case& one : kCases) {
        units.push_back(
            std::make_unique<VirtualDevice>(describe(one, static_cast<uint32_t>(units.size() + 1))));
        units.back()->plug();
        if (one.name) expected[units.back()->path(one.page, 1)] = one.name;
    }
    VirtualDevice last(VirtualDevice::standard()); // everything before it has been decided when it comes
    last.plug();
    for (const auto& arrival : listener.arrivals(expected.size() + 1))
        if (arrival.path != last.path()) announced[arrival.path] = internalName(*arrival.device);
    EXPECT_EQ(announced, expected);

    devices.manager->setDeviceFilterEnabled(true);
    for (size_t i = 0; i < units.size(); ++i) {
        const Case& one = kCases[i];
        SCOPED_TRACE(i);
        const std::wstring path = units[i]->path(one.page, 1);
        IDevice* device = nullptr;
        devices.manager->getDevice(path.c_str(), &device);
        EXPECT_EQ(device != nullptr, one.name != nullptr || one.isBuilt);
        if (device) device->Release();
    }
    // The list of the maker's devices has those of two other vendors too.
    const auto isListed = [](const Case& one) { return (one.name || one.isBuilt) && one.vendorId != 0x0D9A; };
    IDeviceGroup* group = nullptr;
    ASSERT_EQ(devices.manager->getDevices(&group), 0);
    EXPECT_EQ(group->numDevices(), 1 + std::ranges::count_if(kCases, isListed));
    group->Release();

    IDevice* device = nullptr;
    devices.manager->setDeviceFilterEnabled(false);
    EXPECT_EQ(devices.manager->getDevice(0x047F, 0x0620, &device), 0); // as firmware updates need it
    if (device) device->Release();
    devices.manager->unregisterCallback(&listener);
}

template <typename Type, typename Interface>
bool isOf(IDevice& device, DMResult (IDevice::*getter)(Interface**)) {
    Interface* handler = nullptr;
    (device.*getter)(&handler);
    return dynamic_cast<Type*>(handler) != nullptr;
}

TEST(DeviceAcceptance, GivesFamiliesTheirClasses) {
    ManagedDevices devices;
    VirtualDevice::Description description = VirtualDevice::standard();
    const auto build = [&](uint16_t vendorId, uint16_t productId) {
        static uint32_t location = 0;
        description.vendorId = vendorId;
        description.productId = productId;
        description.locationId = ++location;
        auto unit = std::make_unique<VirtualDevice>(description);
        unit->plug();
        IDevice* device = nullptr;
        for (int i = 0; i < 500 && !device; ++i)
            devices.manager->getDevice(vendorId, productId, &device);
        if (!device) throw std::runtime_error("not built");
        return std::pair(std::move(unit), std::shared_ptr<IDevice>(device, IDisposableDeleter()));
    };
    const auto venlo = build(0x047F, 0xCA01);
    EXPECT_TRUE(isOf<VenloDeviceListener>(*venlo.second, &IDevice::getDeviceListener));
    const auto vessa = build(0x047F, 0x0411);
    EXPECT_TRUE(isOf<VessaCommand>(*vessa.second, &IDevice::getHostCommand));
    EXPECT_TRUE(isOf<VessaEvent>(*vessa.second, &IDevice::getDeviceEvents));
    EXPECT_TRUE(isOf<VessaDeviceListener>(*vessa.second, &IDevice::getDeviceListener));
    const auto video = build(0x095D, 0x3001);
    EXPECT_TRUE(isOf<VideoBaseHostCommand>(*video.second, &IDevice::getHostCommand));
    EXPECT_TRUE(isOf<VideoBaseDeviceEvents>(*video.second, &IDevice::getDeviceEvents));
    EXPECT_TRUE(isOf<VideoBaseDeviceListener>(*video.second, &IDevice::getDeviceListener));
    const auto phoneBase = build(0x047F, 0xAC21);
    EXPECT_TRUE(isOf<MarivoCommand>(*phoneBase.second, &IDevice::getHostCommand));
    EXPECT_TRUE(isOf<MarivoEvent>(*phoneBase.second, &IDevice::getDeviceEvents));

    // A class that fails, or that nobody knows, never keeps a device away.
    devices.manager->AddBehaveHC(L"MarivoCommand", [](IDevice*) { return nullptr; });
    const auto marivo = build(0x047F, 0xAC20);
    EXPECT_TRUE(isOf<BaseHostCommand>(*marivo.second, &IDevice::getHostCommand));
    devices.manager->AddBehaveHC(L"MarivoCommand", [](IDevice*) -> IHostCommandDisposable* {
        throw std::runtime_error("failing constructor");
    });
    IDevice* device = nullptr;
    EXPECT_EQ(devices.manager->getDevice(0x047F, 0xAC20, &device), 4);
}

TEST(DeviceAcceptance, ChimehallHasItsUsagesInAConsumerCollection) {
    ManagedDevices devices;
    VirtualDevice::Description description = VirtualDevice::standard();
    description.productId = 0x0410;
    description.descriptor = B(0x000C, 1)
                                 .page(0xFFA0)
                                 .buttons(B::Input, 1, {0xB4, 0xB7})
                                 .buttons(B::Feature, 2, {0xA1, 0xB5})
                                 .build();
    VirtualDevice unit(description);
    unit.setFeature({2, 3});
    unit.plug();
    IDevice* found = nullptr;
    ASSERT_TRUE(eventually([&] {
        return devices.manager->getDevice(unit.path(0x000C, 1).c_str(), &found) == DM_RESULT_SUCCESS;
    }));
    const OwnedDevice device(found);
    const DeviceDecorator chimehall(device.get());
    DeviceEventsRecorder recorder(*chimehall.getDeviceEvents());
    device->attach();
    unit.send({1, 2});
    EXPECT_EQ(recorder.log.take(2), "button 7; talk 7");
    AudioState audio{};
    bool isMuted = false;
    EXPECT_EQ(chimehall.getHostCommand()->getAudioState(audio), DM_RESULT_SUCCESS);
    EXPECT_EQ(chimehall.getHostCommand()->getMute(isMuted), DM_RESULT_SUCCESS);
    EXPECT_EQ(audio, AUDIO_STATE_MONOON);
    EXPECT_TRUE(isMuted);
    device->detach();
}

/// Every family class has a product, or its devices would get the base classes.
TEST(DeviceAcceptance, ShippedTableNamesEveryFamily) {
    const ManagedDevices devices;
    InstalledDevices installed;
    ASSERT_EQ(GetInstalledDevices(installed), DM_RESULT_SUCCESS);
    std::set<std::wstring> products, names;
    for (const auto& device : installed.devices) {
        EXPECT_TRUE(products.insert(device->ProductId).second);
        names.insert({device->HostCommandHandler, device->DeviceEventHandler, device->DeviceListenerHandler});
    }
    for (const wchar_t* const name : {L"ChimehallCommand",
                                      L"CindrelCommand",
                                      L"Cindrel5Command",
                                      L"VessaCommand",
                                      L"OrrinCommand",
                                      L"OstrelCommand",
                                      L"MarivoCommand",
                                      L"VenloCommand",
                                      L"BrevoCommand",
                                      L"Vt6HostCommand",
                                      L"Vt6DongleCommand",
                                      L"SeaborneHostCommand",
                                      L"TavikHostCommand",
                                      L"SelvaneCommand",
                                      L"BaseHostCommand2",
                                      L"ChimehallEvent",
                                      L"CindrelEvent",
                                      L"Cindrel5Event",
                                      L"VessaEvent",
                                      L"OrrinEvent",
                                      L"OstrelEvent",
                                      L"MarivoEvent",
                                      L"VenloEvent",
                                      L"BrevoEvent",
                                      L"BaseDeviceEvents2",
                                      L"ChimehallDeviceListener",
                                      L"VessaDeviceListener",
                                      L"VenloDeviceListener",
                                      L"BrevoDeviceListener",
                                      L"BaseDeviceListener2",
                                      L"BaseDisplayDeviceListener2"})
        EXPECT_TRUE(names.contains(name)) << std::string(name, name + std::wcslen(name));
    for (const wchar_t* const product : {L"0x0C10", L"0x0C11", L"0xAC20"})
        EXPECT_TRUE(products.contains(product));
}

} // namespace
