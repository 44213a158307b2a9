#pragma once

#include "Api/Devices/IWQCommands.h"
#include "Api/Settings/SettingSymbols.h"
#include "Protocols/WQEncoder/WQElement.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <string>
#include <type_traits>
#include <vector>

/// How the values of an accessor travel in the elements of a packet. A coding is a struct with
/// - `encode(arguments…)`, which returns the elements that follow a command's id. It throws `DevMgrExc` for
///   arguments that cannot be sent;
/// - `Answer`, the types of the elements that follow a setting's id, and `decode(elements…, outputs…)`, which
///   returns the accessor's result;
/// - optionally `kFill`, the value that the output gets when the exchange fails.
namespace WQAccessors {

using Elements = std::vector<WQElementPtr>;
using ByteArray = std::vector<uint8_t>;
using WordArray = std::vector<uint16_t>;

template <typename... Wire>
struct Layout {};

// --- Numbers and enumerations -----------------------------------------------------------------------------

/// One element for each argument, converted without a check.
template <typename... Wire>
struct As {
    using Answer = Layout<Wire...>;
    static DMResult decode(const Wire&... wire, auto&... out) {
        ((out = wire), ...);
        return DM_RESULT_SUCCESS;
    }
    static Elements encode(const auto&... value) { return {pWQ(static_cast<Wire>(value))...}; }
};

using Date = As<uint16_t, uint16_t, uint32_t>;

/// An enumeration in one byte. A byte that it has no value for fails, and leaves the output unchanged.
struct Checked {
    using Answer = Layout<uint8_t>;
    static DMResult decode(uint8_t byte, auto& out) {
        return IntToEnum(byte, out) ? DM_RESULT_SUCCESS : DM_RESULT_FAIL;
    }
};

/// An enumeration in one byte. A byte that is not in `kKnown` succeeds, and leaves the output unchanged.
template <int... kKnown>
struct OneOf {
    using Answer = Layout<uint8_t>;
    template <typename Enum>
    static DMResult decode(uint8_t byte, Enum& out) {
        if (std::ranges::count(std::array{kKnown...}, byte) != 0) out = static_cast<Enum>(byte);
        return DM_RESULT_SUCCESS;
    }
};

/// An enumeration in one byte. A byte that is not in `kKnown` succeeds, and reads as 0.
template <int... kKnown>
struct OneOfOrZero : OneOf<kKnown...> {
    static constexpr int kFill = 0;
    static DMResult decode(uint8_t byte, auto& out) {
        out = {};
        return OneOf<kKnown...>::decode(byte, out);
    }
};

/// A plain setting: a switch, a number, or an enumeration in one byte. A byte that none of its texts stands
/// for succeeds, and reads as 0.
template <typename Value>
struct PlainSetting : As<Value> {};
template <typename Enum>
requires std::is_enum_v<Enum>
struct PlainSetting<Enum> : As<uint8_t> {
    static constexpr int kFill = 0;
    static DMResult decode(uint8_t byte, Enum& out) {
        out = DeviceSettings::hasSymbol(static_cast<Enum>(byte)) ? static_cast<Enum>(byte) : Enum();
        return DM_RESULT_SUCCESS;
    }
};

/// Hours for the caller, minutes for the device. An unknown time reads as off.
struct Minutes {
    using Answer = Layout<uint8_t>;
    static constexpr AncTimeout kFill = ANC_TIMEOUT_OFF;
    static DMResult decode(uint8_t minutes, AncTimeout& out);
    static Elements encode(AncTimeout hours);
};

/// A gain in whole units, which the device keeps with eight bits of fraction, and a duration.
struct Thresholds {
    using Answer = Layout<int16_t, uint16_t>;
    static DMResult decode(int16_t fixedGain, uint16_t time, int16_t& gain, uint16_t& duration);
    static Elements encode(int16_t gain, uint16_t duration);
};

/// The mode is stored even when the parameter is out of range.
struct MuteAlert {
    using Answer = Layout<uint8_t, uint8_t>;
    static DMResult decode(uint8_t first, uint8_t second, MuteAlertMode& mode, MuteAlertParameter& parameter);
};

// --- Switches ---------------------------------------------------------------------------------------------

/// A byte that is on unless it is 0, and is switched on with `kOn`.
template <uint8_t kOn>
struct NonZero : As<uint8_t> {
    static Elements encode(bool on) { return As::encode(on ? kOn : 0); }
};

/// A byte that is on only when it is 1.
struct OnlyOne : As<uint8_t> {
    static DMResult decode(uint8_t byte, bool& on) { return As::decode(byte == 1, on); }
};

/// On is 1 and off is 2. Any other byte fails and reads as off.
struct OneOrTwo {
    using Answer = Layout<uint8_t>;
    static DMResult decode(uint8_t byte, bool& on);
    static Elements encode(bool on);
};

template <SensorControl kOnFailure = SENSOR_CONTROL_UNDEFINED>
struct Sensor {
    using Answer = Layout<bool>;
    static constexpr SensorControl kFill = kOnFailure;
    static DMResult decode(bool on, SensorControl& out) {
        out = on ? SENSOR_CONTROL_ENABLED : SENSOR_CONTROL_DISABLED;
        return DM_RESULT_SUCCESS;
    }
    static Elements encode(SensorControl value) { return {pWQBool(value == SENSOR_CONTROL_ENABLED)}; }
};

struct Worn {
    using Answer = Layout<bool>;
    static DMResult decode(bool worn, HeadsetState& out);
};

/// The device knows right and left only. VOLUME_CONTROL_ORIENTATION_UNKNOWN cannot be sent.
struct Orientation {
    using Answer = Layout<uint8_t>;
    static constexpr VolumeControlOrientation kFill = VOLUME_CONTROL_ORIENTATION_UNKNOWN;
    static DMResult decode(uint8_t left, VolumeControlOrientation& out);
    static Elements encode(VolumeControlOrientation value);
};

// --- Phone lines ------------------------------------------------------------------------------------------

/// An enumeration of one line, under an id that serves all lines: the answer has a byte for each.
template <LineType kLine>
struct OfLine {
    using Answer = Layout<ByteArray>;
    static DMResult decode(const ByteArray& lines, auto& out) {
        return lines.size() > kLine ? Checked::decode(lines[kLine], out) : DM_RESULT_FAIL;
    }
    static Elements encode(int value) { return As<uint8_t, uint8_t>::encode(kLine, value); }
};

/// Whether the line is among those that the device lists.
template <LineType kLine>
struct ListsLine {
    using Answer = Layout<ByteArray>;
    static DMResult decode(const ByteArray& lines, bool& listed) {
        listed = std::find(lines.begin(), lines.end(), kLine) != lines.end();
        return DM_RESULT_SUCCESS;
    }
};

/// An unknown line goes out as LINE_TYPE_PSTN.
struct LineAndValue {
    static Elements encode(LineType line, int value);
};

// --- Records ----------------------------------------------------------------------------------------------

/// The charge of a battery at `level` of `count` levels, from 0 to 100.
int batteryPercent(uint8_t level, uint8_t count);

struct BatteryQuarters {
    using Answer = Layout<uint8_t, uint8_t>;
    static DMResult decode(uint8_t level, uint8_t count, BatteryLevel& out);
};

/// Null outputs are skipped. `rawLevel` is the device's own level, not a quarter.
struct BatteryInfo {
    using Answer = Layout<uint8_t, uint8_t, bool, uint16_t>;
    static DMResult decode(uint8_t level, uint8_t count, bool isCharging, uint16_t minutes,
                           BTBatteryStatus* status, int* talkTime, BTChargingStatus* charging,
                           BatteryLevel* rawLevel = nullptr, int* levelIndex = nullptr,
                           int* levelCount = nullptr);
};

struct SignalConfiguration {
    using Answer = Layout<uint8_t, bool, bool, bool, bool, bool, bool, uint8_t, uint8_t, int16_t>;
    static DMResult decode(uint8_t selector, bool enable, bool option1, bool option2, bool option3,
                           bool option4, bool option5, uint8_t byte1, uint8_t byte2, int16_t word,
                           uint8_t asked, SignalStrengthParams& out);
    static Elements encode(const SignalStrengthParams& params);
};

struct SignalStrength {
    using Answer = Layout<uint8_t, uint8_t, uint8_t>;
    static DMResult decode(uint8_t first, uint8_t second, uint8_t third, uint8_t asked, uint8_t& selector,
                           uint8_t& strength, SignalStrengthType& type);
};

struct PowerState {
    using Answer = Layout<uint8_t, uint16_t>;
    static DMResult decode(uint8_t selector, uint16_t state, uint8_t asked, uint16_t& out);
};

struct ConnectionStatus {
    using Answer = Layout<ByteArray, ByteArray, uint8_t>;
    static DMResult decode(const ByteArray& first, const ByteArray& second, uint8_t third, uint8_t* status,
                           uint32_t& statusLength, uint8_t* ports, uint32_t& portLength, uint8_t& last);
};

/// Two numbers of four decimal characters each.
struct LanguageVersion {
    using Answer = Layout<ByteArray>;
    static DMResult decode(const ByteArray& text, uint16_t& language, uint16_t& version);
};

struct EventSimulation {
    static Elements encode(uint16_t event, const IndirectEventSimulationParams& params);
};

// --- Buffers of the caller --------------------------------------------------------------------------------

/// Returns a text that a device has sent. Some devices use Latin-1 instead of UTF-8.
std::wstring deviceText(const std::string& bytes);

/// A name is terminated in the buffer. A number to dial loses its characters above 127.
struct Text {
    using Answer = Layout<std::string>;
    static DMResult decode(const std::string& text, wchar_t* buffer, int length);
    static Elements encode(const wchar_t* text, int32_t unused);
};

/// `count` is the room on entry and the number of entries on return. Returns false and writes nothing when
/// the buffer is null or too small.
template <typename Entry, typename Count>
bool copyEntries(const std::vector<Entry>& entries, Entry* buffer, Count& count) {
    if (!buffer || static_cast<int64_t>(entries.size()) > static_cast<int64_t>(count)) return false;
    std::copy(entries.begin(), entries.end(), buffer);
    count = static_cast<Count>(entries.size());
    return true;
}

/// Throws `DevMgrExc` for null data with a length, and for a length of 0 unless `mayBeEmpty`. For a negative
/// length, the exception carries `onNegative`.
Elements encodeBytes(const uint8_t* data, int32_t length, bool mayBeEmpty, DMResult onNegative);

template <DMResult kOnNegative = DM_RESULT_ILLEGAL_ARGUMENT, bool kMayBeEmpty = true>
struct Bytes {
    using Answer = Layout<ByteArray>;
    static DMResult decode(const ByteArray& bytes, uint8_t* buffer, auto& length) {
        return copyEntries(bytes, buffer, length) ? DM_RESULT_SUCCESS : DM_RESULT_BUFFER_TOO_SMALL;
    }
    static Elements encode(const uint8_t* data, int32_t length) {
        return encodeBytes(data, length, kMayBeEmpty, kOnNegative);
    }
};

/// Codes a list of bytes that must not be empty.
template <DMResult kOnNegative = DM_RESULT_ILLEGAL_ARGUMENT>
using SomeBytes = Bytes<kOnNegative, false>;

/// A list of 16-bit values. Null, or a count below 1, sends an empty list.
template <DMResult kOnTooSmall = DM_RESULT_BUFFER_TOO_SMALL>
struct Words {
    using Answer = Layout<WordArray>;
    static DMResult decode(const WordArray& words, uint16_t* buffer, auto& count) {
        return copyEntries(words, buffer, count) ? DM_RESULT_SUCCESS : kOnTooSmall;
    }
    static Elements encode(const uint16_t* words, int count) {
        return {pWQSArray(words && count > 0 ? WordArray(words, words + count) : WordArray())};
    }
};

/// Returns a serial number for the log, up to its first zero and with unprintable bytes as \xNN.
std::string printableBytes(const uint8_t* bytes, size_t length);

} // namespace WQAccessors
