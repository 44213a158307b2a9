#include "Firmware/Handlers/Dect/DectDFU.h"

#include "Api/Devices/FirmwareProducts.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/IDeviceSettings.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Utility/Installation/PathUtils.h"

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>

namespace Dect {

namespace {

/// The devices behind a base announce themselves one after another.
constexpr auto kAnnouncementTime = std::chrono::seconds(5);
/// A base refuses each image for its headset, and may have to wake that first.
constexpr auto kWakingTime = std::chrono::seconds(30);

/// What the name of a product's image file must hold.
struct SkuTag {
    std::span<const ProductRange> products;
    std::wstring_view tag;
};

constexpr SkuTag kSkuTags[] = {
    {ProductSet::kDectUC, L"_UC_"},
    {ProductSet::kDectOC, L"_OC_"},
    {ProductSet::kVenloUpdatedInPlace, L""},
};

void SetFwuApiLogPath() {
    std::string appData;
    Corvex::PathUtils::getUserAppDataDirectory(appData);
    std::error_code error;
    if (!std::filesystem::is_directory(appData, error)) {
        LOG_INFO("FwuApi log folder not set.");
        return;
    }
    const std::filesystem::path folder = std::filesystem::path(appData) / "Corvex" / "Logs";
    create_directories(folder, error);
    FwuApi::SetLogPathFile(folder / "fwuapi.log", 0);
}

} // namespace

std::optional<DeviceCaps> capsOf(IDevice* device) {
    IDeviceAttributes* attributes = nullptr;
    if (device) device->getDeviceAttributes(&attributes);
    const DeviceCaps* const caps = attributes ? attributes->GetDeviceCaps() : nullptr;
    return caps ? std::optional(*caps) : std::nullopt;
}

void DectDFU::runEngine(const Session& session) {
    try {
        serve(session);
    } catch (...) {
        stopEngine();
        throw;
    }
    stopEngine();
    if (m_endPhase == DFU_PHASE_NONE) return store_status(m_endStatus, m_endText.c_str(), 0);
    FWUEventArgs report{m_endStatus, m_endPhase};
    report.setTexts(m_endText);
    OnProgress(report);
    store_status(FWU_STATUS_UNKNOWN, L"", 0);
}

void DectDFU::serve(const Session& session) {
    SetFwuApiLogPath();
    {
        const std::lock_guard lock(m_engineMutex);
        m_engine.emplace(static_cast<FwuEvents*>(this));
        m_engine->SetReportInfo(session.reportId, session.reportSize);
        m_engine->SetFile(utf8(m_fileName));
        m_engine->SetMode(true);
    }
    m_watchdog.Start(
        [this] {
            const std::lock_guard lock(m_engineMutex);
            onTimeLimit();
        },
        session.watchdogMilliseconds);
    const auto end = Platform::deadlineAfter(std::chrono::milliseconds(kLongestRunMilliseconds));
    for (;;) {
        std::unique_lock lock(m_wakeMutex);
        Platform::waitFor(m_woken, lock, session.tick, [this] { return m_mustWake; });
        m_mustWake = false;
        lock.unlock();
        if (m_isDone) break;
        onTick();
        CheckFwuTimer();
        const std::lock_guard engineLock(m_engineMutex);
        judgeAnnouncements();
        if (Platform::now() >= end) onTimeLimit();
    }
    const std::lock_guard lock(m_engineMutex);
    m_engine->SetMode(false);
}

void DectDFU::stopEngine() {
    detach_device();
    m_watchdog.Stop();
    const std::lock_guard lock(m_engineMutex);
    m_engine.reset();
}

void DectDFU::finish(FWUpdateStatus status, const std::wstring& text) {
    const std::lock_guard lock(m_engineMutex);
    if (m_isDone.exchange(true)) return;
    m_endStatus = status;
    m_endText = text;
    wakeWorker();
}

void DectDFU::complete() {
    m_completedAt = Platform::now();
}

void DectDFU::refuse(bool isOfItsKind) {
    m_refusedAt = Platform::now();
    m_isRefusedByItsKind |= isOfItsKind;
}

void DectDFU::finishAsRefused() {
    finishForGood(DFU_PHASE_FATAL, FWUInfo::NoFilesMatching);
}

void DectDFU::finishForGood(DFUPhase phase, const wchar_t* reason) {
    const std::lock_guard lock(m_engineMutex);
    if (m_isDone) return;
    m_endPhase = phase;
    finish(FWU_STATUS_ERROR, std::wstring(FWUInfo::FailurePrefix) + reason);
}

void DectDFU::judgeAnnouncements() {
    const auto hasPassed = [](std::chrono::seconds duration,
                              const std::optional<Platform::TimePoint>& since) {
        return since && Platform::now() - *since >= duration;
    };
    if (hasPassed(kAnnouncementTime, m_completedAt) && !m_engine->isServing())
        m_engine->isAnyOutdated() ? onTimeLimit() : finish(FWU_STATUS_COMPLETED, FWUInfo::Completed);
    else if (hasPassed(kWakingTime, m_refusedAt) && !m_completedAt && m_updatedDevices.empty())
        m_isRefusedByItsKind ? finishAsRefused() : finishForGood(DFU_PHASE_ABSENT, FWUInfo::DeviceNotFound);
}

void DectDFU::wakeWorker() {
    const std::lock_guard lock(m_wakeMutex);
    m_mustWake = true;
    m_woken.notify_one();
}

bool DectDFU::mayEndRun(unsigned deviceNr, DeviceStatusType status) {
    if (status == DCS_UPDATE_PENDING || status == DCS_UPDATE_IN_PROGRESS) m_updatedDevices.insert(deviceNr);
    return m_updatedDevices.empty() || m_updatedDevices.contains(deviceNr);
}

void DectDFU::setTimer(unsigned id, std::chrono::milliseconds duration) {
    m_timerId = id;
    m_timerEnd = Platform::now() + duration;
}

void DectDFU::StopTimer(unsigned id) {
    LOG_DEBUG("Stop timer with id: %u", id);
    m_timerId = 0;
}

void DectDFU::CheckFwuTimer() {
    const std::lock_guard lock(m_engineMutex);
    if (m_timerId == 0 || Platform::now() < m_timerEnd) return;
    LOG_INFO("Timeout for FwuApi timer");
    m_engine->Timeout(std::exchange(m_timerId, 0));
}

bool DectDFU::writeReport(ByteView report) {
    const auto write = [&] {
        const std::shared_ptr<IDeviceSettings> settings = deviceSettings();
        return settings && settings->setData(CUSTOM_DATA_RAW_WRITE, report.data(),
                                             static_cast<int32_t>(report.size())) == DM_RESULT_SUCCESS;
    };
    // The base would wait for a lost report. One that it gets twice is harmless: it checks what it has got.
    return write() || write();
}

bool DectDFU::hasSkuTag(int pid, const wchar_t* fileName, const char* prefix) {
    if (!getEnableSKUValidation()) return true;
    const std::wstring name = fileName ? fileName : L"";
    const bool hasProductId = BaseDFU::ValidateSKU(pid, fileName);
    const auto hasTag = [&](const SkuTag& row) {
        return isIn(row.products, pid) && name.find(row.tag) != std::wstring::npos;
    };
    if (hasProductId && std::ranges::any_of(kSkuTags, hasTag)) return true;
    LOG_ERROR("%s%s validation failed, filename: %s pid: %x", prefix, hasProductId ? "Filename" : "Base",
              utf8(name).c_str(), pid);
    return false;
}

} // namespace Dect
