#pragma once

#include "Api/Updates/IUpdateHandler.h"

#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

class UpdateCoordinatorListener;

/// Gives access to the listed updates, for the components that offer them to the user. May be called from any
/// thread.
class IUpdateCoordinator {
public:
    /// Describes a listed update. An empty one stands for no update.
    struct Info {
        bool allowDecline = false;
        uint64_t notificationInterval = 0; ///< minutes
        std::string updateId;
        std::wstring description;
        std::string currentVersion;
        std::string updateVersion;
        std::string notesPath;
        UpdateType updateType = utUnknown;
        std::wstring instructions;
        int32_t objId = 0; ///< the product id, for the update of a device
        IUpdateHandler::DeployMode deployMode = IUpdateHandler::dmInvalid;
        bool isUpdateValid = false;
        int32_t maxDuration = 0;
        std::optional<std::set<int32_t>> languageIds = {}; ///< see `IUpdateHandler::FWUpdate`

        bool operator==(const Info&) const = default;
    };

    /// A firmware update reads `DFUParam::kLanguageId` and `DFUParam::kRecovery`.
    using UpdateParamMap = std::map<std::wstring, std::wstring>;

    /// The valid updates that are available, in no particular order.
    virtual std::vector<Info> GetUpdates() = 0;
    /// Queues a listed update that is available or has failed, and returns 0; one that is queued already is
    /// not queued again. Returns -1 for any other.
    virtual int StartUpdate(UpdateID id, UpdateParamMap& params) = 0;
    /// Drops the queued jobs, ends a download or a wait for the end of a call, and waits for a job that
    /// executes. Nothing runs afterwards. Never call it from a listener or the status sink.
    virtual void Stop() = 0;
    /// The caller keeps the listener alive. Both return 0, or -1 when the listener is null or nothing
    /// changes. Unregistering waits for a call of the listener that runs on another thread.
    virtual int RegisterUpdateListener(std::shared_ptr<UpdateCoordinatorListener> listener) = 0;
    virtual int UnRegisterUpdateListener(std::shared_ptr<UpdateCoordinatorListener> listener) = 0;
    virtual ~IUpdateCoordinator() = default;
};

/// No lock is held while a listener runs, so it may ask the coordinator.
class UpdateCoordinatorListener {
public:
    virtual ~UpdateCoordinatorListener() = default;
    /// Reports the progress of the listed update that is running. It is called on the job thread.
    virtual void UpdateStatusChange(const UpdateExecutionInfo& info) = 0;
    /// An update has been listed or, with an empty `info`, the list may have changed. It is called on the
    /// thread of the update's source.
    virtual void UpdateReceived(const IUpdateCoordinator::Info& info) = 0;
};
