#include "Updates/UpdateCoordinator/JobFactory.h"

#include "Api/TesselRuntime.h"
#include "Updates/UpdateCoordinator/FWUpdateJob.h"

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

// There are no jobs for the following kinds of update.

Job CreateDevSettUpdateJob(UpdateID, const IUpdateHandler::DevSettUpdate&, DeviceSettingsCoordinator*) {
    return nullptr;
}

Job CreateSwSettUpdateJob(UpdateID, const IUpdateHandler::SwSettUpdate&) {
    return nullptr;
}

Job CreateFWDownloadJob(UpdateID, const IUpdateHandler::FWDownload&, const char*) {
    return nullptr;
}

Job CreateScheduledUpdateJob(UpdateID, const IUpdateHandler::ScheduledUpdate&) {
    return nullptr;
}

Job CreateVerdantThemeDownloadJob(UpdateID, const IUpdateHandler::VerdantThemeDownload&, const char*) {
    return nullptr;
}

Job CreateMajorUpdateJob(UpdateID, const IUpdateHandler::SWUpdate&, std::vector<std::wstring>) {
    return nullptr;
}

Job CreateSWcheckJob() {
    return nullptr;
}

} // namespace JobFactory
