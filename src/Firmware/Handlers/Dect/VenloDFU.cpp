#include "Firmware/Handlers/Dect/VenloDFU.h"

#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/FirmwareProducts.h"
#include "Api/Devices/Usages.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "DeviceManager/HID/HidAccess.h"
#include "Firmware/Manager/DFUDevice.h"
#include "Portico/Clock.h"

#include <chrono>
#include <mutex>
#include <optional>
#include <span>
#include <string>

using namespace std::chrono_literals;

namespace Dect {

namespace {

constexpr uint8_t kReportId = 3;
constexpr auto kTick = 1s;
constexpr auto kLongestAbsence = 60s;
constexpr auto kAnnouncementTime = 150s;

} // namespace

bool VenloDFU::ValidateSKU(int pid, const wchar_t* fileName) {
    LOG_DEBUG("VenloDFU: Enter ValidateSKU: %d %s", pid, utf8(fileName ? fileName : L"").c_str());
    return pid == 0 || hasSkuTag(pid, fileName, "VenloDFU: ");
}

void VenloDFU::RunUpdate() {
    FUNCLOG;
    if (!process_firmware_file()) {
        LOG_ERROR("VenloDFU: Unable to find DFU file");
        return report_status(FWU_STATUS_ERROR, FWUInfo::FileNotFound);
    }
    if (!attach_vendor_device() && !attach_device()) {
        LOG_ERROR("VenloDFU: Attach device failed");
        report_status(FWU_STATUS_ERROR, FWUInfo::DeviceNotFound);
    } else if (!ValidateSKU(productId(), m_fileName.c_str())) {
        LOG_ERROR("VenloDFU: SKU validation failed, filename: %s pid: %x", utf8(m_fileName).c_str(),
                  productId());
        report_status(FWU_STATUS_ERROR, FWUInfo::SKUValidationFailed);
    } else {
        FirmwareUpdate();
    }
    detach_device();
}

void VenloDFU::FirmwareUpdate() {
    m_updatesInPlace = isIn(ProductSet::kVenloUpdatedInPlace, productId());
    report_status_id(FWU_STATUS_STARTED, FWUInfo::Started, kVenloBootloaderVendorId);
    const std::optional<DeviceCaps> caps = capsOf(device().get());
    if (!caps) return report_error(FWUInfo::Failed);
    runEngine({kReportId, caps->InputReportByteLength, kTick});
}

template <typename IsWanted>
bool VenloDFU::attachAtPort(eVendorID vendorId, IsWanted isWanted) {
    const uint32_t port = hidal_private_get_location_id(m_devicePath);
    IDeviceGroup* group = nullptr;
    if (m_deviceManager) m_deviceManager->getDevices(vendorId, &group);
    for (const OwnedDevice& device : DFUHelper::DFUDevice::detail::takeDevices(group)) {
        const std::wstring path = DeviceDecorator(device.get()).getDevicePath();
        if (device->getVendorID() == vendorId && hidal_private_get_location_id(path) == port &&
            isWanted(*device))
            return attach_device_at(path);
    }
    return false;
}

bool VenloDFU::attach_vendor_device() {
    m_isVendorAttached = attachAtPort(kVenloBootloaderVendorId, [](IDevice& device) {
        const std::optional<DeviceCaps> caps = capsOf(&device);
        return caps && caps->UsagePage == kVendorPage;
    });
    if (!m_isVendorAttached)
        LOG_INFO("VenloDFU: We are not able to find Vendor device with usage page 0xffa0");
    return m_isVendorAttached;
}

// --- The device leaves and returns -------------------------------------------------------------------------

void VenloDFU::onDeviceGone() {
    m_hasLeft = true;
    wakeWorker();
}

void VenloDFU::onTick() {
    if (m_hasLeft.exchange(false)) {
        detach_device();
        m_awaitedUntil = Platform::deadlineAfter(kLongestAbsence);
        return;
    }
    if (!m_awaitedUntil) return;
    if (!device()) lookForDevice();
    if (!m_awaitedUntil || Platform::now() < *m_awaitedUntil) return;
    if (!m_isCheckingResult) return fail(FWUInfo::DeviceNotFound);
    const std::lock_guard lock(m_engineMutex);
    m_engine->isUpdateComplete() ? succeed() : fail(FWUInfo::Failed);
}

void VenloDFU::lookForDevice() {
    LOG_INFO("VenloDFU: Waiting for device to appear... vendor:%d", m_isVendorAttached);
    const bool isBootloaderNext = !m_updatesInPlace && !m_isVendorAttached;
    if (!(isBootloaderNext ? attach_vendor_device() : attachReturned())) return;
    const unsigned size = capsOf(device().get()).value_or(DeviceCaps()).InputReportByteLength;
    const std::lock_guard lock(m_engineMutex);
    m_engine->SetReportInfo(kReportId, size);
    if (isBootloaderNext) return m_awaitedUntil.reset();
    LOG_INFO("VenloDFU: Venlora detected");
    m_isCheckingResult = true;
    m_awaitedUntil = Platform::deadlineAfter(kAnnouncementTime);
    m_engine->checkResult();
}

bool VenloDFU::attachReturned() {
    {
        const std::lock_guard lock(m_engineMutex);
        m_engine->expectResult(); // before the device can speak
    }
    const std::span<const ProductRange> products =
        m_updatesInPlace ? ProductSet::kVenloUpdatedInPlace : ProductSet::kVenloUpdatedInBootloader;
    return attachAtPort(kCorvexVendorId,
                        [=](IDevice& device) { return isIn(products, device.getProductID()); });
}

void VenloDFU::onTimeLimit() {
    fail(L"");
}

void VenloDFU::succeed() {
    LOG_INFO("VenloDFU: Update successfuly finished");
    finish(FWU_STATUS_COMPLETED, FWUInfo::Completed);
}

void VenloDFU::fail(const wchar_t* reason) {
    LOG_ERROR("VenloDFU: Update failed with message: " + utf8(reason));
    finish(FWU_STATUS_ERROR, std::wstring(FWUInfo::FailurePrefix) + reason);
}

// --- The engine --------------------------------------------------------------------------------------------

void VenloDFU::onDFUEventReceived(const DFUEventArgs& event) {
    const std::lock_guard lock(m_engineMutex);
    if (!m_engine) {
        LOG_WARN("VenloDFU: Device send DFU event while FWU API COM server is down");
        return;
    }
    if (m_isDone) return;
    if (event.getEventType() == DFU_EVENT_ACK) return m_engine->RxAck();
    if (event.getEventType() == DFU_EVENT_ACK_DATA) return m_engine->RxReport(event.getReport());
    LOG_WARN("VenloDFU: Unknown DFU event type.");
}

unsigned VenloDFU::StartTimer(unsigned milliseconds) {
    setTimer(++m_timerCount, std::chrono::milliseconds(milliseconds) + kTick);
    LOG_DEBUG("VenloDFU: Start timer with id: %u, for duration: %u", m_timerCount, milliseconds);
    return m_timerCount;
}

void VenloDFU::Status(unsigned deviceNr, ApiFwuModeIdType, DeviceStatusType status) {
    LOG_INFO("VenloDFU:Status: %d DeviceNr: %u", status, deviceNr);
    const bool mayEnd = mayEndRun(deviceNr, status);
    if (mayEnd && isCompletion(status)) return succeed();
    if (mayEnd && m_isCheckingResult && status == DCS_UPDATE_PENDING) return fail(FWUInfo::Failed);
    if (mayEnd && status == DCS_NO_FILES_MATCHING) return finishAsRefused();
    LOG_INFO("VenloDFU: Firmware update returned unsupported status code.");
}

void VenloDFU::Progress(unsigned, ApiFwuModeIdType, DeviceProgressType kind, unsigned percent) {
    LOG_INFO("VenloDFU: Device reported progress: %d Percentage: %u", kind, percent);
    if (kind == DPS_VERIFYING) return report_progress(percent, FWUInfo::Verifying, DFU_PHASE_VERIFYING);
    if (kind == DPS_WRITING) return report_progress(percent, FWUInfo::Writing, DFU_PHASE_WRITING);
    report_progress(percent, kind == DPS_CHECKING ? FWUInfo::Checking : L"", DFU_PHASE_NONE);
}

void VenloDFU::TxMessage(ByteView mail) {
    LOG_INFO("VenloDFU:TxMessage: %zu bytes", mail.size());
}

void VenloDFU::TxReport(ByteView report) {
    if (!deviceSettings())
        LOG_WARN("VenloDFU: We received message from FWU COM server while device was detached");
    else if (!writeReport(report))
        LOG_ERROR("VenloDFU: Error returned while writing to device");
}

} // namespace Dect
