// labels: threads
#include "DeviceManager/HID/HidAccess.h"
#include "Protocols/UsbDfu/DfuEngine.h"
#include "tests/Support/EventRecorder.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/ManagedDevices.h"
#include "tests/Support/Usb/SimulatedDfuDevice.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cwchar>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace {

/// Records what a notificator tells. `kKind` gives each kind a log of its own, since a callback has no
/// object.
template <int kKind>
class Listener {
public:
    explicit Listener(std::unique_ptr<IDeviceNotification> notificator)
        : m_notificator(std::move(notificator)) {
        m_notificator->Init();
        m_notificator->Register([](eDeviceNotificationEvent event, const wchar_t* path) {
            events().add(event == DeviceArrival ? "+" : "-", std::string(path, path + std::wcslen(path)));
        });
    }
    static EventLog& events() {
        static EventLog log;
        return log;
    }

private:
    const std::unique_ptr<IDeviceNotification> m_notificator;
};

int nonOperationalCount(ManagedDevices& devices) {
    IDeviceManagerInternal::NonOperDevice records[2];
    int32_t count = 0;
    devices.manager->getNonOperDeviceInfo(2, &count, records);
    const std::span products(records[0].candidateProductIds, records[0].candidateCount);
    for (const uint16_t product : {0x0106, 0x0109, 0x0129, 0x012A})
        EXPECT_EQ(std::ranges::count(products, product), count) << product;
    return count;
}

TEST(UsbDeviceNotifications, AModuleInDfuModeIsNonOperational) {
    SimulatedUsbBus bus;
    const auto module = std::make_shared<SimulatedDfuDevice>();
    module->dfuModeProductId = 0xFFFF;
    bus.plug(module);
    ManagedDevices devices;
    const Listener<0> csr(csr_make_notificator());
    const Listener<1> raw(usbraw_make_notificator());
    EXPECT_EQ(nonOperationalCount(devices), 1);

    const std::string inDfuMode = "_Device:vid_047f_pid_ffff_lid_1200000_dc_00fe_dp_0000_dsc_0001";
    xj::DfuEngine engine;
    engine.open(module->locationId());
    ASSERT_EQ(engine.restart(), kDfuResultOk);
    EXPECT_EQ(raw.events().take(2), "-; +USB_Device:vid_047f_pid_0106_lid_1200000_dc_0000_dp_0000_dsc_0000");
    EXPECT_EQ(csr.events().take(1), "-CSR" + inDfuMode);
    EXPECT_EQ(nonOperationalCount(devices), 0);

    ASSERT_EQ(engine.detach(), kDfuResultOk);
    EXPECT_EQ(raw.events().take(2), "-; +USB" + inDfuMode);
    EXPECT_EQ(csr.events().take(1), "+CSR" + inDfuMode);
    EXPECT_EQ(nonOperationalCount(devices), 1);
}

TEST(UsbDeviceNotifications, APnxLoaderIsConfigured) {
    SimulatedUsbBus bus;
    ManagedDevices devices;
    const auto loader = std::make_shared<PlainUsbDevice>(0x04CC, 0xACED);
    loader->description.configured = false;
    loader->description.drivers.clear();
    bus.plug(loader);
    EXPECT_TRUE(eventually(
        [&] { return Platform::usbDeviceAt(loader->locationId()).value().configurationValue == 1; }));
}

TEST(UsbDeviceNotifications, AfterAWakeOnlyTheDeviceThatNeedsItIsReset) {
    SimulatedUsbBus bus;
    const auto other = bus.plug(std::make_shared<PlainUsbDevice>(0x047F, 0x0ABC), 1);
    const auto twin = bus.plug(std::make_shared<PlainUsbDevice>(0x047F, 0xCA01), 2);
    const auto needy = bus.plug(std::make_shared<PlainUsbDevice>(0x047F, 0xCA01), 3);
    const Platform::FasterClock fast(20);
    const VirtualBus hidBus;
    ASSERT_EQ(hidal_init(), 0);
    VirtualDevice::Description description = VirtualDevice::standard();
    VirtualDevice otherHid(description);
    description.productId = 0xCA01;
    description.locationId = needy->locationId();
    VirtualDevice needyHid(description);
    std::vector<HIDAL_Device*> opened;
    for (VirtualDevice* const device : {&otherHid, &needyHid}) {
        device->plug();
        EXPECT_TRUE(eventually([&] { return opened.emplace_back(hidal_open(device->path().c_str())); }));
    }

    VirtualBus::power('W');
    EXPECT_TRUE(eventually([&] { return needy->resets() == 1; }));
    std::erase(opened, nullptr);
    std::ranges::for_each(opened, hidal_close);
    hidal_deinit();
    EXPECT_EQ(other->resets() + twin->resets(), 0);
    EXPECT_TRUE(needy->claimed().empty());
}

} // namespace
