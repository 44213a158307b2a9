#pragma once

#include "Api/Settings/DeviceSettingDefs.h"
#include "Api/Settings/SettingSymbols.h"
#include "Base/Tokenizer.h"

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <limits>
#include <optional>
#include <string>
#include <type_traits>
#include <utility>

/// A codec converts between the value that a device operation takes and the neutral value of a setting.
/// `toNeutral` cannot fail. `toDevice` returns nothing when the value is to be written. If it returns a
/// result, the write ends with that result and the device is not asked.
namespace DeviceSettings::Codec {

using Neutral = DevSettingData::Value;
using EarlyResult = std::optional<DMResult>;

struct Bool {
    static void toNeutral(bool value, Neutral& out) { out.boolValue = value; }
    static EarlyResult toDevice(const Neutral& value, bool& out) {
        out = value.boolValue;
        return {};
    }
};

template <typename Unsigned>
struct Number {
    /// The largest neutral value that the device's number can hold.
    static constexpr int32_t kLargest =
        static_cast<int32_t>(std::min<uint64_t>(std::numeric_limits<Unsigned>::max(), INT32_MAX));

    static void toNeutral(Unsigned value, Neutral& out) { out.intValue = static_cast<int32_t>(value); }
    static EarlyResult toDevice(const Neutral& value, Unsigned& out) {
        if (value.intValue < 0 || value.intValue > kLargest) return DM_RESULT_ILLEGAL_ARGUMENT;
        out = static_cast<Unsigned>(value.intValue);
        return {};
    }
};
using Number16 = Number<uint16_t>;
using Number32 = Number<uint32_t>;

struct Symbol {
    template <typename Enum>
    static void toNeutral(Enum value, Neutral& out) {
        out.symbol = to_symb_string(value);
    }
    template <typename Enum>
    static EarlyResult toDevice(const Neutral& value, Enum& out) {
        if (!value.symbol) return DM_RESULT_FAIL;
        const std::optional<Enum> found = valueOfSymbol<Enum>(value.symbol);
        if (!found) return DM_RESULT_NOT_SUPPORTED;
        out = *found;
        return {};
    }
};

/// A feature of the wearing sensor as a switch.
struct Sensor {
    static void toNeutral(SensorControl value, Neutral& out) {
        out.boolValue = value == SENSOR_CONTROL_ENABLED;
    }
    static EarlyResult toDevice(const Neutral& value, SensorControl& out) {
        out = value.boolValue ? SENSOR_CONTROL_ENABLED : SENSOR_CONTROL_DISABLED;
        return {};
    }
};

/// The mute alert with its three voice values folded into MUTE_ALERT_MODE_VOICE_ACTIVATED. Writing that mode
/// succeeds and sends nothing, because SETTING_MUTE_ALERT says which of the three is meant.
struct Mode {
    static void toNeutral(MuteAlertValues value, Neutral& out) {
        out.symbol = to_symb_string(value == MUTE_ALERT_OFF     ? MUTE_ALERT_MODE_OFF
                                    : value == MUTE_ALERT_TIMED ? MUTE_ALERT_MODE_TIMED
                                                                : MUTE_ALERT_MODE_VOICE_ACTIVATED);
    }
    static EarlyResult toDevice(const Neutral& value, MuteAlertValues& out) {
        const auto mode = value.symbol ? valueOfSymbol<MuteAlertMode>(value.symbol) : std::nullopt;
        if (!mode) return DM_RESULT_FAIL;
        if (mode == MUTE_ALERT_MODE_VOICE_ACTIVATED) return DM_RESULT_SUCCESS;
        out = mode == MUTE_ALERT_MODE_TIMED ? MUTE_ALERT_TIMED : MUTE_ALERT_OFF;
        return {};
    }
};

/// The codec of a plain setting whose value has this type.
template <typename Value>
using CodecOf = std::conditional_t<std::is_same_v<Value, bool>, Bool,
                                   std::conditional_t<std::is_enum_v<Value>, Symbol, Number<Value>>>;

/// Gain and duration as one text, such as "-10,300". `toDevice` throws when one of them is not a number.
struct Threshold {
    static void toNeutral(AALReportingThreshold value, Neutral& out) {
        std::snprintf(out.text, sizeof out.text, "%d,%d", value.gain, value.duration);
    }
    static EarlyResult toDevice(const Neutral& value, AALReportingThreshold& out) {
        const auto pieces = Tokenize(std::string(value.text, strnlen(value.text, sizeof value.text)), ",");
        if (pieces.size() != 2) return DM_RESULT_FAIL;
        const int gain = std::stoi(pieces[0]), duration = std::stoi(pieces[1]);
        if (!std::in_range<int16_t>(gain) || !std::in_range<uint16_t>(duration))
            return DM_RESULT_ILLEGAL_ARGUMENT;
        out = {static_cast<int16_t>(gain), static_cast<uint16_t>(duration)};
        return {};
    }
};

} // namespace DeviceSettings::Codec
