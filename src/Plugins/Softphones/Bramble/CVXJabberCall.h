#pragma once

#include "Api/Calls/CallID.h"
#include "Api/Calls/Contact.h"
#include "Base/TypeConverter.h"
#include "Plugins/Softphones/Bramble/AccessoryAPI.h"
#include "Plugins/Softphones/Common/JabberCallArgs.h"

namespace Jabber {

enum CVXJabberCallState : int32_t {
    JabberCallNone = 0,
    JabberCallOutgoing = 1, ///< the remote party is being alerted
    JabberCallIncoming = 2,
    JabberCallConnected = 3,
    JabberCallHeld = 4,
};

/// The remote party of a call.
class CVXJabberContact : public Corvex::Contact {
public:
    explicit CVXJabberContact(const Accessory_CallInfo_v1_0_t& info) {
        setID(info.callId);
        setName(wide(boundedText(info.remoteName)).c_str());
        setPhone(wide(boundedText(info.remoteNumber)).c_str());
    }
};

/// One of Jabber's calls; copied by value.
class CVXJabberCall : public Corvex::CallID {
public:
    CVXJabberCall(const Accessory_CallInfo_v1_0_t& info, CVXJabberCallState state)
        : CallID(info.callId), m_state(state), m_contact(info) {
        setInConference(info.isConference != 0);
    }

    CVXJabberCallState getState() const { return m_state; }
    void setState(CVXJabberCallState state) { m_state = state; }
    /// Whether Jabber was asked to end the call and has not confirmed it yet. For the host it has ended.
    bool isEnding() const { return m_isEnding; }
    void setEnding(bool isEnding) { m_isEnding = isEnding; }
    IContact& getContact() { return m_contact; }

private:
    CVXJabberCallState m_state; ///< as Jabber told it last
    bool m_isEnding = false;
    CVXJabberContact m_contact;
};

} // namespace Jabber
