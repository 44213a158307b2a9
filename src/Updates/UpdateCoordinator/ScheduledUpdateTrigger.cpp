#include "Updates/UpdateCoordinator/ScheduledUpdateTrigger.h"

#include "Api/Devices/FirmwareProducts.h"
#include "Api/Devices/IConnectedDevice.h"
#include "Api/Devices/IDevice.h"
#include "Api/Firmware/IUpdateRequester.h"
#include "Api/Sessions/ISessionManagerInt.h"
#include "Api/TesselRuntime.h"
#include "Base/SerialQueue.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Firmware/Manager/RecoveryStore.h"
#include "Updates/UpdateCoordinator/ScheduledUpdateJob.h"
#include "Updates/UpdateCoordinator/UnattendedUpdate.h"
#include "Utility/Installation/PathUtils.h"

#include <strings.h>

#include <optional>
#include <string>
#include <vector>

using Corvex::SystemUtils::NamedEvent;
using Corvex::SystemUtils::Owned;

namespace {

bool getServiceExitedFlagInScheduledUpdatesJson(const std::string& path) {
    const std::optional<ScheduledUpdates> schedule = ScheduledUpdates::read(path);
    if (!schedule) {
        LOG_ERROR("Error opening ScheduledUpdates.json for read");
        return false;
    }
    LOG_INFO("ScheduledUpdates.json open for read");
    LOG_INFO("Read serviceExited flag: %d", schedule->serviceExited);
    return schedule->serviceExited;
}

void setServiceExitedFlagInScheduledUpdatesJson(const std::string& path) {
    const auto setFlag = [](ScheduledUpdates& schedule) {
        LOG_INFO("ScheduledUpdates.json open for read");
        schedule.serviceExited = true;
    };
    if (ScheduledUpdates::change(path, ScheduledUpdates::Change::Existing, setFlag))
        LOG_INFO("Set serviceExited to: 1");
    else
        LOG_ERROR("Error opening ScheduledUpdates.json for %s",
                  ScheduledUpdates::read(path) ? "write" : "read");
}

bool isUpdatableChild(IConnectedDevice& child, uint16_t pid) {
    if (child.getProductID() != pid) {
        LOG_INFO("BT connected device not found... pid: %d", pid);
        return false;
    }
    if (isIn(ProductSet::kKeltraWithoutOTA, pid)) {
        LOG_INFO("BT connected device found, but as it is Keltra(no OTA) marking found as false... pid: %d",
                 pid);
        return false;
    }
    LOG_INFO("BT connected device found... pid: %d", pid);
    return true;
}

/// Whether the unattended run will begin with this update, because it was cut and has left its device in the
/// loader.
bool isInterrupted(const ScheduledUpdatePayload& entry) {
    const auto recovery = RecoveryStore::unattendedRecovery();
    return recovery && strcasecmp(utf8(recovery->updateId).c_str(), entry.updateID.c_str()) == 0;
}

bool isAnyCallActive() {
    ISessionManagerInt* sessions = nullptr;
    return getSessionManagerInt(&sessions) == SM_RESULT_SUCCESS && sessions->isAnyCallActive();
}

bool check(int number, const char* question, const char* failure, const std::function<bool()>& passes) {
    LOG_INFO("Check #%d: %s", number, question);
    const bool hasPassed = passes();
    LOG_INFO("Check #%d: %s", number, hasPassed ? "PASSED" : failure);
    return hasPassed;
}

} // namespace

ScheduledUpdateTrigger::ScheduledUpdateTrigger(IDeviceManager* deviceManager,
                                               std::function<bool()> hasPendingJobs)
    : m_deviceManager(deviceManager), m_hasPendingJobs(std::move(hasPendingJobs)),
      m_event(NamedEvent::CreateNamedSystemEvent(kScheduledEvent)) {
    if (m_event)
        m_thread = std::thread([this] { ScheduledUpdateListener(); });
    else
        LOG_ERROR(
            "NamedSystemEvent Tessel_Scheduled_Event creation failed. Exiting ScheduledUpdateListener.");
}

void ScheduledUpdateTrigger::stop() {
    if (!m_event) return;
    std::call_once(m_stopped, [this] {
        m_exiting = true;
        LOG_INFO("Setting m_exiting to true");
        m_event->Cancel();
        m_thread.join();
    });
}

void ScheduledUpdateTrigger::ScheduledUpdateListener() {
    Platform::setThreadName("update trigger");
    while (awaitEvent()) {
        try {
            LOG_INFO("Getting ScheduledUpdatesJson path...");
            const std::string path = Corvex::PathUtils::getScheduledUpdatesJsonFilePath();
            // A program that its user has quit during the checks must not be started again.
            if (!isReadyForUpdate(path) || m_exiting) continue;
            LOG_INFO("Checks passed setting ServiceExitedFlag to true");
            setServiceExitedFlagInScheduledUpdatesJson(path);
            LOG_INFO("Sending [Tessel_Close_Event] event...");
            if (const Owned<NamedEvent> close{NamedEvent::CreateNamedSystemEvent("Tessel_Close_Event")})
                close->Set();
            LOG_INFO("Exiting ScheduledUpdateListener thread...");
            return;
        } catch (...) {
            LOG_ERROR("The checks for a scheduled update have thrown");
        }
    }
}

/// Returns false when the thread is to end.
bool ScheduledUpdateTrigger::awaitEvent() {
    if (!m_event->Wait() && !m_exiting) {
        LOG_INFO("Exiting ScheduledUpdateListener due to Wait error (check Tessel.log)");
        return false;
    }
    LOG_INFO("Scheduled update event received");
    if (!m_exiting) return true;
    LOG_INFO("Sheduled update event triggered by regular shutdown, exit thread");
    return false;
}

bool ScheduledUpdateTrigger::isReadyForUpdate(const std::string& schedulePath) const {
    if (schedulePath.empty()) {
        LOG_ERROR("Error getting ScheduledUpdatesJson path");
        return false;
    }
    LOG_INFO("Checking ServiceExitedFlag...");
    if (getServiceExitedFlagInScheduledUpdatesJson(schedulePath)) {
        LOG_INFO("ServiceExitedFlag set to true, skiping checks...");
        return false;
    }
    LOG_INFO("ServiceExitedFlag set to false, starting checks...");
    return check(1, "Device present?", "FAILED, postponing DFU...",
                 [&] { return isAnyRequiredDeviceConnected(schedulePath); }) &&
           check(2, "Active call?", "FAILED, scheduled DFU postponed, active call present...",
                 [] { return !isAnyCallActive(); }) &&
           check(3, "DFU ongoing?", "FAILED, scheduled DFU postponed, another DFU in progress...",
                 [&] { return !isAnyUpdateOngoing(); });
}

bool ScheduledUpdateTrigger::isAnyRequiredDeviceConnected(const std::string& schedulePath) const {
    if (!m_deviceManager) return false;
    LOG_INFO("Device check loop starting...");
    bool hasAttached = false;
    bool hasChild = false;
    for (const ScheduledUpdatePayload& entry : ScheduledUpdateJob::getScheduledUpdateInfo(schedulePath)) {
        if (m_exiting || !ShouldPerformUpdate(entry)) continue;
        const uint16_t pid = UnattendedUpdate::examine(entry.archivePath).pid;
        if (pid == 0) {
            UnattendedUpdate::dropDamaged(entry);
            continue;
        }
        const auto visit = [&](IConnectedDevice& child) {
            hasChild |= isUpdatableChild(child, pid);
            return !m_exiting;
        };
        if (isAttached(pid) || isInterrupted(entry))
            hasAttached = true;
        else if (!UnattendedUpdate::forEachChild(*m_deviceManager, visit))
            return false;
    }
    LOG_INFO("Device check loop finished... [usbDeviceFound]:[%d] [connDeviceFound]:[%d]", hasAttached,
             hasChild);
    return hasAttached || hasChild;
}

bool ScheduledUpdateTrigger::isAttached(uint16_t pid) const {
    const bool isFound = !UnattendedUpdate::devicesOf(*m_deviceManager, pid).empty();
    if (isFound)
        LOG_INFO("USB device found... pid: %d", pid);
    else
        LOG_INFO("USB device not found, checking BT connected devices... pid:%d", pid);
    return isFound;
}

bool ScheduledUpdateTrigger::isAnyUpdateOngoing() const {
    IUpdateRequester* requester = nullptr;
    return m_hasPendingJobs() || (getUpdateRequester(&requester) == 0 && requester->IsAnyDFUongoing());
}
