#pragma once

#include <cstdint>
#include <map>
#include <string>

/// Names an update. It is borrowed for the call, and null counts as empty.
using UpdateID = const char*;

enum UpdateType : int32_t {
    utUnknown = 0,
    utSoftware = 1, ///< a new version of the desktop program
    utFirmware = 2,
    utDeviceSettings = 3,
    utAdminClientConfig = 4,
    utSoftwareSettings = 5,
    utDownloadAndDecodeForCSRDevices = 6, ///< only fetches a firmware archive, for its maps of settings
    utScheduled = 7,
    utVerdantTheme = 8, ///< a soundscape theme
};

enum class UpdateState : int32_t {
    Unknown = 0,
    Available = 1, ///< waits to be started
    Downloading = 2,
    Preparing = 3,
    Executing = 4,
    Failed = 5,
    Done = 6,
    Retry = 7,   ///< the device must be plugged in again; the run goes on
    Partial = 8, ///< done, but some settings failed
};

enum class UpdFailReason : int32_t {
    None = 0,
    TooManyDevices = 1,
    UnexpectedDevice = 2,
    NoDevice = 3,
    FileSystem = 4,
    LowBattery = 5,
    BadMetadata = 6,
    ResourceBusy = 7,
    DownloadFailed = 8,
    TransferFailed = 9,
    SilentNotPossible = 10,
    ConnectError = 11,
    UpToDate = 12,
    FileNotFound = 13,      ///< the package, on this computer or on a share
    FirmwareFatal = 106,    ///< a firmware update failed in DFU_PHASE_FATAL
    FirmwareProgress = 107, ///< no failure: it accompanies the normal progress of a firmware update
};

/// The progress of one update job.
struct UpdateExecutionInfo {
    UpdateState state = UpdateState::Unknown;
    int32_t progress = 0; ///< percent
    UpdFailReason failReason = UpdFailReason::None;
    std::map<std::string, std::string> details = {}; ///< results of single items, such as settings
    int32_t maxDuration = 0;                         ///< as the update's source estimated it; 0 is unknown
    UpdateType updateType = utUnknown;               ///< the coordinator fills it in

    static UpdateExecutionInfo failure(UpdFailReason reason) { return {UpdateState::Failed, 0, reason}; }
    /// Whether the run is over, well or badly.
    bool isEnd() const {
        return state == UpdateState::Failed || state == UpdateState::Done || state == UpdateState::Partial;
    }
};

/// Returns the text that explains `info.failReason` to the user.
std::wstring GetUpdateFailReason(const UpdateExecutionInfo& info);
/// Returns the enumerator's name, such as "utFirmware".
const char* GetUpdateTypeName(UpdateType type);
