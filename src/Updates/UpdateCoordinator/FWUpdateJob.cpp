#include "Updates/UpdateCoordinator/FWUpdateJob.h"

#include "Api/Devices/FWUConfig.h"
#include "Base/TypeConverter.h"
#include "Firmware/Manager/DFUDevice.h"
#include "Firmware/Manager/UpdateRequesterImp.h"

#include <algorithm>
#include <filesystem>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace {

using enum UpdFailReason;

constexpr size_t kAttemptsPerComponent = 4;
constexpr uint32_t kMostRecoveries = 10;

struct StartFailure {
    DFUStartStatus status;
    UpdFailReason forUser;
    UpdFailReason forSink;
};

// clang-format off
constexpr StartFailure kStartFailures[] = {
    {DFU_START_IN_PROGRESS,          ResourceBusy,     ResourceBusy},
    {DFU_START_MORE_THAN_ONE_DEVICE, TooManyDevices,   TooManyDevices},
    {DFU_START_NO_SUCH_DEVICE,       NoDevice,         NoDevice},
    {DFU_START_PERIPHERAL_DEVICE,    UnexpectedDevice, UnexpectedDevice},
    {DFU_START_LOW_BATTERY,          LowBattery,       LowBattery},
    {DFU_START_HEADSET_NOT_FOUND,    NoDevice,         NoDevice},
    {DFU_START_NO_DEVICES,           NoDevice,         NoDevice},
    {DFU_START_UP_TO_DATE,           UpToDate,         None},
};
// clang-format on

StartFailure startFailureOf(DFUStartStatus status) {
    const auto* const row = std::ranges::find(kStartFailures, status, &StartFailure::status);
    return row != std::end(kStartFailures) ? *row : StartFailure{status, NoDevice, None};
}

UpdFailReason reasonOf(DFUPhase ofFailure) {
    if (ofFailure == DFU_PHASE_FATAL) return FirmwareFatal;
    return ofFailure == DFU_PHASE_ABSENT ? NoDevice : TransferFailed;
}

const char* nameOf(IUpdateHandler::DeployMode mode) {
    constexpr const char* kNames[] = {"invalid", "silent", "advertise", "default", "forced"};
    return static_cast<size_t>(mode) < std::size(kNames) ? kNames[mode] : "default";
}

void LogFWVersion(const std::vector<Rules::FWComponent>& components) {
    std::string text;
    bool hasHeadset = false;
    for (const Rules::FWComponent& component : components) {
        if (component.version.empty()) continue;
        if (component.type == "usb") text = "usb: v." + component.version;
        if (component.type == "base") text += " base: v." + component.version;
        if (component.type == "hs" && !std::exchange(hasHeadset, true))
            text += " headset: v." + component.version;
        if (component.type == "bt") text += " bluetooth: v." + component.version;
    }
    LOG_INFO("New Firmware version: " + text);
}

/// Whether the recovery store holds the file, which nobody else may change there.
bool isKeptArchive(const std::filesystem::path& file) {
    std::wstring store;
    return FWUHelper::getFWUpgradeBundlePath(store) == 0 && file.parent_path() == utf8(store);
}

/// Keeps the requester's questions from the user while it lives.
class Silence {
public:
    explicit Silence(IUpdateRequester& requester)
        : m_requester(requester), m_usersHandler(requester.GetUIHandlerDFU()) {
        // The handler is static, because it stays registered when there was no other one before.
        static SilentFWUpdateHandler handler;
        m_requester.RegisterUIHandlerDFU(&handler);
    }
    ~Silence() {
        if (m_usersHandler) m_requester.RegisterUIHandlerDFU(m_usersHandler);
    }
    Silence(const Silence&) = delete;
    Silence& operator=(const Silence&) = delete;

private:
    IUpdateRequester& m_requester;
    IDFU_UI_Handler* const m_usersHandler;
};

std::optional<CachedDeviceInfo> findDevice(const FirmwareUpdate& update, const IDeviceCache& cache,
                                           IUpdateRequester* requester) {
    for (const CachedDeviceInfo& device : cache.GetCachedDevicesInfo())
        if (device.productId == update.pid) return device;

    uint32_t count = kMostRecoveries;
    std::vector<IUpdateRequester::DeviceRecoveryData> records(count);
    if (!requester ||
        requester->GetRecoveriesFromLocalStore(&count, records.data()) != IUpdateRequester::RecoveryFound ||
        count == 0)
        return {};
    records.resize(count);
    const auto own =
        std::ranges::find_if(records, [&](const auto& each) { return update.url == each.filePath; });
    const IUpdateRequester::DeviceRecoveryData& record = own == records.end() ? records.front() : *own;
    CachedDeviceInfo device;
    device.productId = record.pid;
    device.productName = record.productName;
    device.serialNumber = record.serialNumber;
    device.firmware.usbFW = record.lastFirmwareVersion;
    return device;
}

} // namespace

UpdFailReason ToUpdFailReason(IUpdateRequester::RequestResult result, DFUStartStatus status) {
    if (result == IUpdateRequester::NotStarted) return startFailureOf(status).forUser;
    // The table is indexed by the `RequestResult`.
    constexpr UpdFailReason kReasons[] = {FileSystem, FileSystem,       FileSystem,  FileSystem,
                                          NoDevice,   BadMetadata,      BadMetadata, ResourceBusy,
                                          None,       SilentNotPossible};
    return static_cast<size_t>(result) < std::size(kReasons) ? kReasons[result] : NoDevice;
}

UpdFailReason ToUpdFailReason(DFUStartStatus status) {
    return startFailureOf(status).forSink;
}

std::pair<std::wstring, Corvex::EventLogData>
GetFWEventData(const FirmwareUpdate& update, const IDeviceCache* cache, IUpdateRequester* requester) {
    FUNCLOG;
    const std::optional<CachedDeviceInfo> device = findDevice(update, *cache, requester);
    if (!device) return {};
    return {device->productName + L"  Product ID: 0x" +
                Converter::ConvertToHexFormattedWStr(device->productId) + L"  Serial: " +
                device->serialNumber,
            {.productName = utf8(device->productName),
             .pid = static_cast<uint32_t>(device->productId),
             .serialNumber = utf8(device->serialNumber),
             .currentVersion = utf8(device->firmware.usbFW.value_or(L"")),
             .newVersion = update.newVersion.get(),
             .isCorded = device->isCorded}};
}

FWUpdateJob::FWUpdateJob(UpdateID id, const IUpdateHandler::FWUpdate& update,
                         const FWUpdateJobPrereq& prerequisite, IDeviceCache* deviceCache)
    : UpdateJob(id, update.pid, update.url, update.notesUrl, utFirmware, update.notificationInterval,
                update.allowDecline, update.displayNote),
      CommonJobExecution(static_cast<UpdateJob&>(*this)), m_prerequisite(prerequisite), m_update(id, update),
      m_deviceCache(deviceCache), m_recovery(update.recovery) {
    m_update.url = url;
    isUpdateValid = update.isUpdateValid;
    packageSize = update.size;
    serialNumber = update.serialNumber;
    languageIds = update.languageIds;
    if (update.interruptedId && *update.interruptedId) reportedId = utf8(update.interruptedId);
    executionInfo.set({.state = UpdateState::Available, .maxDuration = update.maxDuration});
    getUpdateRequester(&m_DFUreq);
}

/// A device that has left its bootloader since its recovery was asked for takes an ordinary update.
bool FWUpdateJob::isRecovery() const {
    return m_recovery.get() && !DFUHelper::DFUDevice::GetNonopDevPath(m_update.pid).empty();
}

/// Another device of the product may have taken the place of the one that the update is meant for.
bool FWUpdateJob::isAnotherDevice() const {
    if (serialNumber.empty()) return false;
    const std::wstring present = DFUHelper::DFUDevice::serialNumberOf(m_update.pid).value_or(L"");
    return !present.empty() && present != serialNumber;
}

int FWUpdateJob::checkPrereq(UpdFailReason& reason) {
    FUNCLOG;
    if (!m_DFUreq) {
        LOG_WARN("Update failed. m_DFUreq is null");
        reason = None;
        return -1;
    }
    auto [result, status] = m_DFUreq->CheckPrereq(m_update.pid, isRecovery());
    if (result == IUpdateRequester::Accepted && !isAnotherDevice()) {
        LOG_INFO("FW update job prereqs are satisfied");
        hasDeviceLeft = false;
        return 0;
    }
    hasDeviceLeft =
        result == IUpdateRequester::Accepted || DFUHelper::DFUDevice::GetDevPath(m_update.pid).empty();
    if (result == IUpdateRequester::Accepted) status = DFU_START_NO_SUCH_DEVICE;
    LOG_WARN("Check device prerequisites failed, code returned = " + std::to_string(result));
    executionInfo.set(UpdateExecutionInfo::failure(ToUpdFailReason(IUpdateRequester::NotStarted, status)));
    reason = ToUpdFailReason(status);
    return -1;
}

void FWUpdateJob::cancel_wait() const {
    m_prerequisite.cancel_wait();
    if (m_DFUreq && m_update.deployMode != IUpdateHandler::dmSilent) m_DFUreq->CancelOpenQuestion();
}

int FWUpdateJob::inspect(const std::string& archivePath, const Progress& progress) {
    FUNCLOG;
    m_event = GetFWEventData(m_update, m_deviceCache, m_DFUreq);
    // The device may have left while the job waited for the end of a call.
    if (UpdFailReason reason = None; checkPrereq(reason) != 0) return logEnd(false);
    const ExecResult archive = CommonJobExecution::execute(archivePath, m_prerequisite, progress);
    if (archive.result != 0) return logEnd(false);
    Corvex::EventLogData& event = m_event.second;
    if (event.newVersion.value_or("").empty()) event.newVersion = archive.rules.version;
    m_update.newVersion.set(archive.rules.version);
    m_components = archive.rules.components;
    return request(archivePath, IUpdateRequester::kOnlyCheck, progress) ? 0 : logEnd(false);
}

int FWUpdateJob::execute(const std::string& archivePath, Progress progress) {
    FUNCLOG;
    const bool isDone = flash(archivePath, progress);
    if (isDone) LogFWVersion(m_components);
    return logEnd(isDone);
}

int FWUpdateJob::logEnd(bool isDone) {
    const auto& [description, event] = m_event;
    LOG_INFO(isDone ? "Update done." : "Update failed.");
    m_eventLogger.LogEvent(isDone ? Corvex::EventLogType::FirmwareUpdateSucceeded
                                  : Corvex::EventLogType::FirmwareUpdateFailed,
                           isDone ? L"" : GetUpdateFailReason(executionInfo.get()), description, &event);
    return isDone ? 0 : -1;
}

bool FWUpdateJob::flash(const std::string& archivePath, const Progress& progress) {
    LOG_DEBUG("Update deployment mode: %s", nameOf(m_update.deployMode));
    std::optional<Silence> silence;
    if (m_update.deployMode == IUpdateHandler::dmSilent) silence.emplace(*m_DFUreq);

    m_progressQueue->Clear();
    const std::optional<DFUStartStatus> status =
        request(archivePath, silence ? IUpdateRequester::kWithoutUIObserver : 0, progress);
    if (!status) return false;
    hasWritten = true;
    if (status == DFU_START_UP_TO_DATE) post({UpdateState::Done, 100, UpToDate});

    UpdateExecutionInfo record;
    while (!record.isEnd()) {
        m_progressQueue->Dequeue(record);
        report(progress, record);
    }
    return record.state == UpdateState::Done;
}

/// Returns nothing when the requester refuses the update, and reports why.
std::optional<DFUStartStatus> FWUpdateJob::request(const std::string& archivePath, uint32_t options,
                                                   const Progress& progress) {
    const std::vector<BTDeviceSettingParams> settings = parameters();
    // A recovery is requested with the kept archive itself, because that tells which device it belongs to.
    const std::string& archive = isKeptArchive(m_update.url) ? m_update.url : archivePath;
    const auto [result, status] = m_DFUreq->RequestDFU(
        m_update.pid, archive.c_str(), this, options, settings.data(), static_cast<uint32_t>(settings.size()),
        nullptr, reportedId.c_str(), m_update.nextComponent, kAttemptsPerComponent,
        m_event.second.currentVersion.value_or("").c_str());
    if (result == IUpdateRequester::Accepted) return status;
    LOG_INFO("Firmware update not accepted, code returned = " + std::to_string(result) + ".");
    report(progress, UpdateExecutionInfo::failure(ToUpdFailReason(result, status)));
    return {};
}

std::vector<BTDeviceSettingParams> FWUpdateJob::parameters() const {
    std::vector<BTDeviceSettingParams> settings;
    if (const std::wstring language = m_language.get(); !language.empty())
        settings.push_back(DFUParam::make(DFUParam::kLanguageId, language));
    if (isRecovery()) settings.push_back(DFUParam::make(DFUParam::kRecovery, L"true"));
    settings.push_back(DFUParam::make(DFUParam::kVersion, wide(updateVersion())));
    return settings;
}

void FWUpdateJob::post(const UpdateExecutionInfo& record) {
    // The job may be gone as soon as its last record is queued, while this thread is still inside the queue.
    const std::shared_ptr<Queue> queue = m_progressQueue;
    queue->Enqueue(record);
}

void FWUpdateJob::DFUstarted(const PID_T&, const DFUFileType&) {
    post({UpdateState::Executing, 0, FirmwareProgress, {}, m_update.maxDuration});
}

void FWUpdateJob::DFUprogress(const ProgressArg& progress) {
    post({progress.phase == DFU_PHASE_REPLUG ? UpdateState::Retry : UpdateState::Executing,
          static_cast<int32_t>(progress.percentage),
          FirmwareProgress,
          {},
          m_update.maxDuration});
}

void FWUpdateJob::DFUfailed(const DFUPhase& phase) {
    post(UpdateExecutionInfo::failure(reasonOf(phase)));
}

void FWUpdateJob::DFUdone() {
    post({UpdateState::Done, 100, FirmwareProgress});
}

int FWUpdateJobPersistSett::execute(const std::string& archivePath, Progress progress) {
    FUNCLOG;
    // A device in its bootloader has no settings. Those of another one of the product must stay.
    if (!isRecovery()) {
        UpdateRequesterImp::instance().noteAudio(static_cast<PID_T>(objId));
        m_prerequisite.settingsHandler(objId, m_settings);
    }
    return FWUpdateJob::execute(archivePath, std::move(progress));
}
