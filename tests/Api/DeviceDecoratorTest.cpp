// labels: threads
#include "Api/Devices/ConnectedDeviceDecorator.h"
#include "Api/Devices/NullDevice.h"
#include "Api/Devices/OwnedDeviceDecorator.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Settings/DeviceSettingDefs.h"
#include "Portico/Clock.h"
#include "tests/Support/AttachedDevice.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/FakeConnectedDevice.h"
#include "tests/Support/ManagedDevices.h"
#include "tests/Support/UnsupportedConnectedDeviceSettings.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <set>
#include <string>
#include <vector>

namespace {

using namespace std::chrono_literals;
using Ids = std::set<unsigned>;

template <typename T>
bool isReady(const std::future<T>& answer) {
    return answer.wait_for(0s) == std::future_status::ready;
}

template <typename Call>
std::string errorOf(Call call) {
    try {
        call();
    } catch (const DevMgrExc& error) {
        EXPECT_EQ(error.result, DM_RESULT_FAIL);
        return error.what();
    }
    return {};
}

TEST(DeviceDecoratorTest, AMissingDeviceHasEmptyTextsAndNoObjects) {
    NullDevice none;
    const DeviceDecorator decorator(&none);
    EXPECT_EQ(none.getProductID(), -1);
    EXPECT_EQ(decorator.getProductName(), L"");
    EXPECT_EQ(decorator.getSerialNumberExt(DEVICE_TYPE_BASE), L"");
    EXPECT_EQ(errorOf([&] { decorator.getHostCommand(); }), "Failed to get Host Command");
    EXPECT_EQ(errorOf([&] { decorator.getDeviceEvents(); }), "Failed to get Device Events");
    EXPECT_EQ(errorOf([&] { decorator.getDeviceListener(); }), "Failed to get Device Listener");
    EXPECT_EQ(errorOf([&] { decorator.getDeviceAttributes(); }), "Failed to get Device Attributes");
    OwnedDeviceDecorator owned(new NullDevice);
    EXPECT_EQ(errorOf([&] { owned.GetPassword(); }), "Failed to get Host Command");
}

TEST(DeviceDecoratorTest, OneEventAnswersAllWhoAsked) {
    const Platform::FasterClock fast(50);
    AttachedDevice<> attached(VirtualDevice::standard());
    OwnedDeviceDecorator device(attached.device.release());
    EXPECT_EQ(device.getProductName(), L"Virtual device");
    EXPECT_EQ(device.getSerialNumber(), L"D0001");

    auto first = device.GetPassword();
    auto second = device.GetPassword();
    auto lock = device.HID1_GetFeatureLock();
    EXPECT_TRUE(attached.unit.waitForOutput({5, 0x11}));
    EXPECT_TRUE(attached.unit.waitForOutput({5, 0x16}));
    EXPECT_FALSE(isReady(first));

    VirtualDevice::Report report(64);
    std::ranges::copy(std::string("\x05\x11\x06secret"), report.begin());
    attached.unit.send(report);
    const std::string password = std::string("secret") + std::string(24, '\0');
    ASSERT_EQ(second.wait_for(kWaitLimit), std::future_status::ready);
    EXPECT_EQ(first.get(), password);
    EXPECT_EQ(second.get(), password);

    report = {5, 0x16, 4, 0x05, 0, 0, 0x80};
    report.resize(64);
    attached.unit.send(report);
    ASSERT_EQ(lock.wait_for(kWaitLimit), std::future_status::ready);
    EXPECT_EQ(lock.get(), 0x80000005u);

    EXPECT_EQ(device.HID1_SetFeatureLock(0x80000005), DM_RESULT_SUCCESS);
    EXPECT_TRUE(attached.unit.waitForOutput({5, 0x15, 4, 0x05, 0, 0, 0x80}));

    attached.unit.answerWith(HidSocketDevice::OutputReport, HidSocketDevice::Failed);
    EXPECT_EQ(device.GetPassword().get(), "");
    EXPECT_EQ(device.HID1_GetFeatureLock().get(), 0u);
    EXPECT_EQ(device.HID2_GetFeatureLock().get(), Ids{SETTING_NONE});
}

TEST(DeviceDecoratorTest, FindsItsDeviceByProductOrPath) {
    ManagedDevices managed;
    const char* const notFound = "OwnedDeviceDecorator constructor: Failed to get device for PID";
    EXPECT_EQ(errorOf([] { OwnedDeviceDecorator(eProductID{0x0ABC}); }), notFound);
    EXPECT_EQ(errorOf([] { OwnedDeviceDecorator(std::wstring(L"no path")); }), notFound);

    VirtualDevice::Description description = VirtualDevice::standard();
    description.vendorId = kDellVendorId;
    VirtualDevice unit(description);
    unit.plug();
    IDevice* device = nullptr;
    ASSERT_TRUE(eventually([&] {
        managed.manager->getDevice(unit.path().c_str(), &device);
        return device != nullptr;
    }));
    device->Release();
    EXPECT_EQ(OwnedDeviceDecorator(eProductID{0x0ABC}).getDevicePath(), unit.path());
    EXPECT_EQ(OwnedDeviceDecorator(unit.path()).getDevicePath(), unit.path());
}

/// Answers a question for the feature lock with one event, after the question was sent.
class LockedSettings : public UnsupportedConnectedDeviceSettings {
public:
    DMResult getData(CustomData) override { return ++questions, DM_RESULT_SUCCESS; }
    DMResult setData(CustomData kind, const uint8_t* data, int length) override {
        EXPECT_EQ(kind, CUSTOM_DATA_FEATURE_LOCK);
        sent.assign(data, data + length);
        return DM_RESULT_SUCCESS;
    }

    int questions = 0;
    std::vector<uint8_t> sent;
};

class LockableDevice : public FakeConnectedDevice {
public:
    using FakeConnectedDevice::FakeConnectedDevice;
    DMResult getDeviceSettings(IConnectedDeviceSettings** out) override {
        return *out = settings, DM_RESULT_SUCCESS;
    }
    DMResult getSerialNumber(unsigned char* buffer, int length) override {
        return serialNumberResult == DM_RESULT_SUCCESS ? FakeConnectedDevice::getSerialNumber(buffer, length)
                                                       : serialNumberResult;
    }

    IConnectedDeviceSettings* settings = nullptr;
    DMResult serialNumberResult = DM_RESULT_SUCCESS;
};

TEST(ConnectedDeviceDecoratorTest, ReadsTextsAndFeatureLock) {
    NullDevice origin;
    LockableDevice device(FakeAddress(&origin, "a"));
    FakeConnectedDevice::productId = 0x0166; // has no desk-phone line
    LockedSettings settings;
    ConnectedDeviceDecorator decorator(&device);
    EXPECT_EQ(decorator.getProductName(), L"Headset a");
    EXPECT_EQ(decorator.getManufacturerName(), L"");
    EXPECT_EQ(decorator.getSerialNumber(), L"0a0a0a0a0a0a0a0a0a0a0a0a0a0a0a0a");
    EXPECT_EQ(decorator.getOriginDevicePath(), L"");
    device.serialNumberResult = DM_RESULT_NOT_SUPPORTED;
    EXPECT_EQ(decorator.getSerialNumber(), L"");

    EXPECT_EQ(decorator.GetFeatureLock().get(), Ids{SETTING_NONE});
    EXPECT_EQ(decorator.SetFeatureLock({1}), DM_RESULT_NOT_SUPPORTED);

    device.settings = &settings;
    EXPECT_EQ(decorator.SetFeatureLock({SETTING_RING_TONE_VOIP, SETTING_RING_TONE_PSTN}), DM_RESULT_SUCCESS);
    ASSERT_EQ(settings.sent.size(), 4u);
    for (int round = 0; round < 2; ++round) {
        auto lock = decorator.GetFeatureLock();
        EXPECT_FALSE(isReady(lock));
        BaseEventArgs event;
        event.type = BASE_EVENT_TYPE_FEATURE_LOCK;
        for (size_t i = 0; i < 2; ++i)
            event.featureLock[i] = settings.sent[2 * i] | settings.sent[2 * i + 1] << 8;
        device.getConnectedDeviceEvents().fire(&IConnectedDeviceCallback::onBaseEventReceived, event);
        ASSERT_TRUE(isReady(lock));
        EXPECT_EQ(lock.get(), Ids{SETTING_RING_TONE_VOIP});
    }
    EXPECT_EQ(settings.questions, 2);

    FakeConnectedDevice::productId = 0x0001;
    EXPECT_EQ(decorator.filterFeatureLock({0, 3, 6, 7}), (Ids{0, 3, 6, 7}));
}

} // namespace
