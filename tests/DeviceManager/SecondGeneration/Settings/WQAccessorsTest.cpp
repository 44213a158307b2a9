#include "DeviceManager/Model/Device.h"
#include "DeviceManager/Model/DeviceAttributes.h"
#include "DeviceManager/SecondGeneration/Session/WQController.h"
#include "DeviceManager/SecondGeneration/Settings/WQDeviceSettings.h"
#include "Protocols/WQEncoder/WQIdTables.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/ManagedDevices.h"
#include "tests/Support/VirtualWqDevice.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

using namespace VirtualWq;

namespace {

using Settings = WQDeviceSettings;
using Numbers = std::vector<int>;
/// Calls an accessor, and returns its result and then its outputs.
using Call = std::function<Numbers(Settings&)>;

constexpr int kOk = DM_RESULT_SUCCESS;
constexpr int kFail = DM_RESULT_FAIL;
constexpr int kTooSmall = DM_RESULT_BUFFER_TOO_SMALL;
constexpr int kIllegal = DM_RESULT_ILLEGAL_ARGUMENT;
constexpr int kUnsupported = DM_RESULT_NOT_SUPPORTED;
/// What every output holds before the call. A bool holds true.
constexpr int kKept = 9;
constexpr char kRefuse[] = "refuse";
constexpr uint8_t kBytes[] = {1, 2, 3};
constexpr uint16_t kLocks[] = {0x0F12, 0x0F02};

template <typename... Out>
Call get(DMResult (Settings::*getter)(Out&...) const) {
    return [=](Settings& settings) {
        return [&](Out... out) {
            return Numbers{(settings.*getter)(out...), static_cast<int>(out)...};
        }(static_cast<Out>(kKept)...);
    };
}

template <typename... Value>
Call set(DMResult (Settings::*setter)(Value...), auto... value) {
    return [=](Settings& settings) { return Numbers{(settings.*setter)(static_cast<Value>(value)...)}; };
}

/// Gives a buffer of two entries, and returns the count and both entries behind the result.
template <typename Entry, typename Count>
Call fill(DMResult (Settings::*getter)(Entry*, Count) const, int room) {
    return [=](Settings& settings) {
        Entry buffer[] = {kKept, kKept};
        std::remove_reference_t<Count> count = room;
        const DMResult result = (settings.*getter)(buffer, count);
        return Numbers{result, static_cast<int>(count), buffer[0], buffer[1]};
    };
}

Numbers batteryInfo(Settings& settings) {
    BTBatteryStatus status{};
    BTChargingStatus charging{};
    BatteryLevel level{};
    int minutes = 0, count = 0;
    const DMResult result = settings.getBatteryInfo(&status, &minutes, &charging, &level, nullptr, &count);
    return {result, status, minutes, charging, level, count};
}

Numbers signalConfiguration(Settings& settings) {
    SignalStrengthParams params;
    const DMResult result = settings.getSignalStrengthConfiguration(3, params);
    return {result, params.selector, params.enable, params.option4, params.byteValue2, params.wordValue};
}

Numbers signalStrength(Settings& settings) {
    uint8_t selector = 0, strength = 0;
    SignalStrengthType type{};
    const DMResult result = settings.getCurrentSignalStrengthEvents(4, selector, strength, type);
    return {result, selector, strength, type};
}

Numbers powerState(Settings& settings) {
    uint16_t state = 0;
    const DMResult result = settings.getDevicePowerState(5, state);
    return {result, state};
}

Numbers connections(Settings& settings) {
    uint8_t status[1] = {kKept}, ports[1] = {kKept}, last = 0;
    uint32_t statusLength = 1, portLength = 1;
    const DMResult result = settings.getConnectionStatus(status, statusLength, ports, portLength, last);
    return {result, static_cast<int>(statusLength), static_cast<int>(portLength), status[0], ports[0], last};
}

Call tune(uint32_t requestLength, uint32_t room) {
    return [=](Settings& settings) {
        uint8_t answer[3] = {};
        uint32_t length = room;
        const DMResult result = settings.setDspTuningCommand(kBytes, requestLength, answer, length, 5000);
        return Numbers{result, static_cast<int>(length), answer[2]};
    };
}

struct Exchange {
    std::string request; ///< the message type, the id and the elements
    std::string answer;  ///< the elements behind the id, or kRefuse
};

struct Case {
    Call call;
    std::vector<Exchange> exchanges;
    Numbers expected;
};

/// The device lists every id but the mobile line's own ring and volume, and the volume of all lines.
Node nearlyEverything() {
    const auto isListed = [](uint16_t id) { return id != 0x0F15 && id != 0x0F1D && id != 0x0F06; };
    Node node{.settings = {{0x0415, {1}}}};
    for (const uint16_t id : WQsettings_in)
        if (isListed(id)) node.settings.push_back({id, {}});
    std::ranges::copy_if(WQcommands_in, std::back_inserter(node.commands), isListed);
    return node;
}

class WQAccessorsTest : public testing::Test, private IDeviceCallback {
protected:
    WQAccessorsTest() {
        m_unit.wq().addHook([this](const Packet& request) -> std::optional<WqResponder::Packets> {
            if (request.type != GetSetting && request.type != PerformCommand) return std::nullopt;
            const std::lock_guard lock(m_mutex);
            const std::string answer =
                m_heard.size() < m_script.size() ? m_script[m_heard.size()].answer : "";
            m_heard.push_back(toHex(join({{request.type}, request.payload})));
            return {{answer == kRefuse ? WqResponder::refusal(request)
                                       : WqResponder::success(request, fromHex(answer))}};
        });
    }

    /// The settings stand on a device object without handlers, so that only the accessors talk to the device.
    void SetUp() override {
        // The controller takes an arrival for the end of the session, so it hears of it before the test does.
        WQController::of(m_devices.manager);
        m_devices.manager->registerCallback(&m_arrivals);
        m_unit.plug();
        m_arrivals.arrivals(1);
        HIDAL_Device* handle = nullptr;
        ASSERT_TRUE(eventually([&] { return (handle = hidal_open(m_unit.path().c_str())) != nullptr; }));
        auto* const device = new Device(handle, {}, {}, m_devices.manager);
        m_device.reset(device);
        device->setDeviceAttributes(new DeviceAttributes(handle));
        m_settings.emplace(device);
        device->registerCallback(this);
        device->attach();
        ASSERT_TRUE(eventually([this] { return settings().InitDevice() == DM_RESULT_SUCCESS; }));
    }
    void TearDown() override {
        if (m_device) m_device->detach();
    }

    void onDataReceived(const ReportDataEventArgs& report) override {
        if (report.data[0] != WqResponder::kReportId) return;
        m_joined.insert(m_joined.end(), report.data + 3, report.data + report.length);
        if (report.data[1] != report.data[2]) return;
        const Bytes packet = std::exchange(m_joined, {});
        settings().setWQData(CUSTOM_DATA_WQ_RECEIVED, packet.data(), static_cast<int32_t>(packet.size()));
    }

    Settings& settings() { return *m_settings; }

    void play(const std::vector<Case>& cases) {
        for (const Case& one : cases) {
            SCOPED_TRACE("row " + std::to_string(&one - cases.data() + 1));
            std::unique_lock lock(m_mutex);
            m_script = one.exchanges;
            m_heard.clear();
            lock.unlock();
            EXPECT_EQ(one.call(settings()), one.expected);
            lock.lock();
            std::vector<std::string> requests;
            for (const Exchange& exchange : one.exchanges)
                requests.push_back(exchange.request);
            EXPECT_EQ(m_heard, requests);
        }
    }

    std::mutex m_mutex;
    std::vector<Exchange> m_script;
    std::vector<std::string> m_heard;
    Bytes m_joined;
    ArrivalRecorder m_arrivals;
    ManagedDevices m_devices{1};
    VirtualWqDevice m_unit{Model::bare(nearlyEverything())};
    OwnedDevice m_device;
    std::optional<Settings> m_settings;
};

} // namespace

// clang-format off
TEST_F(WQAccessorsTest, NumbersSwitchesAndEnumerations) {
    play({
        {get(&Settings::getToneVolume),                   {{"02 0F 28", "02"}},    {kOk, VOLUME_LEVEL_STANDARD}},
        {get(&Settings::getToneVolume),                   {{"02 0F 28", "03"}},    {kFail, kKept}},
        {get(&Settings::getToneVolume),                   {{"02 0F 28", kRefuse}}, {kFail, kKept}},
        {set(&Settings::setMuteToneVolume, 0x107),        {{"05 04 00 07", ""}},   {kOk}},
        {set(&Settings::setDialTone, true),               {{"05 0A 32 01", kRefuse}}, {kFail}},
        {get(&Settings::getDialTone),                     {{"02 0A 34", "00"}},    {kOk, false}},
        {get(&Settings::isPasswordProtected),             {{"02 0F 18", "01"}},    {kOk, false}},
        {get(&Settings::getSidetoneVolume),               {{"02 04 10", "02"}},    {kOk, SIDETONE_VOLUME_HIGH}},
        {get(&Settings::getSidetoneVolume),               {{"02 04 10", "03"}},    {kOk, kKept}},
        {get(&Settings::getBTConnectionIndicationPrompt), {{"02 04 12", "03"}},    {kOk, BT_CONN_INDICATION_TONE}},
        {get(&Settings::getBTConnectionIndicationPrompt), {{"02 04 12", "01"}},    {kOk, 0}},
        {get(&Settings::getEqualizer),                    {{"02 0F 45", kRefuse}}, {kFail, 0}},
        {get(&Settings::getPowerChangePromptMode),        {},                      {kUnsupported, 0}},
        {get(&Settings::getANCTimeout),                   {{"02 04 0F", "F0"}},    {kOk, ANC_TIMEOUT_4}},
        {get(&Settings::getANCTimeout),                   {{"02 04 0F", "3C"}},    {kOk, ANC_TIMEOUT_OFF}},
        {get(&Settings::getANCTimeout),                   {{"02 04 0F", kRefuse}}, {kFail, ANC_TIMEOUT_OFF}},
        {set(&Settings::setANCTimeout, 2),                {{"05 04 0F 78", ""}},   {kOk}},
        {get(&Settings::getAutoPause),                    {{"02 02 0A", "01"}},    {kOk, SENSOR_CONTROL_ENABLED}},
        {get(&Settings::getAutoPause),                    {{"02 02 0A", kRefuse}}, {kFail, SENSOR_CONTROL_UNDEFINED}},
        {get(&Settings::getLockHookswitch),               {{"02 02 12", kRefuse}}, {kFail, SENSOR_CONTROL_DISABLED}},
        {set(&Settings::setAutoTransfer, SENSOR_CONTROL_ENABLED),   {{"05 02 0C 01", ""}}, {kOk}},
        {set(&Settings::setAutoTransfer, SENSOR_CONTROL_UNDEFINED), {{"05 02 0C 00", ""}}, {kOk}},
        {get(&Settings::getHeadsetState),                 {{"02 02 02", "01"}},    {kOk, HEADSET_STATE_DON}},
        {get(&Settings::getOLIEnable),                    {{"02 04 09", "02"}},    {kOk, false}},
        {get(&Settings::getExtendedRangeModeEnabled),     {{"02 0F 3A", "01"}},    {kOk, true}},
        {get(&Settings::getExtendedRangeModeEnabled),     {{"02 0F 3A", "00"}},    {kFail, false}},
        {set(&Settings::setExtendedRangeModeEnabled, false), {{"05 0F 3A 02", ""}}, {kOk}},
        {get(&Settings::getCallerNameAnnouncement),       {{"02 08 04", "07"}},    {kOk, true}},
        {set(&Settings::setCallerNameAnnouncement, true), {{"05 08 04 FF", ""}},   {kOk}},
        {get(&Settings::getVolumeControlOrientation),     {{"02 0F 2E", "01"}},    {kOk, VOLUME_CONTROL_ORIENTATION_LEFT}},
        {get(&Settings::getVolumeControlOrientation),     {{"02 0F 2E", kRefuse}}, {kFail, 0}},
        {set(&Settings::setVolumeControlOrientation, 3),  {{"05 0F 2E 01", ""}},   {kOk}},
        {set(&Settings::setVolumeControlOrientation, 0),  {},                      {kIllegal}},
        {set(&Settings::setAudioTransmitGain, 5),         {{"05 0E 08 00 05", ""}}, {kOk}},
        {get(&Settings::getHeadsetProductId),             {{"02 0A 13", "FF FF"}}, {kOk, 65535}},
        {get(&Settings::getAudioLinkState),               {},                      {kUnsupported, AUDIO_LINK_STATE_FAILED}},
        {get(&Settings::getAutoReject),                   {},                      {kUnsupported, kKept}},
    });
}

TEST_F(WQAccessorsTest, PhoneLines) {
    const Exchange allLines{"02 0F 00", "00 03 00 01 02"}, noVoip{"02 0F 00", "00 02 00 02"}, untold{"02 0F 00", kRefuse};
    play({
        {get(&Settings::getVOIPRing),          {{"02 0F 16", "01"}},             {kOk, DEVICE_RING_TONE_TYPE_2}},
        {get(&Settings::getVOIPRing),          {{"02 0F 16", kRefuse}},          {kFail, kKept}},
        {set(&Settings::setVOIPRing, 1),       {{"05 0F 16 01", ""}},            {kOk}},
        {get(&Settings::getMobileRing),        {{"02 0F 02", "00 03 00 01 02"}}, {kOk, DEVICE_RING_TONE_TYPE_3}},
        {get(&Settings::getMobileRing),        {{"02 0F 02", "00 02 00 01"}},    {kFail, kKept}},
        {set(&Settings::setMobileRing, 1),     {{"05 0F 02 02 01", ""}},         {kOk}},
        {get(&Settings::getMobileRingVolume),  {},                               {kUnsupported, kKept}},
        {set(&Settings::setMobileRingVolume, 1), {},                             {kUnsupported}},
        {get(&Settings::getPSTNToneControl),   {{"02 0F 1A", "00 02 05 02"}},    {kOk, TONE_LEVEL_MID_TREBLE}},
        {set(&Settings::setVOIPToneControl, 3), {{"05 0F 1A 01 03", ""}},        {kOk}},
        {get(&Settings::isVOIPSupported),      {noVoip},                         {kOk, false}},
        {get(&Settings::getVOIPBandwidth),     {allLines, {"02 0F 19", "02"}},   {kOk, AUDIO_BANDWIDTH_WIDE_BAND}},
        {get(&Settings::getVOIPBandwidth),     {allLines, {"02 0F 19", "00"}},   {kUnsupported, AUDIO_BANDWIDTH_UNKNOWN}},
        {get(&Settings::getVOIPBandwidth),     {allLines, {"02 0F 19", "03"}},   {kFail, kKept}},
        {get(&Settings::getVOIPBandwidth),     {untold, {"02 0F 19", kRefuse}},  {kUnsupported, AUDIO_BANDWIDTH_UNKNOWN}},
        {get(&Settings::getVOIPBandwidth),     {noVoip},                         {kUnsupported, kKept}},
        {set(&Settings::setVOIPBandwidth, 2),  {allLines, {"05 0F 19 02", ""}},  {kOk}},
        {set(&Settings::setVOIPBandwidth, 2),  {noVoip},                         {kUnsupported}},
        {set(&Settings::setVOIPBandwidth, 2),  {untold, untold, {"02 0F 19", "00"}},                      {kUnsupported}},
        {set(&Settings::setVOIPBandwidth, 2),  {untold, untold, {"02 0F 19", "01"}, {"05 0F 19 02", ""}}, {kOk}},
        {set(&Settings::setAudioBandwidth, kUnknownLine, 2), {{"05 0F 04 00 02", ""}}, {kOk}},
        {[](Settings& s) { return Numbers{s.getAudioBandwidth(LINE_TYPE_VOIP)}; },   {{"02 0F 04", "00 02 01 02"}}, {2}},
        {[](Settings& s) { return Numbers{s.getAudioBandwidth(LINE_TYPE_MOBILE)}; }, {{"02 0F 04", "00 02 01 02"}}, {0}},
    });
}

TEST_F(WQAccessorsTest, Records) {
    const SignalStrengthParams proximity{0, true, false, true, false, false, false, 1, 50, 10};
    play({
        {get(&Settings::getBatteryLevel), {{"02 0A 1A", "08 0A 00 00 00"}}, {kOk, BATTERY_LEVEL_HIGH}},
        {get(&Settings::getBatteryLevel), {{"02 0A 1A", "00 01 00 00 00"}}, {kOk, BATTERY_LEVEL_FULL}},
        {get(&Settings::getBatteryLevel), {{"02 0A 1A", "03 00 00 00 00"}}, {kOk, BATTERY_LEVEL_EMPTY}},
        {get(&Settings::getBatteryLevel), {{"02 0A 1A", "09 03 00 00 00"}}, {kOk, BATTERY_LEVEL_FULL}},
        {batteryInfo, {{"02 0A 1A", "08 0A 01 01 2C"}},
         {kOk, BT_BATTERY_STATUS_HIGH, 300, BT_CHARGING_STATUS_CONNECTED_AND_FAST_CHARGING, 8, 10}},
        {get(&Settings::getMuteAlert),     {{"02 04 0A", "01 02"}},       {kOk, 1, 2}},
        {get(&Settings::getMuteAlert),     {{"02 04 0A", "03 00"}},       {kFail, kKept, kKept}},
        {get(&Settings::getMuteAlert),     {{"02 04 0A", "02 03"}},       {kFail, 2, kKept}},
        {get(&Settings::getAALAcousticIncidentReportingThresholds),           {{"02 0F 03", "FE D4 01 2C"}}, {kOk, -1, 300}},
        {set(&Settings::setAALAcousticIncidentReportingThresholds, -20, 300), {{"05 0F 03 EC 00 01 2C", ""}}, {kOk}},
        {set(&Settings::setAALAcousticIncidentReportingThresholds, 128, 300), {}, {kIllegal}},
        {set(&Settings::setLastDateConnected, 500, 7, 123456), {{"05 0A 0B 01 F4 00 07 00 01 E2 40", ""}}, {kOk}},
        {get(&Settings::getPartitionInfo), {{"02 0E 1C 00 09", "00 01 00 02 00 03 00 04"}}, {kOk, 1, 2, 3, 4}},
        {powerState,                       {{"02 08 14 05", "05 01 2C"}}, {kOk, 300}},
        {signalStrength,                   {{"02 08 00 04", "01 20 07"}}, {kOk, 1, 0x20, SIGNAL_STRENGTH_TYPE_2}},
        {signalConfiguration,              {{"02 08 06 03", "00 01 00 00 00 01 00 01 32 FF FE"}}, {kOk, 0, true, true, 50, 0xFFFE}},
        {set(&Settings::setSignalStrengthEvents, proximity), {{"05 08 00 00 01 00 01 00 00 00 01 32 00 0A", ""}}, {kOk}},
        {connections,                      {{"02 0C 00", "00 01 04 00 01 02 07"}},    {kOk, 1, 1, 4, 2, 7}},
        {connections,                      {{"02 0C 00", "00 01 04 00 02 02 03 07"}}, {kFail, 1, 2, kKept, kKept, 7}},
        {get(&Settings::getLanguageVersion), {{"02 12 02", "00 08 20 20 37 78 30 30 33 34"}}, {kOk, 7, 34}},
        {get(&Settings::getLanguageVersion), {{"02 12 02", "00 02 30 31"}},                   {kFail, kKept, kKept}},
        {[](Settings& s) { return Numbers{s.getFirmwareVersion(VERSION_TYPE_BASE) == L"258"}; }, {{"02 0A 04", "00 07 01 02"}}, {true}},
    });
}

TEST_F(WQAccessorsTest, BuffersOfTheCaller) {
    play({
        {fill(&Settings::getQuellGUID, 2),          {{"02 0A 1E", "00 01 07"}},       {kOk, 1, 7, kKept}},
        {fill(&Settings::getQuellGUID, 2),          {{"02 0A 1E", "00 03 01 02 03"}}, {kTooSmall, 2, kKept, kKept}},
        {fill(&Settings::getQuellGUID, -1),         {{"02 0A 1E", "00 01 07"}},       {kTooSmall, -1, kKept, kKept}},
        {fill(&Settings::getQuellGUID, 2),          {{"02 0A 1E", kRefuse}},          {kFail, 2, kKept, kKept}},
        {fill(&Settings::getFeatureLock, 2),        {{"02 0F 12", "00 01 0F 02"}},    {kOk, 1, 0x0F02, kKept}},
        {fill(&Settings::getSupportedLanguages, 0), {{"02 0E 1B", "00 01 04 09"}},    {kIllegal, 0, kKept, kKept}},
        {fill(&Settings::getManufacturer, 2),       {{"02 0A 36", "00 01 00 41"}},    {kOk, 2, 'A', 0}},
        {fill(&Settings::getManufacturer, 1),       {{"02 0A 36", "00 01 00 41"}},    {kTooSmall, 1, kKept, kKept}},
        {fill(&Settings::getManufacturer, -1),      {{"02 0A 36", "00 01 00 41"}},    {kTooSmall, -1, kKept, kKept}},
        {set(&Settings::setTattooSerialNumber, kBytes, 3),  {{"05 0A 01 00 03 01 02 03", ""}}, {kOk}},
        {set(&Settings::setTattooSerialNumber, kBytes, 0),  {},                       {kIllegal}},
        {set(&Settings::setTattooSerialNumber, kBytes, -1), {},                       {kIllegal}},
        {set(&Settings::setUserDefinedStorage, kBytes, -1), {},                       {kFail}},
        {set(&Settings::setQuellGUID, nullptr, 0),          {{"05 0A 1E 00 00", ""}}, {kOk}},
        {set(&Settings::setQuellGUID, nullptr, 3),          {},                       {kIllegal}},
        {set(&Settings::setFeatureLock, kLocks, 2),         {{"05 0F 12 00 02 0F 12 0F 02", ""}}, {kOk}},
        {set(&Settings::setFeatureLock, kLocks, -1),        {{"05 0F 12 00 00", ""}}, {kOk}},
        {[](Settings& s) { return Numbers{s.MakeCallX(L"1\u00E92", 0, {})}; }, {{"05 0E 0C 00 02 00 31 00 32", ""}}, {kOk}},
        {tune(2, 3), {{"05 03 01 00 02 01 02", "00 03 01 02 07"}}, {kOk, 3, 7}},
        {tune(2, 2), {{"05 03 01 00 02 01 02", "00 03 01 02 07"}}, {kTooSmall, 2, 0}},
        {tune(1, 3), {},                                           {kFail, 3, 0}},
    });
}
// clang-format on

TEST_F(WQAccessorsTest, ASimulatedEventIsPackedIntoOneArray) {
    IndirectEventSimulationParams params{.prefix1 = 0x105,
                                         .wideValues = {0x1234},
                                         .wideCount = 100,
                                         .narrowValues = {0x1234},
                                         .narrowCount = 1,
                                         .suffix = 7};
    Bytes packed = fromHex("05 00 00 00 00 64 00 34 12");
    packed.resize(207);
    packed = join({packed, fromHex("01 00 34"), Bytes(99), {7}});
    const Call simulate = [&](Settings& s) { return Numbers{s.setIndirectEventSimulation(0x0200, params)}; };

    play({{simulate, {{"05 10 04 02 00 01 36 " + toHex(packed), ""}}, {kOk}}});
    params.narrowCount = 101;
    play({{simulate, {}, {kIllegal}}});
}

TEST_F(WQAccessorsTest, AChildIsAskedAtItsAddressAndJudgedByItsOwnIds) {
    m_unit.wq().add(0x20000000, {});
    const auto child = std::make_shared<WQConnectedDeviceData>();
    child->address = std::make_shared<WQType1Address>(Bytes{0x20, 0, 0, 0});
    child->commands = {0x0F1D};

    EXPECT_EQ(settings().setMobileRingVolumeX(VOLUME_LEVEL_LOW, child), DM_RESULT_SUCCESS);
    EXPECT_EQ(settings().setDialToneX(true, child), DM_RESULT_NOT_SUPPORTED);
    EXPECT_EQ(m_unit.packets().back(), "10 07 20 00 00 05 0F 1D 01");
}
