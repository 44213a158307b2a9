#pragma once

#include "Api/Calls/CallStateEventArgs.h"
#include "Api/Sessions/ISession.h"
#include "Portico/Export.h"

#include <boost/uuid/uuid.hpp>

#include <memory>
#include <mutex>
#include <string>
#include <vector>

class ICallManager;
struct CallRequestEventArgs;

/// The session manager's own sessions. The call manager keeps a copy with every call and tells the call's
/// changes through it.
class TESSEL_API Session : public ISession {
public:
    /// `callManager` is not owned and may be null.
    Session(const std::wstring& name, int32_t pluginId, ICallManager* callManager);
    /// The copy has the same GUID, name, id and call manager, and the subscribers of this moment. They stay
    /// shared with the original: one that unsubscribes there is not called here either.
    Session(const Session& other);
    Session& operator=(const Session&) = delete;
    ~Session() override;

    void Release() override;
    SMResult getSessionId(wchar_t* buffer, uint32_t length) override;
    SMResult getPluginId(int32_t* id) override;
    SMResult getPluginName(wchar_t* buffer, uint32_t length) override;
    SMResult registerCallback(ICallEvents* events) override;
    SMResult unregisterCallback(ICallEvents* events) override;
    SMResult getCallCommand(ICallCommand** command) override;
    SMResult getCallEvents(ICallEvents** events) override;
    SMResult getActiveDevice(IDevice** device) override;
    SMResult getActiveDeviceName(wchar_t* buffer, int32_t length) override;
    SMResult enableAudio(bool enable) override;

    const boost::uuids::uuid& getGuid() const { return m_guid; }
    std::string getGuidString() const; ///< 36 lower-case characters
    std::string toString() const;
    bool operator==(const Session& other) const; ///< a copy equals its original

    /// These call the subscribers in order, on the caller's thread. They stop at the first that returns
    /// false, and then return false.
    bool fireCallStateChanged(const CallStateEventArgs& args);
    bool fireCallRequest(const CallRequestEventArgs& args);

private:
    struct Subscriber;

    std::vector<std::shared_ptr<Subscriber>> subscribers() const;

    const int32_t m_pluginId;
    const std::wstring m_name;
    const boost::uuids::uuid m_guid;
    std::vector<std::shared_ptr<Subscriber>> m_subscribers;
    mutable std::mutex m_mutex; ///< guards the list, never a call
    ICallManager* const m_callManager;
};
