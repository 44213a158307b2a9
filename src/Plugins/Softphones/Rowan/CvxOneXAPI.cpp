#include "Plugins/Softphones/Rowan/CvxOneXAPI.h"

#include "Base/Trace.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

using namespace std::chrono_literals;

namespace OneX {
namespace {

constexpr Platform::BusPeer::Address kOneX{"local.onex.ASCHeadSetConnection", "/ASCHeadSetConnection",
                                           "local.onex.AvayaHeadSetInterface"};
constexpr auto kHoldDelay = 500ms;
constexpr auto kLongestAnswer = 2s;
constexpr int32_t kStarKey = 10, kHashKey = 11;

struct CallNotification {
    std::string_view name;
    std::optional<CvxOneXCall::State> state; ///< without one, the dictionary tells it
    bool isOutgoing = false;
};

// clang-format off
constexpr CallNotification kCallNotifications[] = {
    {"kASCIncomingCallSession",    CvxOneXCall::NotConnected},
    {"kASCOutgoingCallSession",    CvxOneXCall::NotConnected, true},
    {"kASCEstablishedCallSession", CvxOneXCall::Active},
    {"kASCCallHeldEvent",          CvxOneXCall::OnHold},
    {"kASCCallUnheldEvent",        std::nullopt},
    {"kASCCallUpdated",            std::nullopt},
    {"kASCCallEnded",              CvxOneXCall::Ended},
};
// clang-format on

CvxOneXCall::State callCvxStateFromStringState(const std::string& text) {
    if (text == "Incoming") return CvxOneXCall::NotConnected;
    if (text == "Active") return CvxOneXCall::Active;
    return text == "OnHold" ? CvxOneXCall::OnHold : CvxOneXCall::Unknown;
}

/// The number with which the text begins, or 0.
int32_t integerValue(const std::string& text) {
    return static_cast<int32_t>(std::strtol(text.c_str(), nullptr, 10));
}

/// Returns nothing when the dictionary has no call id. The id may be a number or a text.
std::optional<CvxOneXCall> callFrom(const Platform::BusPeer::Dictionary& dictionary) {
    const auto text = [&](const char* key) {
        const auto found = dictionary.find(key);
        const auto* const value =
            found == dictionary.end() ? nullptr : std::get_if<std::string>(&found->second);
        return value ? *value : std::string();
    };
    const auto id = dictionary.find("callIdKey");
    if (id == dictionary.end()) return {};
    const auto* const number = std::get_if<int32_t>(&id->second);
    return CvxOneXCall{number ? *number : integerValue(text("callIdKey")), text("callerIdKey"),
                       callCvxStateFromStringState(text("stateOfCallKey"))};
}

} // namespace

CvxOneXAPI::CvxOneXAPI(CvxOneXNotificationListener& delegate)
    : m_delegate(delegate), m_peer("AvayaOneX_Connection", kOneX,
                                   {.found = [this] { oneXDidFound(); },
                                    .lost = [this] { connectionDidDie(); },
                                    .signalled = std::bind_front(&CvxOneXAPI::handleIncomingEvent, this)}) {}

// --- From one-X --------------------------------------------------------------------------------------------

void CvxOneXAPI::oneXDidFound() {
    notifyOneXStatus(ONEX_EVENT_RUNNING);
    m_peer.send("registerConnection");
    LOG_DEBUG("OneX become available");
    m_oneXMuted = false;
    notifyOneXStatus(ONEX_EVENT_ACTIVE);
    LOG_DEBUG("OneX proxy connection is opened");
}

void CvxOneXAPI::connectionDidDie() {
    LOG_DEBUG("OneX proxy connection is not valid anymore");
    notifyOneXStatus(ONEX_EVENT_NOT_ACTIVE);
}

void CvxOneXAPI::handleIncomingEvent(const std::string& name, const Dictionary& information) {
    if (name == "kASCDidRegister") {
        m_peer.send("registerConnection");
        return notifyOneXStatus(ONEX_EVENT_ACTIVE);
    }
    if (name == "kASCDidUnRegister") {
        notifyOneXStatus(ONEX_EVENT_NOT_ACTIVE);
        return m_peer.send("deRegisterConnection");
    }
    if (name == "kASCPhoneMutedEvent") return setOneXMuted(true);
    if (name == "kASCPhoneUnmutedEvent") return setOneXMuted(false);

    const auto* const row = std::ranges::find(kCallNotifications, name, &CallNotification::name);
    if (row == std::end(kCallNotifications)) {
        LOG_DEBUG("Unregognized event was received from OneX");
        return;
    }
    std::optional<CvxOneXCall> call = callFrom(information);
    if (!call) return;
    call->callState = row->state.value_or(call->callState);
    call->isOutgoing = row->isOutgoing;
    m_delegate.CvxOneXEventHandler(ONEX_EVENT_CALL_STATUS_CHANGED, *call);
}

void CvxOneXAPI::setOneXMuted(bool muted) {
    if (std::exchange(m_oneXMuted, muted) == muted) return;
    LOG_DEBUG(muted ? "OneX become muted" : "OneX become unmuted");
    m_delegate.CvxOneXEventHandler(ONEX_EVENT_MUTE_CHANGED, muted);
}

// --- To one-X ----------------------------------------------------------------------------------------------

std::vector<CvxOneXAPI::Dictionary> CvxOneXAPI::findActiveCallIds() {
    return m_peer.ask("findActiveCallIds", kLongestAnswer);
}

void CvxOneXAPI::postFor(const CvxOneXCall& call, std::function<void(int32_t)> request,
                         Platform::Duration delay) {
    if (call.callId != 0) m_peer.post(std::bind_front(std::move(request), call.callId), delay);
}

void CvxOneXAPI::handleCurrentCalls() {
    m_peer.post([this] {
        for (const Dictionary& dictionary : findActiveCallIds())
            if (const auto call = callFrom(dictionary))
                m_delegate.CvxOneXEventHandler(ONEX_EVENT_CALL_STATUS_CHANGED, *call);
    });
}

void CvxOneXAPI::makeCallWithContactPhoneNumber(const std::string& number) {
    if (!number.empty()) m_peer.post([this, number] { m_peer.send("makeAudioCall", {number}); });
}

void CvxOneXAPI::acceptCall(const CvxOneXCall& call) {
    LOG_DEBUG("AvayaOneXPlugin: CvxOneXCall: answerCall: %d", call.callId);
    if (call.callState != CvxOneXCall::NotConnected) return;
    postFor(call, [this](int32_t id) { m_peer.send("answerCallWithAudio", {id}); });
}

void CvxOneXAPI::terminateCall(const CvxOneXCall& call) {
    LOG_DEBUG("AvayaOneXPlugin: CvxOneXCall: terminateCall: %d", call.callId);
    postFor(call, [this](int32_t id) { m_peer.send("endCallWithId", {id}); });
}

void CvxOneXAPI::holdCall(const CvxOneXCall& call) {
    LOG_DEBUG("AvayaOneXPlugin: CvxOneXCall: holdCall: %d", call.callId);
    const auto hold = [this](int32_t id) { m_peer.send("holdCallWithId", {id}); };
    postFor(call, hold, kHoldDelay);
}

void CvxOneXAPI::resumeCall(const CvxOneXCall& call) {
    LOG_DEBUG("AvayaOneXPlugin: CvxOneXCall: resumeCall: %d", call.callId);
    postFor(call, [this](int32_t id) { m_peer.send("resumeCallWithId", {id}); });
}

void CvxOneXAPI::mute(bool muted, const CvxOneXCall& call) {
    postFor(call, [this, muted](int32_t id) {
        if (std::exchange(m_oneXMuted, muted) != muted)
            m_peer.send(muted ? "muteCallWithId" : "unMuteCallWithId", {id});
    });
}

void CvxOneXAPI::sendDTMFToneWithKey(const std::string& key, const CvxOneXCall& call) {
    const int32_t code = key == "*" ? kStarKey : key == "#" ? kHashKey : integerValue(key);
    postFor(call, [this, code](int32_t id) { m_peer.send("sendDTMFforCallWithId", {code, id}); });
}

} // namespace OneX
