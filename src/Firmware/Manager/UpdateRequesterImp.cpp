#include "Firmware/Manager/UpdateRequesterImp.h"

#include "Api/Devices/DevMgrExc.h"
#include "Firmware/Manager/ChangedSettings.h"
#include "Firmware/Manager/DFUDevice.h"
#include "Firmware/Manager/DFURulesFile.h"
#include "Firmware/Manager/PlanFilter.h"
#include "Utility/Files/WorkFolder.h"

#include <cstdlib>
#include <optional>
#include <system_error>
#include <utility>

namespace {

using ReqResult = IUpdateRequester::ReqResult;

std::mutex m_UR_mutex;
/// The requester is not destroyed at the program's end, when the device manager may have gone.
UpdateRequesterImp* s_updatereq = nullptr;

ReqResult refuse(IUpdateRequester::RequestResult result, const char* reason) {
    LOG_WARN("DFU failed: %s", reason);
    return {result, DFU_START_FAILED};
}

ReqResult refuseAsBusy() {
    return refuse(IUpdateRequester::UpdateInProgress, DFUStartStatusToStr(DFU_START_IN_PROGRESS));
}

ReqResult resultOf(DFUStartStatus status) {
    if (status == DFU_START_OK) return {IUpdateRequester::Accepted, DFU_START_FAILED};
    LOG_WARN("Starting DFU failed. Reason: %s", DFUStartStatusToStr(status));
    return {IUpdateRequester::NotStarted, status};
}

} // namespace

UpdateRequesterImp& UpdateRequesterImp::instance() {
    const std::lock_guard lock(m_UR_mutex);
    if (!s_updatereq) s_updatereq = new UpdateRequesterImp;
    return *s_updatereq;
}

void UpdateRequesterImp::stop() {
    Manager ending;
    const std::lock_guard lock(m_mutex);
    m_isEnding = true;
    std::swap(ending, m_dfuManager);
}

void UpdateRequesterImp::SetFactory(std::unique_ptr<DFUHandlerFactory> factory) {
    std::shared_ptr<DFUHandlerFactory> other = std::move(factory);
    const std::lock_guard lock(m_stateMutex);
    std::swap(other, m_factory);
}

std::shared_ptr<DFUHandlerFactory> UpdateRequesterImp::factory() const {
    const std::lock_guard lock(m_stateMutex);
    return m_factory;
}

void UpdateRequesterImp::writeBackSettings() {
    const std::lock_guard lock(m_mutex);
    if (!m_isEnding && m_prepared.empty() && !IsAnyDFUongoing()) ChangedSettings::writeBackAll();
}

void UpdateRequesterImp::noteAudio(PID_T pid) {
    const std::lock_guard lock(m_mutex);
    m_prepared = ChangedSettings::noteAudio(pid);
}

ReqResult UpdateRequesterImp::RequestDFU(const PID_T& pid, const char* archivePath, IDFUObserver* observer,
                                         uint32_t options, const BTDeviceSettingParams* settings,
                                         uint32_t settingsCount, const char* restoreMode,
                                         const char* updateId, const int& nextComponent,
                                         const size_t& maxAttempts, const char* lastFirmwareVersion) {
    LOG_INFO("DFU requested");
    if (!archivePath) return {NoArchive, DFU_START_FAILED};
    if (!observer) return {NoObserver, DFU_START_FAILED};
    if (IsAnyDFUongoing()) return refuseAsBusy();

    const ReqResult failed{NotStarted, DFU_START_FAILED};
    return xcptnet(failed, [&] {
        DFURun run;
        run.pid = pid;
        if (settings) run.settings.assign(settings, settings + settingsCount);
        run.restoreMode = restoreMode ? static_cast<int>(std::strtol(restoreMode, nullptr, 10)) : 0;
        if (DFUParam::isRecovery(run.settings)) run.port = RecoveryStore::portOfLoader(pid, archivePath);
        run.nextComponent = nextComponent;
        run.maxAttempts = maxAttempts;
        run.uiHandler = m_uiHandler;
        run.observers = {observer};
        IDFUObserver* const uiObserver = m_uiObserver;
        if (uiObserver && uiObserver != observer && !(options & kWithoutUIObserver))
            run.observers.push_back(uiObserver);
        run.archivePath = archivePath;
        run.updateId = updateId ? updateId : "";
        run.lastFirmwareVersion = lastFirmwareVersion ? lastFirmwareVersion : "";

        Manager previous;
        const std::lock_guard lock(m_mutex);
        if (IsAnyDFUongoing()) return refuseAsBusy();
        const ReqResult result = xcptnet(failed, [&] { return request(std::move(run), options, previous); });
        // An update that has started does it at its end.
        if (!IsAnyDFUongoing()) ChangedSettings::writeBack(m_prepared);
        m_prepared.clear();
        return result;
    });
}

ReqResult UpdateRequesterImp::request(DFURun run, uint32_t options, Manager& previous) {
    const std::shared_ptr<DFUHandlerFactory> handlers = factory();
    if (!handlers || m_isEnding) return refuse(NotStarted, "The framework is not running");
    auto folder = std::make_shared<Corvex::WorkFolder>();
    if (folder->path.empty()) return refuse(NoRoom, "Could not retrieve temporary path to unzip archive)");
    DFURulesFile rules;
    try {
        const std::string rulesPath = unpackRulesFile(run.archivePath, folder->path);
        if (rulesPath.empty())
            return refuse(NoRulesFile, "Could not retrieve rules.json file. Invalid archive?");
        if (!decodeRulesFile(run.archivePath, rulesPath, folder->path, rules))
            return refuse(BadRulesFile, "parsing rules.json failed.");
    } catch (const std::system_error& error) {
        return refuse(NoRoom, error.what());
    }
    if (!unpackPstoreMaps(run.archivePath, folder->path, rules)) LOG_WARN("PSTOREMAP not found.");

    m_options = options;
    LOG_INFO("Starting DFU");
    // Another device may take its place while it is asked for its versions.
    run.device = xcptnet(ChosenDevice(), [&] { return DFUHelper::DFUDevice::choose(run.pid, run.port); });
    run.plan = run.components = std::move(rules.components);
    const bool isOnlyCheck = options & kOnlyCheck; // the update itself follows with a request of its own
    const DFUStartStatus filtered =
        filterDFUDescriptor(*handlers, run.plan, run.settings, run.port, isOnlyCheck);
    if (filtered == DFU_START_UP_TO_DATE) {
        // Only one device was asked for its versions.
        if (DFUHelper::DFUDevice::isAttachedTwice(run.pid)) return resultOf(DFU_START_MORE_THAN_ONE_DEVICE);
        ChangedSettings::writeBack(RecoveryStore::recordOf(run.pid)); // otherwise the end of the run does it
        RecoveryStore::forgetUpdateOf(run.pid);
        return {Accepted, filtered};
    }
    if (filtered != DFU_START_OK || isOnlyCheck) return resultOf(filtered);

    if (m_prepared.empty() && !DFUParam::isRecovery(run.settings))
        m_prepared = ChangedSettings::noteAudio(run.pid);
    Running running{run.archivePath, std::move(folder)};
    IDFUCommander& commander = *this;
    previous = std::exchange(m_dfuManager, {handlers, std::make_unique<DFUManagerImpl>(
                                                          *handlers, commander, m_relay, std::move(run))});
    {
        // The update is marked as running before it starts, because it may end before `DoDFU` has returned.
        const std::lock_guard lock(m_stateMutex);
        m_running = std::move(running);
    }
    const DFUStartStatus status = xcptnet(DFU_START_FAILED, [this] { return m_dfuManager.manager->DoDFU(); });
    if (status != DFU_START_OK) DFUended();
    return resultOf(status);
}

void UpdateRequesterImp::DFUended() {
    std::optional<Running> ended;
    const std::lock_guard lock(m_stateMutex);
    std::swap(ended, m_running);
}

ReqResult UpdateRequesterImp::CheckPrereq(const PID_T& pid, bool recovery) {
    LOG_INFO("Check DFU prerequisites");
    return resultOf(xcptnet(DFU_START_FAILED, [&] {
        const uint32_t port = recovery ? RecoveryStore::portOfLoader(pid) : 0;
        return DFUHelper::DFUDevice::CheckDevicePrereq(pid, recovery, port);
    }));
}

IUpdateRequester::RecoveryCheckResult
UpdateRequesterImp::GetRecoveriesFromLocalStore(uint32_t* count, DeviceRecoveryData* records) {
    return RecoveryStore::findRecoveries(count, records);
}

int UpdateRequesterImp::RegisterUIHandlerDFU(IDFU_UI_Handler* handler) {
    if (!handler) return -1;
    m_uiHandler = handler;
    return 0;
}

int UpdateRequesterImp::RegisterUIObserverDFU(IDFUObserver* observer) {
    m_uiObserver = observer;
    return 0;
}

bool UpdateRequesterImp::IsDFUongoing(const char* archivePath) const {
    const std::lock_guard lock(m_stateMutex);
    return m_running && archivePath && m_running->archivePath == archivePath;
}

bool UpdateRequesterImp::IsAnyDFUongoing() const {
    const std::lock_guard lock(m_stateMutex);
    return m_running.has_value();
}

int UpdateRequesterImp::GetDFUHandlerVersion(PID_T pid, DFUFileType type, uint32_t length,
                                             char* buffer) const {
    const auto handlers = factory();
    return handlers ? handlers->GetDFUHandlerVersion(pid, type, length, buffer) : -1;
}

int UpdateRequesterImp::UnloadDFUHandler(PID_T pid) {
    LOG_INFO("Unloading DFU handler, pid: %d", pid);
    int result = -1;
    if (const auto handlers = factory())
        for (const DFUFileType type : {DFU_FILE_USB, DFU_FILE_BASE, DFU_FILE_BC5, DFU_FILE_BLUETOOTH,
                                       DFU_FILE_HEADSET, DFU_FILE_LANGUAGE, DFU_FILE_TUNING, DFU_FILE_PIC})
            result &= handlers->UnloadDFUHandler(pid, type);
    return result;
}

int getUpdateRequester(IUpdateRequester** out) {
    if (!out) return -1;
    *out = &UpdateRequesterImp::instance();
    return 0;
}

int deleteUpdateRequester() {
    // The requester is stopped outside the lock, and `getUpdateRequester` still hands it out meanwhile,
    // because the observers of its last update may ask for it.
    static std::mutex oneAtATime;
    const std::lock_guard deleting(oneAtATime);
    std::unique_lock lock(m_UR_mutex);
    const std::unique_ptr<UpdateRequesterImp> ending(s_updatereq);
    lock.unlock();
    if (!ending) return 0;
    ending->stop();
    lock.lock();
    s_updatereq = nullptr;
    return 0;
}
