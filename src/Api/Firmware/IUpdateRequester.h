#pragma once

#include "Api/Firmware/BTDeviceSettingParams.h"
#include "Api/Firmware/FirmwareTypes.h"
#include "Portico/Export.h"

/// Follows one update, on the update's own thread; the first calls may come before `RequestDFU` has returned.
/// An update that has started ends with exactly one `DFUfailed` or `DFUdone`, after which the observer is
/// forgotten. By then the requester takes the next request.
class IDFUObserver {
public:
    struct ProgressArg {
        DFUPhase phase = DFU_PHASE_NONE;
        uint32_t percentage = 0; ///< of the whole update; it falls back when a component is repeated
    };

    /// Is called for each component whose handler announces its start.
    virtual void DFUstarted(const PID_T& pid, const DFUFileType& type) = 0;
    virtual void DFUprogress(const ProgressArg& progress) = 0;
    virtual void DFUfailed(const DFUPhase& phase) = 0;
    virtual void DFUdone() = 0;

protected:
    ~IDFUObserver() = default;
};

/// Takes the user's answer to a question of `IDFU_UI_Handler`, from any thread and also from inside the
/// question. It lives as long as the requester. Only the first answer to an open question counts.
class IDFU_UI_EventReceiver {
public:
    virtual void PluggedIn() = 0; ///< the update goes on at once
    virtual void RePlugged() = 0; ///< the update goes on after 5 seconds
    virtual void Cancelled() = 0; ///< the update fails, unless all its components are written

protected:
    ~IDFU_UI_EventReceiver() = default;
};

/// Asks the user for help, on the update's own thread. It must not wait for the answer. The update waits for
/// it without a time limit.
class IDFU_UI_Handler {
public:
    virtual void AskToPlugIn(PID_T pid, IDFU_UI_EventReceiver* receiver) = 0; ///< no update calls this yet
    /// Is called after a component that requires a re-plug, and before a failed component is tried again.
    virtual void AskToRePlug(IDFU_UI_EventReceiver* receiver) = 0;

protected:
    ~IDFU_UI_Handler() = default;
};

/// The entry to firmware updates, of which one runs at a time. May be called from any thread. It owns none of
/// the observers and handlers that it is given.
class IUpdateRequester {
public:
    enum RequestResult : int32_t {
        NoArchive = 0,
        NoRoom = 3, ///< this computer cannot store the unpacked files
        NoObserver = 4,
        NoRulesFile = 5,
        BadRulesFile = 6, ///< it gives no usable component, or names a file that the archive lacks
        UpdateInProgress = 7,
        NotStarted = 8, ///< the status tells why
        Accepted = 11,  ///< the update runs, unless the status is DFU_START_UP_TO_DATE
    };

    struct ReqResult {
        RequestResult result;
        /// It is DFU_START_FAILED whenever `result` needs no further reason, even when that is `Accepted`.
        DFUStartStatus status;

        bool operator==(const ReqResult&) const = default;
    };

    enum RecoveryCheckResult : int32_t {
        MoreThanOneDevice = 0,
        NoNonOperableDevice = 1,
        NoRecoveryData = 2,
        BufferTooSmall = 3,
        RecoveryError = 4,
        RecoveryFound = 5,
    };

    /// An interrupted update. To finish it, request `filePath` again with `DFUParam::kRecovery` and
    /// `nextComponent`. That path also tells which of several devices is meant.
    struct DeviceRecoveryData {
        uint16_t pid = 0;
        wchar_t productName[255] = {};
        char filePath[260] = {}; ///< of the kept archive, in UTF-8
        wchar_t updateId[250] = {};
        wchar_t lastFirmwareVersion[250] = {};
        wchar_t serialNumber[250] = {};
        uint16_t langId = 0;
        int32_t nextComponent = 0;
    };

    /// A bit of the options: the observer of `RegisterUIObserverDFU` does not hear of this update.
    static constexpr uint32_t kWithoutUIObserver = 1;
    /// A bit of the options: nothing is started. The result tells whether the archive can be read and suits
    /// the device as it is now.
    static constexpr uint32_t kOnlyCheck = 2;

    /// Updates a product from an archive, leaving out the components that the device has already. Returns
    /// when the first component has started, which may take some seconds for each attached device. Never
    /// throws. The observer is called only when the result is `Accepted` without DFU_START_UP_TO_DATE.
    ///
    /// `settings` holds the parameters of `DFUParam`. `restoreMode` is a decimal number for the handlers.
    /// `updateId` and `lastFirmwareVersion` are kept for a recovery. `settings`, `restoreMode`, `updateId`
    /// and `lastFirmwareVersion` may be null. The update begins at the component `nextComponent`, and gives
    /// up at its `maxAttempts`-th failure; 0 sets no limit.
    virtual ReqResult RequestDFU(const PID_T& pid, const char* archivePath, IDFUObserver* observer,
                                 uint32_t options, const BTDeviceSettingParams* settings,
                                 uint32_t settingsCount, const char* restoreMode, const char* updateId,
                                 const int& nextComponent, const size_t& maxAttempts,
                                 const char* lastFirmwareVersion) = 0;
    /// Checks whether an update could start now. Returns `Accepted`, or `NotStarted` with the reason.
    virtual ReqResult CheckPrereq(const PID_T& pid, bool recovery) = 0;
    /// Lists the interrupted updates that fit the attached device that sits in its bootloader, one for each
    /// product and the likeliest first. Of several such devices it lists one for each, or returns
    /// `MoreThanOneDevice` when it is not certain which belongs to which. `*count` is the room in `records`;
    /// with `RecoveryFound` it becomes the number written.
    virtual RecoveryCheckResult GetRecoveriesFromLocalStore(uint32_t* count, DeviceRecoveryData* records) = 0;

    /// Sets the handler that all later updates ask for the user's help. Returns 0, or -1 for null. Without a
    /// handler every question counts as cancelled.
    virtual int RegisterUIHandlerDFU(IDFU_UI_Handler* handler) = 0;
    virtual IDFU_UI_Handler* GetUIHandlerDFU() = 0;
    /// Sets a second observer for all later updates; null removes it. Always returns 0.
    virtual int RegisterUIObserverDFU(IDFUObserver* observer) = 0;
    /// The options of the last request whose archive could be read.
    virtual uint32_t GetOptions() const = 0;

    /// Whether the running update was requested with exactly this path.
    virtual bool IsDFUongoing(const char* archivePath) const = 0;
    /// True from the start of an update until it has reported its end or its failure.
    virtual bool IsAnyDFUongoing() const = 0;

    /// Writes the version of the library that would serve the component, or "0" for a built-in handler, and
    /// returns 0. Returns -1 when nothing serves it.
    virtual int GetDFUHandlerVersion(PID_T pid, DFUFileType type, uint32_t length, char* buffer) const = 0;
    /// Unloads the product's handler libraries. Returns 0 when that succeeds, or is not needed, for at least
    /// one type of component, and -1 otherwise.
    virtual int UnloadDFUHandler(PID_T pid) = 0;

    virtual ~IUpdateRequester() = default;

    /// Answers an open question as cancelled, for a program that ends and has no user to ask any more.
    virtual void CancelOpenQuestion() = 0;
};

extern "C" {
/// Stores the framework's one requester in `*out`, making it first if need be, and returns 0. Returns -1 when
/// `out` is null. Never delete it. It starts updates only while the runtime runs, and the shutdown ends it.
TESSEL_API int getUpdateRequester(IUpdateRequester** out);
/// Destroys the requester and returns 0. A running update finishes its current component first, and fails
/// when more remain. Never call it from an observer.
TESSEL_API int deleteUpdateRequester();
}
