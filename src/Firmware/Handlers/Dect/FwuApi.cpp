#include "Firmware/Handlers/Dect/FwuApi.h"

#include "Portico/Clock.h"

#include <glob.h>

#include <algorithm>
#include <chrono>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace Dect {

namespace {

// These times are in milliseconds.
constexpr unsigned kConfirmationTime = 5000;
constexpr unsigned kRepeatedConfirmationTime = 10000;
constexpr unsigned kAnnouncementTime = 150000;
constexpr unsigned kPauseWhileDisabled = 1000;

constexpr size_t kLongestChunk = 248;

struct ProgressKind {
    const char* name;
    const char* text;
    std::optional<CvxFwuDfuTimer> stage;
};

// clang-format off
constexpr ProgressKind kProgressKinds[] = {
    {"",                 "Idle",       {}},
    {"DPS_CHECKING",     "Checking",   CvxFwuDfuTimer::Checking},
    {"DPS_WRITING",      "Writing",    CvxFwuDfuTimer::Writing},
    {"DPS_VERIFYING",    "Verifying",  CvxFwuDfuTimer::Verifying},
    {"DPS_ERASING",      "Erasing",    CvxFwuDfuTimer::Erase},
    {"DPS_CVX_FLASH",    "Flashing",   CvxFwuDfuTimer::Flashing},
    {"DPS_CVX_VALIDATE", "Validating", CvxFwuDfuTimer::Validation},
    {"DPS_MAX",          "N/A",        {}},
};

constexpr const char* kStatusNames[] = {
    "DCS_UP_TO_DATE", "DCS_NO_FILES_FOUND", "DCS_NO_FILES_MATCHING", "DCS_UPDATE_PENDING",
    "DCS_UPDATE_IN_PROGRESS", "DCS_NO_DEVICE", "DCS_NO_RESPONSE", "DCS_UNKNOWN", "DCS_NO_CAPABILITY",
    "DCS_BLOCKED", "DCS_UPDATE_COMPLETED", "DCS_MAX",
};

constexpr std::pair<ApiFwuModeIdType, const char*> kModeNames[] = {
    {AFM_FWU, "AFM_FWU"}, {AFM_MAIN, "AFM_MAIN"}, {AFM_AUX, "AFM_AUX"}, {AFM_AUXPACK, "AFM_AUXPACK"},
    {AFM_UNSPECIFIED, "AFM_UNSPECIFIED"},
};

/// Maps the result codes of API_FWU_STATUS_IND to device statuses. Other codes are ignored.
constexpr std::pair<uint8_t, DeviceStatusType> kStatusOfCode[] = {
    {0,  DCS_UP_TO_DATE},         // RSS_SUCCESS
    {9,  DCS_NO_DEVICE},          // RSS_NO_DEVICE
    {12, DCS_NO_RESPONSE},        // RSS_NOT_READY
    {17, DCS_UPDATE_PENDING},     // RSS_PENDING
    {18, DCS_UPDATE_IN_PROGRESS}, // RSS_BUSY
    {30, DCS_NO_CAPABILITY},      // RSS_NO_CAPABILITY
    {36, DCS_UNKNOWN},            // RSS_UNKNOWN
    {37, DCS_BLOCKED},            // RSS_BLOCKED
};
// clang-format on

bool isAuxiliary(ApiFwuModeIdType mode) {
    return mode != AFM_UNSPECIFIED && (mode & (AFM_AUX | AFM_AUXPACK)) != 0;
}

const char* recordName(ApiFwuModeIdType mode) {
    return isAuxiliary(mode) ? "Aux" : "Main";
}

unsigned percentOf(uint64_t position, uint64_t total) {
    if (total > 16384000) {
        position = (position + 128) >> 8;
        total = (total + 128) >> 8;
    }
    return total == 0 ? 0 : static_cast<unsigned>(std::min<uint64_t>(position * 100 / total, 100));
}

} // namespace

const char* StatusToString(DeviceStatusType status) {
    return kStatusNames[status];
}

const char* ProgressToString(DeviceProgressType progress) {
    return kProgressKinds[progress].name;
}

const char* ModeToString(ApiFwuModeIdType mode) {
    for (const auto& [known, name] : kModeNames)
        if (known == mode) return name;
    return "";
}

bool isCompletion(DeviceStatusType status) {
    return status == DCS_UP_TO_DATE || status == DCS_NO_CAPABILITY || status == DCS_UPDATE_COMPLETED;
}

FwuApi::~FwuApi() {
    stopTimer();
    logPrintf(kDetailLog, "FwuApi v4.20 exit.\n");
    closeLog();
}

// --- Settings ----------------------------------------------------------------------------------------------

void FwuApi::SetPath(const std::string& directory) {
    logPrintf(kDetailLog, "SetPath(\"%s\")\n", directory.c_str());
    m_directory = directory;
    m_hasExplicitFiles = false;
    m_transfers.clear();
}

void FwuApi::SetFile(const std::string& path) {
    logPrintf(kDetailLog, "----------------------------------------------\n");
    logPrintf(kDetailLog, "setFile: '%s'\n", path.c_str());
    m_hasExplicitFiles = !path.empty();
    if (m_hasExplicitFiles)
        return (path.ends_with('s') || path.ends_with('S') ? m_streamFiles : m_firmwareFiles).push_back(path);
    m_firmwareFiles.clear();
    m_streamFiles.clear();
}

void FwuApi::SetRxSleep(unsigned milliseconds) {
    logPrintf(kDetailLog, "SetRxSleep(%u)\n", milliseconds);
    m_rxSleep = milliseconds;
}

void FwuApi::SetAck(bool on) {
    logPrintf(kDetailLog, "SetAck(%u)\n", on);
    m_waitsForAck = on;
}

void FwuApi::SetReportInfo(uint8_t reportId, unsigned reportSize) {
    logPrintf(kDetailLog, "SetReportInfo(%u, %u)\n", reportId, reportSize);
    m_framing.setReport(reportId, reportSize);
}

void FwuApi::search(std::vector<std::string>& files, const char* pattern) {
    if (m_hasExplicitFiles || (!m_transfers.empty() && !files.empty())) return;
    const std::string text = (m_directory.empty() ? "." : m_directory) + "/" + pattern;
    logPrintf(kDetailLog, "Searching \"%s\"\n", text.c_str());
    glob_t found{};
    glob(text.c_str(), 0, nullptr, &found);
    files.assign(found.gl_pathv, found.gl_pathv + found.gl_pathc);
    globfree(&found);
    for (const std::string& file : files)
        logPrintf(kDetailLog, "  Found %s\n", file.c_str());
}

// --- States ------------------------------------------------------------------------------------------------

void FwuApi::SetMode(bool on) {
    m_framing.TxFlush();
    enable(on);
    if (on) {
        enterState(Enabling, kConfirmationTime);
    } else {
        DeliverMail(Mail(API_FWS_TERMINATE_REQ).u8(0));
        m_state = Off;
        stopTimer();
        m_devices = {};
    }
    cvxStopWatchSet(on ? CvxFwuDfuTimer::DFUstart : CvxFwuDfuTimer::EngineOff);
}

void FwuApi::enable(bool on) {
    m_isEnabling = on;
    DeliverMail(Mail(API_FWU_ENABLE_REQ).u8(on).u8(0x07));
    if (on) DeliverMail(Mail(API_FWS_INIT_REQ).u8(1));
}

void FwuApi::enterState(State state, unsigned timeoutMilliseconds) {
    m_state = state;
    startTimer(timeoutMilliseconds);
}

void FwuApi::startTimer(unsigned milliseconds) {
    m_timer = m_events.StartTimer(milliseconds);
}

void FwuApi::stopTimer() {
    if (m_timer != 0) m_events.StopTimer(std::exchange(m_timer, 0));
}

void FwuApi::Timeout(unsigned id) {
    if (id == 0 || id != m_timer) return;
    m_timer = 0;
    logPrintf(kProtocolLog, "Timeout in state 0x%X\n", m_state);
    if (m_state == Off || m_state == Updating) return;
    // A base that has stopped answering is disabled first, and enabled again at the next time-out.
    const bool isRepeat = m_state == Enabling;
    enable(isRepeat);
    enterState(Enabling, isRepeat ? kRepeatedConfirmationTime : kConfirmationTime);
}

void FwuApi::onEnabled() {
    if (!m_isEnabling) m_transfers.clear();
    if (m_state != Enabling) return;
    if (m_isEnabling) return enterState(Enabled, kAnnouncementTime);
    startTimer(kPauseWhileDisabled);
}

/// Returns whether an announcement is accepted. After enabling, the base must announce itself before any
/// device behind it.
bool FwuApi::takesAnnouncement(bool isOfBase) {
    if (m_state != Enabled) return true;
    if (!isOfBase) return false;
    m_state = Updating;
    stopTimer();
    return true;
}

void FwuApi::onReset() {
    stopTimer();
    if (m_state == Off) return;
    m_transfers.clear();
    m_framing.TxFlush(); // a base that has restarted acknowledges none of the queued fragments
    enable(true);
    enterState(Enabling, kConfirmationTime);
}

// --- Mails -------------------------------------------------------------------------------------------------

void FwuApi::RxReport(ByteView report) {
    if (const std::optional<Bytes> mail = m_framing.RxReport(report)) RxMessage(*mail);
}

void FwuApi::RxMessage(ByteView bytes) {
    LogMail(bytes);
    if (bytes.size() < 2) return;
    if (m_rxSleep != 0) Platform::sleepFor(std::chrono::milliseconds(m_rxSleep));
    const Fields mail{bytes};
    // clang-format off
    switch (mail.u16(0)) {
    case API_FWS_INIT_CFM:
        m_chunkLimit = bytes.size() < 4 ? kDefaultChunk : std::clamp<size_t>(mail.u16(3), 1, kLongestChunk);
        return onEnabled();
    case API_FWU_ENABLE_CFM:         return onEnabled();
    case API_FWU_DEVICE_NOTIFY_IND:  return onDeviceNotify(mail);
    case API_FWU_UPDATE_IND:         return onUpdate(mail);
    case API_FWU_GET_BLOCK_IND:      return onGetBlock(mail);
    case API_FWU_GET_CRC_IND:        return onGetCrc(mail);
    case API_FWU_MULTI_CRC_IND:      return onMultiCrc(mail, API_FWU_MULTI_CRC_RES);
    case API_FWU_CRC32_IND:          return onMultiCrc(mail, API_FWU_CRC32_RES);
    case API_FWU_PROGRESS_IND:       return onProgress(mail);
    case API_FWU_CVX_MSG:
    case API_FWU_CVX_IND:            return onMakerMessage(mail);
    case API_FWU_COMPLETE_IND:       return onComplete(mail);
    case API_FWU_STATUS_IND:         return onStatus(mail);
    case API_FWS_INFO_IND:           return onStreamInfo(mail);
    case API_FWS_STATUS_IND:         return onStreamStatus(mail);
    case API_FWS_WRITE_EXT_DATA_CFM: return onChunkTaken();
    case API_FP_RESET_IND:
    case RTX_EAP_TARGET_RESET_IND:   return onReset();
    }
    // clang-format on
}

void FwuApi::onStatus(Fields mail) {
    if (m_isCheckingResult) return;
    for (uint8_t device = 0; device < std::min(mail.u8(3), kDevices) && 4U + device < mail.bytes.size();
         ++device) {
        const auto update = m_updates.find(device);
        const bool hasItsImage = update != m_updates.end() && update->second.isComplete;
        for (const auto& [code, status] : kStatusOfCode)
            if (code == mail.u8(4 + device) && (hasItsImage || !isCompletion(status)))
                reportStatusOfBase(device, status);
    }
    if (mail.u8(2) == 0xFF && !activeStream()) m_events.Progress(0, AFM_UNSPECIFIED, DPS_IDLE, 0);
}

void FwuApi::DeliverMail(const Mail& mail) {
    LogMail(mail.bytes);
    if (!m_framing.isOn()) return m_events.TxMessage(mail.bytes);
    m_framing.TxFragments(mail.bytes);
    TxNext();
}

void FwuApi::TxNext() {
    while (const std::optional<Bytes> fragment = m_framing.takeFragment()) {
        m_events.TxReport(*fragment);
        if (m_waitsForAck) return;
    }
}

size_t FwuApi::longestMail() const {
    return m_framing.isOn() ? ReportFraming::kLongestMail : UINT32_MAX;
}

// --- Reporting ---------------------------------------------------------------------------------------------

DeviceStatusType& FwuApi::DeviceDataType::statusOf(ApiFwuModeIdType which) {
    return isAuxiliary(which) ? auxiliaryStatus : mainStatus;
}

void FwuApi::reportStatus(uint8_t deviceNr, ApiFwuModeIdType mode, DeviceStatusType status) {
    if (std::exchange(m_devices[deviceNr].statusOf(mode), status) == status) return;
    logPrintf(kStatusLog, "Status(%u) %s %u=%s\n", deviceNr, recordName(mode), status,
              StatusToString(status));
    if (status == DCS_UP_TO_DATE || status == DCS_UPDATE_COMPLETED) {
        cvxStopWatchSet(status == DCS_UP_TO_DATE ? CvxFwuDfuTimer::UpToDate : CvxFwuDfuTimer::Complete);
        cvxStopWatchSet(CvxFwuDfuTimer::DFUend);
    }
    m_events.Status(deviceNr, mode, status);
}

/// Reports the status that the base gives for a device, unless there is no image file for that device.
void FwuApi::reportStatusOfBase(uint8_t deviceNr, DeviceStatusType status) {
    const DeviceStatusType known = m_devices[deviceNr].mainStatus;
    if (known != DCS_NO_FILES_FOUND && known != DCS_NO_FILES_MATCHING)
        reportStatus(deviceNr, AFM_UNSPECIFIED, status);
}

void FwuApi::reportProgress(Transfer& transfer, uint32_t position) {
    const unsigned percent = percentOf(position, transfer.total);
    if (std::exchange(transfer.lastPercent, percent) == percent) return;
    const ApiFwuModeIdType mode = m_devices[transfer.deviceNr].mode;
    const ProgressKind& kind = kProgressKinds[transfer.kind];
    logPrintf(kProgressLog, "Progress(%u) %s %u=%s %u%%\n", transfer.deviceNr, recordName(mode),
              transfer.kind, kind.text, percent);
    if (kind.stage) cvxStopWatchSet(*kind.stage);
    m_events.Progress(transfer.deviceNr, mode, transfer.kind, percent);
}

} // namespace Dect
