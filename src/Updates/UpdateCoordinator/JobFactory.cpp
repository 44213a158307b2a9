#include "Updates/UpdateCoordinator/JobFactory.h"

#include "Api/TesselRuntime.h"
#include "Updates/UpdateCoordinator/DownloadJobs.h"
#include "Updates/UpdateCoordinator/FWUpdateJob.h"
#include "Updates/UpdateCoordinator/MajorUpdateJob.h"
#include "Updates/UpdateCoordinator/ScheduledUpdateJob.h"
#include "Updates/UpdateCoordinator/SettingsUpdateJobs.h"

#include <string>
#include <vector>

namespace JobFactory {
namespace {

IDeviceCache* deviceCache() {
    static NullDeviceCache none;
    IDeviceCache* cache = nullptr;
    return getDeviceCache(&cache) == 0 ? cache : &none;
}

} // namespace

Job CreateFWUpdateJob(UpdateID id, const IUpdateHandler::FWUpdate& update) {
    FUNCLOG;
    return std::make_shared<FWUpdateJob>(id, update, FWUpdateJobPrereq(), deviceCache());
}

Job CreateFWUpdateJobPersistSett(UpdateID id, const IUpdateHandler::FWUpdate& update,
                                 DeviceSettingsCoordinator* settings, IDeviceManager*) {
    FUNCLOG;
    return std::make_shared<FWUpdateJobPersistSett>(id, update, FWUpdateJobPrereq(), settings, deviceCache());
}

Job CreateDevSettUpdateJob(UpdateID id, const IUpdateHandler::DevSettUpdate& update,
                           DeviceSettingsCoordinator* settings) {
    FUNCLOG;
    return std::make_shared<DevSettUpdateJob>(id, update, settings);
}

Job CreateSwSettUpdateJob(UpdateID id, const IUpdateHandler::SwSettUpdate& update) {
    FUNCLOG;
    return std::make_shared<SwSettUpdateJob>(id, update);
}

Job CreateFWDownloadJob(UpdateID id, const IUpdateHandler::FWDownload& download, const char* url) {
    FUNCLOG;
    return std::make_shared<FWDownloadJob>(id, download, url);
}

Job CreateScheduledUpdateJob(UpdateID id, const IUpdateHandler::ScheduledUpdate& update) {
    FUNCLOG;
    return std::make_shared<ScheduledUpdateJob>(id, update);
}

Job CreateVerdantThemeDownloadJob(UpdateID id, const IUpdateHandler::VerdantThemeDownload& download,
                                  const char* url) {
    FUNCLOG;
    return std::make_shared<VerdantThemeDownloadJob>(id, download, url);
}

Job CreateMajorUpdateJob(UpdateID id, const IUpdateHandler::SWUpdate& update,
                         std::vector<std::wstring> processNames) {
    FUNCLOG;
    using enum IUpdateHandler::DeployMode;
    using enum UpdateServiceServices::SrvUpdateType;
    const IUpdateHandler::DeployMode mode = update.deployMode;
    if (mode != dmSilent && mode != dmForced && mode != dmAdvertise) return nullptr;
    const AdvertiseSilentJobPrereq prerequisite(mode == dmAdvertise ? Advertise : Silent);
    return std::make_shared<MajorUpdateJob>(id, update, prerequisite, std::move(processNames));
}

Job CreateSWcheckJob() {
    FUNCLOG;
    return SWcheckJob::fromCurrentVersionFile();
}

} // namespace JobFactory
