// labels: threads
#include "Protocols/UsbDfu/DfuEngine.h"

#include "Portico/PatientWaits.h"
#include "Protocols/UsbDfu/XJDfuEngine.h"
#include "tests/Protocols/UsbDfu/DfuFixture.h"
#include "tests/Support/EventRecorder.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cstring>
#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <tuple>
#include <vector>

namespace {

using Module = SimulatedDfuDevice;
using Reply = Module::Reply;

std::string nameOf(const DfuNotification* notification) {
    char text[128];
    return xj_DfuNotificationName(notification, text, sizeof(text)) + std::strlen("Notification");
}

class DfuEngine : public DfuFixture {
protected:
    explicit DfuEngine(int clockFactor = 10) : DfuFixture(clockFactor) {
        engine.open(module->locationId());
        engine.setCallback([this](const DfuNotification* notification) { events.add(nameOf(notification)); });
    }

    /// A new module takes the place of the last one.
    void exchange(const std::function<void(Module&)>& prepare) {
        module->unplug();
        module = std::make_shared<Module>();
        prepare(*module);
        bus.plug(module);
    }

    EventLog events;
    xj::DfuEngine engine;
};

TEST_F(DfuEngine, SendsTheSameBlocksAsAnotherProgram) {
    write(file("in"), bytes);
    ASSERT_TRUE(succeeds("dfu-util", {"-d", "047f:0106", "-D", file("in")}));
    ASSERT_TRUE(succeeds("dfu-util", {"-d", "047f:0106", "-U", file("out")}));
    EXPECT_EQ(read(file("out")), bytes);
    const auto blocks = (Module::lock(), module->blocks);
    ASSERT_EQ(blocks.size(), 4u);

    exchange([](Module&) {});
    ASSERT_EQ(engine.download(image), kDfuResultOk);
    const auto lock = Module::lock();
    EXPECT_EQ(module->blocks, blocks);
    EXPECT_TRUE(module->claimed().empty());
    EXPECT_EQ(events.take(), "{DOWNLOAD/START/OK/0.0/0.000000/0}; {DOWNLOAD/UPDATE/OK/42.7/0.000000/0}; "
                             "{DOWNLOAD/UPDATE/OK/85.3/0.000000/0}; {DOWNLOAD/UPDATE/OK/100.0/0.000000/0}; "
                             "{DOWNLOAD/UPDATE/OK/100.0/60.000000/1}; {DOWNLOAD/UPDATE/OK/100.0/0.000000/0}; "
                             "{DOWNLOAD/END/OK/100.0/0.000000/0}");
}

TEST_F(DfuEngine, ReadsAnImageBackToItsShortBlock) {
    Bytes withHeader = bytes;
    std::ranges::copy(std::string_view("CSR-dfu2\3\0\x96\0\0\0", 14), withHeader.begin());
    // clang-format off
    const std::pair<Bytes, const char*> kCases[] = {
        {Bytes(128, 7), "/-1.0/"},
        {withHeader,    "/42.7/"},
        {bytes,         "/-1.0/"},
    };
    // clang-format on
    for (const auto& [flash, progress] : kCases) {
        exchange([content = flash](Module& m) { m.flash = content; });
        xj::DfuFirmware uploaded;
        ASSERT_EQ(engine.upload(uploaded), kDfuResultOk);
        EXPECT_EQ(dataOf(uploaded), flash);
        EXPECT_EQ(uploaded.productId(), 0x0106);
        EXPECT_THAT(events.take(), testing::HasSubstr(progress));
    }
    image.data()[149] ^= 1;
    EXPECT_EQ(engine.verify(image), kDfuResultOk);
    engine.setOptions(kDfuOptionCompare);
    EXPECT_EQ(engine.verify(image), kDfuResultErrorVerify);
    image.data()[149] ^= 1;
    EXPECT_EQ(engine.verify(image), kDfuResultOk);
}

TEST_F(DfuEngine, ADownloadTellsWhatWentWrong) {
    const auto atBlock = [](uint16_t number, std::function<Reply(Module&)> reply) {
        return [=](Module& m) {
            m.fault = [=, &m](const Platform::UsbSetup& setup) -> std::optional<Reply> {
                if (setup.request != Module::kDnload || setup.value != number) return std::nullopt;
                return reply(m);
            };
        };
    };
    const auto enter = [](Module::State state) {
        return [=](Module& m) { return m.state = state, Reply::Done; };
    };
    // clang-format off
    const std::tuple<const char*, std::function<void(Module&)>, const char*> kCases[] = {
        {"ends in wait-reset", [](Module& m) { m.attributes = 3; },                                  "OK"},
        {"busy after blocks",  [](Module& m) { m.pollTimeoutMs = 30; },                              "OK"},
        {"write error",        atBlock(2, [](Module& m) { return m.fail(3); }),                      "errWRITE"},
        {"stall, status OK",   atBlock(2, [](Module&) { return Reply::Stall; }),                     "ERROR-IO"},
        {"silence",            atBlock(1, [](Module&) { return Reply::Silence; }),                   "ERROR-TIMEOUT"},
        {"unplugged",          atBlock(1, [](Module& m) { return m.unplug(), Reply::Done; }),        "ERROR-IO"},
        {"only stalls",        [](Module& m) { m.fault = [](auto&) { return Reply::Stall; }; },      "ERROR-IO"},
        {"early wait-reset",   atBlock(1, enter(Module::kManifest)),                                 "ERROR-PROTOCOL"},
        {"idle part-way",      atBlock(1, enter(Module::kIdle)),                                     "ERROR-PROTOCOL"},
        {"idle before the end", atBlock(2, enter(Module::kIdle)),                                    "ERROR-PROTOCOL"},
        {"no manifestation",   atBlock(3, enter(Module::kDownloadIdle)),                             "ERROR-PROTOCOL"},
        {"transfer size 0",    [](Module& m) { m.transferSize = 0; },                                "ERROR-PROTOCOL"},
        {"run-time mode",      [](Module& m) { m.mode = Module::Mode::RunTime; },                    "ERROR-PROTOCOL"},
        {"cannot download",    [](Module& m) { m.attributes = 2; },                                  "ERROR-NOTSUPPORTED"},
        {"another vendor",     [](Module& m) { m.vendorId = 0x0A12; },                               "ERROR-NOTSUPPORTED"},
    };
    // clang-format on
    for (const auto& [what, prepare, expected] : kCases) {
        exchange(prepare);
        EXPECT_STREQ(xj_DfuResultName(engine.download(image)), expected) << what;
        EXPECT_THAT(events.take(), testing::HasSubstr(std::string("END/") + expected)) << what;
        EXPECT_TRUE(module->claimed().empty()) << what;
    }
}

TEST_F(DfuEngine, AnAbortEndsALongPollWaitAndASecondOperationIsRefused) {
    exchange([](Module& m) { m.pollTimeoutMs = 16'000'000; });
    auto download = std::async(std::launch::async, [&] { return engine.download(image); });
    EXPECT_THAT(events.take(3), testing::HasSubstr("/16000.0"));
    EXPECT_EQ(engine.detach(), kDfuResultErrorBusy);
    EXPECT_EQ(engine.close(), kDfuResultErrorBusy);
    EXPECT_EQ(engine.abort(), kDfuResultOk);
    EXPECT_EQ(download.get(), kDfuResultErrorAbort);
}

struct DfuEngineInMinutes : DfuEngine {
    DfuEngineInMinutes() : DfuEngine(1000) {}
    const Platform::PatientWaits patient;
};

TEST_F(DfuEngineInMinutes, GivesUpAModuleThatStaysBusy) {
    for (const Module::State state : {Module::kDownloadBusy, Module::kManifest})
        for (const uint32_t pollTimeoutMs : {100, 16'000'000}) {
            exchange([=](Module& m) {
                m.hangsIn = state;
                m.pollTimeoutMs = pollTimeoutMs;
            });
            EXPECT_EQ(engine.download(image), kDfuResultErrorBusy) << state << " " << pollTimeoutMs;
        }
}

TEST_F(DfuEngine, DetachesAndRestarts) {
    exchange([](Module& m) {
        m.mode = Module::Mode::RunTime;
        m.detachTimeoutMs = 10000;
    });
    xj::DfuEngine::DeviceInfo info;
    for (int i = 0; i < 2; ++i)
        ASSERT_EQ(engine.detach(), kDfuResultOk);
    EXPECT_EQ((Module::lock(), module->detachValues), std::vector<uint16_t>{5000});
    ASSERT_EQ(engine.probe(info, 0), kDfuResultOk);
    EXPECT_TRUE(info.dfuMode && !info.runMode && info.deviceRelease == 0x0123);

    ASSERT_EQ(engine.restart(), kDfuResultOk);
    ASSERT_EQ(engine.probe(info, 0), kDfuResultOk);
    EXPECT_TRUE(info.runMode && !info.dfuMode);

    module->unplug();
    EXPECT_EQ(engine.probe(info, 300), kDfuResultErrorIo);
    EXPECT_EQ(info.vendorId, 0);
    EXPECT_EQ(engine.restart(), kDfuResultErrorTimeout);

    bus.plug(std::make_shared<PlainUsbDevice>(0x047F, 0x0ABC));
    EXPECT_EQ(engine.detach(), kDfuResultErrorProtocol);
}

TEST_F(DfuEngine, WaitsForADeviceThatChangesItsModeLongAfterTheReset) {
    struct SlowModule : Module {
        using Module::Module;
        bool reset() override {
            later.post([this] {
                Platform::sleepFor(std::chrono::milliseconds(500));
                const auto held = lock();
                if (Module::reset()) replug();
            });
            return false;
        }
        Platform::SerialQueue later{"SlowModule"};
    };
    const Platform::PatientWaits patient;
    module->unplug();
    const auto slow = bus.plug(std::make_shared<SlowModule>(Module::Mode::RunTime));
    EXPECT_EQ(engine.detach(), kDfuResultOk);
    EXPECT_EQ(engine.download(image), kDfuResultOk);
    EXPECT_EQ(engine.restart(), kDfuResultOk);
    xj::DfuEngine::DeviceInfo info;
    EXPECT_EQ(engine.probe(info, 0), kDfuResultOk);
    EXPECT_TRUE(info.runMode);
    slow->later.stop();
}

TEST(DfuEngineOfTwoThreads, EveryOperationHasItsOwnStartAndEnd) {
    struct Engine : xj::DfuEngine {
        DfuResult performDetach() override { return kDfuResultOk; }
    } engine;
    std::atomic<int> starts = 0, ends = 0, done = 0;
    engine.setCallback([&](const DfuNotification* n) { ++(n->action == kDfuActionStart ? starts : ends); });
    EXPECT_EQ(engine.detach(), kDfuResultErrorNotOpen);
    engine.open(1);
    EXPECT_EQ(engine.open(2), kDfuResultErrorAlreadyOpen);
    const auto run = [&] {
        for (int i = 0; i < 2000; ++i)
            done += engine.detach() == kDfuResultOk;
    };
    std::thread other(run);
    run();
    other.join();
    EXPECT_EQ(starts, done);
    EXPECT_EQ(ends, done);
}

TEST_F(DfuEngine, ItsFacadeReportsOnTheOwnersQueue) {
    Platform::SerialQueue queue("Owner");
    XJDfuEngine facade(queue);
    facade.setDelegate([&](XJDfuEngine&, const DfuNotification* notification) {
        EXPECT_TRUE(queue.isCurrent());
        if (notification->action != kDfuActionUpdate) events.add(nameOf(notification));
    });
    // clang-format off
    XJUsbDictionary device{
        {"VendorID",   1U},
        {"ProductID",  1U},
        {"LocationID", "text"},
    };
    // clang-format on
    EXPECT_EQ(facade.openDevice(device), kDfuResultErrorBadArgument);
    device["LocationID"] = module->locationId();
    ASSERT_EQ(facade.openDevice(device), kDfuResultOk);

    image.save(file("in"));
    {
        const auto holdsTheModule = Module::lock();
        EXPECT_EQ(facade.startDownload(file("in")), kDfuResultOk);
        EXPECT_EQ(facade.startRestart(), kDfuResultErrorBusy);
    }
    EXPECT_THAT(events.take(2), testing::HasSubstr("DOWNLOAD/END/OK"));
    EXPECT_EQ(facade.startUpload(file("no/folder")), kDfuResultOk);
    EXPECT_THAT(events.take(2), testing::HasSubstr("UPLOAD/END/ERROR-IO"));
    EXPECT_EQ(facade.startUpload(file("out")), kDfuResultOk);
    EXPECT_THAT(events.take(2), testing::HasSubstr("UPLOAD/END/OK"));
    XJDfuFirmware uploaded;
    EXPECT_EQ(uploaded.loadFromURL(file("out")), kDfuResultOk);
    EXPECT_EQ(dataOf(uploaded), bytes);
}

} // namespace
