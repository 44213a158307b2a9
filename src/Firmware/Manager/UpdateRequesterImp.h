#pragma once

#include "Api/Firmware/IUpdateRequester.h"
#include "Firmware/Manager/DFUManagerImpl.h"
#include "Firmware/Manager/RecoveryStore.h"
#include "Firmware/Manager/UIAnswerRelay.h"

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

namespace Corvex {
class WorkFolder;
}

/// The requester: unpacks an archive, has its plan filtered and hands it to a manager of its own.
class UpdateRequesterImp final : public IUpdateRequester, private IDFUCommander {
public:
    /// Returns the requester that `getUpdateRequester` hands out, and creates it if needed.
    static UpdateRequesterImp& instance();

    ~UpdateRequesterImp() override { stop(); }

    /// Refuses all further requests, and returns when a running update has ended.
    void stop();

    /// Without a factory no update starts. An update that is running keeps the factory that it started with.
    void SetFactory(std::unique_ptr<DFUHandlerFactory> factory);

    /// Sets right what updates have left changed in the attached devices, unless one runs or is about to.
    void writeBackSettings();
    /// Notes the audio settings of the attached base, which the caller changes before it requests an update.
    /// They come back when that ends or is refused.
    void noteAudio(PID_T pid);

    ReqResult RequestDFU(const PID_T& pid, const char* archivePath, IDFUObserver* observer, uint32_t options,
                         const BTDeviceSettingParams* settings, uint32_t settingsCount,
                         const char* restoreMode, const char* updateId, const int& nextComponent,
                         const size_t& maxAttempts, const char* lastFirmwareVersion) override;
    ReqResult CheckPrereq(const PID_T& pid, bool recovery) override;
    RecoveryCheckResult GetRecoveriesFromLocalStore(uint32_t* count, DeviceRecoveryData* records) override;
    int RegisterUIHandlerDFU(IDFU_UI_Handler* handler) override;
    IDFU_UI_Handler* GetUIHandlerDFU() override { return m_uiHandler; }
    void CancelOpenQuestion() override { m_relay.Cancelled(); }
    int RegisterUIObserverDFU(IDFUObserver* observer) override;
    uint32_t GetOptions() const override { return m_options; }
    bool IsDFUongoing(const char* archivePath) const override;
    bool IsAnyDFUongoing() const override;
    int GetDFUHandlerVersion(PID_T pid, DFUFileType type, uint32_t length, char* buffer) const override;
    int UnloadDFUHandler(PID_T pid) override;

private:
    /// An update from the start of its manager until its end.
    struct Running {
        std::string archivePath;
        std::shared_ptr<Corvex::WorkFolder> folder; ///< with the unpacked files
    };
    struct Manager {
        std::shared_ptr<DFUHandlerFactory> factory;
        std::unique_ptr<DFUManagerImpl> manager;
    };

    /// Moves the previous request's manager into `previous`, for the caller to destroy after unlocking.
    ReqResult request(DFURun run, uint32_t options, Manager& previous);
    void DFUended() override;
    std::shared_ptr<DFUHandlerFactory> factory() const;

    std::atomic<IDFU_UI_Handler*> m_uiHandler = nullptr;
    std::atomic<IDFUObserver*> m_uiObserver = nullptr;
    std::atomic<uint32_t> m_options = 0;
    UIAnswerRelay m_relay;

    mutable std::mutex m_stateMutex; ///< guards m_factory and m_running; never held during a call
    std::shared_ptr<DFUHandlerFactory> m_factory;
    std::optional<Running> m_running;

    std::mutex m_mutex; ///< held for a whole request; guards what follows
    bool m_isEnding = false;
    RecoveryStore::Record m_prepared; ///< of the device whose settings are changed for the next request
    Manager m_dfuManager;
};
