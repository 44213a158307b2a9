#include "Firmware/Manager/DFUManagerImpl.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/DevicePath.h"
#include "Api/Devices/FirmwareProducts.h"
#include "Base/TypeConverter.h"
#include "Firmware/Manager/ChangedSettings.h"
#include "Firmware/Manager/PlanFilter.h"
#include "Firmware/Manager/UIAnswerRelay.h"
#include "Platform/Processes.h"
#include "Portico/Clock.h"
#include "Utility/Computer/System.h"

#include <algorithm>
#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

using namespace DFUHelper;
using namespace std::chrono_literals;

namespace {

/// The time that a re-plugged device gets to come up.
constexpr int kReplugMilliseconds = 5000;
/// The time that a device gets to come back from its bootloader after its update.
constexpr auto kReturnTime = 30s;
/// The time for which an update that is written waits for its device, to give the user's settings back.
constexpr auto kReplugTime = 60s;

const char* displayText(DFUFileType type) {
    // clang-format off
    switch (type) {
    case DFU_FILE_USB:              return "USB";
    case DFU_FILE_BLUETOOTH:        return "BlueTooth";
    case DFU_FILE_BASE:             return "Base";
    case DFU_FILE_HEADSET:          return "Headset";
    case DFU_FILE_BC5:              return "BC05";
    case DFU_FILE_TUNING:           return "Tuning";
    case DFU_FILE_LANGUAGE:         return "Language";
    case DFU_FILE_HEADSET_LANGUAGE: return "Headset language";
    case DFU_FILE_PIC:              return "PIC";
    default:                        return "Unknown type.";
    }
    // clang-format on
}

/// Returns the component's index in the archive, or 0 for one that a handler's filter has made up.
int positionOf(const DFURun& run, const DFUFileDescriptor& component) {
    const auto found = std::ranges::find_if(run.components, [&](const DFUFileDescriptor& each) {
        return each.file == component.file && each.kind == component.kind;
    });
    return found == run.components.end() ? 0 : static_cast<int>(found - run.components.begin());
}

/// The bootloader of a PNX chip takes only the USB component, whatever the recovery record says.
bool isTakenByBootloader(const DFUFileDescriptor& component) {
    return component.type == DFU_FILE_USB || !isIn(ProductSet::kPnxUsbDfu, component.pid);
}

/// Whether the device takes the component while its firmware runs, so that a cut does not leave it in its
/// bootloader.
bool isWrittenByFirmware(const DFUFileDescriptor& component) {
    constexpr DFUFileType kTypes[] = {DFU_FILE_BASE,   DFU_FILE_HEADSET,     DFU_FILE_BC5,
                                      DFU_FILE_TUNING, DFU_FILE_HEADSET_OTA, DFU_FILE_LANGUAGE_OTA};
    return std::ranges::count(kTypes, component.type) != 0 && !isIn(ProductSet::kVenloBaseDfu, component.pid);
}

/// Returns the index in the plan at which the run begins, or the plan's size when nothing is left to write.
size_t firstIndexOf(const DFURun& run) {
    const auto indexOf = [&](auto isWanted) {
        return static_cast<size_t>(std::ranges::find_if(run.plan, isWanted) - run.plan.begin());
    };
    const bool isRecovery = DFUParam::isRecovery(run.settings);
    const size_t next = indexOf([&](const DFUFileDescriptor& each) {
        return positionOf(run, each) >= run.nextComponent && (!isRecovery || isTakenByBootloader(each));
    });
    if (!isRecovery || next < run.plan.size()) return next;
    // A device in its bootloader is not done.
    const size_t first = indexOf(isTakenByBootloader);
    return first < run.plan.size() ? first : 0;
}

/// Returns the first component. Its language becomes that of the run: the requested one, or else that of the
/// first component that has one.
DFUFileDescriptor firstComponentOf(const DFURun& run) {
    DFUFileDescriptor first = run.plan.front();
    for (const DFUFileDescriptor& component : run.plan)
        if (first.languageId == 0) first.languageId = component.languageId;
    first.languageId = DFUParam::languageId(run.settings).value_or(first.languageId);
    return first;
}

/// An observer that throws does not keep the event from the others.
void tell(const std::vector<IDFUObserver*>& observers, const std::function<void(IDFUObserver&)>& event) {
    for (IDFUObserver* const observer : observers)
        void_xcptnet([&] { event(*observer); });
}

} // namespace

DFUManagerImpl::DFUManagerImpl(DFUHandlerFactory& factory, IDFUCommander& commander, UIAnswerRelay& relay,
                               DFURun run)
    : m_factory(factory), m_commander(commander), m_relay(relay), m_run(std::move(run)),
      m_first(firstComponentOf(m_run)), m_device(m_run.device),
      m_worker(std::make_unique<Platform::SerialQueue>("DFUManager")) {}

DFUManagerImpl::~DFUManagerImpl() {
    m_mustStop.Set();
    post([this] {
        if (!m_pFWUP) end();
    });
    m_isIdle.WaitOne();
    Platform::endQueue(std::move(m_worker));
}

DFUStartStatus DFUManagerImpl::DoDFU() {
    FUNCLOG;
    DFUStartStatus status = DFU_START_FAILED;
    m_worker->runAndWait([&] { status = start(); });
    return status;
}

DFUDevice::Place DFUManagerImpl::place() const {
    const PID_T wanted = m_run.plan[std::min(m_iDesc, m_run.plan.size() - 1)].pid;
    return xcptnet(DFUDevice::Place(), [&] { return DFUDevice::find(m_device, m_run.pid, wanted); });
}

// --- From other threads ------------------------------------------------------------------------------------

void DFUManagerImpl::PluggedIn() {
    post([this, isByUser = isFromUser()] { goOn(isByUser); });
}

void DFUManagerImpl::RePlugged() {
    post([this, isByUser = isFromUser()] {
        if (!isAllWritten()) m_mustStop.WaitOne(kReplugMilliseconds);
        goOn(isByUser);
    });
}

void DFUManagerImpl::Cancelled() {
    post([this] { end(); });
}

void DFUManagerImpl::onDFUProgress(const FWUEventArgs& report) {
    post([this, from = m_handlerNumber.load(), status = report.status, phase = report.phase,
          percentage = report.percentage, pid = static_cast<PID_T>(report.pid)] {
        if (from == m_handlerNumber) handleReport(status, phase, percentage, pid);
    });
}

void DFUManagerImpl::post(std::function<void()> step) {
    m_worker->post([this, isRunning = m_isRunning, step = std::move(step)] {
        if (!*isRunning) return;
        const bool hasReturned = xcptnet(false, [&] { return step(), true; });
        if (hasReturned || !*isRunning) return;
        LOG_ERROR("The update ends after an exception");
        end();
    });
}

// --- The run -----------------------------------------------------------------------------------------------

DFUStartStatus DFUManagerImpl::start() {
    LOG_DEBUG("Next component = %d", m_run.nextComponent);
    if (!selectLanguage(m_run.plan, m_run.settings)) return DFU_START_INTERNAL_ERROR;
    // The firmware or a language of another product would be written into this device.
    const auto isForDevice = [this](const auto& each) { return isOrMayBecome(m_run.pid, each.pid); };
    if (m_run.pid != m_run.plan.front().pid || !std::ranges::all_of(m_run.plan, isForDevice))
        return DFU_START_NO_SUCH_DEVICE;
    const bool isRecovery = DFUParam::isRecovery(m_run.settings);
    DFUStartStatus status = DFUDevice::CheckDevicePrereq(m_run.pid, isRecovery, m_run.port);
    if (status != DFU_START_OK) return status;

    m_iDesc = firstIndexOf(m_run);
    m_firstIndex = m_iDesc;
    if (isAllWritten())
        post([this] { end(); });
    else
        status = NeXTStep();
    if (status != DFU_START_OK) {
        cleanUp();
        return status;
    }
    *m_isRunning = true;
    m_isIdle.Reset();
    return status;
}

DFUStartStatus DFUManagerImpl::NeXTStep() {
    LOG_DEBUG("m_iDesc = %zu", m_iDesc);
    DFUFileDescriptor component = m_run.plan[m_iDesc];
    try {
        // A device without a serial number may have changed its place with another one.
        if (*m_isRunning && m_device.serialNumber.empty() &&
            DFUDevice::isAttachedTwice(m_run.pid, m_run.port)) {
            LOG_WARN("More than one device may be the one that is updated");
            return DFU_START_MORE_THAN_ONE_DEVICE;
        }
        const DFUDevice::Place place = this->place();
        // An adapter may be visible only through its peripheral, by which its handler finds it.
        if (place.path.empty() && m_run.pid != ProductId::kKVA6xx) {
            LOG_WARN("The device that is updated is not there");
            return DFU_START_NO_SUCH_DEVICE;
        }
        component.pid = place.pid; // an earlier component may have changed it
        m_pFWUP = CreateFWUP(m_factory, component, place.path);
        if (!m_pFWUP) return DFU_START_NOT_SUPPORTED;
        CustomLogWriter_info(
            (std::string("DEVICE FIRMWARE UPDATE COMPONENT STARTING: ") + displayText(component.type))
                .c_str(),
            ConvertTo<std::string>::From(m_run.pid, base::hex).c_str(), component.version.c_str(), "started",
            "N/A", "N/A");
        m_pFWUP->registerCallback(this);
        std::vector<BTDeviceSettingParams> settings = m_run.settings;
        if (!m_device.serialNumber.empty())
            settings.push_back(DFUParam::make(DFUParam::kSerialNumber, m_device.serialNumber));
        m_pFWUP->setRestoreState(settings.data(), settings.size(), m_run.restoreMode);
        if (!m_tuningDirCleared) m_tuningDirCleared = m_pFWUP->setClearTuningFileDirectory();
        Corvex::System::ProhibitSleep();
        recordComponent();
        m_pFWUP->Start();
        return DFU_START_OK;
    } catch (...) {
        LOG_ERROR("Unable to start DFU, return dfufailedToStart");
        releaseHandler();
        return DFU_START_FAILED;
    }
}

/// Continues after the user has answered the request to re-plug: starts the current component, or ends the
/// run.
void DFUManagerImpl::goOn(bool isByUser) {
    if (isAllWritten() || m_mustStop.WaitOne(0)) return end();
    void_xcptnet([&] { followPlug(isByUser); });
    startComponent(DFU_PHASE_NONE);
}

void DFUManagerImpl::startComponent(DFUPhase phaseOfFailure) {
    const DFUStartStatus status = NeXTStep();
    if (status == DFU_START_NOT_SUPPORTED) return end(); // a re-plug would bring no handler
    if (status != DFU_START_OK) componentFailed(phaseOfFailure);
}

void DFUManagerImpl::handleReport(FWUpdateStatus status, DFUPhase phase, uint32_t percentage, PID_T pid) {
    LOG_INFO("DFU progress status: %s , completed: %u%%", GetFWUStatusStr(status), percentage);
    if (isStarted(status))
        tell(m_run.observers,
             [&](IDFUObserver& observer) { observer.DFUstarted(pid, m_run.plan[m_iDesc].type); });
    else if (isCompleted(status))
        componentDone(phase);
    else if (isFailure(status))
        componentFailed(phase);
    else if ((status == FWU_STATUS_IN_PROGRESS || status == FWU_STATUS_UNKNOWN) && phase != DFU_PHASE_NONE)
        NtfProgress(phase, percentage);
}

void DFUManagerImpl::componentDone(DFUPhase phase) {
    releaseHandler();
    const bool shouldReplug = m_run.plan[m_iDesc].shouldReplug;
    if (!shouldReplug && hasAnotherReturned()) return componentFailed(DFU_PHASE_NONE);
    NtfProgress(shouldReplug ? DFU_PHASE_REPLUG : phase, 100);
    ++m_iDesc;
    if (!isAllWritten()) recordComponent();

    if (m_mustStop.WaitOne(0)) return end();
    if (shouldReplug) return askToRePlug();
    if (isAllWritten()) return end();
    startComponent(phase);
}

void DFUManagerImpl::componentFailed(DFUPhase phase) {
    releaseHandler();
    Corvex::System::EnableSleep();
    m_tuningDirCleared = false;
    const bool isFinal = phase == DFU_PHASE_FATAL || phase == DFU_PHASE_ABSENT;
    if (++m_failCount == m_run.maxAttempts || isFinal || m_mustStop.WaitOne(0)) return end(phase);

    // Consecutive components of one type belong together, so the retry begins with the first of them.
    while (m_iDesc > m_firstIndex && m_run.plan[m_iDesc - 1].type == m_run.plan[m_iDesc].type)
        --m_iDesc;
    LOG_DEBUG("m_iDesc: %zu, nextComponent: %zu", m_iDesc, m_firstIndex);
    NtfProgress(DFU_PHASE_WRITING, 0);
    askToRePlug();
}

void DFUManagerImpl::askToRePlug() {
    m_relay.askToRePlug(m_run.uiHandler, *this);
}

void DFUManagerImpl::followPlug(bool isByUser) {
    const PID_T pid = m_run.pid;
    if (!place().path.empty() || DFUDevice::isAttachedTwice(pid)) return;
    const ChosenDevice found = DFUDevice::choose(pid);
    const bool isInLoader = !DFUDevice::GetNonopDevPath(pid).empty();
    const bool mayBeChosen = isInLoader || (isByUser && found.serialNumber == m_device.serialNumber);
    if (found.port == 0 || !mayBeChosen) return;
    m_device.port = found.port;
    if (m_run.port != 0) m_run.port = found.port;
    // The record of a recovery may be another device's.
    if (m_record && !DFUParam::isRecovery(m_run.settings))
        RecoveryStore::change(*m_record, [&](FWUConfig& config) { config.Port = found.port; });
}

bool DFUManagerImpl::hasAnotherReturned() {
    if (m_device.serialNumber.empty()) return false;
    const ChosenDevice itsPort{.port = m_device.port};
    const Platform::TimePoint deadline = Platform::deadlineAfter(kReturnTime);
    while (!place().isWorking() && Platform::now() < deadline && !mustEndWait(100)) {
        const DFUDevice::Place there = DFUDevice::find(itsPort, m_run.pid, m_run.plan[m_iDesc].pid);
        const bool isByCable = idsInPath(there.path).pid == there.pid;
        if (!isByCable || there.serialNumber.empty() || there.serialNumber == m_device.serialNumber) continue;
        LOG_ERROR("Another device has come back in place of the one that is updated");
        return true;
    }
    return false;
}

void DFUManagerImpl::NtfProgress(DFUPhase phase, uint32_t percentage) {
    const IDFUObserver::ProgressArg progress{
        phase, static_cast<uint32_t>((m_iDesc * 100 + percentage) / m_run.plan.size())};
    tell(m_run.observers, [&](IDFUObserver& observer) { observer.DFUprogress(progress); });
}

void DFUManagerImpl::recordComponent() {
    const DFUFileDescriptor& component = m_run.plan[m_iDesc];
    const int index = positionOf(m_run, component);
    if (m_record) {
        RecoveryStore::setNextComponent(*m_record, index);
    } else {
        m_record = RecoveryStore::save_DFU_params(m_run.archivePath.c_str(), m_first, m_run.updateId.c_str(),
                                                  index, m_run.lastFirmwareVersion.c_str(), m_run.port);
        if (!DFUParam::isRecovery(m_run.settings)) ChangedSettings::prepare(*m_record);
    }
    RecoveryStore::noteWorking(*m_record, isWrittenByFirmware(component));
}

void DFUManagerImpl::releaseHandler() {
    m_pFWUP.reset();
    ++m_handlerNumber;
}

void DFUManagerImpl::cleanUp() {
    m_relay.withdraw();
    releaseHandler();
    if (m_record) ChangedSettings::writeBack(*m_record);
    Corvex::System::EnableSleep();
}

/// Pauses a wait for the device. When all is written, a program that is to end does not go on waiting.
bool DFUManagerImpl::mustEndWait(int milliseconds) {
    const bool isLast = m_iDesc + 1 >= m_run.plan.size();
    return m_mustStop.WaitOne(milliseconds) || (isLast && Platform::isAskedToEnd());
}

std::wstring DFUManagerImpl::finishedSerialNumber() {
    if (!DFUParam::isRecovery(m_run.settings)) return m_device.serialNumber;
    const Platform::TimePoint deadline = Platform::deadlineAfter(kReturnTime);
    DFUDevice::Place now = place();
    while (!now.isWorking() && Platform::now() < deadline && !mustEndWait(100))
        now = place();
    return now.isWorking() ? now.serialNumber : L"";
}

void DFUManagerImpl::forgetRecord() {
    if (!m_record) return;
    // The user may have pulled the plug when the update seemed to be over.
    const Platform::TimePoint deadline = Platform::deadlineAfter(kReplugTime);
    const RecoveryStore::Record used = *m_record;
    m_record = RecoveryStore::remove_DFU_files(used, finishedSerialNumber());
    if (m_record != used) RecoveryStore::setNextComponent(used, m_run.nextComponent);
    // The device may have been cut at another port than that at which it was repaired.
    if (DFUParam::isRecovery(m_run.settings))
        RecoveryStore::change(*m_record, [&](FWUConfig& config) { config.Port = m_device.port; });
    while (!ChangedSettings::writeBack(*m_record) && Platform::now() < deadline)
        if (mustEndWait(1000)) break;
}

void DFUManagerImpl::end(DFUPhase phase) {
    *m_isRunning = false;
    const bool isDone = isAllWritten();
    if (isDone)
        forgetRecord();
    else if (m_record && place().isWorking())
        RecoveryStore::noteWorking(*m_record);
    cleanUp();
    const std::vector<IDFUObserver*> observers = std::move(m_run.observers);
    m_commander.DFUended();
    m_isIdle.Set();
    tell(observers, [&](IDFUObserver& observer) { isDone ? observer.DFUdone() : observer.DFUfailed(phase); });
}
