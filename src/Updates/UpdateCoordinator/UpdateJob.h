#pragma once

#include "Api/Updates/IUpdateHandler.h"

#include <atomic>
#include <functional>
#include <mutex>
#include <optional>
#include <set>
#include <string>

/// A value of a job that the job thread writes while other threads read it.
template <typename T>
class Synchronized {
public:
    Synchronized(T value = {}) : m_value(std::move(value)) {}
    Synchronized(const Synchronized& other) : m_value(other.get()) {}
    Synchronized& operator=(const Synchronized& other) {
        set(other.get());
        return *this;
    }

    T get() const {
        const std::lock_guard lock(m_mutex);
        return m_value;
    }
    void set(T value) {
        const std::lock_guard lock(m_mutex);
        m_value = std::move(value);
    }

private:
    mutable std::mutex m_mutex;
    T m_value;
};

enum class WaitResult : int32_t { Run = 0, Abandoned = 2 };

/// One update in the coordinator's hands. The job thread calls `checkPrereq`, downloads `url`, and calls
/// `wait`, `inspect` and `execute`; any of them may throw, and a job that has failed may be run again. The
/// other operations are called from any thread, also under the coordinator's lock.
class UpdateJob {
public:
    using Progress = std::function<void(const UpdateExecutionInfo&)>;

    /// Null texts count as empty. The new job is in the state `Available`.
    UpdateJob(const char* id, int objectId, const char* packageUrl, const char* notes, UpdateType type,
              uint64_t interval, bool mayDecline, const wchar_t* note);
    virtual ~UpdateJob() = default;
    UpdateJob(const UpdateJob&) = delete;
    UpdateJob& operator=(const UpdateJob&) = delete;

    virtual std::wstring describe() const = 0; ///< the update's name for the user
    virtual std::string currentVersion() const { return {}; }
    virtual std::string updateVersion() const { return {}; }
    /// Judges the package while the devices are still in use, and fails like `execute`.
    virtual int inspect(const std::string& /*packagePath*/, const Progress& /*progress*/) { return 0; }
    /// Returns -1 on failure, and leaves the final state and the reason in `executionInfo`. Nothing lies at
    /// `packagePath` when the job has no `url`. Calls `progress` only on the calling thread.
    virtual int execute(const std::string& packagePath, Progress progress) = 0;
    /// Blocks until the job may run.
    virtual WaitResult wait() const { return WaitResult::Run; }
    /// Releases a `wait` that has begun.
    virtual void cancel_wait() const {}
    virtual IUpdateHandler::DeployMode getDeployMode() const = 0;
    /// Returns 0 when the job may run. Otherwise `reason` goes to the status sink, and `executionInfo` to the
    /// listeners.
    virtual int checkPrereq(UpdFailReason& /*reason*/) { return 0; }

    /// Stores the record as `executionInfo` and passes it on.
    void report(const Progress& progress, const UpdateExecutionInfo& record);

    Synchronized<UpdateExecutionInfo> executionInfo;
    std::atomic<bool> isCancelled = false; ///< The run fails before it executes.
    /// `execute` sets it with its first change of a device, the program or its settings. It stays set
    /// when the job runs again.
    bool hasWritten = false;
    bool hasDeviceLeft = false; ///< why the last run has failed
    // These do not change while the job is queued or runs.
    bool isUpdateValid = true; ///< false for an update that is known, but not to be offered
    std::string updateId;
    std::string reportedId;  ///< for the status sink; a recovery has that of the interrupted update
    std::string url;         ///< of the package; empty when the job needs none
    int64_t packageSize = 0; ///< as offered; 0 when it is unknown
    std::string notesPath;
    UpdateType updateType;
    int32_t objId;             ///< the product id, for the update of a device
    std::wstring serialNumber; ///< empty when the update is for any device of the product
    uint64_t notificationInterval;
    bool allowDecline;
    std::wstring instructions;
    std::optional<std::set<int32_t>> languageIds; ///< see `IUpdateHandler::FWUpdate`
};

/// A job's own copy of an update with a package.
struct Update {
    Update() = default;
    /// Leaves `url` and `currentVersion` empty.
    Update(UpdateID id, const IUpdateHandler::ScheduledUpdate& update);

    IUpdateHandler::DeployMode deployMode = IUpdateHandler::dmInvalid;
    int32_t fileKind = 0;
    std::string url;
    std::wstring displayName;
    std::wstring displayNote;
    std::string currentVersion;
    Synchronized<std::string> newVersion; ///< as offered, until the job has read the rules file
    std::string updateId;
    uint64_t notificationInterval = 0;
    bool allowDecline = false;
};

struct FirmwareUpdate : Update {
    FirmwareUpdate() = default;
    FirmwareUpdate(UpdateID id, const IUpdateHandler::FWUpdate& update);

    uint16_t pid = 0;
    int32_t nextComponent = 0;
    std::wstring extraText;
    int32_t maxDuration = 0;
};
