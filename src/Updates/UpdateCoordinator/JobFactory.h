#pragma once

#include "Updates/UpdateCoordinator/UpdateJob.h"

#include <memory>
#include <string>
#include <vector>

class DeviceSettingsCoordinator;
class IDeviceManager;

/// Makes the job for each kind of update, on any thread. A null result means that there is nothing to do. The
/// services that a job is given must outlive it.
namespace JobFactory {

using Job = std::shared_ptr<UpdateJob>;

Job CreateFWUpdateJob(UpdateID id, const IUpdateHandler::FWUpdate& update);
/// This job first writes the settings that the product needs for an update.
Job CreateFWUpdateJobPersistSett(UpdateID id, const IUpdateHandler::FWUpdate& update,
                                 DeviceSettingsCoordinator* settings, IDeviceManager* deviceManager);
Job CreateDevSettUpdateJob(UpdateID id, const IUpdateHandler::DevSettUpdate& update,
                           DeviceSettingsCoordinator* settings);
Job CreateSwSettUpdateJob(UpdateID id, const IUpdateHandler::SwSettUpdate& update);
Job CreateFWDownloadJob(UpdateID id, const IUpdateHandler::FWDownload& download, const char* url);
Job CreateScheduledUpdateJob(UpdateID id, const IUpdateHandler::ScheduledUpdate& update);
Job CreateVerdantThemeDownloadJob(UpdateID id, const IUpdateHandler::VerdantThemeDownload& download,
                                  const char* url);
/// Returns null unless the update is silent, forced or advertised.
Job CreateMajorUpdateJob(UpdateID id, const IUpdateHandler::SWUpdate& update,
                         std::vector<std::wstring> processNames);
/// Reads and deletes the file that an upgrade has left. Returns null when there is none.
Job CreateSWcheckJob();

} // namespace JobFactory
