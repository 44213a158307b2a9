#pragma once

#include <cstdint>
#include <string>
#include <vector>

struct AuthConnectionStatus {
    bool authenticated = false; ///< the last authentication with the cloud succeeded
};

/// Times are milliseconds since 1970 UTC, and 0 until the first poll.
struct UpdatesConnectionStatus {
    int64_t lastPollTime = 0;
    int64_t lastSuccessTime = 0;
    int64_t nextPollTime = 0;
    int64_t pollInterval = 0; ///< milliseconds
    int32_t updatesFound = 0; ///< by the last poll that succeeded
    bool lastPollSucceeded = false;
};

struct ConnectionInfo {
    AuthConnectionStatus authStatus;
    UpdatesConnectionStatus updatesStatus;
    std::vector<std::wstring> ldapGroups;
};

/// Is called one event at a time, on the thread that caused it. It must not ask the manager for its state.
class IConnectionInfoListener {
public:
    virtual void OnAuthenticationStatusChanged(const AuthConnectionStatus& status) = 0;
    virtual void OnUpdateConnectionStatusChanged(const UpdatesConnectionStatus& status) = 0;
    virtual void OnLdapGroupsChanged(const std::vector<std::wstring>& groups) = 0;

protected:
    ~IConnectionInfoListener() = default;
};

/// Follows the link to the cloud, or to the network share of updates. The connector owns it. May be called
/// from any thread.
class IConnectionInfoManager {
public:
    virtual void Init() = 0;
    virtual void Exit() = 0;
    /// Listeners are not owned. Unsubscribing waits for a call that runs on another thread.
    virtual void subscribeListener(IConnectionInfoListener* listener) = 0;
    virtual void unsubscribeListener(IConnectionInfoListener* listener) = 0;

protected:
    ~IConnectionInfoManager() = default;
};
