#pragma once

#include "Api/Devices/IDevice.h"
#include "Api/Devices/ReportCaps.h"
#include "Firmware/Handlers/CommonDFU.h"
#include "Firmware/Handlers/Dect/FwuApi.h"
#include "Firmware/Handlers/WatchDogTimer.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <set>
#include <string>

namespace Dect {

/// The base of the handlers that run `FwuApi` against a device.
///
/// The worker, the device's report thread and the watchdog all work under `m_engineMutex`, which is held over
/// every call into the engine and so over the writes to the device, but never over an attach or a detach.
/// Only the worker attaches and detaches.
class DectDFU : public CommonDFU, protected FwuEvents {
protected:
    struct Session {
        uint8_t reportId;
        unsigned reportSize;
        std::chrono::milliseconds tick; ///< how often `onTick` runs and the engine's timer is looked at
        /// The watchdog expires when nothing has postponed it for so long.
        int32_t watchdogMilliseconds = kLongestRunMilliseconds;
    };
    /// A base may begin again and again, so no run lasts longer than this.
    static constexpr int32_t kLongestRunMilliseconds = 2400000;

    DectDFU(std::wstring devicePath, std::wstring fileName, IDeviceManager* deviceManager)
        : CommonDFU(std::move(devicePath), std::move(fileName), deviceManager, true) {}

    /// Runs the engine on the worker until `finish` is called, and then detaches.
    void runEngine(const Session& session);
    /// Is called on the worker without `m_engineMutex`, after each tick and at once after `wakeWorker`.
    virtual void onTick() = 0;
    /// Is called under `m_engineMutex` when the watchdog expires, the run has lasted too long or an outdated
    /// device does not fetch its image, and must call `finish`.
    virtual void onTimeLimit() = 0;
    /// Ends the run with this status. Only the first call counts.
    void finish(FWUpdateStatus status, const std::wstring& text);
    /// A device is up to date. The run ends as completed once the others had time to announce themselves, and
    /// none of them is outdated.
    void complete();
    /// The file is not for this device. The run fails, and is not repeated, unless a device for which it is
    /// announces itself in time. `isOfItsKind` is false for a base that refuses an image for headsets. When
    /// nobody else has refused it, the headset counts as missing.
    void refuse(bool isOfItsKind);
    /// Ends the run at once, because the file is for none of the devices.
    void finishAsRefused();
    void wakeWorker();

    /// Returns whether the run may end with this status, well or badly. Once a device's update has been
    /// pending or in progress, only the status of such a device can end it: a headset that does not answer
    /// must not cut the update of its base. Call this for every status, under `m_engineMutex`.
    bool mayEndRun(unsigned deviceNr, DeviceStatusType status);

    /// Replaces the engine's timer. The caller holds `m_engineMutex`.
    void setTimer(unsigned id, std::chrono::milliseconds duration);
    void StopTimer(unsigned id) override;
    /// Tries twice. Returns false when the write fails or there is no device.
    bool writeReport(ByteView report);

    /// Returns whether the file name holds both the product id and the product's tag; always true while SKU
    /// validation is off. `prefix` begins the line that is logged for a failure.
    bool hasSkuTag(int pid, const wchar_t* fileName, const char* prefix = "");

    std::recursive_mutex m_engineMutex;
    std::optional<FwuApi> m_engine; ///< only during `runEngine`
    std::atomic<bool> m_isDone = false;
    WatchDogTimer m_watchdog{1000};

private:
    void serve(const Session& session);
    void stopEngine();
    void CheckFwuTimer();
    void judgeAnnouncements();
    void finishForGood(DFUPhase phase, const wchar_t* reason);

    // `m_engineMutex` guards these members.
    unsigned m_timerId = 0;
    Platform::TimePoint m_timerEnd;
    FWUpdateStatus m_endStatus = FWU_STATUS_UNKNOWN;
    std::wstring m_endText;
    std::set<unsigned> m_updatedDevices; ///< those whose update has been pending or in progress
    std::optional<Platform::TimePoint> m_completedAt;
    std::optional<Platform::TimePoint> m_refusedAt;
    bool m_isRefusedByItsKind = false;
    DFUPhase m_endPhase = DFU_PHASE_NONE; ///< of a failure that another attempt would only repeat

    std::mutex m_wakeMutex;
    std::condition_variable m_woken;
    bool m_mustWake = false;
};

/// Returns the capabilities of the device's HID interface, or nothing for a null device.
std::optional<DeviceCaps> capsOf(IDevice* device);

} // namespace Dect
