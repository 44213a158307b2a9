#pragma once

#include "Api/Calls/ICall.h"

namespace Corvex {

// Conference ids with a meaning of their own in call control.

/// Marks the calls that call control itself has joined into a conference.
inline constexpr int32_t kOwnConference = 171;
/// Marks a call that was opened in order to join a conference.
inline constexpr int32_t kConferenceToJoin = 43981;
/// Marks a call that is in no conference, and whose hold leaves the device's line as it is.
inline constexpr int32_t kHeldWithoutLine = 1043198;

/// The call id that softphone plug-ins pass; copied by value.
class CallID : public ICall {
public:
    explicit CallID(int32_t id = -1) : m_id(id) {}

    int32_t getID() override { return m_id; }
    void setID(int32_t id) override { m_id = id; }
    int32_t getConferenceID() override { return m_conferenceId; }
    void setConferenceID(int32_t id) override { m_conferenceId = id; }
    bool getInConference() override { return m_inConference; }
    void setInConference(bool inConference) override { m_inConference = inConference; }

private:
    int32_t m_id;
    int32_t m_conferenceId = 0;
    bool m_inConference = false;
};

/// The id that the call manager keeps with a call: always the call manager's own (local) id.
class CallIDExt : public CallID {
public:
    using CallID::CallID;
};

/// The id of a call that a device handler began itself. Only its type distinguishes it from other ids.
class LocalCallID : public CallIDExt {
public:
    using CallIDExt::CallIDExt;
};

} // namespace Corvex
