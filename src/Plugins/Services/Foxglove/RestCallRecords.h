#pragma once

#include "Api/Calls/CallStateEventArgs.h"
#include "Api/Calls/Contact.h"
#include "Api/Calls/ICall.h"
#include "Api/Calls/ICallManagerState.h"
#include "Api/Sessions/ICallEvents.h"
#include "Plugins/Services/Foxglove/CJSONSerializer.h"

#include <memory>
#include <string>

/// A call id, as clients write it and as the framework takes it.
class CRestCall : public ITextSerializable, public ICall {
public:
    CRestCall() = default;
    CRestCall(int32_t id, int32_t conferenceId, bool inConference)
        : m_id(id), m_conferenceId(conferenceId), m_inConference(inConference) {}

    void serialize(CJSONSerializer& serializer) const override;

    // clang-format off
    int32_t getID() override                         { return m_id; }
    void setID(int32_t id) override                  { m_id = id; }
    int32_t getConferenceID() override               { return m_conferenceId; }
    void setConferenceID(int32_t id) override        { m_conferenceId = id; }
    bool getInConference() override                  { return m_inConference; }
    void setInConference(bool inConference) override { m_inConference = inConference; }
    // clang-format on

    /// Reads the members that the client's JSON text has. Returns 0 on success, and 2 when the text is not an
    /// object or a member is invalid; the valid members are taken all the same. Throws when a member is
    /// neither a text nor a boolean.
    int populateCallFromJsonString(const std::string& text);

private:
    int32_t m_id = 0;
    int32_t m_conferenceId = 0;
    bool m_inConference = false;
};

/// A contact, as clients write it and as the framework takes it.
class CRestContact : public ITextSerializable, public Corvex::Contact {
public:
    CRestContact() = default;
    explicit CRestContact(const ContactData& data);

    void serialize(CJSONSerializer& serializer) const override;

    /// Reads a contact the way a call is read. Text members that are missing become empty.
    int populateContactFromJsonString(const std::string& text);
};

/// A snapshot of the call manager. Keeps nothing of the framework's.
class CRestCallManagerState : public ITextSerializable {
public:
    explicit CRestCallManagerState(ICallManagerState& state);
    void serialize(CJSONSerializer& serializer) const override;

private:
    bool m_hasActiveCall;
    int32_t m_callsOnHold;
    ListTextSerializable m_calls;
};

/// One call-state change.
class CRestCallState : public ITextSerializable {
public:
    explicit CRestCallState(const CallStateEventArgs& args);
    void serialize(CJSONSerializer& serializer) const override;

private:
    eCallState m_action;
    int32_t m_deviceEvent;
    std::wstring m_callSource;
    std::shared_ptr<CRestCall> m_call;
    int32_t m_dialedKey;
};
