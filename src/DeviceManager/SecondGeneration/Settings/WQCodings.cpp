#include "DeviceManager/SecondGeneration/Settings/WQCodings.h"

#include "Api/Devices/DevMgrExc.h"
#include "Base/TypeConverter.h"
#include "DeviceManager/Common/VersionText.h"

#include <cstdio>
#include <cstdlib>
#include <utility>

namespace WQAccessors {
namespace {

constexpr int kMinutesPerHour = 60;
constexpr int kPercentPerQuarter = 25;
constexpr int kGainUnit = 256;

[[noreturn]] void refuse(const char* why) {
    throw DevMgrExc(DM_RESULT_ILLEGAL_ARGUMENT, why);
}

template <typename Out>
void storeIfWanted(Out* out, int value) {
    if (out) *out = static_cast<Out>(value);
}

} // namespace

DMResult Minutes::decode(uint8_t minutes, AncTimeout& out) {
    out = ANC_TIMEOUT_OFF;
    for (const AncTimeout hours : {ANC_TIMEOUT_2, ANC_TIMEOUT_4})
        if (minutes == hours * kMinutesPerHour) out = hours;
    return DM_RESULT_SUCCESS;
}

Elements Minutes::encode(AncTimeout hours) {
    return As<uint8_t>::encode(static_cast<uint8_t>(hours) * kMinutesPerHour);
}

DMResult Thresholds::decode(int16_t fixedGain, uint16_t time, int16_t& gain, uint16_t& duration) {
    gain = static_cast<int16_t>(fixedGain / kGainUnit);
    duration = time;
    return DM_RESULT_SUCCESS;
}

Elements Thresholds::encode(int16_t gain, uint16_t duration) {
    const int fixedGain = gain * kGainUnit;
    if (!std::in_range<int16_t>(fixedGain)) refuse("The device cannot hold this gain");
    return As<int16_t, uint16_t>::encode(fixedGain, duration);
}

DMResult MuteAlert::decode(uint8_t first, uint8_t second, MuteAlertMode& mode,
                           MuteAlertParameter& parameter) {
    return IntToEnum(first, mode) && IntToEnum(second, parameter) ? DM_RESULT_SUCCESS : DM_RESULT_FAIL;
}

DMResult OneOrTwo::decode(uint8_t byte, bool& on) {
    on = byte == 1;
    return byte == 1 || byte == 2 ? DM_RESULT_SUCCESS : DM_RESULT_FAIL;
}

Elements OneOrTwo::encode(bool on) {
    return As<uint8_t>::encode(on ? 1 : 2);
}

DMResult Worn::decode(bool worn, HeadsetState& out) {
    out = worn ? HEADSET_STATE_DON : HEADSET_STATE_DOFF;
    return DM_RESULT_SUCCESS;
}

DMResult Orientation::decode(uint8_t left, VolumeControlOrientation& out) {
    out = left ? VOLUME_CONTROL_ORIENTATION_LEFT : VOLUME_CONTROL_ORIENTATION_RIGHT;
    return DM_RESULT_SUCCESS;
}

Elements Orientation::encode(VolumeControlOrientation value) {
    if (value == VOLUME_CONTROL_ORIENTATION_UNKNOWN) refuse("The orientation is unknown");
    return {pWQBool(value != VOLUME_CONTROL_ORIENTATION_RIGHT)};
}

Elements LineAndValue::encode(LineType line, int value) {
    LineType known = LINE_TYPE_PSTN;
    IntToEnum(line, known);
    return As<uint8_t, uint8_t>::encode(known, value);
}

int batteryPercent(uint8_t level, uint8_t count) {
    if (count < 2) return level == count - 1 ? 100 : 0;
    return std::min(level * 100 / (count - 1), 100);
}

DMResult BatteryQuarters::decode(uint8_t level, uint8_t count, BatteryLevel& out) {
    out = static_cast<BatteryLevel>(batteryPercent(level, count) / kPercentPerQuarter);
    return DM_RESULT_SUCCESS;
}

DMResult BatteryInfo::decode(uint8_t level, uint8_t count, bool isCharging, uint16_t minutes,
                             BTBatteryStatus* status, int* talkTime, BTChargingStatus* charging,
                             BatteryLevel* rawLevel, int* levelIndex, int* levelCount) {
    storeIfWanted(status, BT_BATTERY_STATUS_CRITICAL + batteryPercent(level, count) / kPercentPerQuarter);
    storeIfWanted(talkTime, minutes);
    storeIfWanted(charging, isCharging ? BT_CHARGING_STATUS_CONNECTED_AND_FAST_CHARGING
                                       : BT_CHARGING_STATUS_CONNECTED_NOT_CHARGING);
    storeIfWanted(rawLevel, level);
    storeIfWanted(levelIndex, level);
    storeIfWanted(levelCount, count);
    return DM_RESULT_SUCCESS;
}

DMResult SignalConfiguration::decode(uint8_t selector, bool enable, bool option1, bool option2, bool option3,
                                     bool option4, bool option5, uint8_t byte1, uint8_t byte2, int16_t word,
                                     uint8_t, SignalStrengthParams& out) {
    out = {selector, enable,  option1, option2, option3,
           option4,  option5, byte1,   byte2,   static_cast<uint16_t>(word)};
    return DM_RESULT_SUCCESS;
}

Elements SignalConfiguration::encode(const SignalStrengthParams& params) {
    return As<uint8_t, bool, bool, bool, bool, bool, bool, uint8_t, uint8_t, uint16_t>::encode(
        params.selector, params.enable, params.option1, params.option2, params.option3, params.option4,
        params.option5, params.byteValue1, params.byteValue2, params.wordValue);
}

DMResult SignalStrength::decode(uint8_t first, uint8_t second, uint8_t third, uint8_t, uint8_t& selector,
                                uint8_t& strength, SignalStrengthType& type) {
    selector = first;
    strength = second;
    type = std::min(static_cast<SignalStrengthType>(third), SIGNAL_STRENGTH_TYPE_2);
    return DM_RESULT_SUCCESS;
}

DMResult PowerState::decode(uint8_t, uint16_t state, uint8_t, uint16_t& out) {
    out = state;
    return DM_RESULT_SUCCESS;
}

DMResult ConnectionStatus::decode(const ByteArray& first, const ByteArray& second, uint8_t third,
                                  uint8_t* status, uint32_t& statusLength, uint8_t* ports,
                                  uint32_t& portLength, uint8_t& last) {
    const bool fits =
        first.size() <= (status ? statusLength : 0) && second.size() <= (ports ? portLength : 0);
    last = third;
    statusLength = static_cast<uint32_t>(first.size());
    portLength = static_cast<uint32_t>(second.size());
    if (!fits) return DM_RESULT_FAIL;
    std::copy(first.begin(), first.end(), status);
    std::copy(second.begin(), second.end(), ports);
    return DM_RESULT_SUCCESS;
}

DMResult LanguageVersion::decode(const ByteArray& text, uint16_t& language, uint16_t& version) {
    constexpr size_t kDigits = 4;
    if (text.size() < 2 * kDigits) return DM_RESULT_FAIL;
    const auto numberAt = [](const uint8_t* digits) {
        return static_cast<uint16_t>(std::atoi(std::string(digits, digits + kDigits).c_str()));
    };
    language = numberAt(text.data());
    version = numberAt(text.data() + kDigits);
    return DM_RESULT_SUCCESS;
}

Elements EventSimulation::encode(uint16_t event, const IndirectEventSimulationParams& params) {
    if (std::max(params.wideCount, params.narrowCount) > params.kMaxValues) refuse("Too many values");
    ByteArray bytes;
    const auto addByte = [&](uint32_t value) { bytes.push_back(static_cast<uint8_t>(value)); };
    // Unlike an element, a word inside this array has its low byte first.
    const auto addWord = [&](uint16_t value) {
        addByte(value);
        addByte(value >> 8);
    };
    for (const uint32_t prefix : {params.prefix1, params.prefix2, params.prefix3})
        addByte(prefix);
    addByte(params.prefix4);
    addByte(params.prefix5);
    addWord(params.wideCount);
    std::ranges::for_each(params.wideValues, addWord);
    addWord(params.narrowCount);
    std::ranges::for_each(params.narrowValues, addByte);
    addByte(params.suffix);
    return {pWQUInt16(event), pWQBArray(bytes)};
}

std::wstring deviceText(const std::string& bytes) {
    std::wstring text = wide(bytes);
    if (utf8(text) == bytes) return text;
    text.clear();
    for (const char byte : bytes)
        text += static_cast<uint8_t>(byte);
    return text;
}

DMResult Text::decode(const std::string& text, wchar_t* buffer, int length) {
    return copyText(deviceText(text), buffer, static_cast<uint32_t>(std::max(length, 0)));
}

Elements Text::encode(const wchar_t* text, int32_t) {
    if (!text) refuse("The text is null");
    return {pWQString(Converter::ConvertToString(text))};
}

Elements encodeBytes(const uint8_t* data, int32_t length, bool mayBeEmpty, DMResult onNegative) {
    if (length == 0 ? !mayBeEmpty : !data) refuse("There are no bytes");
    if (length < 0) throw DevMgrExc(onNegative, "The length is negative");
    return {pWQBArray(ByteArray(data, data + length))};
}

std::string printableBytes(const uint8_t* bytes, size_t length) {
    std::string text;
    for (size_t index = 0; index < length && bytes[index] != 0; ++index) {
        const uint8_t byte = bytes[index];
        char shown[5];
        std::snprintf(shown, sizeof shown, byte >= ' ' && byte <= '~' ? "%c" : "\\x%02X", byte);
        text += shown;
    }
    return text;
}

} // namespace WQAccessors
