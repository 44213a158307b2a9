#pragma once

#include <cstddef>
#include <cstdint>

/// The result of every operation. 1 to 15 are errors that the device reported, as in DfuDeviceStatus.
enum DfuResult : int32_t {
    kDfuResultOk = 0,
    kDfuResultErrorBadArgument = -1,
    kDfuResultErrorBusy = -2,
    kDfuResultErrorIo = -3,
    kDfuResultErrorTimeout = -4,
    kDfuResultErrorVersion = -5,
    kDfuResultErrorProtocol = -6,
    kDfuResultErrorInvalidFile = -7,
    kDfuResultErrorIncompatible = -8,
    kDfuResultErrorNotOpen = -9,
    kDfuResultErrorAlreadyOpen = -10,
    kDfuResultErrorVerify = -11,
    kDfuResultErrorAbort = -12,
    kDfuResultErrorNotSupported = -13,
    kDfuResultErrorInternal = -14, ///< marks a result that is still open; no operation returns it
};

/// bState of USB DFU 1.1.
enum DfuDeviceState : int32_t {
    kDfuStateUnknown = -1,
    kDfuStateAppIdle,
    kDfuStateAppDetach,
    kDfuStateIdle,
    kDfuStateDownloadSync,
    kDfuStateDownloadBusy,
    kDfuStateDownloadIdle,
    kDfuStateManifestSync,
    kDfuStateManifest,
    kDfuStateManifestWaitReset,
    kDfuStateUploadIdle,
    kDfuStateError,
};

/// bStatus of USB DFU 1.1; 1 to 15 are its errors.
enum DfuDeviceStatus : int32_t { kDfuStatusUnknown = -1, kDfuStatusOk };

enum DfuOperation : int32_t {
    kDfuOperationNone,
    kDfuOperationDetach,
    kDfuOperationRestart,
    kDfuOperationUpload,
    kDfuOperationDownload,
    kDfuOperationVerify,
};

enum DfuAction : int32_t { kDfuInvalidAction, kDfuActionStart, kDfuActionUpdate, kDfuActionEnd };

/// The bits of an engine's options.
enum DfuOption : uint32_t {
    kDfuOptionCompare = 0x01,             ///< without it a verify only reads the image back
    kDfuOptionWaitAfterLastBlock = 0x02,  ///< wait the device's poll time after the block of length 0
    kDfuOptionWaitAfterEveryBlock = 0x04, ///< wait the poll time after every block
    kDfuOptionAdaptTimeout = 0x08,        ///< in a download, raise the I/O time-out above the poll time
    kDfuOptionStateFromStatus = 0x10,     ///< read the state with GETSTATUS, not with GETSTATE
};

/// In DfuNotification::flags: all data has been sent, and manifestation begins.
constexpr uint32_t kDfuFlagManifesting = 1;

struct DfuNotification {
    DfuOperation operation;
    DfuAction action;
    DfuResult result; ///< always kDfuResultOk, except in an END
    double progress;  ///< in percent, -1 when it is not known; END says 100 after a failure too
    double seconds;   ///< in an UPDATE of a download, how long the next step may take
    uint32_t flags;   ///< END keeps those of the last UPDATE
};

/// These return constant texts, also for numbers that have no name.
const char* xj_DfuResultName(DfuResult result);
const char* xj_DfuDeviceStateName(DfuDeviceState state);
const char* xj_DfuDeviceStatusName(DfuDeviceStatus status);
const char* xj_DfuOperationName(DfuOperation operation);
const char* xj_DfuActionName(DfuAction action);

/// Clears the flags, and returns `notification`.
DfuNotification* xj_DfuNotificationInit(DfuNotification* notification, DfuOperation operation,
                                        DfuAction action, DfuResult result, double progress, double seconds);
/// Writes "Notification{DOWNLOAD/START/OK/0.0/0.000000/0}", cut to `size`, and returns `buffer`.
char* xj_DfuNotificationName(const DfuNotification* notification, char* buffer, size_t size);
