#pragma once

/// Runs firmware updates without a user. Call `Init`, `Execute` and `Exit` in this order, from one thread.
class ISilentUpdater {
public:
    /// With a null `logPath` it loads the scheduled updates, and with an empty one it does nothing. Any other
    /// text names the folder in which it opens a separate update log.
    virtual void Init(const char* logPath) = 0;
    /// Waits, without a time limit, until all queued updates have run. Then closes the separate log.
    virtual void Exit() = 0;
    /// Queues the recovery of a device that an earlier update left unusable, or else the update from the zip
    /// files in `archiveFolder`. With null it queues the scheduled updates that are due.
    virtual void Execute(const char* archiveFolder) = 0;

protected:
    ~ISilentUpdater() = default;
};
