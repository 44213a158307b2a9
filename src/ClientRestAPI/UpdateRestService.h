#pragma once

#include "Api/Sessions/ISessionManagerInt.h"
#include "Base/SerialQueue.h"
#include "ClientRestAPI/CloudLink.h"
#include "ClientRestAPI/UpdateObserver.h"

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

class IUpdateNotifier;
class UpdateCoordinator;

namespace LocalApi {

/// The service "updates": what is offered, the update that the user runs, and the soundscape's themes.
class UpdateRestService : public RestService {
public:
    /// Each may be null, and outlives the service. The coordinator must be stopped before the service ends.
    struct Framework {
        UpdateCoordinator* coordinator;
        IUpdateNotifier* notifier;
        IUpdateRequester* requester;
        IConfigurationManager* configuration;
        ISessionManagerInt* sessions;
    };

    UpdateRestService(const Framework& framework, CloudLink& cloud, ChangeQueue& changes);
    ~UpdateRestService() override;

    Json::Value execute(const std::string& command, const Fields& fields) override;
    void setPageOpener(std::function<void()> openPage) { m_observer->setPageOpener(std::move(openPage)); }

private:
    using Info = IUpdateCoordinator::Info;

    /// A device that an interrupted update has left in its bootloader. The record has no file when the
    /// update's archive is not kept on this computer.
    struct InterruptedDevice {
        IUpdateRequester::DeviceRecoveryData record;
        std::vector<int32_t> products; ///< the firmware of each of these may bring it back
        bool isAlone = true;           ///< Only a device that is alone in its bootloader can be recovered.
    };

    Json::Value list(const Fields& fields);
    Json::Value check(const Fields& fields);
    Json::Value local(const Fields& fields);
    Json::Value start(const Fields& fields);
    Json::Value status(const Fields& fields);
    Json::Value dismiss(const Fields& fields);
    Json::Value answerReplug(const Fields& fields);
    Json::Value cancel(const Fields& fields);
    Json::Value remind(const Fields& fields);
    Json::Value clearReconnect(const Fields& fields);
    Json::Value downloadArchive(const Fields& fields);
    Json::Value themes(const Fields& fields);
    Json::Value downloadTheme(const Fields& fields);

    void addFailedUpdates(std::vector<Info>& updates) const;
    Json::Value describe(const Info& update) const;
    Info listedUpdate(const std::string& id) const;
    bool allowsManualUpdates() const;
    static Json::Value describeInterrupted(const InterruptedDevice& device, const std::vector<Info>& updates);
    bool hasRecovery(int productId);
    uint16_t listRecovery(const std::string& id);
    void run(const Info& update, IUpdateCoordinator::UpdateParamMap parameters);
    void findInterruptedUpdates();

    const Framework m_framework;
    CloudLink& m_cloud;
    ChangeQueue& m_changes;
    const std::shared_ptr<UpdateObserver> m_observer;
    std::map<std::string, uint64_t> m_chosenReminders; ///< minutes, by update id

    std::mutex m_mutex; ///< guards m_interrupted
    /// Has one entry for each product that the one device in a bootloader may be, or a single one when there
    /// are several devices.
    std::vector<InterruptedDevice> m_interrupted;
    std::atomic<bool> m_searchQueued{false};
    Platform::SerialQueue m_worker{"PageUpdates"};
};

} // namespace LocalApi
