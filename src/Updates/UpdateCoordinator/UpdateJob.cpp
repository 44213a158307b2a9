#include "Updates/UpdateCoordinator/UpdateJob.h"

UpdateJob::UpdateJob(const char* id, int objectId, const char* packageUrl, const char* notes, UpdateType type,
                     uint64_t interval, bool mayDecline, const wchar_t* note)
    : executionInfo({UpdateState::Available}), updateId(textOrEmpty(id)), reportedId(updateId),
      url(textOrEmpty(packageUrl)), notesPath(textOrEmpty(notes)), updateType(type), objId(objectId),
      notificationInterval(interval), allowDecline(mayDecline), instructions(textOrEmpty(note)) {}

void UpdateJob::report(const Progress& progress, const UpdateExecutionInfo& record) {
    executionInfo.set(record);
    progress(record);
}

Update::Update(UpdateID id, const IUpdateHandler::ScheduledUpdate& update)
    : deployMode(update.deployMode), fileKind(update.fileKind), displayName(textOrEmpty(update.displayName)),
      displayNote(textOrEmpty(update.displayNote)), newVersion(textOrEmpty(update.version)),
      updateId(textOrEmpty(id)), notificationInterval(update.notificationInterval),
      allowDecline(update.allowDecline) {}

FirmwareUpdate::FirmwareUpdate(UpdateID id, const IUpdateHandler::FWUpdate& update)
    : Update(id, update), pid(update.pid), nextComponent(update.nextComponent),
      extraText(textOrEmpty(update.extraText)), maxDuration(update.maxDuration) {}
