#pragma once

#include "Api/Firmware/IUpdateRequester.h"
#include "Base/ManualResetEvent.h"
#include "Base/SerialQueue.h"
#include "Firmware/Manager/DFUDevice.h"
#include "Firmware/Manager/DFUHandlerFactory.h"
#include "Firmware/Manager/RecoveryStore.h"

#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

class UIAnswerRelay;

/// The owner that has started a run. It is called on the run's thread.
class IDFUCommander {
public:
    /// The run has ended, done or failed, and its handler has gone. The observers hear of it afterwards.
    virtual void DFUended() = 0;

protected:
    ~IDFUCommander() = default;
};

/// What one run is to do.
struct DFURun {
    PID_T pid = 0;
    /// The USB location of the loader that is recovered with its own record, beside which others of the
    /// product may be attached. Otherwise it is 0, and the device must be the only one.
    uint32_t port = 0;
    ChosenDevice device = {};                  ///< chosen once, when the update was requested
    std::vector<DFUFileDescriptor> components; ///< all components of the archive
    std::vector<DFUFileDescriptor> plan;       ///< the components left after filtering; never empty
    std::vector<BTDeviceSettingParams> settings;
    int restoreMode = 0;
    /// The component at which the run begins. Like the index in the recovery record it refers to
    /// `components`, because two runs may have different plans.
    int nextComponent = 0;
    size_t maxAttempts = 0; ///< the number of failures at which the whole run is given up; 0 for no limit
    IDFU_UI_Handler* uiHandler = nullptr;
    std::vector<IDFUObserver*> observers;
    // These are only stored in the recovery record.
    std::string archivePath;
    std::string updateId;
    std::string lastFirmwareVersion;
};

/// Runs one update: writes its components one after another, asks for a re-plug where one needs it or has
/// failed, and keeps the recovery record at the component that is being written. Meanwhile the system is kept
/// from sleeping and the device's secure connection is off. The state of the run lives on a thread of its
/// own, and so needs no lock.
class DFUManagerImpl final : private IDFU_UI_EventReceiver, private IFWUEventsCallback {
public:
    /// The three services must outlive the manager.
    DFUManagerImpl(DFUHandlerFactory& factory, IDFUCommander& commander, UIAnswerRelay& relay, DFURun run);
    /// Waits for the component that is being written, starts no other and ends the run. An observer may
    /// destroy the manager only from `DFUdone` or `DFUfailed`.
    ~DFUManagerImpl();

    /// Checks the prerequisites and starts the first component; call it once. After DFU_START_OK the
    /// commander and the observers hear of exactly one end, and otherwise of none. Passes on what the checks
    /// throw.
    DFUStartStatus DoDFU();

private:
    void PluggedIn() override;
    void RePlugged() override;
    void Cancelled() override;
    void onDFUProgress(const FWUEventArgs& report) override;

    /// Queues a step. It is dropped when the run has ended by then, and fails the run when it throws.
    void post(std::function<void()> step);

    DFUStartStatus start();
    DFUStartStatus NeXTStep();
    void goOn(bool isByUser);
    void startComponent(DFUPhase phaseOfFailure);
    void handleReport(FWUpdateStatus status, DFUPhase phase, uint32_t percentage, PID_T pid);
    void componentDone(DFUPhase phase);
    void componentFailed(DFUPhase phase);
    void askToRePlug();
    /// A silent update answers from inside the question, and nobody has plugged in anything.
    bool isFromUser() const { return !m_worker->isCurrent(); }
    /// Where the chosen device is now.
    DFUHelper::DFUDevice::Place place() const;
    /// Goes on at another port when the device has been plugged in there. That must be the only one of the
    /// product, and be in its loader, or have no serial number and be plugged in by a user who was asked.
    void followPlug(bool isByUser);
    /// Whether another device has come back in place of the one that was to be written. A loader tells no
    /// number, so only its return shows that.
    bool hasAnotherReturned();
    void NtfProgress(DFUPhase phase, uint32_t percentage);
    void recordComponent();
    void releaseHandler();
    void cleanUp();
    bool mustEndWait(int milliseconds);
    /// Waits for the return of a device that was in its bootloader, which tells its serial number only then.
    std::wstring finishedSerialNumber();
    /// Removes the recovery record of the device that has been written.
    void forgetRecord();
    /// Ends the run: as done if every component is written, and otherwise as failed. An observer may have
    /// destroyed the manager by the time this returns.
    void end(DFUPhase phase = DFU_PHASE_NONE);
    bool isAllWritten() const { return m_iDesc >= m_run.plan.size(); }

    DFUHandlerFactory& m_factory;
    IDFUCommander& m_commander;
    UIAnswerRelay& m_relay;
    DFURun m_run;
    /// The first component of the plan as it was requested, with the run's language. The recovery record
    /// tells of it.
    const DFUFileDescriptor m_first;

    /// Shared with the queued steps, which outlive a manager that its own observer destroys.
    const std::shared_ptr<bool> m_isRunning = std::make_shared<bool>(false);
    size_t m_firstIndex = 0;
    size_t m_iDesc = 0; ///< the current component
    size_t m_failCount = 0;
    bool m_tuningDirCleared = false;
    std::optional<RecoveryStore::Record> m_record;
    ChosenDevice m_device;
    DFUHandlerFactory::Handler m_pFWUP; ///< while a component is being written

    /// Counts the released handlers, so that reports which a released handler has left in the queue are
    /// ignored.
    std::atomic<unsigned> m_handlerNumber = 0;
    Corvex::ManualResetEvent m_mustStop{false};
    Corvex::ManualResetEvent m_isIdle{true};
    std::unique_ptr<Platform::SerialQueue> m_worker;
};
