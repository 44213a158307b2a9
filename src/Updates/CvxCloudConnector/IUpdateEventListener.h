#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace Cloud {

struct UpdateReceivedArgs {
    std::string updateId;
};

struct UpdatePollArgs {
    int64_t pollTime = 0;     ///< milliseconds since 1970 UTC
    int64_t pollDelay = 0;    ///< minutes
    int32_t updatesFound = 0; ///< 0 on failure
    bool succeeded = false;
};

/// What an update source tells, on its own thread.
class IUpdateEventListener {
public:
    virtual void OnClientUpdateReceived(const UpdateReceivedArgs& args) = 0;
    virtual void OnUpdatePoll(const UpdatePollArgs& args) = 0;
    virtual void OnLdapGroupsChanged(const std::vector<std::wstring>& groups) = 0;
    virtual ~IUpdateEventListener() = default;
};

} // namespace Cloud
