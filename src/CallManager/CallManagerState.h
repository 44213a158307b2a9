#pragma once

#include "Api/Calls/ICallManagerState.h"

#include <memory>
#include <string>
#include <vector>

namespace Corvex {

class Call;

class CallInfo : public ICallInfo, public ICallInfoExt {
public:
    CallInfo(const Call& call, bool active);

    int32_t getCallId() override { return m_callId; }
    bool getSessionId(char* buffer, int32_t length) override;
    bool getSource(wchar_t* buffer, int32_t length) override;
    bool isActive() override { return m_active; }

    bool getRingingDuration(double* seconds) override;
    bool isAnsweredInSoftphone() override { return m_answeredInSoftphone; }
    bool isIncoming() override { return m_incoming; }
    bool getCallDuration(double* seconds) override;

private:
    int32_t m_callId;
    std::string m_sessionGuid;
    std::wstring m_source;
    bool m_active;
    double m_ringingDuration;
    double m_callDuration;
    bool m_answeredInSoftphone;
    bool m_incoming;
};

class CallInfoGroup : public ICallInfoGroup {
public:
    explicit CallInfoGroup(std::vector<std::unique_ptr<CallInfo>> calls) : m_calls(std::move(calls)) {}

    ICallInfo* getCall(uint32_t index) override {
        return index < m_calls.size() ? m_calls[index].get() : nullptr;
    }
    uint32_t numCalls() override { return static_cast<uint32_t>(m_calls.size()); }

private:
    std::vector<std::unique_ptr<CallInfo>> m_calls;
};

class CallManagerState : public ICallManagerState {
public:
    CallManagerState(bool hasActiveCall, int32_t callsOnHold, std::vector<std::unique_ptr<CallInfo>> calls)
        : m_hasActiveCall(hasActiveCall), m_callsOnHold(callsOnHold), m_calls(std::move(calls)) {}

    void Release() override { delete this; }
    bool HasActiveCall() override { return m_hasActiveCall; }
    int32_t numberOfCallsOnHold() override { return m_callsOnHold; }
    bool getCalls(ICallInfoGroup** group) override;
    bool getCallById(int32_t id, ICallInfo** info) override;

private:
    const bool m_hasActiveCall;
    const int32_t m_callsOnHold;
    CallInfoGroup m_calls;
};

} // namespace Corvex
