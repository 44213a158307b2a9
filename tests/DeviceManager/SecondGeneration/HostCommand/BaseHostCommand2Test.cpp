// labels: threads
#include "DeviceManager/SecondGeneration/HostCommand/BaseHostCommand2.h"
#include "Api/Devices/IConnectedDevice.h"
#include "Api/Devices/IDeviceExt.h"
#include "DeviceManager/Model/Device.h"
#include "DeviceManager/Model/DeviceAttributes.h"
#include "DeviceManager/SecondGeneration/Session/WQController.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/ManagedDevices.h"
#include "tests/Support/VirtualWqDevice.h"

#include <gtest/gtest.h>

#include <functional>
#include <future>
#include <optional>
#include <stdexcept>
#include <tuple>
#include <utility>

using namespace VirtualWq;

namespace {

using Host = BaseHostCommand2;
using Port = SecondGenerationPort;
using Values = std::vector<uint16_t>;
using Read = std::pair<DMResult, int>;

constexpr DMResult kOk = DM_RESULT_SUCCESS;
constexpr DMResult kFail = DM_RESULT_FAIL;
constexpr DMResult kUnsupported = DM_RESULT_NOT_SUPPORTED;
/// What an output holds before the call. A bool holds true.
constexpr int kKept = 9;
constexpr uint16_t kMinusOne = 0xFFFF;

/// A device object with a host command and no other handler, so that only the test talks to the device. It
/// passes WQ packets on as the decoder does.
class User : private IDeviceCallback {
public:
    User(VirtualWqDevice& unit, DeviceManager* manager) {
        HIDAL_Device* handle = nullptr;
        if (!eventually([&] { return (handle = hidal_open(unit.path().c_str())) != nullptr; }))
            throw std::runtime_error("the device has not come");
        HID_Info ids{};
        ids.VersionNumber = 0x0305;
        auto* const device = new Device(handle, ids, {}, manager);
        m_device.reset(device);
        device->setDeviceAttributes(new DeviceAttributes(handle));
        host = new Host(device);
        device->setHostCommand({host, IDisposableDeleter()});
        device->registerCallback(this);
        device->attach();
    }

    Host* host = nullptr;

private:
    void onDataReceived(const ReportDataEventArgs& report) override {
        const WQSession::ReportScope scope;
        if (report.data[0] == Port::Versions) host->setBaseVersion(L"305");
        if (report.data[0] != Port::Wq) return;
        m_joined.insert(m_joined.end(), report.data + 3, report.data + report.length);
        if (report.data[1] != report.data[2]) return;
        const Bytes packet = std::exchange(m_joined, {});
        host->setData(CUSTOM_DATA_WQ_RECEIVED, packet.data(), static_cast<int32_t>(packet.size()));
    }

    Bytes m_joined;
    std::unique_ptr<IDevice, IDisposableDeleter> m_device;
};

class BaseHostCommand2Test : public testing::Test {
protected:
    /// The controller takes an arrival for the end of the session, so it must hear of it before the test
    /// does.
    BaseHostCommand2Test() {
        WQController::of(m_devices.manager);
        m_devices.manager->registerCallback(&m_arrivals);
    }

    void plug(Model model) {
        m_unit.emplace(std::move(model));
        m_unit->plug();
        m_arrivals.arrivals(++m_plugged);
        m_user.emplace(unit(), m_devices.manager);
    }

    Host& start(Model model) {
        plug(std::move(model));
        EXPECT_TRUE(eventually([this] { return host().wqSettings().InitDevice() == kOk; }));
        unit().forget();
        return host();
    }
    Host& host() { return *m_user->host; }
    VirtualWqDevice& unit() { return *m_unit; }

    template <typename Type>
    Read read(DMResult (Host::*getter)(Type&) const) {
        auto value = static_cast<Type>(kKept);
        const DMResult result = (host().*getter)(value);
        return {result, static_cast<int>(value)};
    }

    std::wstring version(VersionType type, uint32_t room = 32) {
        std::vector<wchar_t> text(room);
        const DMResult result = host().getVersion(type, text.data(), room);
        return result == kOk ? text.data() : L"result " + std::to_wstring(result);
    }

    ArrivalRecorder m_arrivals;
    size_t m_plugged = 0;
    ManagedDevices m_devices{1};
    std::optional<VirtualWqDevice> m_unit;
    std::optional<User> m_user;
};

template <typename Type, typename... Types>
auto call(DMResult (Host::*operation)(Type, Types...), auto first, auto... rest) {
    return
        [=](Host& host) { return (host.*operation)(static_cast<Type>(first), static_cast<Types>(rest)...); };
}

} // namespace

TEST_F(BaseHostCommand2Test, SigningOnSetsUpTheDisplayAndAsksForTheVersions) {
    Host& host = start(Model::display());
    EXPECT_EQ(host.registerCommand(REGISTRATION_EXSIGNCM), kOk);
    EXPECT_TRUE(host.isExclusive());
    EXPECT_EQ(unit().outputs(0x31), Values{2});
    EXPECT_TRUE(unit().hid().feature(0xC9) && unit().hid().feature(0xCE));
    EXPECT_EQ(unit().outputs(0xF2), (Values{1, 0}));

    EXPECT_EQ(host.setHeadsetMute(true), kOk);
    EXPECT_EQ(host.registerCommand(REGISTRATION_SIGNOFF), kOk);
    EXPECT_EQ(unit().outputs(0x8F), (Values{1, kMinusOne})) << "no later report repeats the sign-on";
    EXPECT_EQ(host.setRing(true), kFail);
    EXPECT_EQ(host.registerCommand(REGISTRATION_ATTACH), kOk);
    EXPECT_EQ(host.setRing(true), kOk);
    EXPECT_EQ(host.registerCommand(REGISTRATION_CALLMANAGER), kFail);
}

TEST_F(BaseHostCommand2Test, AnotherUserOfTheDeviceDoesNotStopTheRing) {
    Host& host = start(Model::corded());
    const User other(unit(), m_devices.manager);
    ASSERT_EQ(host.setRing(true), kOk);
    EXPECT_EQ(other.host->registerCommand(REGISTRATION_ATTACH), kOk);
    EXPECT_EQ(other.host->registerCommand(REGISTRATION_DETACH), kOk);
    EXPECT_EQ(other.host->setVOIPCallActive(true), kOk);
    EXPECT_EQ(unit().outputs(0x9E), Values{1});
    EXPECT_EQ(unit().outputs(0xF2), (Values{1, 0}));
}

TEST_F(BaseHostCommand2Test, NoLaterReportRepeatsAReset) {
    Model model = Model::corded();
    model.outputButtons.insert(model.outputButtons.end(), {0x7F, 0x98});
    Host& host = start(model);
    EXPECT_EQ(host.restoreDefaultSettings(), kOk);

    unit().forget();
    unit().answerWith(HidSocketDevice::OutputReport, HidSocketDevice::Failed);
    EXPECT_NE(host.corruptDevice(), kOk);
    EXPECT_NE(host.setVOIPCallActive(true), kOk);
    EXPECT_FALSE(host.checkCallActive());
    EXPECT_EQ(unit().written().size(), 2u) << "a failed press is not released";

    unit().answerWith(HidSocketDevice::OutputReport, HidSocketDevice::Done);
    EXPECT_EQ(host.setRing(true), kOk);
    EXPECT_FALSE(unit().hid().isOutputOn(0x7F) || unit().hid().isOutputOn(0x98));
}

TEST_F(BaseHostCommand2Test, WritesUsagesInTheDevicesCoding) {
    struct Case {
        std::function<DMResult(Host&)> call;
        uint8_t usage;
        uint16_t written;
    };
    // clang-format off
    const Case cases[] = {
        {call(&Host::setHeadsetMute, true),                                       0xB5, 2},
        {call(&Host::Hook, false),                                                0xD2, 2},
        {call(&Host::hold, LINE_TYPE_MOBILE, true),                               0x26, 1},
        {call(&Host::setActiveLink, LINE_TYPE_MOBILE, true),                      0x46, 1},
        {call(&Host::setInterfaceMixing, LINE_TYPE_MOBILE, LINE_TYPE_VOIP, true), 0x7A, 1},
        {call(&Host::setInterfaceMixing, LINE_TYPE_PSTN, LINE_TYPE_MOBILE, 0),    0x7B, 2},
        {call(&Host::SendDTMFKey, 25),                                            0x9C, 17},
        {call(&Host::setVOIPRing, DEVICE_RING_TONE_TYPE_3),                       0xE4, 3},
        {call(&Host::setPSTNBandwidth, AUDIO_BANDWIDTH_WIDE_BAND),                0x58, 2},
        {call(&Host::setDialTone, false),                                         0xE2, 2},
        {call<MuteTone>(&Host::setMuteTone, MUTE_TONE_VOICE),                     0x4E, 3},
        {call<eDeviceRingTone>(&Host::setMuteTone, DEVICE_RING_TONE_TYPE_1),      0xE6, 1},
        {call(&Host::setMuteReminderInterval, 0),                                 0x4F, 31},
        {call(&Host::setVolumeControlOrientation, 4),                             0x56, 1},
        {call(&Host::setG616Enabled, true),                                       0xAA, 0xA7},
        {call(&Host::setAntiStartleEnabled, false),                               0xAA, 0xA4},
        {call(&Host::setAudioLimit, AUDIO_LIMIT_EIGHTY),                          0xAA, 0xA9},
        {call(&Host::setTWAPeriod, TWA_PERIOD_SIX_HOURS),                         0xAA, 0xB5},
    };
    // clang-format on
    Model model = Model::bare();
    model.featureValues = {{0xAA, 0x25}, {0xA1, 0x0F}};
    for (const Case& one : cases)
        if (model.outputValues.back() != one.usage) model.outputValues.push_back(one.usage);
    model.outputValues.push_back(0xA8);
    start(model);

    for (const Case& one : cases) {
        unit().forget();
        EXPECT_EQ(one.call(host()), kOk) << int(one.usage);
        EXPECT_EQ(unit().outputs(one.usage), Values{one.written}) << int(one.usage);
    }

    unit().forget();
    EXPECT_EQ(host().setVOIPToneControl(TONE_LEVEL_MAX_BASS), DM_RESULT_NOT_IMPLEMENTED);
    EXPECT_EQ(host().setAudioLimit(static_cast<AudioLimit>(4)), DM_RESULT_ILLEGAL_ARGUMENT);
    unit().answerWith(HidSocketDevice::GetFeature, HidSocketDevice::Failed);
    EXPECT_NE(host().setTWAPeriod(TWA_PERIOD_TWO_HOURS), kOk);
    EXPECT_TRUE(unit().written().empty());
}

TEST_F(BaseHostCommand2Test, ReadsUsagesInTheDevicesCoding) {
    Model model = Model::bare();
    // clang-format off
    model.featureValues = {
        {0xB5, 3},
        {0x81, 5},
        {0xA5, 6},
        {0x80, 9},
        {0xE4, 2},
        {0xA8, 1},
        {0xE2, 2},
        {0x4E, 0},
        {0x4F, 31},
        {0xC1, 9},
        {0xAA, 0x65},
        {0xA1, 0x0D},
        {0x52, 2},
        {0xE0, 2},
    };
    model.featureButtons = {
        {0xD0, true},
        {0x69, false},
        {0x56, true},
        {0x4D, false},
        {0x68, false},
    };
    // clang-format on
    start(model);
    for (const auto& [usage, value] : model.featureValues) // plugging in has reset those of a call
        unit().hid().setFeature(usage, value);

    EXPECT_EQ(read(&Host::getMute), Read(kOk, true));
    EXPECT_EQ(read(&Host::getHeadsetsInConference), Read(kOk, 0));
    EXPECT_EQ(read(&Host::getAudioLinkState), Read(kFail, 0));
    EXPECT_EQ(read(&Host::getBatteryLevel), Read(kOk, 5));
    EXPECT_EQ(read(&Host::isHeadsetDocked), Read(kOk, false));
    EXPECT_EQ(read(&Host::getVOIPRing), Read(kOk, DEVICE_RING_TONE_TYPE_2));
    EXPECT_EQ(read(&Host::getVOIPToneControl), Read(DM_RESULT_NOT_IMPLEMENTED, TONE_LEVEL_NO_BOOST));
    EXPECT_EQ(read(&Host::getDialTone), Read(kOk, false));
    EXPECT_EQ(read(&Host::getAudioSensing), Read(kOk, true));
    EXPECT_EQ(read<MuteTone>(&Host::getMuteTone), Read(kOk, kKept));
    EXPECT_EQ(read(&Host::getMuteReminderInterval), Read(kOk, 0));
    EXPECT_EQ(read(&Host::getVolumeTone), Read(kOk, VOLUME_TONE_MIN_MAX_ONLY));
    EXPECT_EQ(read(&Host::getVolumeControlOrientation),
              Read(kOk, VOLUME_CONTROL_ORIENTATION_LEFTRIGHT_SWAPPED));
    EXPECT_EQ(read(&Host::getAudioLimit), Read(kOk, AUDIO_LIMIT_EIGHTY_FIVE));
    EXPECT_EQ(read(&Host::getG616Enabled).first, kUnsupported);
    EXPECT_EQ(read(&Host::getTWAPeriod), Read(kFail, TWA_PERIOD_EIGHT_HOURS));

    bool active = true;
    EXPECT_EQ(host().isLineActive(LINE_TYPE_PSTN, active), kOk);
    EXPECT_FALSE(active);
    unit().hid().setFeature(0x4D, 1);
    EXPECT_EQ(host().isLineActive(LINE_TYPE_PSTN, active), kOk);
    EXPECT_TRUE(active);

    unit().answerWith(HidSocketDevice::GetFeature, HidSocketDevice::Failed);
    EXPECT_EQ(read(&Host::getSCOTone), Read(kFail, true));
    EXPECT_EQ(read(&Host::getVOIPRing), Read(kFail, DEVICE_RING_TONE_TYPE_1));
    EXPECT_TRUE(unit().packets().empty());
}

TEST_F(BaseHostCommand2Test, SisterOperationsDifferWithoutTheirUsage) {
    Host& host = start(Model::bare());
    bool on = false;
    EXPECT_EQ(host.setRing(true), DM_RESULT_NOT_FOUND);
    EXPECT_EQ(host.Flash(), kFail);
    EXPECT_EQ(host.Reject(), kFail);
    EXPECT_EQ(host.CallRedial(), kUnsupported);
    EXPECT_EQ(host.sendOCMuteSwitch(), kOk);
    EXPECT_EQ(host.isLineConnected(LINE_TYPE_MOBILE, on), DM_RESULT_ILLEGAL_ARGUMENT);
    EXPECT_EQ(host.setVOIPSoftMute(true), kFail);
    EXPECT_EQ(read(&Host::getDECTDensity), Read(kUnsupported, kKept));
    EXPECT_EQ(read(&Host::getPhoneLine), Read(kUnsupported, kUnknownLine));
    EXPECT_TRUE(unit().written().empty());
}

TEST_F(BaseHostCommand2Test, WithoutTheUsageASettingGoesOverWQ) {
    Host& host = start(Model::base());
    EXPECT_EQ(host.setDialTone(false), kOk);
    EXPECT_EQ(unit().packets(), std::vector<std::string>{"10 07 00 00 00 05 0A 32 00"});
    EXPECT_EQ(read(&Host::getDialTone), Read(kOk, false));
    EXPECT_EQ(host.setVOIPBandwidth(AUDIO_BANDWIDTH_UNKNOWN), kOk);
    EXPECT_EQ(read(&Host::getVOIPBandwidth), Read(kOk, AUDIO_BANDWIDTH_NARROW_BAND));
    EXPECT_EQ(host.setG616Enabled(true), kOk);
    EXPECT_EQ(read(&Host::getG616Enabled), Read(kOk, true));

    EXPECT_TRUE(host.isSupported(FEATURE_TYPE_MULTIPLE_INTERFACE_SUPPORT));
    EXPECT_FALSE(host.isSupported(FEATURE_TYPE_CORDED));
    EXPECT_FALSE(host.isSupported(FEATURE_TYPE_NO_CALL_CONTROL));
}

TEST_F(BaseHostCommand2Test, WhatADeviceHasIsKnownBeforeAnybodySignsOn) {
    plug(Model::bare({.settings = {{0x0A1A, {}}}}));
    EXPECT_TRUE(eventually([this] { return host().isSupported(FEATURE_TYPE_BATTERY_LEVEL); }));
    EXPECT_FALSE(host().isSupported(FEATURE_TYPE_G616));
}

TEST_F(BaseHostCommand2Test, SomeProductsHaveNoVoiceActivatedMuteAlert) {
    Host& host = start(Model::corded());
    EXPECT_EQ(host.setMuteAlert(MUTE_ALERT_VOICE_AUDIBLE), kOk);
    EXPECT_EQ(unit().wq().value(0x040A), (Bytes{2, 2}));
    unit().wq().setValue(0x0A02, u16(0xAF05));
    EXPECT_EQ(host.setMuteAlert(MUTE_ALERT_VOICE_VISIBLE), kUnsupported);
    EXPECT_EQ(read(&Host::getMuteAlert), Read(kOk, MUTE_ALERT_VOICE_AUDIBLE));
}

TEST_F(BaseHostCommand2Test, VersionsComeFromTheirSources) {
    Model model = Model::base();
    model.versionValues[0x49] = 0x040C;
    Host& host = start(model);
    host.setBaseVersion(L"17");
    for (const wchar_t* const unknown : {L"", L"ffff"}) {
        host.setVoicePromptLanguage(unknown);
        EXPECT_EQ(read(&Host::getLanguage), Read(DM_RESULT_DATA_NOT_AVAILABLE, kKept));
    }
    host.setVoicePromptLanguage(L"40c");
    EXPECT_EQ(version(VERSION_TYPE_USB), L"305");
    EXPECT_EQ(version(VERSION_TYPE_USB, 3), L"result 1");
    EXPECT_EQ(version(VERSION_TYPE_BASE), L"17");
    EXPECT_EQ(version(VERSION_TYPE_BASE, 2), L"result 2");
    EXPECT_EQ(version(VERSION_TYPE_BLUETOOTH), L"0");
    EXPECT_EQ(version(Host::VERSION_TYPE_BOOTLOADER), L"12");
    EXPECT_EQ(version(Host::VERSION_TYPE_SET_ID), L"1.0.131.2");
    EXPECT_EQ(version(static_cast<VersionType>(10)), L"result 5");
    EXPECT_EQ(read(&Host::getLanguage), Read(kOk, 0x040C));

    host.setCallerId(L"5551234");
    const wchar_t* const first = host.getCallerId();
    host.setCallerId(L"5556789");
    EXPECT_STREQ(first, L"5551234");
}

TEST_F(BaseHostCommand2Test, TheTuningVersionIsCachedUntilTheFilesChange) {
    Host& host = start(Model::base());
    unit().wq().addHook([this](const Packet&) -> std::optional<WqResponder::Packets> {
        unit().hid().sendVersions();
        return {};
    });
    EXPECT_EQ(version(VERSION_TYPE_TUNING), L"3.12.0");
    unit().forget();
    EXPECT_EQ(version(VERSION_TYPE_TUNING), L"3.12.0");
    EXPECT_TRUE(unit().packets().empty());

    uint8_t request[] = {13, 0, 0, 0, 0, 0, 7, 0, 0, 0, 20, 0}, answer[8]; // adds a file of version 7
    uint32_t length = sizeof answer;
    EXPECT_EQ(host.setDspTuningCommand(request, sizeof request, answer, length, 5000), kOk);
    unit().forget();
    EXPECT_EQ(version(VERSION_TYPE_TUNING), L"3.12.0.7");
    EXPECT_EQ(unit().packets().size(), 6u);
}

TEST_F(BaseHostCommand2Test, AnEndlessTuningDirectoryEndsAndIsNotCached) {
    start(Model::base());
    unit().wq().addHook([](const Packet& request) -> std::optional<WqResponder::Packets> {
        const Bytes tuning = request.arguments();
        if (tuning.at(2) == 0x0B)
            return {{WqResponder::success(request, byteArray(Bytes{0x0B, 0, 0xFE, 0xFF}))}};
        if (tuning.at(2) != 0x0C || tuning.at(4) < 2) return {};
        return {{WqResponder::success(request, byteArray(Bytes{0x0C, 0, 1}))}};
    });
    EXPECT_EQ(version(VERSION_TYPE_TUNING), L"3.12");
    EXPECT_EQ(version(VERSION_TYPE_TUNING), L"3.12");
    EXPECT_EQ(unit().packets().size(), 2 * (2 + 2 + 3u));
}

TEST_F(BaseHostCommand2Test, TheHeadsetsBuildCodeComesOverThePipe) {
    Host& host = start(Model::base());
    uint8_t code[20] = {};
    int32_t length = 10;
    EXPECT_EQ(host.getProductBuildCode(DEVICE_TYPE_HEADSET, code, length), DM_RESULT_BUFFER_TOO_SMALL);
    length = sizeof code;
    EXPECT_EQ(host.getProductBuildCode(DEVICE_TYPE_HEADSET, code, length), DM_RESULT_DATA_NOT_AVAILABLE);
    EXPECT_TRUE(unit().waitForReport({Port::Pipe, 0xDE, 0x0A, 0x19, 0}));

    const uint8_t answer[16] = "2417";
    host.persistSerialNumber(SERIAL_NUMBER_HEADSET_BUILD_CODE, answer);
    unit().forget();
    EXPECT_EQ(host.getProductBuildCode(DEVICE_TYPE_HEADSET, code, length), kOk);
    EXPECT_EQ(Bytes(code, code + length), Bytes(answer, answer + 16));
    EXPECT_TRUE(unit().written().empty());
}

TEST_F(BaseHostCommand2Test, DataGoesOutInWholeReports) {
    Host& host = start(Model::display());
    const Bytes data(65, 0x41);
    const struct {
        CustomData kind;
        int32_t length;
        DMResult result;
        Bytes start; ///< empty when nothing is sent
    } cases[] = {
        // clang-format off
        {CUSTOM_DATA_PASSWORD,              2,  kOk,                        {Port::Pipe, 0x10, 2, 0x41, 0x41, 0}},
        {CUSTOM_DATA_PASSWORD,              62, kFail,                      {}},
        {CUSTOM_DATA_PASSWORD,              -1, DM_RESULT_ILLEGAL_ARGUMENT, {}},
        {CUSTOM_DATA_HEADSET_SERIAL_NUMBER, 1,  kOk,                        {Port::Pipe, 'S', 0x41, 0}},
        {CUSTOM_DATA_BASE_SERIAL_NUMBER,    17, kFail,                      {}},
        {CUSTOM_DATA_HID_PIPE,              63, kOk,                        {Port::Pipe, 0x41}},
        {CUSTOM_DATA_HID_PIPE,              64, DM_RESULT_BUFFER_TOO_SMALL, {}},
        {CUSTOM_DATA_RAW_WRITE,             65, kFail,                      {}},
        {CUSTOM_DATA_CUSTOM_PULSE,          1,  kFail,                      {}},
        // clang-format on
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(&one - cases);
        unit().forget();
        EXPECT_EQ(host.setData(one.kind, data.data(), one.length), one.result);
        EXPECT_TRUE(one.start.empty() ? unit().written().empty() : unit().waitForReport(one.start));
    }
}

TEST_F(BaseHostCommand2Test, OnlyLockableSettingsAreLockedAndTheirReadKeepsItBusy) {
    Host& host = start(Model::base());
    const uint16_t ids[] = {0x0F0C, 0x1234, 0x0F0A, 0x0F0E};
    EXPECT_EQ(host.setData(CUSTOM_DATA_FEATURE_LOCK, reinterpret_cast<const uint8_t*>(ids), 7), kOk);
    EXPECT_EQ(unit().wq().value(0x0F12), wordArray({0x0F0C, 0x0F0A}));
    EXPECT_EQ(host.setData(CUSTOM_DATA_FEATURE_LOCK, nullptr, 0), kOk);
    EXPECT_EQ(unit().wq().value(0x0F12), wordArray({}));

    unit().wq().addFault({.effect = Fault::Hold, .id = 0x0F12});
    EXPECT_EQ(host.getData(CUSTOM_DATA_FEATURE_LOCK), kOk);
    ASSERT_TRUE(unit().waitForPacket("10 06 00 00 00 02 0F 12"));
    int busy = 0;
    EXPECT_EQ(host.getOption(COMMAND_OPTION_BUSY, &busy, 0, nullptr), kOk);
    EXPECT_EQ(busy, 1);
    EXPECT_EQ(host.setRing(true), kOk) << "a call does not wait for the exchange";
    EXPECT_TRUE(host.wqSettings().DeviceWaitingforWQResponse());
    unit().wq().clearFaults();
    unit().wq().release();
    EXPECT_TRUE(eventually([&] { return !host.wqSettings().DeviceWaitingforWQResponse(); }));
}

TEST_F(BaseHostCommand2Test, ThePhonesRecordIsFreeWhileItsCommandWaits) {
    Host& host = start(Model::base());
    EXPECT_EQ(host.GetMobileCallStatus(), kUnsupported);
    const auto phone = std::make_shared<WQConnectedDeviceData>();
    phone->address = std::make_shared<WQType1Address>(Bytes{0x23, 0, 0, 0});
    phone->commands = {0x0E04};
    host.SetMobilePhoneDevice(phone);

    unit().wq().addFault({.effect = Fault::Hold, .id = 0x0E04});
    auto answered = std::async(std::launch::async, [&] { return host.AnswerMobileCall(); });
    ASSERT_TRUE(unit().waitForPacket("10 06 23 00 00 05 0E 04"));
    host.ClearMobilePhoneDevice(std::make_shared<WQType1Address>(Bytes{0x10, 0, 0, 0}));
    EXPECT_TRUE(host.isMobileWQAddress(phone->address));
    host.ClearMobilePhoneDevice(WQSession::rootAddress());
    EXPECT_FALSE(host.isMobileWQAddress(phone->address));
    unit().wq().clearFaults();
    unit().wq().release();
    EXPECT_EQ(answered.get(), kOk);

    for (const wchar_t* valid : {L"+4930", L"*#1"})
        EXPECT_TRUE(host.isMobileNumberValid(valid)) << valid;
    for (const wchar_t* invalid : {L"", L"1", L"12a", L"1+2"})
        EXPECT_FALSE(host.isMobileNumberValid(invalid)) << invalid;
}

TEST_F(BaseHostCommand2Test, TheHeadsetBehindTheBaseAnswersForItself) {
    Host& host = start(Model::base());
    ASSERT_EQ(host.registerCommand(REGISTRATION_ATTACH), kOk);
    IConnectedDevice* headset = nullptr;
    unit().wq().setPresent(kHeadsetAddress, false);
    EXPECT_EQ(host.getConnectedHeadset(&headset), DM_RESULT_DATA_NOT_AVAILABLE);
    EXPECT_EQ(version(VERSION_TYPE_REMOTE), L"0");
    EXPECT_EQ(host.enableProximity(true), kUnsupported);

    unit().wq().setPresent(kHeadsetAddress, true);
    EXPECT_EQ(version(VERSION_TYPE_REMOTE), L"214");
    EXPECT_EQ(read(&Host::getHeadsetState), Read(kOk, HEADSET_STATE_DOFF));
    uint8_t serial[16] = {};
    EXPECT_EQ(host.getSerialNumber(DEVICE_TYPE_HEADSET, serial, sizeof serial), kOk);
    EXPECT_EQ(std::string(serial, serial + 16), "VIRTUALHEADSET02");

    ASSERT_EQ(host.getConnectedHeadset(&headset), kOk);
    EXPECT_EQ(host.setOption(COMMAND_OPTION_REMOVE_CONNECTED_DEVICES, 0), kOk);
    EXPECT_FALSE(headset->IsConnected()) << "a released child may still be asked";
}

TEST_F(BaseHostCommand2Test, ThePortsInUseAreAnnouncedToTheExtension) {
    struct Listener : IConnectedDeviceCallback {
        void onConnected(IConnectedDeviceAddress* const& address) override {
            if (address->fromEnumeration())
                port = dynamic_cast<IConnectedDeviceExternalAddress&>(*address).getUpStreamPort();
        }
        void onDisconnected(IConnectedDeviceAddress* const&) override {}
        void onHeadsetStateChanged(const HeadsetStateEventArgs&) override {}
        void onBaseEventReceived(const BaseEventArgs&) override {}
        void onBatteryLevelChanged(const BatteryLevelEventArgs&) override {}
        void onConnectedDeviceSettingsChanged(const ConnectedDeviceSettingsChangedEventArgs&) override {}
        std::atomic<int> port = 0;
    } listener;
    Host& host = start(Model::base());
    int count = 0;
    EXPECT_EQ(host.getOption(COMMAND_OPTION_CONNECTED_DEVICES, &count, 0, nullptr), kOk);
    EXPECT_EQ(count, 1);

    host.extension()->registerCallback(&listener);
    EXPECT_EQ(host.setOption(COMMAND_OPTION_CONNECTED_DEVICES, 0), kOk);
    EXPECT_TRUE(eventually([&] { return listener.port == 2; }));
    host.extension()->unregisterCallback(&listener);
}

TEST(BaseHostCommand2DateTest, ADateIsPackedAsItsDigits) {
    time_t midnight = 0;
    Host::MDYtoTime_t(midnight, 0x3033, 0x3035, 0x32303231);
    std::tm local = {};
    localtime_r(&midnight, &local);
    EXPECT_EQ(std::tuple(local.tm_year, local.tm_mon, local.tm_mday), std::tuple(121, 2, 5));

    uint16_t month = 0, day = 0;
    uint32_t year = 0;
    Host::time_tToMDY(midnight, &month, &day, &year);
    EXPECT_EQ(std::tuple(month, day, year), std::tuple(0x3033, 0x3035, 0x32303231u));
}
