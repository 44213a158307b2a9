// labels: threads
#include "Api/Devices/IATDCommand.h"
#include "Api/Devices/NullDevice.h"
#include "DeviceManager/FirstGeneration/VideoBaseHostCommand.h"
#include "tests/Support/AttachedDevice.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/LogCapture.h"

#include <gmock/gmock.h>

#include <array>
#include <atomic>
#include <chrono>
#include <future>
#include <memory>
#include <string>
#include <vector>

using namespace std::chrono_literals;

namespace {

using B = DescriptorBuilder;
using Reports = std::vector<VirtualDevice::Report>;

/// What family host commands build on.
class Command : public BaseHostCommand {
public:
    using BaseHostCommand::BaseHostCommand;
    using BaseHostCommand::callerId;
    using BaseHostCommand::isMobileNumberValid;
};
using Headset = AttachedDevice<Command>;

Reports written(const VirtualDevice& unit) {
    Reports reports;
    for (const auto& written : unit.written())
        reports.push_back(written.report);
    return reports;
}

/// `standard()` with call usages: 7 holds the call flags, each in its own bit; 2 begins with the standard
/// usages.
VirtualDevice::Description deviceWithCalls() {
    VirtualDevice::Description device = VirtualDevice::standard();
    device.descriptor = B(0xFFA0, 3)
                            .buttons(B::Input, 1, {0xB7, 0xB5})
                            .value(B::Input, 8, 0xD0, 8)
                            .buttons(B::Output, 2, {0x8D, 0x8F, 0xF2, 0xB5, 0xD2, 0xDA, 0xDD, 0x9E})
                            .buttons(B::Feature, 7, {0x09, 0x17, 0x18, 0x1E, 0x2A, 0xDE, 0xA1, 0x22})
                            .value(B::Feature, 9, 0xA5, 8)
                            .value(B::Feature, 10, 0x71, 8)
                            .build();
    return device;
}

TEST(HostCommand, signOnClaimsTheDeviceAndAsksForItsVersions) {
    const Platform::FasterClock fast(20);
    Headset headset(VirtualDevice::standard());
    Command& command = headset.command();

    EXPECT_EQ(command.registerCommand(REGISTRATION_SIGNON), DM_RESULT_SUCCESS);
    EXPECT_EQ(written(headset.unit), (Reports{{2, 3}, {2, 7}, {2, 3}}));

    // A report keeps the usages that were set before.
    EXPECT_EQ(command.setHeadsetMute(true), DM_RESULT_SUCCESS);
    EXPECT_TRUE(headset.unit.waitForOutput({2, 0x0B}));

    headset.unit.forget();
    EXPECT_EQ(command.registerCommand(REGISTRATION_SIGNOFF), DM_RESULT_SUCCESS);
    EXPECT_EQ(written(headset.unit), (Reports{{2, 8}}));
    EXPECT_EQ(command.setHeadsetMute(false), DM_RESULT_FAIL);
    EXPECT_EQ(command.registerCommand(REGISTRATION_ATTACH),
              DM_RESULT_FAIL); // only a sign-on makes reports again
    EXPECT_EQ(written(headset.unit), (Reports{{2, 8}}));
    headset.unit.forget();
    EXPECT_EQ(command.registerCommand(REGISTRATION_EXSIGNCM), DM_RESULT_SUCCESS);
    EXPECT_EQ(headset.unit.written().front().report, (VirtualDevice::Report{2, 0x0B})) << "the mute stays";
    EXPECT_TRUE(command.isExclusive());
}

TEST(HostCommand, signOnWritesEachUsageInItsOwnReport) {
    VirtualDevice::Description description = VirtualDevice::standard();
    description.descriptor = B(0xFFA0, 3)
                                 .buttons(B::Input, 1, {0xB7})
                                 .buttons(B::Output, 2, {0x8D, 0x9E})
                                 .buttons(B::Output, 3, {0xB5, 0x8F})
                                 .build();
    Headset headset(description);
    EXPECT_EQ(headset.command().registerCommand(REGISTRATION_SIGNON), DM_RESULT_SUCCESS);
    EXPECT_EQ(written(headset.unit), (Reports{{2, 1}, {3, 2}})) << "it does not ring";
}

/// The device cache, for one, has a host command of its own.
TEST(HostCommand, aSecondOneForTheDeviceUndoesNothing) {
    Headset headset(VirtualDevice::standard());
    EXPECT_EQ(headset.command().registerCommand(REGISTRATION_EXSIGNCM), DM_RESULT_SUCCESS);
    EXPECT_EQ(headset.command().setHeadsetMute(true), DM_RESULT_SUCCESS);
    headset.unit.forget();
    const std::unique_ptr<Command, IDisposableDeleter> second(new Command(headset.device.get()));
    EXPECT_EQ(second->sendVersionRequest(), DM_RESULT_SUCCESS);
    EXPECT_EQ(written(headset.unit), (Reports{{2, 0x0F}, {2, 0x0B}}));
}

TEST(HostCommand, theLastOneThatDetachesSignsOff) {
    Headset headset(VirtualDevice::standard());
    const auto readSettings = [&] {
        const std::unique_ptr<Command, IDisposableDeleter> reader(new Command(headset.device.get()));
        EXPECT_EQ(reader->registerCommand(REGISTRATION_ATTACH), DM_RESULT_SUCCESS);
        EXPECT_EQ(reader->registerCommand(REGISTRATION_DETACH), DM_RESULT_SUCCESS);
        return headset.unit.written().back().report;
    };
    const VirtualDevice::Report on = {2, 3}, off = {2, 0};
    EXPECT_EQ(readSettings(), off);
    EXPECT_EQ(headset.command().registerCommand(REGISTRATION_EXSIGNCM), DM_RESULT_SUCCESS);
    EXPECT_EQ(readSettings(), on) << "the call manager needs it";
    EXPECT_EQ(headset.command().registerCommand(REGISTRATION_SIGNOFF), DM_RESULT_SUCCESS);
    EXPECT_EQ(readSettings(), off);
}

TEST(HostCommand, reportsWithoutIdsKeepTheirUsagesToo) {
    VirtualDevice::Description description = VirtualDevice::standard();
    description.descriptor =
        B(0xFFA0, 3).buttons(B::Input, 0, {0xB7}).buttons(B::Output, 0, {0x8D, 0x8F, 0xF2}).build();
    Headset headset(description);
    EXPECT_EQ(headset.command().registerCommand(REGISTRATION_SIGNON), DM_RESULT_SUCCESS);
    EXPECT_EQ(written(headset.unit), (Reports{{0, 3}, {0, 7}, {0, 3}}));
}

TEST(HostCommand, onlyWholeRegistrationsAreAccepted) {
    Headset headset(VirtualDevice::standard());
    for (const int type : {0, 4, 8}) {
        EXPECT_EQ(headset.command().registerCommand(static_cast<RegistrationType>(type)), DM_RESULT_FAIL);
        EXPECT_EQ(headset.command().isExclusive(), type == 8);
    }
    EXPECT_TRUE(headset.unit.written().empty());
}

TEST(HostCommand, anAbsentUsageIsTold) {
    Headset headset(VirtualDevice::standard());
    Command& command = headset.command();
    bool on = false;
    uint32_t value = 0;
    EXPECT_EQ(command.setOutputUsages({}, true), DM_RESULT_ILLEGAL_ARGUMENT);
    EXPECT_EQ(command.setOutputUsages({0x11, 0x8D}, true), DM_RESULT_NOT_SUPPORTED);
    EXPECT_EQ(command.getFeatureUsage(0x11, on), DM_RESULT_NOT_SUPPORTED);
    EXPECT_EQ(command.getFeatureValue(0x11, value), DM_RESULT_NOT_SUPPORTED);
    EXPECT_EQ(command.getInputUsage(0x11, on), DM_RESULT_USAGE_NOT_FOUND);
    EXPECT_EQ(command.getInputValue(0x11, value), DM_RESULT_NOT_SUPPORTED);
}

TEST(HostCommand, signOffWaitsForWritesOfOtherThreads) {
    const Platform::FasterClock fast(100);
    Headset headset(VirtualDevice::standard());
    Command& command = headset.command();
    std::atomic<bool> stop = false;
    auto writer = std::async(std::launch::async, [&] {
        while (!stop)
            command.setHeadsetMute(true);
    });
    for (int round = 0; round < 100; ++round) {
        EXPECT_EQ(command.registerCommand(REGISTRATION_SIGNON), DM_RESULT_SUCCESS);
        EXPECT_EQ(command.registerCommand(REGISTRATION_SIGNOFF), DM_RESULT_SUCCESS);
    }
    stop = true;
}

TEST(HostCommand, muteIsTheDevicesOwnOrTheLastReported) {
    {
        Headset headset(VirtualDevice::standard());
        bool muted = false;
        headset.unit.setFeature({6, 1});
        EXPECT_EQ(headset.command().getMute(muted), DM_RESULT_SUCCESS);
        EXPECT_TRUE(muted);
        headset.unit.answerWith(HidSocketDevice::GetFeature, HidSocketDevice::Failed);
        EXPECT_EQ(headset.command().getMute(muted), DM_RESULT_FAIL);
        EXPECT_FALSE(muted);
    }
    Headset headset(deviceWithCalls());
    headset.command().setMuteState(true);
    bool muted = false;
    EXPECT_EQ(headset.command().getMute(muted), DM_RESULT_SUCCESS);
    EXPECT_TRUE(muted);
}

TEST(HostCommand, serialNumbersComeWithTheAnswerToARequest) {
    Headset headset(VirtualDevice::standard());
    Command& command = headset.command();
    std::array<uint8_t, 17> buffer{};
    EXPECT_EQ(command.sendSerialNumberReq(DEVICE_TYPE_BASE), DM_RESULT_SUCCESS);
    VirtualDevice::Report request(64);
    request[0] = 5;
    request[1] = 0x50;
    EXPECT_EQ(written(headset.unit), Reports{request});
    EXPECT_EQ(command.getSerialNumber(DEVICE_TYPE_BASE, buffer.data(), 16), DM_RESULT_DATA_NOT_AVAILABLE);

    const std::string number = "0123456789ABCDEF";
    VirtualDevice::Report answer{5, 0x50};
    answer.insert(answer.end(), number.begin(), number.end());
    headset.unit.send(answer);
    EXPECT_TRUE(eventually(
        [&] { return command.getSerialNumber(DEVICE_TYPE_BASE, buffer.data(), 16) == DM_RESULT_SUCCESS; }));
    EXPECT_EQ(std::string(buffer.begin(), buffer.begin() + 16), number);

    const LogCapture log;
    EXPECT_EQ(command.getSerialNumber(DEVICE_TYPE_BASE, buffer.data(), 16), DM_RESULT_SUCCESS);
    EXPECT_EQ(command.getSerialNumber(DEVICE_TYPE_BASE, buffer.data(), 15), DM_RESULT_BUFFER_TOO_SMALL);
    EXPECT_EQ(command.getSerialNumber(DEVICE_TYPE_BASE, buffer.data(), 17), DM_RESULT_FAIL);
    EXPECT_EQ(command.getSerialNumber(DEVICE_TYPE_BASE, buffer.data(), -1), DM_RESULT_FAIL);
    EXPECT_EQ(command.getSerialNumber(static_cast<SerNumDevType>(3), buffer.data(), 16),
              DM_RESULT_DATA_NOT_AVAILABLE);
    EXPECT_EQ(log.messages(), (std::vector<std::string>{
                                  "Successfully read Serial Number for device with PID: abc. Serial Number "
                                  "[0123456789ABCDEF]",
                                  "Buffer too small. Return value: 16 User buffer: 15",
                                  "Buffer too large for serial number. Max allowed is 16",
                                  "Buffer too large for serial number. Max allowed is 16",
                                  "Invalid device type sent",
                                  "Serial number not received.",
                              }));
}

TEST(HostCommand, versionTexts) {
    VirtualDevice::Description description = VirtualDevice::standard();
    description.versionNumber = 0x0123;
    description.descriptor = B(0xFFA0, 3)
                                 .buttons(B::Input, 1, {0xB7})
                                 .value(B::Feature, 3, 0x09, 8, 3)
                                 .buttons(B::Feature, 4, {0xA1})
                                 .buttons(B::Output, 2, {0xF2})
                                 .build();
    Headset headset(description);
    Command& command = headset.command();
    const auto version = [&](VersionType type, uint32_t length) {
        std::wstring text(16, L'?');
        const DMResult result = command.getVersion(type, text.data(), length);
        return std::pair(static_cast<int>(result), std::wstring(text.c_str()).substr(0, length));
    };
    const auto failure = [](int result, uint32_t length) {
        return std::pair(result, std::wstring(length, L'?'));
    };

    EXPECT_EQ(version(VERSION_TYPE_USB, 4), std::pair(0, std::wstring(L"123")));
    EXPECT_EQ(version(VERSION_TYPE_USB, 3), failure(DM_RESULT_BUFFER_TOO_SMALL, 3));
    EXPECT_EQ(version(VERSION_TYPE_BASE, 4),
              std::pair(0, std::wstring(L"123"))); // the device does not answer
    headset.unit.setFeature({3, 0x12, 0x34, 0x56});
    EXPECT_EQ(version(VERSION_TYPE_BASE, 9), std::pair(0, std::wstring(L"1.2.3")));
    EXPECT_EQ(version(VERSION_TYPE_REMOTE, 9), failure(DM_RESULT_DATA_NOT_AVAILABLE, 9));
    EXPECT_EQ(version(VERSION_TYPE_TUNING, 9), failure(DM_RESULT_NOT_SUPPORTED, 9));

    command.setRemoteVersion(L"4.5");
    command.setHeadsetID(static_cast<HeadsetType>(255));
    HeadsetType type = HEADSET_TYPE_UNKNOWN;
    EXPECT_EQ(version(VERSION_TYPE_REMOTE, 9), std::pair(0, std::wstring(L"4.5")));
    EXPECT_EQ(command.getHeadsetType(type), DM_RESULT_DATA_NOT_AVAILABLE);
    EXPECT_EQ(type, 255);
    wchar_t text[4] = L"";
    uint32_t length = 3;
    EXPECT_EQ(command.getRemoteVersion(text, length), DM_RESULT_ILLEGAL_ARGUMENT);
    EXPECT_EQ(length, 3u);
    length = 4;
    EXPECT_EQ(command.getRemoteVersion(text, length), DM_RESULT_SUCCESS);
    EXPECT_EQ(std::wstring(text), L"4.5");

    // A request forgets what the device told before.
    EXPECT_EQ(command.sendVersionRequest(), DM_RESULT_SUCCESS);
    EXPECT_EQ(version(VERSION_TYPE_REMOTE, 9), failure(DM_RESULT_DATA_NOT_AVAILABLE, 9));
}

TEST(HostCommand, aMuteButtonIsNoVersion) {
    VirtualDevice::Description description = VirtualDevice::standard();
    description.versionNumber = 0x0123;
    description.descriptor =
        B(0xFFA0, 3)
            .buttons(B::Input, 1, {0xB7})
            .buttons(B::Feature, 7, {0x09, 0x17, 0x18, 0x1E, 0x20, 0x2A, 0xDE, 0xA1, 0x22})
            .build();
    Headset headset(description);
    headset.unit.setFeature({7, 1, 0});
    wchar_t text[8] = L"";
    EXPECT_EQ(headset.command().getVersion(VERSION_TYPE_BASE, text, 8), DM_RESULT_SUCCESS);
    EXPECT_STREQ(text, L"123");
}

TEST(HostCommand, featureBitsAreWaitedFor) {
    Headset headset(VirtualDevice::standard());
    Command& command = headset.command();
    const Platform::TimePoint start = Platform::now();
    EXPECT_FALSE(command.isSupported(FEATURE_TYPE_G616));
    EXPECT_GE(Platform::now() - start, 500ms);

    auto report = std::async(std::launch::async, [&] {
        Platform::sleepFor(100ms);
        command.setFeatureSupported(0x2);
    });
    EXPECT_TRUE(command.isSupported(FEATURE_TYPE_G616));
    EXPECT_FALSE(command.isSupported(FEATURE_TYPE_ANTI_STARTLE));
}

TEST(HostCommand, mocMuteChangesOnceASecond) {
    Headset headset(deviceWithCalls());
    Command& command = headset.command();
    headset.unit.setFeature({7, 0});

    EXPECT_EQ(command.setMOCMute(true), DM_RESULT_SUCCESS);
    EXPECT_TRUE(headset.unit.written().empty()) << "within a second of its making";
    Platform::sleepFor(1100ms);
    EXPECT_EQ(command.setMOCMute(true), DM_RESULT_SUCCESS);
    EXPECT_EQ(written(headset.unit), (Reports{{7, 1}, {2, 0x20}, {2, 0}}));
    EXPECT_EQ(command.setMOCMute(false), DM_RESULT_SUCCESS);
    EXPECT_EQ(headset.unit.written().size(), 3u);
}

TEST(HostCommand, hookIsLeftToDevicesThatHandleItThemselves) {
    Headset headset(deviceWithCalls());
    Command& command = headset.command();
    headset.unit.setFeature({7, 0x20}); // the device's own hook
    EXPECT_EQ(command.Hook(true), DM_RESULT_NOT_SUPPORTED);
    EXPECT_EQ(written(headset.unit), (Reports{{7, 0x22}}));
    headset.unit.forget();
    EXPECT_EQ(command.ForceHook(true), DM_RESULT_SUCCESS);
    EXPECT_EQ(written(headset.unit), (Reports{{7, 0x22}, {2, 0x10}, {2, 0}}));
}

TEST(HostCommand, callStatesAndLines) {
    Headset headset(deviceWithCalls());
    Command& command = headset.command();
    headset.unit.setFeature({7, 0x1A}); // hook, speaker, on-line
    EXPECT_EQ(command.getMOCStates(), 0x1A);
    EXPECT_TRUE(command.getMOCOnLine());
    EXPECT_FALSE(command.getMOCRing());

    bool held = true;
    EXPECT_EQ(command.hold(LINE_TYPE_VOIP, true), DM_RESULT_SUCCESS);
    EXPECT_TRUE(headset.unit.waitForFeature({7, 0x9A}));
    EXPECT_EQ(command.getHoldState(LINE_TYPE_PSTN, held), DM_RESULT_NOT_SUPPORTED);
    EXPECT_FALSE(held);
    EXPECT_EQ(command.CallRedial(), DM_RESULT_NOT_SUPPORTED);

    AudioLinkState link = AUDIO_LINK_STATE_LOST;
    headset.unit.setFeature({9, 6});
    EXPECT_EQ(command.getAudioLinkState(link), DM_RESULT_FAIL);
    EXPECT_EQ(link, AUDIO_LINK_STATE_IDLE);
    headset.unit.setFeature({9, 2});
    EXPECT_EQ(command.getAudioLinkState(link), DM_RESULT_SUCCESS);
    EXPECT_EQ(link, AUDIO_LINK_STATE_ESTABLISHED);

    HeadsetState state = HEADSET_STATE_UNKNOWN;
    headset.unit.setFeature({10, 1});
    EXPECT_EQ(command.getHeadsetState(state), DM_RESULT_SUCCESS);
    EXPECT_EQ(state, HEADSET_STATE_DON);
}

TEST(HostCommand, aWriteKeepsTheOneBeforeThatTheDeviceDoesNotShowYet) {
    const VirtualDevice::Report old{7, 0};
    Headset headset(deviceWithCalls(), [&](VirtualDevice& unit) {
        unit.setFeature(old);
        unit.whenWritten = [&](const auto& report) {
            if (report[0] == old[0]) unit.setFeature(old);
        };
    });
    Command& command = headset.command();
    EXPECT_EQ(command.hold(LINE_TYPE_VOIP, true), DM_RESULT_SUCCESS);
    EXPECT_EQ(command.setMOCHook(true), DM_RESULT_SUCCESS);
    EXPECT_EQ(command.hold(LINE_TYPE_VOIP, false), DM_RESULT_SUCCESS);
    headset.unit.setFeature({7, 0x20}); // a change of its own
    EXPECT_EQ(command.hold(LINE_TYPE_VOIP, true), DM_RESULT_SUCCESS);
    EXPECT_EQ(written(headset.unit), (Reports{{7, 0x80}, {7, 0x82}, {7, 0x02}, {7, 0xA0}}));
}

TEST(HostCommand, dockingIsReadFromTheInputReport) {
    Headset headset(deviceWithCalls());
    bool docked = false;
    for (const bool expected : {true, false}) {
        headset.unit.send({8, static_cast<uint8_t>(expected ? 0 : 1)});
        DMResult result = DM_RESULT_FAIL;
        for (int i = 0; i < 50 && (result != DM_RESULT_SUCCESS || docked != expected); ++i)
            result = headset.command().isHeadsetDocked(docked);
        EXPECT_EQ(result, DM_RESULT_SUCCESS);
        EXPECT_EQ(docked, expected);
    }
}

struct ProductDevice : NullDevice {
    explicit ProductDevice(int id) : product(id) {}
    int32_t getProductID() override { return product; }
    int32_t getVersionNumber() override { return 0x0A1B; }
    const int product;
};

TEST(HostCommand, someFeaturesGoByTheProduct) {
    // clang-format off
    const struct {
        int product;
        FeatureType feature;
        bool supported;
    } cases[] = {
        {0xAB11, FEATURE_TYPE_DONGLE,     true},
        {0xAB10, FEATURE_TYPE_DONGLE,     false},
        {0xC003, FEATURE_TYPE_DFU,        false},
        {0xC004, FEATURE_TYPE_DFU,        true},
        {0xAA19, FEATURE_TYPE_CORDED,     true},
        {-1,     FEATURE_TYPE_CORDED,     false},
        {0x0100, FEATURE_TYPE_BT_HEADSET, false}, // without attributes
        {0xAB11, FEATURE_TYPE_WEARABLE,   false},
    };
    // clang-format on
    for (const auto& each : cases) {
        ProductDevice device(each.product);
        const std::unique_ptr<BaseHostCommand, IDisposableDeleter> command(new BaseHostCommand(&device));
        EXPECT_EQ(command->isSupported(each.feature), each.supported) << std::hex << each.product;
    }
}

TEST(HostCommand, withoutAttributesNothingIsSent) {
    ProductDevice device(0x0ABC);
    const std::unique_ptr<BaseHostCommand, IDisposableDeleter> command(new BaseHostCommand(&device));
    const LogCapture log(LogLevelError);
    BatteryLevel level = BATTERY_LEVEL_FULL;
    bool on = true;
    EXPECT_EQ(command->getBatteryLevel(level), DM_RESULT_FAIL);
    EXPECT_EQ(level, BATTERY_LEVEL_EMPTY);
    EXPECT_EQ(command->SetHeadsetMute(true), DM_RESULT_NOT_SUPPORTED);
    EXPECT_EQ(command->setRing(true), DM_RESULT_NOT_SUPPORTED);
    EXPECT_EQ(command->getDeskrestEnabled(on), DM_RESULT_FAIL);
    ASSERT_GE(log.count("DeviceAttributes are not initialized"), 2);
    // Compilers differ in the blank before the ampersand.
    EXPECT_THAT(log.lines()[0].origin,
                testing::MatchesRegex(
                    R"(virtual DMResult BaseHostCommand::getBatteryLevel\(BatteryLevel ?&\) const)"));
}

TEST(HostCommand, theQueryHandsOutWhatTheObjectImplements) {
    ProductDevice device(0x3001);
    const std::unique_ptr<IHostCommandDisposable, IDisposableDeleter> base(new BaseHostCommand(&device));
    const std::unique_ptr<IHostCommandDisposable, IDisposableDeleter> video(
        new VideoBaseHostCommand(&device));
    IHostCommandExt* extension = nullptr;
    IATDCommand* phone = reinterpret_cast<IATDCommand*>(&device);
    EXPECT_TRUE(base->getQuery()->query(&extension));
    EXPECT_EQ(extension, dynamic_cast<IHostCommandExt*>(base.get()));
    EXPECT_FALSE(base->getQuery()->query(&phone));
    EXPECT_EQ(phone, nullptr);
    EXPECT_FALSE(video->getQuery()->query(&extension));
    IHostCommand* command = nullptr;
    EXPECT_TRUE(video->getQuery()->query(&command));
    EXPECT_EQ(command, video.get());
    EXPECT_TRUE(video->isSupported(FEATURE_TYPE_NO_CALL_CONTROL));
    EXPECT_EQ(video->registerCommand(REGISTRATION_SIGNON), DM_RESULT_NOT_SUPPORTED);
    wchar_t version[4] = L"";
    EXPECT_EQ(video->getVersion(VERSION_TYPE_BASE, version, 4), DM_RESULT_SUCCESS);
    EXPECT_STREQ(version, L"A1B");
    EXPECT_EQ(video->getVersion(VERSION_TYPE_USB, version, 3), DM_RESULT_BUFFER_TOO_SMALL);
    EXPECT_EQ(video->getVersion(VERSION_TYPE_REMOTE, version, 4), DM_RESULT_NOT_SUPPORTED);
}

TEST(HostCommand, callerIdsStayValidWhenTheNextOneComes) {
    ProductDevice device(0x0ABC);
    const std::unique_ptr<Command, IDisposableDeleter> command(new Command(&device));
    EXPECT_STREQ(command->callerId(), L"");
    command->setCallerId(L"a caller whose number is too long for a short text");
    const wchar_t* const first = command->callerId();
    command->setCallerId(L"another caller with an equally long number, or longer");
    command->setCallerId(nullptr);
    EXPECT_STREQ(first, L"a caller whose number is too long for a short text");
    EXPECT_STREQ(command->callerId(), L"another caller with an equally long number, or longer");
}

TEST(HostCommand, mobileNumbers) {
    ProductDevice device(0x0ABC);
    const std::unique_ptr<Command, IDisposableDeleter> command(new Command(&device));
    for (const wchar_t* valid : {L"+49", L"#12#", L"0123456789"})
        EXPECT_TRUE(command->isMobileNumberValid(valid)) << valid;
    for (const wchar_t* invalid : {L"", L"1", L"+", L"12a", L"1+2", L"++1"})
        EXPECT_FALSE(command->isMobileNumberValid(invalid)) << invalid;
}

} // namespace
