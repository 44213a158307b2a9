#pragma once

#include <cstdint>
#include <string>
#include <vector>

enum CloudValidationStateEnum : int32_t {
    CLOUD_VALIDATION_EXITED = 0,
    CLOUD_VALIDATION_INITIALIZED = 1,
};

/// One finding of the cloud validation.
struct TestEnvironmentEntry {
    std::wstring elementTested;
    std::wstring result;
    int32_t failed = 0; ///< 1 when the row counts as an error
    std::string statusText = "Success";
    std::string whatToCheck = "-";
};

struct TestEnvironmentResults {
    std::vector<TestEnvironmentEntry> general;
    std::vector<TestEnvironmentEntry> connectivity;
    std::vector<TestEnvironmentEntry> proxies;
    TestEnvironmentEntry pollingCycle;
    TestEnvironmentEntry lastPoll;
    TestEnvironmentEntry nextPoll;
    std::vector<TestEnvironmentEntry> ldapServers;
    std::vector<TestEnvironmentEntry> ldapUserAttributes;
    std::vector<TestEnvironmentEntry> ldapQueryGroups;
    std::vector<TestEnvironmentEntry> policies;
    bool networkAccessible = false;
};

/// The callbacks run on the thread that starts or stops the connector, and on the one that validates.
class ICloudValidationCallbacks {
public:
    virtual ~ICloudValidationCallbacks() = default;
    virtual void onCloudValidationStateChanged(const CloudValidationStateEnum& state) = 0;
    virtual void onCloudValidationFinished() = 0;
};

/// The managed client's test of its network, its sign-in and its directory. The cloud connector owns it.
class ICloudValidation {
public:
    virtual ~ICloudValidation() = default;
    /// Runs the whole test on the caller's thread. Stopping the connector cuts it short.
    virtual void validate() = 0;
    virtual TestEnvironmentResults getResults() = 0;
    /// Observers are not owned. Both return an `Observable::Result`, which is RESULT_DONE on success.
    virtual int registerObserver(ICloudValidationCallbacks* observer) = 0;
    virtual int unregisterObserver(ICloudValidationCallbacks* observer) = 0;
};
