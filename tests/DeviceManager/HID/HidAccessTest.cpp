// labels: threads
#include "DeviceManager/HID/HidAccess.h"
#include "Api/Devices/ReportDataEventArgs.h"
#include "Base/TypeConverter.h"
#include "Portico/Clock.h"
#include "Portico/PatientWaits.h"
#include "tests/Support/EventRecorder.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/VirtualDevice.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <future>
#include <latch>
#include <mutex>
#include <set>
#include <thread>

using namespace std::chrono_literals;

namespace {

using Bytes = std::vector<uint8_t>;

/// Remembers the reports of a reader.
class Consumer : public IReportReaderCallback {
public:
    void OnReportDataReceived(const ReportDataEventArgs& args) override {
        const std::lock_guard lock(m_mutex);
        m_reports.emplace_back(args.data, args.data + args.length);
        m_path = args.path;
    }
    std::vector<Bytes> reports() const {
        const std::lock_guard lock(m_mutex);
        return m_reports;
    }
    std::wstring path() const {
        const std::lock_guard lock(m_mutex);
        return m_path;
    }
    bool has(const std::vector<Bytes>& expected) const {
        return eventually([&] { return reports().size() >= expected.size(); }) && reports() == expected;
    }

private:
    mutable std::mutex m_mutex;
    std::vector<Bytes> m_reports;
    std::wstring m_path;
};

/// What a listener of the layer has been told: "+path", "-path", "sleep" or "wake".
class Events {
public:
    static void callback(eDeviceNotificationEvent event, const wchar_t* path) {
        static const wchar_t* const kNames[] = {L"+", L"-", L"sleep", L"wake"};
        const std::lock_guard lock(s_mutex);
        s_events.push_back(kNames[event] + std::wstring(path));
    }
    static bool has(const std::wstring& event) {
        return eventually([&] {
            const std::lock_guard lock(s_mutex);
            return std::erase(s_events, event) > 0;
        });
    }
    static size_t count() {
        const std::lock_guard lock(s_mutex);
        return s_events.size();
    }
    static void clear() {
        const std::lock_guard lock(s_mutex);
        s_events.clear();
    }

private:
    static inline std::mutex s_mutex;
    static inline std::vector<std::wstring> s_events;
};

class HidAccess : public testing::Test {
protected:
    HidAccess() {
        Events::clear();
        EXPECT_EQ(hidal_init(), 0);
        listener = hidal_make_notificator();
        EXPECT_EQ(listener->Init(), 0);
        listener->Register(&Events::callback);
    }
    ~HidAccess() override {
        listener.reset();
        hidal_deinit();
    }

    void plug() {
        headset.plug();
        ASSERT_TRUE(Events::has(L"+" + path));
    }
    void unplug() {
        headset.unplug();
        ASSERT_TRUE(Events::has(L"-" + path));
    }
    HIDAL_Device* plugAndOpen() {
        plug();
        return hidal_open(path.c_str());
    }
    static HIDAL_res write(HIDAL_Device* device, const Bytes& report) {
        return hidal_set_output_report(device, report.data(), static_cast<int32_t>(report.size()));
    }

    Platform::FasterClock fast{50};
    VirtualBus bus;
    VirtualDevice headset{VirtualDevice::standard()};
    const std::wstring path = headset.path();
    std::unique_ptr<IDeviceNotification> listener;
};

TEST_F(HidAccess, NamesAndDescribesDevices) {
    EXPECT_EQ(hidal_init(), 0) << "once more does nothing";
    EXPECT_TRUE(hidal_get_all_paths().empty());
    EXPECT_EQ(hidal_open(path.c_str()), nullptr);
    EXPECT_EQ(hidal_open(nullptr), nullptr);
    HIDAL_Device* const device = plugAndOpen();
    ASSERT_TRUE(device);
    EXPECT_EQ(path, L"HID_Device:vid_047f_pid_0abc_lid_1100000_pu_03_pup_65440");
    EXPECT_EQ(hidal_get_all_paths(), std::vector{path});
    EXPECT_TRUE(listener->HasArrived(path.c_str()));
    EXPECT_EQ(hidal_get_path(device), path);

    HID_Info info;
    EXPECT_EQ(hidal_get_attributes(device, &info), HIDAL_OK);
    EXPECT_EQ(info.ProductID, 0x0ABC);
    Product_Info product;
    EXPECT_EQ(hidal_get_product_info(device, &product), HIDAL_OK);
    EXPECT_EQ(product.productName, L"Virtual device");
    EXPECT_EQ(hidal_get_serial_number(device), L"D0001");
    EXPECT_EQ(hidal_get_attributes(device, nullptr), HIDAL_ERROR);

    const auto parser = hidal_get_parser(device);
    DeviceCaps caps;
    EXPECT_EQ(hidal_get_device_capabilities(parser.get(), &caps), HIDAL_OK);
    EXPECT_EQ(caps.InputReportByteLength, 64);
    EXPECT_EQ(hidal_get_device_capabilities(parser.get(), nullptr), HIDAL_INVALID_PARAMETER);
    EXPECT_EQ(hidal_get_device_capabilities(nullptr, &caps), HIDAL_INVALID_PARSER);
    EXPECT_EQ(hidal_get_device(parser.get()), device);
    hidal_close(device);
}

TEST_F(HidAccess, TakesNoOtherReportForAFeature) {
    // clang-format off
    const std::pair<Bytes, HIDAL_res> cases[] = {
        {{3, 0xE5},       HIDAL_OK},
        {{4, 0xFF, 0x03}, HIDAL_ERROR},
        {{3},             HIDAL_ERROR},
        {{},              HIDAL_ERROR},
    };
    // clang-format on
    const auto answer = [next = cases](HidSocketDevice::Request, Bytes& report) mutable {
        report = next++->first;
        return HidSocketDevice::Done;
    };
    const HidSocketDevice confused(std::getenv("TESSEL_HID_SOCKET"), VirtualDevice::standard(), answer);
    ASSERT_TRUE(Events::has(L"+" + path));
    HIDAL_Device* const device = hidal_open(path.c_str());
    for (const auto& [bytes, result] : cases) {
        Bytes buffer{3, 0, 0};
        EXPECT_EQ(hidal_get_feature(device, buffer.data(), 3), result) << testing::PrintToString(bytes);
    }
    hidal_close(device);
}

/// A device that somebody holds works again when it is back, and is forgotten when nobody does.
TEST_F(HidAccess, HoldsADeviceWhileItIsAway) {
    HIDAL_Device* const device = plugAndOpen();
    ASSERT_TRUE(device);
    EXPECT_EQ(hidal_open(path.c_str()), device);
    const auto reader = GetReportReader(path, 64);
    Consumer consumer;
    reader->StartRead(&consumer);

    unplug();
    EXPECT_EQ(write(device, {2, 1}), HIDAL_ERROR);
    HID_Info info;
    EXPECT_EQ(hidal_get_attributes(device, &info), HIDAL_ERROR);
    plug();
    EXPECT_EQ(write(device, {2, 1}), HIDAL_OK);
    for (uint8_t i = 0; i < 20; ++i)
        headset.send({1, i});
    std::vector<Bytes> expected;
    for (uint8_t i = 0; i < 20; ++i)
        expected.push_back({1, i});
    EXPECT_TRUE(consumer.has(expected));

    hidal_close(device);
    hidal_close(device);
    unplug();
    plug();
    HIDAL_Device* const fresh = hidal_open(path.c_str());
    ASSERT_TRUE(fresh);
    Consumer second;
    const auto newReader = GetReportReader(path, 64);
    newReader->StartRead(&second);
    headset.send({1, 3});
    EXPECT_TRUE(second.has({{1, 3}}));
    EXPECT_EQ(consumer.reports().size(), 20u) << "the old reader stays silent";
    hidal_close(fresh);
}

TEST_F(HidAccess, OpensAHeldDeviceThatIsBackBeforeItsArrivalIsTold) {
    HIDAL_Device* const held = plugAndOpen();
    unplug();
    const Platform::PatientWaits slowArrival;
    headset.plug();
    ASSERT_TRUE(eventually([] { return !hidal_get_all_paths().empty(); }));
    EXPECT_EQ(hidal_open(path.c_str()), held);
    EXPECT_EQ(write(held, {2, 1}), HIDAL_OK);

    ASSERT_TRUE(Events::has(L"+" + path));
    unplug();
    hidal_close(held);
    hidal_close(held);
    EXPECT_FALSE(GetReportReader(path, 64)) << "nobody holds it any more";
}

TEST_F(HidAccess, OpensAHeldDeviceThatIsBackBeforeItsRemovalIsTold) {
    HIDAL_Device* const held = plugAndOpen();
    const Platform::PatientWaits slowArrivals;
    VirtualDevice::Description elsewhere = VirtualDevice::standard();
    elsewhere.locationId = 1;
    VirtualDevice other(elsewhere);
    const auto isListed = [](const std::wstring& wanted) {
        const std::vector<std::wstring> paths = hidal_get_all_paths();
        return std::ranges::count(paths, wanted) != 0;
    };
    other.plug(); // its arrival holds up the events
    ASSERT_TRUE(eventually([&] { return isListed(other.path()); }));
    headset.unplug();
    ASSERT_TRUE(eventually([&] { return !isListed(path); }));
    headset.plug();
    ASSERT_TRUE(eventually([&] { return isListed(path); }));
    EXPECT_EQ(hidal_open(path.c_str()), held);
    EXPECT_EQ(write(held, {2, 1}), HIDAL_OK);

    ASSERT_TRUE(Events::has(L"-" + path));
    ASSERT_TRUE(Events::has(L"+" + path));
    EXPECT_EQ(write(held, {2, 1}), HIDAL_OK);
    hidal_close(held);
    hidal_close(held);
}

TEST_F(HidAccess, IsDeafAfterAsManyClosesAsOpens) {
    HIDAL_Device* const device = plugAndOpen();
    Consumer consumer;
    const auto reader = GetReportReader(path, 64);
    reader->StartRead(&consumer);
    hidal_close(device);
    headset.send({1, 1});
    EXPECT_EQ(write(device, {2, 1}), HIDAL_OK) << "open until it is unplugged";
    EXPECT_EQ(hidal_open(path.c_str()), device);
    headset.send({1, 2});
    EXPECT_TRUE(consumer.has({{1, 2}}));
    hidal_close(device);
    unplug();
    EXPECT_EQ(write(device, {2, 1}), HIDAL_ERROR) << "a stale pointer does no harm";
    hidal_close(device);
}

TEST_F(HidAccess, GivesTwoWhoOpenAtOnceOneDevice) {
    plug();
    for (int round = 0; round < 20; ++round) {
        std::latch start(4);
        std::vector<std::future<HIDAL_Device*>> opened;
        for (int i = 0; i < 4; ++i)
            opened.push_back(std::async(std::launch::async, [&] {
                start.arrive_and_wait();
                return hidal_open(path.c_str());
            }));
        std::set<HIDAL_Device*> devices;
        for (auto& device : opened)
            devices.insert(device.get());
        ASSERT_EQ(devices.size(), 1u);
        ASSERT_TRUE(*devices.begin());
        for (int i = 0; i < 5; ++i)
            hidal_close(*devices.begin()); // and the one for being attached
    }
}

/// The handlers of wake and arrival run on two threads and both need the layer.
TEST_F(HidAccess, SurvivesWakeAndArrivalAtOnce) {
    HIDAL_Device* const device = plugAndOpen();
    ASSERT_TRUE(device);
    for (int round = 0; round < 200; ++round) {
        const auto start = std::chrono::steady_clock::now();
        headset.unplug();
        std::thread wake([] { VirtualBus::power('W'); });
        headset.plug();
        wake.join();
        ASSERT_TRUE(eventually([&] { return write(device, {2, 1}) == HIDAL_OK; }));
        ASSERT_TRUE(Events::has(L"wake"));
        ASSERT_TRUE(Events::has(L"+" + path));
        ASSERT_LT(std::chrono::steady_clock::now() - start, 3s) << round;
    }
    hidal_close(device);
}

TEST_F(HidAccess, ForgetsADeviceThatLeavesWhileItIsOpened) {
    for (int round = 0; round < 80; ++round) {
        plug();
        std::thread leaver([&] { headset.unplug(); });
        std::this_thread::sleep_for(round % 20 * 20us);
        HIDAL_Device* const device = hidal_open(path.c_str());
        leaver.join();
        ASSERT_TRUE(Events::has(L"-" + path));
        hidal_close(device);
        ASSERT_EQ(hidal_open(path.c_str()), nullptr) << round;
    }
}

TEST_F(HidAccess, KeepsADeviceThatIsBackBeforeItsRemovalIsTold) {
    plug();
    std::vector<std::unique_ptr<VirtualDevice>> others; // their arrivals hold up the events
    for (uint32_t place = 1; place <= 10; ++place) {
        VirtualDevice::Description description = VirtualDevice::standard();
        description.locationId = place;
        others.push_back(std::make_unique<VirtualDevice>(description));
        others.back()->plug();
    }
    headset.unplug();
    headset.plug();
    HIDAL_Device* device = nullptr;
    while (write(device = hidal_open(path.c_str()), {2, 1}) != HIDAL_OK) {
        hidal_close(device); // still the one that has left
        hidal_close(device);
    }
    const LogCapture log(LogLevelDebug);
    ASSERT_TRUE(Events::has(L"-" + path));
    ASSERT_TRUE(Events::has(L"+" + path));
    EXPECT_EQ(log.count("hidal:hid_device_notification_callback: Close hid device on removal: " + utf8(path)),
              0);
    hidal_close(device);
}

TEST_F(HidAccess, LeavesDevicesToTheirHoldersAtTheEnd) {
    HIDAL_Device* const device = plugAndOpen();
    const auto reader = GetReportReader(path, 64);
    const auto parser = hidal_get_parser(device);
    hidal_deinit();
    EXPECT_EQ(write(device, {2, 1}), HIDAL_ERROR);
    EXPECT_TRUE(hidal_get_all_paths().empty());
    EXPECT_EQ(hidal_open(path.c_str()), nullptr);
    EXPECT_EQ(hidal_get_device_notifier(), nullptr);
    EXPECT_FALSE(listener->HasArrived(path.c_str()));
    EXPECT_EQ(hidal_get_device(parser.get()), device);

    ASSERT_EQ(hidal_init(), 0);
    headset.plug();
    HIDAL_Device* fresh = nullptr;
    EXPECT_TRUE(eventually([&] { return (fresh = hidal_open(path.c_str())) != nullptr; }));
    EXPECT_NE(fresh, device);
    hidal_close(device);
    EXPECT_EQ(hidal_get_device(parser.get()), nullptr);
    EXPECT_EQ(write(fresh, {2, 1}), HIDAL_OK);
    hidal_close(fresh);
}

/// Starts and ends the layer while devices come and go, with one that is closed only after the end.
TEST_F(HidAccess, EndsInTimeWhileDevicesComeAndGo) {
    hidal_deinit();
    std::vector<std::jthread> people;
    for (uint32_t place = 0; place < 10; ++place)
        people.emplace_back([place](const std::stop_token& enough) {
            VirtualDevice::Description description = VirtualDevice::standard();
            description.locationId = 0x02000000 + place;
            VirtualDevice device(description);
            while (!enough.stop_requested()) {
                device.plug();
                std::this_thread::sleep_for(std::chrono::milliseconds(place));
                device.unplug();
            }
        });
    for (int round = 0; round < 50; ++round) {
        const auto start = std::chrono::steady_clock::now();
        ASSERT_EQ(hidal_init(), 0);
        headset.plug();
        HIDAL_Device* device = nullptr;
        ASSERT_TRUE(eventually([&] { return (device = hidal_open(path.c_str())) != nullptr; }));
        hidal_deinit();
        hidal_close(device);
        ASSERT_LT(std::chrono::steady_clock::now() - start, 10s) << round;
    }
    hidal_init(); // so that nobody waits for a bus
}

TEST_F(HidAccess, TakesAnUnpluggedDeviceForNoError) {
    HIDAL_Device* const device = plugAndOpen();
    unplug();
    const LogCapture log(LogLevelError);
    Bytes feature{3, 0};
    EXPECT_EQ(write(device, {2, 0}), HIDAL_ERROR);
    EXPECT_EQ(hidal_set_feature(device, feature.data(), 2), HIDAL_ERROR);
    EXPECT_EQ(hidal_get_feature(device, feature.data(), 2), HIDAL_ERROR);
    EXPECT_EQ(log.messages(), std::vector<std::string>());
    hidal_close(device);
}

TEST_F(HidAccess, WritesOutputReports) {
    HIDAL_Device* const device = plugAndOpen();
    EXPECT_EQ(write(device, Bytes(64, 2)), HIDAL_OK);
    EXPECT_EQ(headset.written().back().report, (Bytes{2, 2})) << "the descriptor's length";
    EXPECT_EQ(write(device, {5, 1, 2}), HIDAL_OK);
    EXPECT_EQ(headset.written().back().report, (Bytes{5, 1, 2})) << "never more than the caller's bytes";
    EXPECT_EQ(write(device, {0, 7, 8}), HIDAL_OK);
    EXPECT_EQ(headset.written().back().report, (Bytes{0, 7, 8}));
    EXPECT_EQ(hidal_set_output_report(device, nullptr, 3), HIDAL_ERROR);
    EXPECT_EQ(write(device, {}), HIDAL_ERROR);
    EXPECT_EQ(write(nullptr, {2, 1}), HIDAL_ERROR);

    // clang-format off
    struct {
        HidSocketDevice::Status status;
        HIDAL_res result;
        size_t attempts;
    } const cases[] = {
        {HidSocketDevice::Failed,   HIDAL_ERROR, 1},
        {HidSocketDevice::Overrun,  HIDAL_OK,    1},
        {HidSocketDevice::NoAnswer, HIDAL_ERROR, 2},
    };
    // clang-format on
    for (const auto& [status, result, attempts] : cases) {
        headset.forget();
        headset.answerWith(HidSocketDevice::OutputReport, status);
        EXPECT_EQ(write(device, {2, 1}), result) << status;
        EXPECT_EQ(headset.written().size(), attempts) << status;
    }
    hidal_close(device);
}

/// A device that takes its time and then says nothing, until it is told to answer again.
class HungDevice : public HidAccess {
protected:
    void SetUp() override {
        ASSERT_TRUE(Events::has(L"+" + path));
        device = hidal_open(path.c_str());
    }
    void TearDown() override {
        isHung = false;
        hidal_close(device);
    }
    HidSocketDevice::Status answer() {
        ++requests;
        if (!isHung) return HidSocketDevice::Done;
        // Long enough to count as silence, and well before the bus gives up by itself. Counting the sleeps
        // instead would take too long on a busy machine.
        const auto end = std::chrono::steady_clock::now() + 2500ms;
        while (isHung && std::chrono::steady_clock::now() < end)
            std::this_thread::sleep_for(10ms);
        ++timeOuts;
        return HidSocketDevice::NoAnswer;
    }

    std::atomic<bool> isHung = true;
    std::atomic<int> requests = 0, timeOuts = 0;
    HidSocketDevice unit{std::getenv("TESSEL_HID_SOCKET"), VirtualDevice::standard(),
                         [this](HidSocketDevice::Request, Bytes&) { return answer(); }};
    HIDAL_Device* device = nullptr;
};

TEST_F(HungDevice, CostsAllWhoWaitOneTimeOut) {
    std::vector<std::future<HIDAL_res>> writes;
    for (int i = 0; i < 4; ++i)
        writes.push_back(std::async(std::launch::async, [&] { return write(device, {2, 1}); }));
    for (auto& result : writes)
        EXPECT_EQ(result.get(), HIDAL_ERROR);
    EXPECT_EQ(requests, 1);
    EXPECT_EQ(timeOuts, 0) << "nobody waits for the time-out of the first request";

    ASSERT_TRUE(eventually([&] { return write(device, {2, 1}) == HIDAL_OK || requests > 1; }));
    EXPECT_EQ(timeOuts, 1) << "it is tried again, but nobody waits for the next time-out";
    isHung = false;
    EXPECT_TRUE(eventually([&] { return write(device, {2, 1}) == HIDAL_OK; }));
}

TEST_F(HungDevice, IsAskedUntilItAnswersAgain) {
    struct : IReportReaderCallback {
        void OnReportDataReceived(const ReportDataEventArgs&) override {}
        void OnAnswersAgain() override { log.add("answers"); }
        EventLog log;
    } user;
    const auto reader = GetReportReader(path, 64);
    reader->HearAnswers(&user);
    ASSERT_EQ(write(device, {2, 1}), HIDAL_ERROR);
    isHung = false;
    EXPECT_EQ(user.log.take(1), "answers") << "although nobody has a request for it, nor reads its reports";
    EXPECT_EQ(write(device, {2, 1}), HIDAL_OK);
    reader->HearAnswers(nullptr);
}

TEST_F(HungDevice, IsAwaitedByAPatientLayerAndOnceItSendsAnything) {
    ASSERT_EQ(write(device, {2, 1}), HIDAL_ERROR);
    const auto expectAwaited = [&](const char* why) {
        const auto start = std::chrono::steady_clock::now();
        Bytes feature{3, 0};
        EXPECT_EQ(hidal_get_feature(device, feature.data(), 2), HIDAL_ERROR);
        EXPECT_GE(std::chrono::steady_clock::now() - start, 2s) << why;
    };
    hidal_set_patient(true);
    expectAwaited("the layer is patient");

    hidal_set_patient(false);
    Consumer consumer;
    const auto reader = GetReportReader(path, 64);
    reader->StartRead(&consumer);
    unit.sendInput({1, 1});
    ASSERT_TRUE(eventually([&] { return !consumer.reports().empty(); }));
    expectAwaited("the device has sent something");
}

TEST_F(HidAccess, DropsQueuedReportsWhenAReaderStops) {
    struct Slow : Consumer {
        void OnReportDataReceived(const ReportDataEventArgs& args) override {
            Consumer::OnReportDataReceived(args);
            std::this_thread::sleep_for(50ms);
        }
    } slow;
    constexpr size_t kFlood = 200;
    HIDAL_Device* const device = plugAndOpen();
    const auto reader = GetReportReader(path, 64);
    reader->StartRead(&slow);
    for (size_t i = 0; i < kFlood; ++i)
        headset.send({1, 1});
    ASSERT_EQ(write(device, {2, 1}), HIDAL_OK); // Its answer comes behind the flood.
    reader->StopRead();
    EXPECT_LT(slow.reports().size(), kFlood);
    hidal_close(device);
}

TEST_F(HidAccess, WritesAndReadsFeatureReports) {
    HIDAL_Device* const device = plugAndOpen();
    const Bytes feature{3, 0xE9, 0xFF};
    EXPECT_EQ(hidal_set_feature(device, feature.data(), 3), HIDAL_OK);
    EXPECT_TRUE(headset.waitForFeature({3, 0xE9}));
    EXPECT_EQ(headset.written().back().report.size(), 2u);
    Bytes buffer{3, 0};
    EXPECT_EQ(hidal_get_feature(device, buffer.data(), 2), HIDAL_OK);
    EXPECT_EQ(buffer, (Bytes{3, 0xE9}));
    headset.answerWith(HidSocketDevice::GetFeature, HidSocketDevice::Failed);
    EXPECT_EQ(hidal_get_feature(device, buffer.data(), 2), HIDAL_ERROR);
    hidal_close(device);
}

TEST_F(HidAccess, KeepsTheLastInputReportOfEachId) {
    HIDAL_Device* const device = plugAndOpen();
    Consumer consumer;
    const auto reader = GetReportReader(path, 64);
    reader->StartRead(&consumer);
    Bytes buffer{1, 9, 9};
    EXPECT_EQ(hidal_get_input_report(device, buffer.data(), 3), HIDAL_OK);
    EXPECT_EQ(buffer, (Bytes{1, 0, 0})) << "none yet";
    headset.send({1, 1});
    headset.send({99, 1}); // of no collection that the device has
    headset.send({1, 2});
    EXPECT_TRUE(consumer.has({{1, 1}, {1, 2}}));
    EXPECT_EQ(hidal_get_input_report(device, buffer.data(), 3), HIDAL_OK);
    EXPECT_EQ(buffer, (Bytes{1, 2, 0}));
    hidal_close(device);
}

/// It is usable only when its pipe answers, and its input reports are asked for.
TEST_F(HidAccess, AsksThePnxDeviceForItsReports) {
    VirtualDevice::Description description = VirtualDevice::standard();
    description.vendorId = 0x04CC;
    description.productId = 0xACED;
    VirtualDevice device(description);
    device.plug();
    const std::wstring pnxPath = device.path();
    ASSERT_TRUE(Events::has(L"+" + pnxPath));
    EXPECT_EQ(hidal_open(pnxPath.c_str()), nullptr);
    device.setInput({2, 0});
    HIDAL_Device* const open = hidal_open(pnxPath.c_str());
    ASSERT_TRUE(open);
    device.setInput({1, 3});
    Bytes buffer{1, 0};
    EXPECT_EQ(hidal_get_input_report(open, buffer.data(), 2), HIDAL_OK);
    EXPECT_EQ(buffer, (Bytes{1, 3}));
    device.answerWith(HidSocketDevice::GetInputReport, HidSocketDevice::Failed);
    EXPECT_EQ(hidal_get_input_report(open, buffer.data(), 2), HIDAL_ERROR);
    hidal_close(open);
}

TEST_F(HidAccess, ServesReadersApart) {
    HIDAL_Device* const device = plugAndOpen();
    EXPECT_EQ(GetReportReader(path, 0), nullptr);
    EXPECT_EQ(GetReportReader(L"another", 64), nullptr);
    Consumer first;
    Consumer second;
    auto one = GetReportReader(path, 64);
    const auto two = GetReportReader(path, 8);
    const auto idle = GetReportReader(path, 64);
    one->StartRead(&first);
    two->StartRead(&second);
    Bytes tooLong(200, 5);
    headset.send(tooLong);
    tooLong.resize(128);
    EXPECT_TRUE(first.has({tooLong}));
    EXPECT_TRUE(second.has({tooLong}));
    EXPECT_EQ(first.path(), path);
    one->StopRead();
    one->StartRead(&second);
    headset.send({1, 1});
    EXPECT_TRUE(second.has({tooLong, {1, 1}, {1, 1}}));
    EXPECT_EQ(first.reports().size(), 1u);

    /// Ends its reader, the last of its life, while it runs.
    struct Leaver : IReportReaderCallback {
        void OnReportDataReceived(const ReportDataEventArgs&) override {
            reader->StopRead();
            reader.reset();
            left.set_value();
        }
        std::shared_ptr<IReportReader> reader;
        std::promise<void> left;
    } leaver;
    leaver.reader = std::move(one);
    leaver.reader->StartRead(&leaver);
    headset.send({1, 1});
    EXPECT_EQ(leaver.left.get_future().wait_for(kWaitLimit), std::future_status::ready);
    hidal_close(device);
}

TEST_F(HidAccess, ReportsOnlyWhatChangesAfterTheStart) {
    IDeviceNotification* const standard = hidal_get_device_notifier();
    ASSERT_TRUE(standard);
    EXPECT_EQ(hidal_get_device_notifier(), standard);
    plug();
    const auto late = hidal_make_notificator();
    late->Init();
    late->Register(&Events::callback);
    const auto chips = csr_make_notificator();
    chips->Init();
    chips->Register(&Events::callback);
    VirtualBus::power('S');
    EXPECT_TRUE(eventually([] { return Events::count() == 2; })) << "one for each HID listener";
    EXPECT_TRUE(Events::has(L"sleep"));
    EXPECT_EQ(Events::count(), 0u);
}

TEST(HidPaths, TellTheirParts) {
    const std::wstring path = L"HID_Device:vid_047f_pid_0abc_lid_1a_pu_03_pup_65440";
    EXPECT_EQ(hidal_get_vid_pid(path), 0x0ABC047Fu);
    EXPECT_EQ(hidal_private_get_location_id(path), 0x1Au);
    EXPECT_EQ(hidal_get_vid_pid(L"HID_Device:vid_047F_pid_0ABC"), 0u);
    EXPECT_EQ(hidal_private_get_location_id(L"HID_Device:vid_047f_pid_0abc"), 0u);
    EXPECT_TRUE(hidal_is_corvex_device(path.c_str()));
    EXPECT_FALSE(hidal_is_dell_device(path.c_str()));
    EXPECT_FALSE(hidal_is_orvanecom_device(nullptr));
    EXPECT_STREQ(hidal_result_text(HIDAL_INVALID_PARAMETER), "Invalid parameter");
    EXPECT_STREQ(hidal_result_text(static_cast<HIDAL_res>(26)), "Unknown HIDAL_res");
}

TEST(HidReportText, HidesTheSettingsPassword) {
    const Bytes answer{5, 0x11, 3, 'a', 'b', 'c'};
    EXPECT_EQ(hidal_report_text(answer.data(), answer.size()), "05 11 03 ** ** ** ");
    const Bytes withoutLength{3, 0x10, 'a', 'b'};
    EXPECT_EQ(hidal_report_text(withoutLength.data(), withoutLength.size()), "03 10 ** ** ");
    const Bytes other{5, 0x12, 3, 0xFF};
    EXPECT_EQ(hidal_report_text(other.data(), other.size()), "05 12 03 ff ");
}

} // namespace
