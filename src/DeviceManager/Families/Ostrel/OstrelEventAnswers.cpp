// What the headset answers to text commands, and a few answers that begin with a code.

#include "Base/Tokenizer.h"
#include "Base/TypeConverter.h"
#include "DeviceManager/Families/Ostrel/OLMPCommand.h"
#include "DeviceManager/Families/Ostrel/OstrelCommandBase.h"
#include "DeviceManager/Families/Ostrel/OstrelEvent.h"

#include <algorithm>
#include <iterator>
#include <stdexcept>
#include <string>
#include <string_view>
#include <strings.h>
#include <vector>

struct OstrelEvent::Answer {
    std::string_view prefix;
    void (OstrelEvent::*handle)(const std::string& value);
};

namespace {

/// Returns the beginning of the answer to a command, which is the command without its value.
constexpr std::string_view answerTo(std::string_view command) {
    return command.substr(0, command.rfind(',') + 1);
}

std::string logLine(const std::string& text) {
    return "void OstrelEvent::HandlePipeData(const uint8_t *, int32_t) " + text;
}

bool startsWith(const std::string& text, std::string_view prefix) {
    return ::strncasecmp(text.c_str(), prefix.data(), prefix.size()) == 0;
}

/// Returns the number in the `count` digits from `start` on. Throws when they are not digits.
int32_t number(const std::string& text, size_t start, size_t count) {
    const std::string digits = text.substr(start, count);
    if (digits.empty() || digits.find_first_not_of("0123456789") != digits.npos)
        throw std::runtime_error("not a number in the headset's answer");
    return std::stoi(digits);
}

} // namespace

// clang-format off
const OstrelEvent::Answer OstrelEvent::kAnswers[] = {
    {answerTo(OLMPCommand::HeadsetName),      &OstrelEvent::productNameReceived},
    {answerTo(OLMPCommand::BatteryLife),      &OstrelEvent::batteryReceived},
    {answerTo(OLMPCommand::GetCallState),     &OstrelEvent::callerIdReceived},
    {answerTo(OLMPCommand::ProximityRequest), &OstrelEvent::proximityReceived},
    {answerTo(OLMPCommand::ProximityEnable),  &OstrelEvent::proximityReportingReceived},
};
// clang-format on

void OstrelEvent::HandlePipeData(const uint8_t* report, int32_t length) {
    const uint8_t* const end = report + length;
    const std::string text(report + 1, std::find(report + 1, end, 0));
    if (startsWith(text, "ODP")) return textReceived(text);
    if (length >= 2 && !settingsAnswerReceived(report, length)) LOG_DEBUG(logLine("OP case not handled "));
}

void OstrelEvent::textReceived(const std::string& text) {
    const auto* const answer =
        std::ranges::find_if(kAnswers, [&](const Answer& one) { return startsWith(text, one.prefix); });
    const bool isKnown = answer != std::end(kAnswers);
    // The caller id is private, so it stays out of the log.
    const bool isSecret = isKnown && answer->handle == &OstrelEvent::callerIdReceived;
    LOG_DEBUG(logLine("ODP received: " + (isSecret ? std::string(answer->prefix) : text)));

    const std::vector<std::string> fields = Tokenize(text, ",");
    if (!isKnown || fields.size() < 5) {
        LOG_DEBUG(logLine(" ODP report case not handled "));
        return;
    }
    // A headset that refuses a question says so in place of a value.
    if (!startsWith(fields[4], OLMPCommand::CommandNotSupported)) (this->*answer->handle)(fields[4]);
}

void OstrelEvent::productNameReceived(const std::string& value) {
    OstrelCommandBase* const command = ostrelCommand();
    if (!command) return;
    command->SetHeadsetName(wide(value));
    m_deviceEventsExt.fire(&IDeviceEventsExtCallback::onHeadsetStateChanged,
                           makeHeadsetStateEventArgs(HEADSET_STATE_PRODUCT_NAME, devicePath(), value));
}

/// The value has one digit for the battery, three for the minutes of talk time and one for the charger.
void OstrelEvent::batteryReceived(const std::string& value) {
    OstrelCommandBase* const command = ostrelCommand();
    if (!command || value.size() < 5) return;
    const HeadsetStateEventArgs args{
        .state = HEADSET_STATE_BATTERY_INFO,
        .batteryStatus = static_cast<BTBatteryStatus>(number(value, 0, 1) + 1),
        .chargingStatus = static_cast<BTChargingStatus>(number(value, 4, 1) + 1),
        .remainingTime = number(value, 1, 3),
    };
    command->setBatteryInfo(args.batteryStatus, args.remainingTime, args.chargingStatus);
    m_deviceEventsExt.fire(&IDeviceEventsExtCallback::onHeadsetStateChanged, args);
}

void OstrelEvent::callerIdReceived(const std::string& value) {
    OstrelCommandBase* const command = ostrelCommand();
    if (!command || value.size() < 2) return;
    const std::string callerId = value.substr(1); // the first character is the call's state
    command->setCallerId(wide(callerId).c_str());
    MobilePresenceEventArgs args{.state = MOBILE_CALL_STATE_CALLER_ID};
    if (callerId.size() < std::size(args.callerId)) callerId.copy(args.callerId, callerId.size());
    m_mobilePresence.fire(&IMobilePresenceEventsCallback::onPresenceChanged, args);
}

void OstrelEvent::proximityReceived(const std::string& value) {
    constexpr int32_t kNear = 1, kFar = 2;
    const int32_t state = number(value, 1, 1);
    fireProximity(state == 0 ? kFar : state == 1 ? kNear : 0);
}

void OstrelEvent::proximityReportingReceived(const std::string& value) {
    constexpr int32_t kDisabled = 3, kEnabled = 4;
    const int32_t state = number(value, 1, 1);
    fireProximity(state == 0 ? kDisabled : state == 1 ? kEnabled : 0);
}

void OstrelEvent::fireProximity(int32_t proximity) {
    m_deviceEventsExt.fire(&IDeviceEventsExtCallback::onHeadsetStateChanged,
                           HeadsetStateEventArgs{.state = HEADSET_STATE_PROXIMITY, .proximity = proximity});
}
