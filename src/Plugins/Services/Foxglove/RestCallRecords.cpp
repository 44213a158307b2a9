#include "Plugins/Services/Foxglove/RestCallRecords.h"

#include "Base/JsonDeSerializer.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"

#include <boost/lexical_cast.hpp>
#include <functional>
#include <memory>
#include <sstream>
#include <stdexcept>
#include <string>
#include <string_view>
#include <strings.h>

namespace {

constexpr int kInvalid = 2;

/// Returns a member as a text. Older clients write booleans without quotes, so those are converted. Any other
/// type throws, which ends the request.
std::string textMember(const JsonDeSerializer& object, const char* key) {
    std::string text;
    bool flag = false;
    if (!object.hasValue(key) || object.tryGetValue(key, text)) return text;
    if (object.tryGetValue(key, flag)) return flag ? "true" : "false";
    throw std::runtime_error("Type is not convertible to string");
}

/// Stores the number that the member holds as a text. Returns false when the text is not a number, and true
/// when the member is missing.
bool readNumber(const JsonDeSerializer& object, const char* key, const std::function<void(int32_t)>& store) {
    if (!object.hasValue(key)) return true;
    const std::string text = textMember(object, key);
    try {
        store(boost::lexical_cast<int32_t>(text));
        return true;
    } catch (const boost::bad_lexical_cast& error) {
        LOG_ERROR(std::string(key) + ": Invalid parameter: " + text + ": " + error.what());
        return false;
    }
}

struct ContactText {
    const char* key;
    const wchar_t* (Corvex::Contact::*get)();
    void (Corvex::Contact::*set)(const wchar_t*);
    const wchar_t* (*from)(const ContactData&);
};

// clang-format off
constexpr ContactText kContactTexts[] = {
    {"Name",         &Corvex::Contact::getName,         &Corvex::Contact::setName,         [](const ContactData& data) { return data.name; }},
    {"FriendlyName", &Corvex::Contact::getFriendlyName, &Corvex::Contact::setFriendlyName, [](const ContactData& data) { return data.friendlyName; }},
    {"SipUri",       &Corvex::Contact::getSipUri,       &Corvex::Contact::setSipUri,       [](const ContactData& data) { return data.sipUri; }},
    {"Phone",        &Corvex::Contact::getPhone,        &Corvex::Contact::setPhone,        [](const ContactData& data) { return data.phone; }},
    {"Email",        &Corvex::Contact::getEmail,        &Corvex::Contact::setEmail,        [](const ContactData& data) { return data.email; }},
    {"WorkPhone",    &Corvex::Contact::getWorkPhone,    &Corvex::Contact::setWorkPhone,    [](const ContactData& data) { return data.workPhone; }},
    {"MobilePhone",  &Corvex::Contact::getMobilePhone,  &Corvex::Contact::setMobilePhone,  [](const ContactData& data) { return data.mobilePhone; }},
    {"HomePhone",    &Corvex::Contact::getHomePhone,    &Corvex::Contact::setHomePhone,    [](const ContactData& data) { return data.homePhone; }},
};
// clang-format on

/// One call of a snapshot.
class CRestCallInfo : public ITextSerializable {
public:
    explicit CRestCallInfo(ICallInfo& info) : m_callId(info.getCallId()), m_isActive(info.isActive()) {
        info.getSessionId(m_sessionId, std::size(m_sessionId));
        info.getSource(m_source, std::size(m_source));
    }

    void serialize(CJSONSerializer& serializer) const override {
        serializer.addValue("CallId", m_callId);
        serializer.addValue("SessionId", m_sessionId);
        serializer.addValue("Source", m_source);
        serializer.addValue("IsActive", m_isActive);
    }

private:
    const int32_t m_callId;
    char m_sessionId[64] = {};
    wchar_t m_source[128] = {};
    const bool m_isActive;
};

int32_t dialedKey(const CallStateEventArgs& args) {
    if (args.optionCount < 1 || std::string_view(args.options[0].key) != Corvex::Options::DTMF_KEY) return 0;
    const std::string value = args.options[0].value;
    int32_t key = 0;
    if (std::istringstream(value) >> key) return key;
    if (value == "#") return 10;
    return value == "*" ? 11 : 0;
}

} // namespace

void CRestCall::serialize(CJSONSerializer& serializer) const {
    serializer.addValue("Id", m_id);
    serializer.addValue("ConferenceId", m_conferenceId);
    serializer.addValue("InConference", m_inConference);
}

int CRestCall::populateCallFromJsonString(const std::string& text) {
    const JsonDeSerializer object(text);
    if (!object.isObject()) {
        LOG_ERROR("RestCall: invalid request");
        return kInvalid;
    }
    bool valid = readNumber(object, "Id", [this](int32_t id) { m_id = id; });
    valid &= readNumber(object, "ConferenceId", [this](int32_t id) { m_conferenceId = id; });
    if (object.hasValue("InConference")) {
        const std::string flag = textMember(object, "InConference");
        const bool isTrue = strcasecmp(flag.c_str(), "true") == 0;
        if (isTrue || strcasecmp(flag.c_str(), "false") == 0) {
            m_inConference = isTrue;
        } else {
            LOG_ERROR("InConference: Invalid parameter: " + flag);
            valid = false;
        }
    }
    return valid ? 0 : kInvalid;
}

CRestContact::CRestContact(const ContactData& data) {
    setID(data.id);
    for (const ContactText& text : kContactTexts)
        (this->*text.set)(text.from(data));
}

void CRestContact::serialize(CJSONSerializer& serializer) const {
    // The getters are not const because the framework's interface is not.
    CRestContact& contact = const_cast<CRestContact&>(*this);
    serializer.addValue("Id", contact.getID());
    for (const ContactText& text : kContactTexts)
        serializer.addValue(text.key, (contact.*text.get)());
}

int CRestContact::populateContactFromJsonString(const std::string& text) {
    const JsonDeSerializer object(text);
    if (!object.isObject()) {
        LOG_ERROR("RestContact: invalid request");
        return kInvalid;
    }
    for (const ContactText& member : kContactTexts)
        (this->*member.set)(wide(textMember(object, member.key)).c_str());
    return readNumber(object, "Id", [this](int32_t id) { setID(id); }) ? 0 : kInvalid;
}

CRestCallManagerState::CRestCallManagerState(ICallManagerState& state)
    : m_hasActiveCall(state.HasActiveCall()), m_callsOnHold(state.numberOfCallsOnHold()) {
    ICallInfoGroup* group = nullptr;
    if (!state.getCalls(&group) || !group) return;
    for (uint32_t i = 0; i < group->numCalls(); ++i)
        m_calls.push_back(std::make_shared<CRestCallInfo>(*group->getCall(i)));
}

void CRestCallManagerState::serialize(CJSONSerializer& serializer) const {
    serializer.addValue("HasActiveCall", m_hasActiveCall);
    serializer.addValue("CallOnHold", m_callsOnHold);
    serializer.addValue("Calls", m_calls);
}

CRestCallState::CRestCallState(const CallStateEventArgs& args)
    : m_action(args.callState), m_deviceEvent(args.actionSource), m_callSource(args.pluginName),
      m_call(std::make_shared<CRestCall>(args.callId, args.conferenceId, args.inConference)),
      m_dialedKey(dialedKey(args)) {}

void CRestCallState::serialize(CJSONSerializer& serializer) const {
    serializer.addValue("Action", static_cast<int>(m_action));
    serializer.addValue("CallId", TextSerializablePtr(m_call));
    serializer.addValue("CallSource", m_callSource);
    serializer.addValue("DeviceEvent", m_deviceEvent);
    serializer.addValue("DialedKey", m_dialedKey);
}
