#include "Firmware/Handlers/Dect/FwuCommonDFU.h"

#include "Api/Devices/FirmwareProducts.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/IDeviceUsage.h"
#include "Api/Devices/Usages.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"

#include <algorithm>
#include <chrono>
#include <memory>
#include <mutex>

using namespace std::chrono_literals;

namespace Dect {

namespace {

constexpr size_t kShortestDataReport = 5;

/// A stage covers a third of the overall percentage, starting at `begin`.
struct Stage {
    DeviceProgressType kind;
    unsigned begin;
    const wchar_t* text;
};

// clang-format off
constexpr Stage kStages[] = {
    {DPS_CHECKING,     0,  FWUInfo::Checking},
    {DPS_ERASING,      0,  FWUInfo::Erasing},
    {DPS_WRITING,      33, FWUInfo::Writing},
    {DPS_CVX_FLASH,    33, FWUInfo::FlashingAuxDevice},
    {DPS_VERIFYING,    66, FWUInfo::Verifying},
    {DPS_CVX_VALIDATE, 66, FWUInfo::VerifyingAuxDevice},
};
// clang-format on

Stage stageOf(DeviceProgressType kind) {
    const auto stage = std::ranges::find(kStages, kind, &Stage::kind);
    return stage == std::end(kStages) ? Stage{kind, 0, FWUInfo::Started} : *stage;
}

} // namespace

FwuCommonDFU::FwuCommonDFU(std::wstring devicePath, std::wstring fileName, int32_t silenceMilliseconds,
                           IDeviceManager* deviceManager, const AdditionalFWParams* params)
    : DectDFU(std::move(devicePath), std::move(fileName), deviceManager),
      m_silenceMilliseconds(silenceMilliseconds),
      m_isForHeadset(params &&
                     (params->fileType == DFU_FILE_HEADSET || params->fileType == DFU_FILE_TUNING)) {}

void FwuCommonDFU::RunUpdate() {
    FUNCLOG;
    if (!process_firmware_file()) return report_error(FWUInfo::FileNotFound);
    if (!attach_device()) {
        LOG_ERROR("Attach device failed");
        return report_error(FWUInfo::AttachFail);
    }
    if (!findDataReport(device().get())) return report_error(FWUInfo::AttachFail);
    if (!ValidateSKU(productId(), m_fileName.c_str())) {
        LOG_ERROR("SKU validation failed, filename: %s pid: %x", utf8(m_fileName).c_str(), productId());
        detach_device();
        return report_error(FWUInfo::SKUValidationFailed);
    }
    report_status(FWU_STATUS_STARTED, FWUInfo::Started);
    runEngine({m_reportId, m_reportSize, 100ms, m_silenceMilliseconds});
}

bool FwuCommonDFU::findDataReport(IDevice* device) {
    const auto fail = [](const char* what) {
        LOG_ERROR("Unable to retrieve %s", what);
        return false;
    };
    IDeviceAttributes* attributes = nullptr;
    if (device) device->getDeviceAttributes(&attributes);
    if (!attributes) return fail("device attributes");
    const DeviceCaps* const caps = attributes->GetDeviceCaps();
    if (!caps) return fail("device capabilities");
    const std::unique_ptr<IDeviceUsage, IDisposableDeleter> input(
        attributes->GetDeviceUsage(ReportTypeInput));
    if (!input ||
        input->GetReportID(caps->UsagePage, VendorUsage::kCommandReport, m_reportId) != DM_RESULT_SUCCESS)
        return fail("DFUData report ID");
    m_reportSize = input->GetValueArraySize(caps->UsagePage, VendorUsage::kCommandReport) + 1;
    return true;
}

void FwuCommonDFU::onDeviceAdded(IDevice* device, const wchar_t* path) {
    LOG_INFO("Device added: " + utf8(path));
    if (device) device->Release();
    if (!isSamePath(path, m_devicePath)) return;
    m_hasReturned = true;
    wakeWorker();
}

void FwuCommonDFU::onTick() {
    // The notice of the device's first arrival may come after it has been attached; no second attach is
    // needed then.
    if (m_hasReturned.exchange(false) && !device()) attach_device();
}

void FwuCommonDFU::onTimeLimit() {
    if (!m_engine->isUpdateComplete()) return finish(FWU_STATUS_RETRY, FWUInfo::Retry);
    finish(FWU_STATUS_COMPLETED, FWUInfo::Completed);
}

void FwuCommonDFU::onDFUEventReceived(const DFUEventArgs& event) {
    LOG_DEBUG("DFU event received: %d", event.getEventType());
    const std::lock_guard lock(m_engineMutex);
    if (!m_engine) {
        LOG_ERROR("Device sent DFU event while FWU API is down");
        return;
    }
    if (m_isDone) return;
    if (event.getEventType() == DFU_EVENT_ACK) return m_engine->RxAck();
    if (event.getEventType() != DFU_EVENT_ACK_DATA) {
        LOG_ERROR("Unknown DFU event type");
        return;
    }
    m_watchdog.Postpone();
    const Bytes report = event.getReport();
    if (report.size() < kShortestDataReport) return report_error(FWUInfo::Failed);
    m_engine->RxReport(ByteView(report).first(std::min<size_t>(report.size(), m_reportSize)));
}

unsigned FwuCommonDFU::StartTimer(unsigned milliseconds) {
    constexpr unsigned kOnlyTimer = 1;
    setTimer(kOnlyTimer, std::chrono::milliseconds(milliseconds));
    return kOnlyTimer;
}

void FwuCommonDFU::Status(unsigned deviceNr, ApiFwuModeIdType mode, DeviceStatusType status) {
    LOG_INFO("DeviceNr: %u Status: %s Mode: %s", deviceNr, StatusToString(status), ModeToString(mode));
    if (!mayEndRun(deviceNr, status)) return;
    if (isCompletion(status)) complete();
    // A Kip on its own cable takes the place of the base.
    const bool isOfHeadset = !FwuApi::isBase(deviceNr) || isIn(ProductSet::kKip, productId());
    if (status == DCS_NO_FILES_MATCHING) refuse(isOfHeadset || !m_isForHeadset);
    if (status == DCS_NO_RESPONSE && !m_engine->isServing(deviceNr))
        finish(FWU_STATUS_COMMUNICATION_LOST, FWUInfo::CommunicationLost);
}

void FwuCommonDFU::Progress(unsigned deviceNr, ApiFwuModeIdType mode, DeviceProgressType kind,
                            unsigned percent) {
    LOG_INFO("DeviceNr: %u Progress: %s Percentage: %u Mode: %s", deviceNr, ProgressToString(kind), percent,
             ModeToString(mode));
    const Stage stage = stageOf(kind);
    const unsigned overall = stage.begin + (2 * percent + 3) / 6;
    if (overall <= m_highestPercentage) return;
    m_highestPercentage = overall;
    report_progress(overall, stage.text, DFU_PHASE_WRITING);
}

void FwuCommonDFU::TxMessage(ByteView mail) {
    LOG_INFO("message: " + Fields{mail}.text(0, mail.size()));
}

} // namespace Dect
