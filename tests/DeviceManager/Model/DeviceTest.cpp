// labels: threads
#include "DeviceManager/Model/Device.h"

#include "Api/Devices/IDeviceEvents.h"
#include "Api/Devices/IDeviceExt.h"
#include "Api/Devices/IDeviceUsage.h"
#include "Api/Devices/IHostCommand.h"
#include "DeviceManager/HID/IReportReader.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/OpenVirtualDevice.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <future>
#include <set>
#include <vector>

namespace {

using namespace std::chrono_literals;

/// What happened, in order; any thread.
class Journal {
public:
    void add(const std::string& entry) {
        const std::lock_guard lock(m_mutex);
        m_entries.push_back(entry);
        m_changed.notify_all();
    }
    std::vector<std::string> entries() const {
        const std::lock_guard lock(m_mutex);
        return m_entries;
    }
    bool waitFor(const std::string& entry) {
        std::unique_lock lock(m_mutex);
        return m_changed.wait_for(lock, kWaitLimit, [&] { return std::ranges::count(m_entries, entry) > 0; });
    }

private:
    mutable std::mutex m_mutex;
    std::condition_variable m_changed;
    std::vector<std::string> m_entries;
};

class Events : public IDeviceEventsDisposable {
public:
    explicit Events(Journal& journal) : m_journal(journal) {}
    ~Events() override { m_journal.add("events end"); }
    void Release() override { delete this; }
    IDeviceEventsQuery* getQuery() override { return nullptr; }
    DMResult regCbDeviceEvents(IDeviceEventsCallback*) override { return DM_RESULT_SUCCESS; }
    DMResult unregCbDeviceEvents(IDeviceEventsCallback*) override { return DM_RESULT_SUCCESS; }
    DMResult setInputReport(const uint8_t* report, int32_t) override {
        m_journal.add("decode " + std::to_string(report[0]) + " " + std::to_string(report[1]));
        return DM_RESULT_SUCCESS;
    }

private:
    Journal& m_journal;
};

class Command : public IHostCommandDisposable {
public:
    Command(Journal& journal, std::set<FeatureType> features)
        : m_journal(journal), m_features(std::move(features)) {}
    ~Command() override { m_journal.add("command ends"); }
    void Release() override { delete this; }
    IHostCommandQuery* getQuery() override { return nullptr; }
    DMResult setRing(bool) override { return DM_RESULT_SUCCESS; }
    DMResult getAudioState(AudioState&) const override { return DM_RESULT_SUCCESS; }
    DMResult setAudioState(AudioState) override { return DM_RESULT_SUCCESS; }
    DMResult getMute(bool&) const override { return DM_RESULT_SUCCESS; }
    DMResult registerCommand(RegistrationType) override { return DM_RESULT_SUCCESS; }
    DMResult getVersion(VersionType, wchar_t*, uint32_t) const override { return DM_RESULT_SUCCESS; }
    bool isSupported(FeatureType feature) const override { return m_features.contains(feature); }

private:
    Journal& m_journal;
    const std::set<FeatureType> m_features;
};

class RawListener : public IDeviceCallback {
public:
    explicit RawListener(std::function<void(const ReportDataEventArgs&)> action)
        : m_action(std::move(action)) {}
    void onDataReceived(const ReportDataEventArgs& args) override { m_action(args); }

private:
    const std::function<void(const ReportDataEventArgs&)> m_action;
};

class DeviceTest : public ::testing::Test {
protected:
    Device* make(std::set<FeatureType> features = {}) {
        HID_Info ids;
        Product_Info product;
        EXPECT_EQ(hidal_get_attributes(open.handle, &ids), HIDAL_OK);
        EXPECT_EQ(hidal_get_product_info(open.handle, &product), HIDAL_OK);
        auto attributes = std::make_unique<DeviceAttributes>(open.handle);
        auto* const device = new Device(open.release(), ids, product, nullptr);
        device->setDeviceAttributes(attributes.release());
        device->setHostCommand({new Command(journal, std::move(features)), IDisposableDeleter()});
        device->setDeviceEvents({new Events(journal), IDisposableDeleter()});
        return device;
    }

    Journal journal;
    OpenVirtualDevice open;
};

TEST_F(DeviceTest, TellsItsIdentity) {
    Device* const device = make();
    device->setInternalName(L"Family");
    EXPECT_EQ(device->getProductID(), 0x0ABC);
    EXPECT_EQ(device->getVendorID(), 0x047F);

    wchar_t text[200] = L"before";
    const int length = 5; // of "D0001"
    EXPECT_EQ(device->getSerialNumber(text, length), DM_RESULT_BUFFER_TOO_SMALL);
    EXPECT_EQ(device->getSerialNumber(text, -1), DM_RESULT_ILLEGAL_ARGUMENT);
    EXPECT_EQ(device->getSerialNumber(nullptr, 200), DM_RESULT_FAIL);
    EXPECT_STREQ(text, L"before");
    EXPECT_EQ(device->getSerialNumber(text, length + 1), DM_RESULT_SUCCESS);
    EXPECT_STREQ(text, L"D0001");
    EXPECT_EQ(device->getProductName(text, 200), DM_RESULT_SUCCESS);
    EXPECT_STREQ(text, L"Virtual device");
    EXPECT_EQ(device->getInternalName(text, 200), DM_RESULT_SUCCESS);
    EXPECT_STREQ(text, L"Family");
    EXPECT_EQ(device->getDevicePath(text, 200), DM_RESULT_SUCCESS);
    EXPECT_EQ(text, open.device.path());

    EXPECT_EQ(device->getHostCommand(nullptr), DM_RESULT_ILLEGAL_ARGUMENT);
    EXPECT_EQ(device->setDeviceEvents(nullptr), DM_RESULT_ILLEGAL_ARGUMENT);
    IDeviceListener* listener = nullptr;
    EXPECT_EQ(device->getDeviceListener(&listener), DM_RESULT_SUCCESS);
    EXPECT_EQ(listener, nullptr);
    device->Release();
}

TEST_F(DeviceTest, DeliversReportsWhileAttached) {
    const LogCapture log;
    Device* const device = make();
    RawListener raw([this](const ReportDataEventArgs& args) {
        journal.add("raw " + std::to_string(args.data[0]) + " " + std::to_string(args.data[1]));
    });
    EXPECT_EQ(device->registerCallback(&raw), DM_RESULT_SUCCESS);
    EXPECT_TRUE(device->attach());
    EXPECT_FALSE(device->attach());
    EXPECT_EQ(log.count("Device already attached"), 1);
    EXPECT_TRUE(device->isAttached());

    open.device.send({1, 1});
    ASSERT_TRUE(journal.waitFor("raw 1 1"));
    EXPECT_TRUE(device->detach());
    EXPECT_TRUE(device->detach());
    // A reader that is made later gets each report later than the device's own.
    struct Witness : IReportReaderCallback {
        void OnReportDataReceived(const ReportDataEventArgs&) override { hasHeard = true; }
        std::atomic<bool> hasHeard = false;
    } witness;
    const auto reader = GetReportReader(open.device.path(), 64);
    reader->StartRead(&witness);
    open.device.send({1, 0});
    EXPECT_TRUE(eventually([&] { return witness.hasHeard.load(); }));
    reader->StopRead();
    EXPECT_TRUE(device->attach());
    open.device.send({1, 2});
    ASSERT_TRUE(journal.waitFor("raw 1 2"));
    EXPECT_EQ(journal.entries(),
              (std::vector<std::string>{"decode 1 1", "raw 1 1", "decode 1 2", "raw 1 2"}));
    EXPECT_EQ(log.count("hidal:hid_input_report_callback: We have got this input report <- 01 01 ."), 1);
    device->Release();
}

TEST_F(DeviceTest, KeepsTheSettingsPasswordOutOfTheLog) {
    const LogCapture log;
    Device* const device = make();
    EXPECT_TRUE(device->attach());
    std::vector<uint8_t> answer(64);
    std::ranges::copy(std::string("\x05\x11\x06secret"), answer.begin());
    open.device.send(answer);
    ASSERT_TRUE(journal.waitFor("decode 5 17"));
    device->Release();
    EXPECT_FALSE(std::ranges::any_of(
        log.messages(), [](const std::string& line) { return line.find("73 65 63") != std::string::npos; }));
}

TEST_F(DeviceTest, EndsItsPartsInOrderAndFreesTheHandle) {
    make()->Release();
    EXPECT_EQ(journal.entries(), (std::vector<std::string>{"events end", "command ends"}));
}

TEST_F(DeviceTest, MayBeReleasedFromInsideItsOwnEvent) {
    Device* const device = make();
    RawListener raw([&](const ReportDataEventArgs&) {
        device->unregisterCallback(&raw);
        device->Release();
        journal.add("released");
    });
    device->registerCallback(&raw);
    EXPECT_TRUE(device->attach());
    open.device.send({1, 1});
    ASSERT_TRUE(journal.waitFor("command ends"));
    EXPECT_EQ(journal.entries(),
              (std::vector<std::string>{"decode 1 1", "released", "events end", "command ends"}));
}

/// A listener hears that the device answers again, also before anybody has attached it.
TEST_F(DeviceTest, MayBeUsedInsideItsEventWhileAnotherThreadAttachesIt) {
    struct Listener : IDeviceCallback, IDeviceAnswerCallback {
        void onDataReceived(const ReportDataEventArgs&) override {}
        void onAnswersAgain(const std::wstring&) override { action(); }
        std::function<void()> action;
    } listener, another;
    HIDAL_Device* const handle = open.handle;
    Device* const device = make();
    listener.action = [&] {
        auto attaching = std::async(std::launch::async, [&] { return device->attach(); });
        if (attaching.wait_for(kWaitLimit) == std::future_status::ready) journal.add("attached");
        device->registerCallback(&another);
        journal.add("registered");
    };
    device->registerCallback(&listener);
    open.device.spoil(HidSocketDevice::OutputReport, 2, HidSocketDevice::Failed);
    const uint8_t report[] = {2, 1};
    EXPECT_EQ(hidal_set_output_report(handle, report, sizeof report), HIDAL_ERROR);
    ASSERT_TRUE(journal.waitFor("registered"));
    EXPECT_EQ(journal.entries(), (std::vector<std::string>{"attached", "registered"}));
    device->Release();
}

TEST_F(DeviceTest, TellsItsTypes) {
    // clang-format off
    const struct {
        std::set<FeatureType> features;
        unsigned int room;
        DMResult result;
        std::vector<int> types; ///< 9 is untouched
    } cases[] = {
        {{},                                             0, DM_RESULT_SUCCESS,          {9, 9}},
        {{FEATURE_TYPE_BT_HEADSET},                      0, DM_RESULT_BUFFER_TOO_SMALL, {9, 9}},
        {{FEATURE_TYPE_CORDED},                          1, DM_RESULT_SUCCESS,          {2, 9}},
        {{FEATURE_TYPE_BT_HEADSET, FEATURE_TYPE_CORDED}, 1, DM_RESULT_BUFFER_TOO_SMALL, {0, 9}},
        {{FEATURE_TYPE_BT_HEADSET, FEATURE_TYPE_CORDED}, 2, DM_RESULT_SUCCESS,          {0, 2}},
    };
    // clang-format on
    Device* const device = make();
    for (const auto& one : cases) {
        device->setHostCommand({new Command(journal, one.features), IDisposableDeleter()});
        IDevice::DeviceType types[2] = {static_cast<IDevice::DeviceType>(9),
                                        static_cast<IDevice::DeviceType>(9)};
        unsigned int count = one.room;
        EXPECT_EQ(device->getDeviceType(&count, types), one.result);
        EXPECT_EQ(std::vector<int>(std::begin(types), std::end(types)), one.types);
        EXPECT_EQ(count, one.room);
    }
    device->Release();
}

/// An extension whose connected devices are still in use.
class BusyExtension : public IDeviceExtInternal {
public:
    explicit BusyExtension(Journal& journal) : m_journal(journal) {}
    void PreRelease() override { m_journal.add("prepare"); }
    bool Release() override { return m_journal.add("keep"), true; }
    DMResult getAllConnectedDevices() override { return DM_RESULT_FAIL; }
    DMResult getConnectedDevices(IConnectedDeviceGroup**) override { return DM_RESULT_FAIL; }
    DMResult getConnectedDevice(IConnectedDeviceAddress*, IConnectedDevice**) override {
        return DM_RESULT_FAIL;
    }
    DMResult registerCallback(IConnectedDeviceCallback*) override { return DM_RESULT_FAIL; }
    DMResult unregisterCallback(IConnectedDeviceCallback*) override { return DM_RESULT_FAIL; }
    DMResult getConnectedDeviceFromExternalAddress(IConnectedDeviceExternalAddress*,
                                                   IConnectedDeviceInternal**) override {
        return DM_RESULT_FAIL;
    }
    DMResult ConnectedDisconnectedDeviceEvent(IConnectedDeviceExternalAddress*, bool) override {
        return DM_RESULT_FAIL;
    }
    DMResult RemoveConnectedDevice(IConnectedDeviceExternalAddress*, IConnectedDeviceInternal**) override {
        return DM_RESULT_FAIL;
    }
    DMResult RemoveConnectedDeviceSubtree(IConnectedDeviceExternalAddress*, bool) override {
        return DM_RESULT_FAIL;
    }
    DMResult ConnectedDeviceSettingsChanged(const ConnectedDeviceSettingsChangedEventArgs&) override {
        return DM_RESULT_FAIL;
    }
    void InvokeCallbacks(bool, IConnectedDeviceAddress*) override {}
    IDevice* getDevice() override { return nullptr; }
    DMResult getConnectedDeviceInternal(IConnectedDeviceAddress*, IConnectedDevice**, IDevice*) override {
        return DM_RESULT_FAIL;
    }

private:
    Journal& m_journal;
};

TEST_F(DeviceTest, StaysWithoutItsHandleWhileItIsNeeded) {
    HIDAL_Device* const handle = open.handle;
    Device* const device = make();
    hidal_close(handle); // the first to open a device holds it twice
    device->setDeviceExtInternal(std::make_shared<BusyExtension>(journal));
    EXPECT_TRUE(device->attach());
    const std::unique_ptr<IDeviceUsage, IDisposableDeleter> output(
        device->getDeviceAttributes()->GetDeviceUsage(ReportTypeOutput));
    output->AddUsage(0xFFA0, 0x8D, 1);
    EXPECT_EQ(output->WriteReport(), DM_RESULT_SUCCESS);

    device->Release();
    EXPECT_EQ(journal.entries(), (std::vector<std::string>{"prepare", "keep"}));
    EXPECT_FALSE(device->isAttached());
    EXPECT_EQ(output->WriteReport(), DM_RESULT_FAIL);
    delete static_cast<IDevice*>(device); // as the connect worker does
    EXPECT_EQ(journal.entries().back(), "command ends");
}

} // namespace
