#pragma once

#include "Api/Devices/INotificationManager.h"
#include "Platform/Inhibition.h"
#include "Platform/Processes.h"

#include <memory>
#include <mutex>
#include <optional>
#include <string>

namespace ClientHost {

/// Protects a running firmware update: it keeps the computer from shutting down, and shows other copies of
/// the program that this one must not be killed. May be called from any thread.
class UpdateShield final : public INotificationManagerIntEvents {
public:
    /// Follows the updates that `notifications` announces. That may be null; it outlives this object.
    explicit UpdateShield(INotificationManagerInt* notifications);
    ~UpdateShield() override;

    void onFirmwareUpdateStarting() override;
    void onFirmwareUpdateEnded() override;
    bool isRaised() const;

private:
    INotificationManagerInt* const m_notifications;
    mutable std::mutex m_mutex; ///< guards what follows
    std::optional<Platform::FirmwareUpdateMark> m_mark;
    std::unique_ptr<Platform::Inhibition> m_shutdown;
};

/// Ends the user's other processes that run a program file of this name, for root those of all users, and
/// waits for them. They get SIGTERM. One that stays for 20 seconds and updates no firmware is killed.
void CloseOrKillRunningAtrium(const std::string& fileName);

/// Whether one of these processes has been asked to end. It finishes a firmware update first.
bool isRunningAtriumEnding(const std::string& fileName);

} // namespace ClientHost
