// labels: threads
#include "DeviceManager/SecondGeneration/Session/WQSession.h"

#include "DeviceManager/Model/Device.h"
#include "DeviceManager/Model/DeviceAttributes.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/ManagedDevices.h"
#include "tests/Support/VirtualWqDevice.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <future>
#include <gtest/gtest.h>
#include <optional>
#include <stdexcept>
#include <utility>

using namespace std::chrono_literals;
using namespace VirtualWq;

namespace {

using Texts = std::vector<std::string>;

constexpr uint16_t kRing = 0x0F16;
constexpr uint16_t kSetRing = 0x0F02;
constexpr uint16_t kTuning = 0x0803;
constexpr Address kChild = 0x20000000;
constexpr char kOffer[] = "10 07 00 00 00 01 01 02 00";
constexpr char kReadRing[] = "10 06 00 00 00 02 0F 16";

/// A session on an unattached device object without handlers. It hears the packets of one fragment.
class Client : public WQSession, private IDeviceCallback {
public:
    explicit Client(IDevice* owned) : WQSession(owned) { owned->registerCallback(this); }
    ~Client() override { device()->detach(); }

    /// The value, or the negated result.
    int readRing(const Target& data = {}) const {
        WQPacket packet(addressOf(data), WQ_GET_SETTING, kRing);
        const DMResult result = ResponseX(packet, data);
        return result == DM_RESULT_SUCCESS ? WQConvert::getUint8Value(packet.getPayloadElement(1)) : -result;
    }

    std::atomic<int> events = 0;

private:
    void onDataReceived(const ReportDataEventArgs& report) override {
        const ReportScope scope;
        if (report.data[0] == WqResponder::kReportId)
            setWQData(CUSTOM_DATA_WQ_RECEIVED, report.data + 3, static_cast<int32_t>(report.length) - 3);
        constexpr size_t kMessageType = 8;
        if (report.data[kMessageType] == WQ_EVENT) ++events;
    }
};

Model model() {
    return Model::bare({.settings = {{kRing, {1}}, {0x7777, {0}}}, .commands = {kSetRing, kTuning}});
}

/// The clock runs at its own speed, since an opening has only half a second.
class WQSessionTest : public testing::Test {
protected:
    void SetUp() override {
        listen();
        plug(unit);
        session = &open(unit);
    }
    void TearDown() override {
        m_clients.clear();
        m_objects.clear();
        devices.stop();
    }

    /// The controller comes first, so that it has heard of an arrival when the test does.
    void listen() {
        WQController::of(devices.manager);
        devices.manager->registerCallback(&arrivals);
    }

    void plug(VirtualWqDevice& device) {
        const Platform::FasterClock fast(20);
        device.plug();
        ++m_plugged;
        ASSERT_EQ(arrivals.arrivals(m_plugged).size(), m_plugged);
    }

    Client& open(VirtualWqDevice& device) {
        HIDAL_Device* handle = nullptr;
        if (!eventually([&] { return (handle = hidal_open(device.path().c_str())) != nullptr; }))
            throw std::runtime_error("the device is not there");
        auto* const object = new Device(handle, {}, {}, devices.manager);
        m_objects.emplace_back(object);
        object->setDeviceAttributes(new DeviceAttributes(handle));
        return *m_clients.emplace_back(std::make_unique<Client>(object));
    }

    static WQSession::Target child() {
        const auto data = std::make_shared<WQConnectedDeviceData>();
        data->address = std::make_shared<WQType1Address>(u32(kChild));
        return data;
    }

    ManagedDevices devices{1};
    ArrivalRecorder arrivals;
    VirtualWqDevice unit{model()};
    Client* session = nullptr;

private:
    size_t m_plugged = 0;
    std::vector<OwnedDevice> m_objects;
    std::vector<std::unique_ptr<Client>> m_clients;
};

} // namespace

TEST_F(WQSessionTest, TheFirstExchangeOpensTheSessionForAllObjects) {
    const LogCapture log(LogLevelWarn);
    EXPECT_EQ(session->readRing(), 1);
    EXPECT_FALSE(session->device()->isAttached());

    Client& attached = open(unit);
    attached.device()->attach();
    WQPacket command(nullptr, WQ_PERFORM_COMMAND, kSetRing);
    command.addPayloadElement(pWQUInt16(0x0101));
    EXPECT_EQ(attached.Request(command), DM_RESULT_SUCCESS);
    EXPECT_TRUE(attached.device()->isAttached());
    EXPECT_EQ(attached.Request(WQPacket(nullptr, WQ_PERFORM_COMMAND, 0x0F04)), DM_RESULT_NOT_SUPPORTED);
    EXPECT_EQ(unit.packets(), (Texts{kOffer, kReadRing, "10 08 00 00 00 05 0F 02 01 01"}));

    EXPECT_FALSE(attached.isSettingSupported(0x7777));
    EXPECT_EQ(log.count("Device supports unregistered setting 30583"), 1);
}

TEST_F(WQSessionTest, AnIdIsChosenOnlyAfterTheOpening) {
    EXPECT_TRUE(session->isSettingInMetadata({}, kRing));
}

TEST_F(WQSessionTest, AFailedOpeningTellsWhyAndIsTriedAgain) {
    const std::pair<Texts, DMResult> cases[] = {
        {{}, DM_RESULT_DATA_NOT_AVAILABLE},
        {{"10 04 00 00 00 0C"}, DM_RESULT_DATA_NOT_AVAILABLE},
        {{"10 06 00 00 00 08 03 04"}, DM_RESULT_NOT_SUPPORTED},
        {{"10 06 00 00 00 08 01 03", "10 0C 20 00 00 09 00 00 00 00 00 00 00 00"}, DM_RESULT_FAIL},
        {{"10 06 20 00 00 08 03 04", "10 06 00 00 00 08 01 01", "10 0C 00 00 00 09 00 00 00 00 00 00 00 00"},
         DM_RESULT_SUCCESS},
    };
    for (const auto& [answers, result] : cases) {
        unit.answer(kOffer, answers);
        EXPECT_EQ(session->InitDevice(), result) << testing::PrintToString(answers);
    }
}

TEST_F(WQSessionTest, TwoDevicesOpenAtOnce) {
    VirtualWqDevice slow(model());
    plug(slow);
    slow.answerLate(100ms, {.type = Metadata});
    Client& other = open(slow);
    auto opening = std::async(std::launch::async, [&] { return other.InitDevice(); });
    EXPECT_EQ(session->InitDevice(), DM_RESULT_SUCCESS);
    EXPECT_EQ(opening.get(), DM_RESULT_SUCCESS);
    EXPECT_TRUE(other.isCommandSupported(kSetRing));
}

TEST_F(WQSessionTest, OnlyAFreshAnswerOfTheTargetWithTheSameIdCounts) {
    ASSERT_EQ(session->readRing(), 1);
    unit.wq().setValue(kRing, {2});
    unit.answerLate(700ms, {.times = 1});
    EXPECT_EQ(session->readRing(), 2);

    unit.answer(kReadRing, {"10 07 20 00 00 03 0F 16 07", "10 07 00 00 00 03 0F 17 07",
                            "10 06 00 00 00 04 00 12", "10 06 00 00 00 06 0F 16", "20 05 00 03 0F 16 07",
                            "F0 00 00", "10 07 00 00 00 03 0F 16 03", "10 07 00 00 00 0A 0C 00 02"});
    EXPECT_EQ(session->readRing(), 3);
    unit.answer(kReadRing, {"10 06 00 00 00 04 0F 16", "10 07 00 00 00 03 0F 16 03"});
    EXPECT_EQ(session->readRing(), -DM_RESULT_FAIL);
}

TEST_F(WQSessionTest, ALateAnswerDoesNotServeTheNextRead) {
    session->device()->attach();
    ASSERT_EQ(session->InitDevice(), DM_RESULT_SUCCESS);
    unit.wq().addFault({.effect = Fault::Hold, .times = 1});
    {
        const Platform::FasterClock fast(20);
        const auto start = Platform::now();
        EXPECT_EQ(session->readRing(), -DM_RESULT_FAIL);
        EXPECT_GE(Platform::now() - start, 5s);
    }
    ASSERT_TRUE(unit.waitForPacket(kReadRing));
    unit.wq().release();
    unit.sendPacket("10 07 00 00 00 0A 0C 00 02");
    ASSERT_TRUE(eventually([&] { return session->events == 1; }));
    unit.wq().setValue(kRing, {2});
    EXPECT_EQ(session->readRing(), 2);
}

TEST_F(WQSessionTest, AReportIsLoggedOnceForAllObjects) {
    Client& other = open(unit);
    session->device()->attach();
    other.device()->attach();
    ASSERT_EQ(session->InitDevice(), DM_RESULT_SUCCESS);
    const LogCapture log(LogLevelInfo);
    ASSERT_EQ(session->readRing(), 1);
    unit.sendPacket("10 07 00 00 00 0A 0C 00 02");
    ASSERT_TRUE(eventually([&] { return session->events == 1 && other.events == 1; }));
    const Texts lines = log.messages();
    for (const char* const report : {"03 0f 16 01 ", "0a 0c 00 02 "}) {
        const auto shows = [report](const std::string& line) { return line.find(report) != line.npos; };
        EXPECT_EQ(std::ranges::count_if(lines, shows), 1) << testing::PrintToString(lines);
    }
    EXPECT_EQ(log.count("WQPacket received. D->H: Setting success. ID = 3862"), 1);
}

TEST_F(WQSessionTest, ADeviceThatTakesItsTimeHoldsUpNoOther) {
    VirtualWqDevice slow(model());
    plug(slow);
    slow.wq().addFault({.effect = Fault::Hold, .id = kRing});
    Client& other = open(slow);
    auto reading = std::async(std::launch::async, [&] { return other.readRing(); });
    ASSERT_TRUE(slow.waitForPacket(kReadRing));
    EXPECT_EQ(session->readRing(), 1);
    slow.wq().release();
    EXPECT_EQ(reading.get(), 1);
}

TEST_F(WQSessionTest, QuestionsToASilentDeviceFailAtOnceUntilItSendsAnything) {
    session->device()->attach();
    ASSERT_EQ(session->InitDevice(), DM_RESULT_SUCCESS);
    unit.wq().addFault({.effect = Fault::Silent, .times = 2});
    unit.forget();
    {
        const Platform::FasterClock fast(20);
        EXPECT_EQ(session->readRing(), -DM_RESULT_FAIL);
        EXPECT_FALSE(session->isSilent({})) << "it may lack an answer to one question only";
    }
    for (int question = 2; question <= 4; ++question)
        EXPECT_EQ(session->readRing(), -DM_RESULT_FAIL);
    EXPECT_TRUE(session->isSilent({}));
    EXPECT_EQ(unit.packets(), (Texts{kReadRing, kReadRing}));

    unit.sendPacket("10 07 00 00 00 0A 0C 00 02");
    ASSERT_TRUE(eventually([&] { return !session->isSilent({}); }));
    EXPECT_EQ(session->readRing(), 1);
}

TEST_F(WQSessionTest, NothingIsSentWhileDisabledOrFromAReport) {
    open(unit).WQEnable(false);
    EXPECT_EQ(session->readRing(), -DM_RESULT_FAIL);
    EXPECT_EQ(session->InitDevice(), DM_RESULT_FAIL);
    session->WQEnable(true);
    {
        const WQSession::ReportScope scope;
        EXPECT_EQ(session->readRing(), -DM_RESULT_FAIL);
        EXPECT_EQ(session->InitDevice(), DM_RESULT_FAIL);
    }
    EXPECT_EQ(unit.packets(), Texts{});

    EXPECT_EQ(session->InitDevice(), DM_RESULT_SUCCESS);
    EXPECT_EQ(session->ExitDevice(), DM_RESULT_SUCCESS);
    EXPECT_EQ(session->ExitDevice(), DM_RESULT_FAIL);
}

TEST_F(WQSessionTest, ADeviceThatComesBackIsEnabledAndOpenedAgain) {
    ASSERT_EQ(session->readRing(), 1);
    session->WQEnable(false);
    unit.unplug();
    ASSERT_EQ(arrivals.removals(1).size(), 1U);
    plug(unit);
    EXPECT_EQ(open(unit).readRing(), 1);
    EXPECT_EQ(unit.packets(), (Texts{kOffer, kReadRing, kOffer, kReadRing}));
}

TEST_F(WQSessionTest, TheControllerEndsWithItsManager) {
    ASSERT_EQ(session->readRing(), 1);
    devices.stop();
    EXPECT_EQ(session->readRing(), -DM_RESULT_FAIL);
    EXPECT_EQ(WQSession(session->device()).InitDevice(), DM_RESULT_FAIL);

    unit.unplug();
    devices.start();
    listen();
    plug(unit);
    EXPECT_EQ(open(unit).readRing(), 1);
    EXPECT_EQ(unit.packets(), (Texts{kOffer, kReadRing, kOffer, kReadRing}));
}

TEST_F(WQSessionTest, AChildHasItsOwnIdsAndAnswers) {
    unit.wq().add(kChild, {.settings = {{kRing, {2}}}});
    const WQSession::Target data = child();
    EXPECT_EQ(session->readRing(data), -DM_RESULT_NOT_SUPPORTED);

    const WQSession::Listening listening(*session->device());
    std::promise<WQCapabilities> metadata;
    session->setChildHandler(
        [&](const WQSession::Route&, const std::optional<WQCapabilities>& ids) { metadata.set_value(*ids); });
    EXPECT_EQ(session->invite(data->address->getAddress()), DM_RESULT_SUCCESS);
    data->settings = metadata.get_future().get().settings;
    EXPECT_EQ(session->readRing(data), 2);
    EXPECT_TRUE(session->isCommandSupported(kSetRing));

    unit.answer("10 06 20 00 00 02 0F 16", {"10 07 02 00 00 03 0F 16 03"});
    EXPECT_EQ(session->readRing(data), 3);
    EXPECT_EQ(session->WQCloseSession(data), DM_RESULT_SUCCESS);
    EXPECT_TRUE(unit.waitForPacket("10 04 20 00 00 0B"));
}

TEST_F(WQSessionTest, ATuningAnswerIsKnownByItsTag) {
    const auto tune = [&](const Bytes& bytes) {
        WQPacket packet(nullptr, WQ_PERFORM_COMMAND, kTuning);
        packet.addPayloadElement(pWQBArray(bytes));
        const bool isAnswered = session->TuningRequest(packet, 5000) == DM_RESULT_SUCCESS;
        return isAnswered ? toHex(WQConvert::getBArrayValue(packet.getPayloadElement(1))) : "failed";
    };
    unit.answer("10 0A 00 00 00 05 08 03",
                {"10 0B 00 00 00 06 08 03 00 03 0D 00 01", "10 0B 00 00 00 06 08 03 00 03 FF 00 02"});
    EXPECT_EQ(tune({0x0C, 0}), "FF 00 02");
    EXPECT_EQ(tune({0x0D, 0}), "0D 00 01");
    EXPECT_EQ(tune({0x0D}), "failed");
}

TEST_F(WQSessionTest, PortsAreRead) {
    unit.wq().setValue(0x0C04, join({byteArray({2, 3}), byteArray({8, 9})}));
    unit.wq().setValue(0x0C00, join({byteArray({1, 2, 3}), byteArray({2, 3}), {0}}));
    Bytes ports(1);
    EXPECT_EQ(session->getConnectedDevices(ports), DM_RESULT_FAIL);
    ports.resize(4);
    EXPECT_EQ(session->getConnectedDevices(ports), DM_RESULT_SUCCESS);
    EXPECT_EQ(ports, (Bytes{2, 3}));

    eWQPortTechnology technology{};
    EXPECT_EQ(session->populateConnectionTechnologies(), DM_RESULT_SUCCESS);
    EXPECT_EQ(session->getPortTechnology(3, technology), DM_RESULT_SUCCESS);
    EXPECT_EQ(technology, 9);
    EXPECT_EQ(session->getPortTechnology(4, technology), DM_RESULT_FAIL);
    unit.wq().setValue(0x0C04, join({byteArray({2, 3}), byteArray(Bytes{8})}));
    EXPECT_EQ(session->populateConnectionTechnologies(), DM_RESULT_FAIL);
}

TEST_F(WQSessionTest, PacketsAreCutIntoReportsOrNotSentAtAll) {
    const Bytes bytes(4098, 0xAB);
    EXPECT_EQ(session->setWQData(CUSTOM_DATA_WQ_SEND, bytes.data(), 4098), DM_RESULT_FAIL);
    EXPECT_EQ(session->setWQData(CUSTOM_DATA_WQ_SEND, nullptr, 1), DM_RESULT_ILLEGAL_ARGUMENT);
    EXPECT_EQ(session->setWQData(CUSTOM_DATA_WQ_SEND, bytes.data(), 62), DM_RESULT_SUCCESS);
    const auto written = unit.written();
    ASSERT_EQ(written.size(), 2U);
    EXPECT_EQ(written[0].report, join({{WqResponder::kReportId, 1, 2}, Bytes(61, 0xAB)}));
    EXPECT_EQ(written[1].report, join({{WqResponder::kReportId, 2, 2, 0xAB}, Bytes(60)}));
    EXPECT_EQ(session->setWQData(CUSTOM_DATA_WQ_SEND, bytes.data(), 4097), DM_RESULT_SUCCESS);

    ASSERT_EQ(session->InitDevice(), DM_RESULT_SUCCESS);
    const LogCapture log(LogLevelError);
    unit.answerWith(HidSocketDevice::OutputReport, HidSocketDevice::Failed);
    EXPECT_EQ(session->readRing(), -DM_RESULT_FAIL);
    EXPECT_EQ(log.count("setData failed."), 1);
}

TEST_F(WQSessionTest, FragmentsOfTwoObjectsDoNotMix) {
    ASSERT_EQ(session->InitDevice(), DM_RESULT_SUCCESS);
    unit.forget();
    const auto write = [](const Client* client) {
        const Bytes block(600);
        for (uint32_t i = 0; i < 10; ++i)
            EXPECT_EQ(client->WriteNextBlockNoAckX(7, i * 600, block.data(), 600, {}), DM_RESULT_SUCCESS);
    };
    auto other = std::async(std::launch::async, write, &open(unit));
    write(session);
    other.get();
    EXPECT_TRUE(eventually([&] { return unit.requests().size() == 20; }));
}

TEST_F(WQSessionTest, EveryFileStepHasItsBytes) {
    unit.wq().addHook([](const Packet& request) -> std::optional<WqResponder::Packets> {
        if (!request.isFileTransfer) return {};
        if (request.id() == 9) return WqResponder::Packets{};
        return WqResponder::Packets{WqResponder::success(request, join({u32(7), u32(0xC0DE)}))};
    });
    ASSERT_EQ(session->InitDevice(), DM_RESULT_SUCCESS);
    const uint8_t block[] = {1, 2, 3};
    uint32_t value = 0;
    const auto expectStep = [&](DMResult result, const std::string& packet, uint32_t output = 0) {
        EXPECT_EQ(result, DM_RESULT_SUCCESS) << packet;
        EXPECT_TRUE(unit.waitForPacket(packet)) << packet;
        EXPECT_EQ(std::exchange(value, 0), output) << packet;
    };
    const std::string numbers = " 00 00 00 01 00 00 00 02";
    const std::string blockBytes = " 00 00 00 07 00 00 00 00 00 00 00 03 01 02 03";
    // clang-format off
    expectStep(session->OpenFileForReadX("a", 1, 2, value, {}),     "30 12 00 00 00 01 00 00 00 01 00 61" + numbers, 7);
    expectStep(session->OpenFileForWriteX("a", 1, 2, value, {}),    "30 12 00 00 00 01 00 01 00 01 00 61" + numbers, 7);
    expectStep(session->CloseFileX(7, {}),                          "30 0A 00 00 00 01 00 02 00 00 00 07");
    expectStep(session->ReadNextBlockX(7, {}),                      "30 0A 00 00 00 01 00 05 00 00 00 07");
    expectStep(session->WriteNextBlockX(7, 0, block, 3, {}),        "30 15 00 00 00 01 00 06" + blockBytes);
    expectStep(session->ChecksumFileX(7, value, {}),                "30 0A 00 00 00 01 00 07 00 00 00 07", 0xC0DE);
    expectStep(session->ResetFileSystemX(child()),                  "30 06 20 00 00 01 00 08");
    expectStep(session->WriteNextBlockNoAckX(7, 0, block, 3, {}),   "30 15 00 00 00 01 00 09" + blockBytes);
    expectStep(session->CloseFileWithCRCX(1, 2, {}),                "30 0E 00 00 00 01 00 0A" + numbers);
    expectStep(session->OpenUloFileForReadX("a", 1, 2, value, {}),  "30 0E 00 00 00 00 00 00" + numbers, 7);
    expectStep(session->OpenUloFileForWriteX("a", 1, 2, value, {}), "30 0E 00 00 00 00 00 01" + numbers, 7);
    expectStep(session->CloseUloFileX(7, {}),                       "30 0A 00 00 00 00 00 02 00 00 00 07");
    expectStep(session->WriteNextUloBlockX(7, 0, block, 3, {}),     "30 15 00 00 00 00 00 06" + blockBytes);
    // clang-format on
}

TEST_F(WQSessionTest, AFileStepSucceedsOnlyWithItsOwnCode) {
    uint32_t handle = 99;
    EXPECT_EQ(session->OpenFileForWriteX("pera.txt", 0, 0, handle, {}), DM_RESULT_FAIL);
    unit.answer("30 20 00 00 00 01 00 01", {"30 06 00 00 00 01 80 01"});
    EXPECT_EQ(session->OpenFileForWriteX("pera.txt", 0, 0, handle, {}), DM_RESULT_FAIL);
    EXPECT_TRUE(unit.waitForPacket("30 20 00 00 00 01 00 01"));
    EXPECT_EQ(handle, 99U);

    const std::string stray = "30 0E 00 00 00 01 80 06 00 00 00 07 00 00 00 00";
    unit.answer("30 0A 00 00 00 01 00 02", {stray, "30 06 00 00 00 01 40 06"});
    EXPECT_EQ(session->CloseFileX(7, {}), DM_RESULT_FAIL);
    unit.answer("30 0A 00 00 00 01 00 02", {stray, "30 0A 00 00 00 01 80 02 00 00 00 07"});
    EXPECT_EQ(session->CloseFileX(7, {}), DM_RESULT_SUCCESS);
}
