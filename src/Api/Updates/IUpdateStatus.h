#pragma once

#include "Api/Updates/IUpdateHandler.h"

#include <map>
#include <string>

/// The sink to which the coordinator reports every update, silent ones too. `Phase::NotStarted` comes on the
/// thread of the update's source and under the coordinator's lock, so that call must not use the coordinator.
/// The refusal of scheduled software comes on that thread too, and all else on the job thread. A run ends
/// with `SetError` or `SetDone`.
class IUpdateStatus {
public:
    enum class Phase : int32_t {
        NotStarted = 0,
        Declined = 1,
        Started = 2,
        Downloading = 3,
        Verifying = 4,
        Writing = 5,
        Checking = 6,
        Completed = 7,
        Failed = 8,
        Partial = 9,
    };

    enum class ErrorID : int32_t {
        Unknown = 0, ///< also the value in reports without an error
        InvalidUpdateData = 1,
        Busy = 2,
        ConnectError = 3,
        InvalidArchive = 4,
        InvalidRules = 5,
        Unsupported = 6,
        NoDevice = 7,
        SilentUnsupported = 8,
        MultipleDevices = 9,
        Peripheral = 10,
        LowBattery = 11,
        DownloadError = 12,
        UpToDate = 13,
        DeviceBricked = 14,
    };

    struct UpdateStatusInfo {
        std::string updateId;
        UpdateType updateType = utUnknown;
        int32_t objId = 0;
        IUpdateHandler::DeployMode deployMode = IUpdateHandler::dmInvalid;
        Phase phase = Phase::NotStarted;
        int32_t progress = 0; ///< percent
        ErrorID errorId = ErrorID::Unknown;
        std::map<std::string, std::string> details = {};
        /// Whether a run of this update has begun to change a device, the program or its settings.
        bool hasWritten = false;
        std::wstring serialNumber = {}; ///< empty when the update is for any device of the product
        /// Whether the failure lies outside the update: its device had left, or the program ends.
        bool wasPrevented = false;
    };

    virtual void SetProgress(UpdateStatusInfo status) = 0;
    virtual void SetError(UpdateStatusInfo status) = 0;
    virtual void SetDone(UpdateStatusInfo status) = 0;

protected:
    ~IUpdateStatus() = default;
};

class NullUpdateStatus final : public IUpdateStatus {
public:
    void SetProgress(UpdateStatusInfo) override {}
    void SetError(UpdateStatusInfo) override {}
    void SetDone(UpdateStatusInfo) override {}
};

/// Each returns "unknown" for a value without a name.
const char* GetPhaseName(IUpdateStatus::Phase phase);
const char* GetErrorShortName(IUpdateStatus::ErrorID error); ///< for status reports
const char* GetErrorLongName(IUpdateStatus::ErrorID error);  ///< for the update log
