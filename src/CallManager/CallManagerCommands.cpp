// What softphones report of their calls, and the transitions behind it.
#include "CallManager/CallManager.h"

#include "Api/Devices/IDeviceListener.h"
#include "Api/Sessions/SoftphoneTable.h"
#include "Base/Guarded.h"
#include "Base/TypeConverter.h"
#include "CallManager/Handlers/ICallHandler.h"
#include "CallManager/Sessions/Session.h"
#include "CallManager/TransitionOrigin.h"

#include <algorithm>
#include <chrono>

using namespace std::chrono_literals;

std::string PrintCall(ICall* call) {
    if (!call) return "Call( <none> ) ";
    return "Call( ID: <" + std::to_string(call->getID()) + "> ConfID: <" +
           std::to_string(call->getConferenceID()) + "> InConf: <" + (call->getInConference() ? "1" : "0") +
           "> ) ";
}

std::string PrintContact(IContact* contact) {
    if (!contact) return "Contact( <none> ) ";
    const auto printed = [](const wchar_t* text) { return utf8(text ? text : L""); };
    return "Contact( Name: <" + printed(contact->getName()) + "> Phone: <" + printed(contact->getPhone()) +
           "> ) ";
}

namespace Corvex {

namespace {

/// A softphone may follow a request only after it was asked for the opposite. What it reports later than this
/// is a click of its user.
constexpr auto kLongestAnswer = 1500ms;

/// Sets a flag for the length of a scope.
class FlagDuring {
public:
    explicit FlagDuring(bool& flag) : m_flag(flag) { m_flag = true; }
    ~FlagDuring() { m_flag = false; }
    FlagDuring(const FlagDuring&) = delete;
    FlagDuring& operator=(const FlagDuring&) = delete;

private:
    bool& m_flag;
};

std::string routeText(eAudioRoute route) {
    return " route: " + std::to_string(route);
}

const boost::uuids::uuid& guidOf(ISession* session) {
    return dynamic_cast<Session&>(*session).getGuid();
}

/// Connects a call that the softphone has answered itself, without asking the softphone to answer.
void answerUnasked(CallManager& manager, const ptCall& call) {
    const bool reportAnswer = std::exchange(call->m_reportAnswer, false);
    if (!manager.answerCall(call)) call->m_reportAnswer = reportAnswer;
}

} // namespace

CMResult CallManager::runCommand(const CommandTexts& texts, ISession* session, ICall* call,
                                 const LogDetails& details, const std::function<CMResult()>& work) {
    if (!session || !call) {
        LOG_ERROR(std::string(texts.nullArgument));
        return CM_RESULT_INVALID_ARGUMENT;
    }
    return guarded(texts.exception, CM_RESULT_FAIL, [&] {
        if (texts.info) LOG_INFO(texts.info + PrintCall(call) + (details ? details() : ""));
        const std::lock_guard lock(m_mutex);
        const CMResult result = work();
        watchLines(true);
        return result;
    });
}

CMResult CallManager::runCallCommand(const CommandTexts& texts, ISession* session, ICall* call,
                                     const LogDetails& details,
                                     const std::function<CMResult(const ptCall&)>& work) {
    return runCommand(texts, session, call, details, [&] {
        const ptCall known = findCall(session, call);
        return known ? work(known) : CM_RESULT_SUCCESS;
    });
}

ptCall CallManager::findCall(ISession* session, ICall* call) {
    const boost::uuids::uuid& guid = guidOf(session);
    const std::lock_guard lock(m_mutex);
    const int32_t localId = m_callIdMap.getMappedId(guid, call->getID());
    // The id is unknown. The lookup's -1 must not be mistaken for a call whose id really is -1.
    if (localId < 0 && call->getID() >= 0) return nullptr;
    const auto found = m_calls.find({guid, localId});
    return found == m_calls.end() ? nullptr : found->second;
}

void CallManager::putOnDevice(const ptCall& call, DeviceInfo* device) {
    call->m_device = device;
    if (device) call->m_devicePath = device->m_path;
}

ptCall CallManager::CreateCall(ISession* session, ICall* call, IContact* contact, eAudioRoute route,
                               bool incoming) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    ptCall result;
    try {
        const boost::uuids::uuid& guid = guidOf(session);
        CallID localId(m_callIdMap.insertSoftphoneId(guid, call->getID()));
        localId.setConferenceID(call->getConferenceID());
        localId.setInConference(call->getInConference());

        const CallKey key{guid, localId.getID()};
        if (const auto known = m_calls.find(key); known != m_calls.end()) {
            result = known->second;
        } else {
            result = std::make_shared<Call>(session, &localId, contact, incoming);
            result->m_audioRoute = route;
            result->m_startTime = Platform::now();
            m_calls.emplace(key, result);
        }
        for (const auto& device : m_deviceSet)
            device->m_audioOff = false;
    } catch (const std::exception& error) {
        LOG_INFO("CreateCall exception: " + std::string(error.what()));
    }
    return result;
}

// Commands

CMResult CallManager::incomingCall(ISession* session, ICall* call, IContact* contact, RingTone,
                                   eAudioRoute route) {
    FUNCLOG;
    const auto arrival = Platform::now(); // the lock may be held for seconds
    static constexpr CommandTexts texts{"incomingCall : Session or CallId NULL", "IncomingCall  ",
                                        "incomingCall exception: "};
    return runCommand(
        texts, session, call, [&] { return PrintContact(contact) + routeText(route); },
        [&] {
            // The softphone reuses the id of a call in progress, so it never reported the end of that call.
            if (const ptCall known = findCall(session, call); known && !isUnanswered(known->m_state))
                call_Terminate(known);
            const ptCall created = CreateCall(session, call, contact, route, true);
            if (!created) return CM_RESULT_FAIL;
            if (created->m_state == INTERNAL_CALL_STATE_IDLE) created->m_startTime = arrival;
            // A call that is reported again stays on its device, because an earlier call may have left that
            // headset's audio open.
            putOnDevice(created, created->m_device ? created->m_device : GetADeviceFromDeviceSet());
            processIncomingCall(created);
            return CM_RESULT_SUCCESS;
        });
}

CMResult CallManager::outgoingCall(ISession* session, ICall* call, IContact* contact, eAudioRoute route) {
    FUNCLOG;
    static constexpr CommandTexts texts{"outgoingCall: Session or CallId NULL", "OutgoingCall  ",
                                        "outgoingCall exception: "};
    return runCommand(
        texts, session, call, [&] { return PrintContact(contact) + routeText(route); },
        [&] {
            const ptCall created = CreateCall(session, call, contact, route, false);
            if (!created) return CM_RESULT_FAIL;
            processOutgoingCall(created);
            return CM_RESULT_SUCCESS;
        });
}

CMResult CallManager::terminateCall(ISession* session, ICall* call) {
    FUNCLOG;
    static constexpr CommandTexts texts{"terminateCall : Session or CallId NULL", "TerminateCall  ",
                                        "terminateCall exception: "};
    return runCallCommand(texts, session, call, {}, [&](const ptCall& known) {
        call_Terminate(known);
        ProcessDisplayDevice(known);
        return CM_RESULT_SUCCESS;
    });
}

CMResult CallManager::answeredCall(ISession* session, ICall* call) {
    FUNCLOG;
    static constexpr CommandTexts texts{"answeredCall : Session or CallId NULL", "AnsweredCall  ",
                                        "answeredCall exception: "};
    return runCallCommand(texts, session, call, {}, [&](const ptCall& known) {
        if (!call_Answered(known)) repeatRequests(known);
        return CM_RESULT_SUCCESS;
    });
}

CMResult CallManager::holdCall(ISession* session, ICall* call) {
    FUNCLOG;
    static constexpr CommandTexts texts{"holdCall : Session or CallId NULL", "HoldCall  ",
                                        "holdCall exception: "};
    return runCallCommand(texts, session, call, {}, [&](const ptCall& known) {
        const bool isAnswer = Platform::now() < std::exchange(known->m_askedToHold, {}) + kLongestAnswer;
        if (isAnswer && known->m_state == INTERNAL_CALL_STATE_CONNECTED) {
            FireCallStateChangedEvent(known, RESUME_CALL); // It was asked to resume after that.
            return CM_RESULT_SUCCESS;
        }
        {
            const FlagDuring reported(known->m_fromSoftphone);
            holdCall(known);
        }
        if (!IsOCSession(known->m_session.get())) ProcessDisplayDevice(known);
        return CM_RESULT_SUCCESS;
    });
}

CMResult CallManager::resumeCall(ISession* session, ICall* call) {
    FUNCLOG;
    static constexpr CommandTexts texts{"resumeCall : Session or CallId NULL", "ResumeCall  ", ""};
    return runCallCommand(texts, session, call, {}, [&](const ptCall& known) {
        if (repeatRequests(known)) return CM_RESULT_SUCCESS;
        call_Resume(known);
        ProcessDisplayDevice(known);
        return CM_RESULT_SUCCESS;
    });
}

CMResult CallManager::insertCall(ISession* session, ICall* call, IContact* contact) {
    FUNCLOG;
    static constexpr CommandTexts texts{"insertCall : Session or CallId NULL", "InsertCall  ",
                                        "insertCall exception: "};
    return runCommand(
        texts, session, call, [&] { return PrintContact(contact); },
        [&] {
            if (const ptCall known = findCall(session, call)) {
                if (contact) known->m_contact = std::make_unique<Contact>(contact);
                if (contact && !known->m_incoming)
                    UpdateDisplayDevice(known);
                else
                    ProcessDisplayDevice(known);
                return CM_RESULT_SUCCESS;
            }

            ptCall created = CreateCall(session, call, contact, ToHeadset, false);
            if (!created) return CM_RESULT_FAIL;
            created->m_inserted = true;
            created->m_state = INTERNAL_CALL_STATE_CONNECTED;
            forgetDialledDigits();
            putOnDevice(created, GetADeviceFromDeviceSet());
            if (created->m_device) showCarriedCall(created->m_device);
            SetActiveCall(created);
            agreeOnMute(created);
            UpdateDisplayDevice(created);
            return CM_RESULT_SUCCESS;
        });
}

CMResult CallManager::setConferenceId(ISession* session, ICall* call) {
    FUNCLOG;
    static constexpr CommandTexts texts{"setConferenceId : session or callid NULL", "SetConferenceId  ",
                                        "setConferenceId exception: "};
    return runCallCommand(texts, session, call, {}, [&](const ptCall& known) {
        known->m_callId->setInConference(call->getInConference());
        known->m_callId->setConferenceID(call->getConferenceID());
        return CM_RESULT_SUCCESS;
    });
}

CMResult CallManager::eventActionFailed(ISession* session, ICall* call) {
    FUNCLOG;
    static constexpr CommandTexts texts{"eventActionFailed : Session or CallId NULL", nullptr, ""};
    return runCallCommand(texts, session, call, {}, [&](const ptCall& known) {
        rollbackState(known);
        return CM_RESULT_SUCCESS;
    });
}

bool CallManager::terminateRingingCall(ISession* session, ICall* call) {
    FUNCLOG;
    if (!session || !call) return false;
    const std::lock_guard lock(m_mutex);
    const ptCall known = findCall(session, call);
    if (!known || known->m_state > INTERNAL_CALL_STATE_RINGING) return false;
    call_Terminate(known);
    ProcessDisplayDevice(known);
    return true;
}

// New calls

void CallManager::processIncomingCall(ptCall call) {
    FUNCLOG;
    const eInternalCallState oldState = call->m_state;
    if (!Fire_ExitActions(call)) return;
    call->m_state = INTERNAL_CALL_STATE_WAIT_RINGING;
    m_ringingCall.clear(call); // a call that is reported again while it rings must ring again
    if (!Fire_EnterActions(call)) call->m_state = oldState;
    if (!IsOCSession(call->m_session.get()) && !IsNECSession(call->m_session.get()))
        ProcessDisplayDevice(call);
}

void CallManager::processOutgoingCall(ptCall call) {
    FUNCLOG;
    const eInternalCallState state = call->m_state;
    const bool begins = state == INTERNAL_CALL_STATE_IDLE || state == INTERNAL_CALL_STATE_RINGING;
    if (begins && !call->m_device) putOnDevice(call, GetADeviceFromDeviceSet());
    const std::shared_ptr<ICallHandler> handler = handlerOf(call);
    if (handler) handler->processOutgoingCallHook(call);
    if (!begins) return;

    const bool holdOthers = !othersToHold(call).empty();
    if (!handler || handler->OverrideOutgoingHold(call, TestAndGetActiveCall(), holdOthers))
        holdOthersThan(call);

    const bool showCall = !IsOCSession(call->m_session.get());
    if (state == INTERNAL_CALL_STATE_RINGING) {
        answerUnasked(*this, call);
        if (showCall) UpdateDisplayDevice(call);
        return;
    }
    if (!Fire_ExitActions(call)) return;
    call->m_state = INTERNAL_CALL_STATE_CONNECTED;
    call->m_reportAnswer = false;
    if (!Fire_EnterActions(call))
        call->m_state = INTERNAL_CALL_STATE_IDLE;
    else if (showCall)
        UpdateDisplayDevice(call);
}

void CallManager::incomingCall(ISession* session, std::shared_ptr<CallID> callId, ::LineType line,
                               DeviceInfo* device) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    ptCall call;
    try {
        call = findCall(session, callId.get());
        if (!call) call = CreateCall(session, callId.get(), nullptr, ToHeadset, true);
    } catch (const std::exception& error) {
        LOG_ERROR(std::string(error.what()));
    }
    if (!call) return;
    call->m_audioRoute = ToHeadset;
    call->m_lineType = line;
    putOnDevice(call, device);
    processIncomingCall(call);
}

void CallManager::outgoingCall(ISession* session, std::shared_ptr<CallID> callId, ::LineType line,
                               DeviceInfo* device, bool dummy) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    ptCall call = findCall(session, callId.get());
    if (!call) call = CreateCall(session, callId.get(), nullptr, ToHeadset, false);
    if (!call) return;
    call->m_lineType = line;
    call->m_audioRoute = ToHeadset;
    putOnDevice(call, device);
    call->m_dummy = dummy;
    processOutgoingCall(call);
}

// Transitions that softphones report

void CallManager::call_Terminate(ptCall call) {
    FUNCLOG;
    const FlagDuring reported(call->m_fromSoftphone);
    const eInternalCallState oldState = call->m_state;
    if (oldState == INTERNAL_CALL_STATE_IDLE) return;
    call->m_isEnding = true;
    Fire_ExitActions(call);
    if (oldState == INTERNAL_CALL_STATE_RINGING) m_ringingCall.clear(call);
    call->m_state = INTERNAL_CALL_STATE_IDLE;
    Fire_EnterActions(call);
}

bool CallManager::repeatRequests(const ptCall& call) {
    const bool isAnswer = call->m_isAsked && Platform::now() < call->m_askedToConnect + kLongestAnswer;
    repeatMute(call);
    if (!isAnswer || call->m_state != INTERNAL_CALL_STATE_HOLD || !TestAndGetActiveCall()) return false;
    FireCallStateChangedEvent(call, HOLD_CALL);
    return true;
}

bool CallManager::call_Answered(ptCall call) {
    FUNCLOG;
    if (!call || call->m_state == INTERNAL_CALL_STATE_CONNECTED || call->m_state == INTERNAL_CALL_STATE_HOLD)
        return false;
    const FlagDuring reported(call->m_fromSoftphone);
    if (call->m_state == INTERNAL_CALL_STATE_WAIT_RINGING)
        answerWaitRinging(call, false, true);
    else
        answerUnasked(*this, call);
    return true;
}

void CallManager::call_Resume(ptCall call) {
    FUNCLOG;
    const FlagDuring reported(call->m_fromSoftphone);
    if (call->m_state == INTERNAL_CALL_STATE_WAIT_RINGING) {
        answerWaitRinging(call, false, true);
    } else if (call->m_state == INTERNAL_CALL_STATE_RINGING) {
        answerUnasked(*this, call);
    } else {
        resumeCall(call);
    }
}

bool CallManager::holdCall(ptCall call) {
    FUNCLOG;
    if (!call) return false;
    if (call->m_state != INTERNAL_CALL_STATE_CONNECTED && !call->m_inserted) return true;

    const TransitionOrigin origin(*call);
    bool held = Fire_ExitActions(call);
    if (held) {
        call->m_state = INTERNAL_CALL_STATE_HOLD;
        held = Fire_EnterActions(call);
    }
    if (!held) {
        const auto handler = handlerOf(call);
        // Leaving Connected closed the device's line, so open it again.
        if (origin.restore() && handler) handler->EnterStateConnected(call);
        return false;
    }
    for (const ptCall& partner : call->GetConferenceCalls())
        if (!holdCall(partner)) return false;
    return true;
}

bool CallManager::resumeCall(ptCall call) {
    FUNCLOG;
    if (!call) return false;
    if (call->m_state != INTERNAL_CALL_STATE_HOLD && !call->m_inserted) return true;
    holdOthersThan(call);
    if (!resumeBesideOthers(call)) return false;
    return std::ranges::all_of(othersInConferenceOfSoftphone(call), [this](const ptCall& other) {
        return other->m_state != INTERNAL_CALL_STATE_HOLD || resumeBesideOthers(other);
    });
}

bool CallManager::resumeBesideOthers(const ptCall& call) {
    FUNCLOG;
    if (call->m_state != INTERNAL_CALL_STATE_HOLD && !call->m_inserted) return true;
    const TransitionOrigin origin(*call);
    if (!Fire_ExitActions(call)) {
        const auto handler = handlerOf(call);
        // Leaving Hold opened the device's line, so hold it again.
        if (origin.restore() && handler) handler->EnterStateHold(call);
        if (call->m_state == INTERNAL_CALL_STATE_HOLD) m_heldCalls.add(call); // a button may have taken it
        return false;
    }
    m_heldCalls.remove(call);
    call->m_state = INTERNAL_CALL_STATE_CONNECTED;
    call->m_reportAnswer = false;
    if (!Fire_EnterActions(call)) {
        LOG_ERROR("resumeCall: Unable to go to connected state");
        return false;
    }
    for (const ptCall& partner : call->GetConferenceCalls())
        if (!resumeBesideOthers(partner)) return false;
    return true;
}

bool CallManager::rollbackState(ptCall call) {
    FUNCLOG;
    if (call->m_state == INTERNAL_CALL_STATE_HOLD && call->m_prevState == INTERNAL_CALL_STATE_CONNECTED)
        return resumeBesideOthers(call); // The user may talk on another call by now.
    if (call->m_state == INTERNAL_CALL_STATE_CONNECTED && call->m_prevState == INTERNAL_CALL_STATE_HOLD)
        return holdCall(call);
    return true;
}

// Devices of calls

DeviceInfo* CallManager::GetADeviceFromDeviceSet() {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    if (m_deviceSet.empty()) return nullptr;
    if (m_activeDevice) return m_activeDevice;
    DeviceInfo* const chosen = findAgain(m_chosenDevice);
    StepUpDevice(chosen ? chosen : m_deviceSet.front().get());
    return m_activeDevice;
}

bool CallManager::IsOCSession(ISession* session) {
    static constexpr const wchar_t* names[] = {PluginName::MicrosoftSkypeForBusiness,
                                               PluginName::MicrosoftTeams, PluginName::CitrixVDIS4B};
    return std::any_of(std::begin(names), std::end(names),
                       [session](const wchar_t* name) { return IsSessionPluginSame(session, name); });
}

bool CallManager::isSameSession(ISession* first, ISession* second) {
    return first && second && dynamic_cast<Session&>(*first) == dynamic_cast<Session&>(*second);
}

} // namespace Corvex
