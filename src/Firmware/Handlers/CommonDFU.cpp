#include "Firmware/Handlers/CommonDFU.h"

#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/IDeviceUsage.h"
#include "Api/Devices/InterfaceOf.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "DeviceManager/FirstGeneration/BaseHostCommand.h"
#include "Firmware/Manager/DFUDevice.h"
#include "Utility/Files/ArchiveUtils.h"

#include <algorithm>
#include <cwctype>
#include <filesystem>

namespace {

IHostCommand* commandOf(IDevice& device) {
    IHostCommand* command = nullptr;
    device.getHostCommand(&command);
    return command;
}

IDFUEvents* dfuEventsOf(IDevice& device) {
    IDeviceEvents* events = nullptr;
    device.getDeviceEvents(&events);
    return interfaceOf<IDFUEvents>(events);
}

/// Calls `exchange` with the device's usage object for the report type. Returns false when there is no device
/// or the exchange fails.
template <typename Exchange>
bool exchangeReport(IDevice* device, ReportType type, Exchange exchange) {
    IDeviceAttributes* attributes = nullptr;
    if (device) device->getDeviceAttributes(&attributes);
    const std::unique_ptr<IDeviceUsage, IDisposableDeleter> usage(
        attributes ? attributes->GetDeviceUsage(type) : nullptr);
    return usage && exchange(*usage) == DM_RESULT_SUCCESS;
}

} // namespace

CommonDFU::CommonDFU(std::wstring devicePath, std::wstring fileName, IDeviceManager* deviceManager,
                     bool wantsDFUEvents)
    : BaseDFU(deviceManager), m_devicePath(std::move(devicePath)), m_fileName(std::move(fileName)),
      m_wantsDFUEvents(wantsDFUEvents) {}

bool CommonDFU::isSamePath(const std::wstring& one, const std::wstring& other) {
    return std::ranges::equal(one, other,
                              [](wchar_t a, wchar_t b) { return std::towlower(a) == std::towlower(b); });
}

void CommonDFU::DoUpdateThread() {
    RunUpdate();
    std::unique_lock lock(m_stateMutex);
    const Status stored = m_stored;
    lock.unlock();
    if (stored.status != FWU_STATUS_UNKNOWN && !stored.text.empty())
        report_status_id(stored.status, stored.text.c_str(), stored.reportId);
}

// --- The device --------------------------------------------------------------------------------------------

void CommonDFU::onDeviceAdded(IDevice* device, const wchar_t*) {
    if (device) device->Release();
}

void CommonDFU::onDeviceRemoved(const wchar_t* path) {
    LOG_INFO("Device removed: " + utf8(path));
    {
        const std::lock_guard lock(m_stateMutex);
        if (!m_held.device || !isSamePath(path, m_held.path)) return;
        m_held.isGone = true;
    }
    onDeviceGone();
}

bool CommonDFU::attach_device_at(const std::wstring& path) {
    FUNCLOG;
    detach_device();
    IDevice* found = nullptr;
    if (m_deviceManager && !path.empty()) m_deviceManager->getDevice(path.c_str(), &found);
    if (!found) {
        LOG_INFO("Device not found.");
        return false;
    }
    const Device device(found, IDisposableDeleter());
    auto* const settings = interfaceOf<IDeviceSettings>(commandOf(*device));
    if (!settings) return false;

    replaceHeld({device, path, settings});
    if (m_wantsDFUEvents) {
        IDFUEvents* const events = dfuEventsOf(*device);
        if (!events || events->registerCallback(this) != DM_RESULT_SUCCESS)
            LOG_INFO("Failed to register callback");
    }
    if (!device->attach()) return false;

    const Identity seen{device->getVendorID(), device->getProductID(),
                        DeviceDecorator(found).getProductName()};
    const std::lock_guard lock(m_stateMutex);
    if (m_identity.vendorId == 0) m_identity = seen;
    return true;
}

void CommonDFU::detach_device() {
    replaceHeld({});
}

bool CommonDFU::hold_loader(eVendorID vendorId, eProductID productId) {
    OwnedDevice loader =
        DFUHelper::DFUDevice::detail::findAtPort(m_deviceManager, vendorId, productId, false, m_devicePath);
    if (!loader) return false;
    std::wstring path = DeviceDecorator(loader.get()).getDevicePath();
    replaceHeld({std::move(loader), std::move(path)});
    return true;
}

void CommonDFU::replaceHeld(Held held) {
    {
        const std::lock_guard lock(m_stateMutex);
        std::swap(held, m_held);
    }
    if (!held.device) return;
    held.device->detach();
    LOG_INFO("Detached from device");
    if (IDFUEvents* const events = m_wantsDFUEvents ? dfuEventsOf(*held.device) : nullptr)
        events->unregisterCallback(this);
    held.device.reset();
    LOG_INFO("Device deleted");
}

CommonDFU::Device CommonDFU::device() const {
    const std::lock_guard lock(m_stateMutex);
    return m_held.isGone ? nullptr : m_held.device;
}

std::shared_ptr<IDeviceSettings> CommonDFU::deviceSettings() const {
    const std::lock_guard lock(m_stateMutex);
    if (m_held.isGone || !m_held.settings) return nullptr;
    return {m_held.device, m_held.settings};
}

bool CommonDFU::corrupt_device() {
    const Device held = device();
    auto* const command = held ? dynamic_cast<BaseHostCommand*>(commandOf(*held)) : nullptr;
    return command && command->corruptDevice() == DM_RESULT_SUCCESS;
}

bool CommonDFU::write_raw_output(const uint8_t* data, int32_t length) {
    const bool isWritten = exchangeReport(device().get(), ReportTypeOutput, [&](IDeviceUsage& usage) {
        return usage.WriteReport(data, length);
    });
    if (!isWritten) report_error(FWUInfo::ReadFailed);
    LOG_DEBUG("Exit write_raw_output with result %d", isWritten);
    return isWritten;
}

bool CommonDFU::read_inputCT(uint8_t* buffer, int32_t length) {
    const bool isRead = exchangeReport(device().get(), ReportTypeInput,
                                       [&](IDeviceUsage& usage) { return usage.ReadInput(buffer, length); });
    LOG_DEBUG("Exit read_inputCT with result %d", isRead);
    return isRead;
}

// --- The file ----------------------------------------------------------------------------------------------

bool CommonDFU::process_firmware_file() {
    std::error_code error;
    const bool exists = std::filesystem::exists(utf8(m_fileName), error);
    LOG_INFO("Checking fw file: %s  exists:%d", utf8(m_fileName).c_str(), exists);
    return exists;
}

bool CommonDFU::read_file() {
    const std::string content = Corvex::ArchiveUtils::getFileContents(utf8(m_fileName));
    m_firmware.assign(content.begin(), content.end());
    return !m_firmware.empty();
}

// --- Reports -----------------------------------------------------------------------------------------------

void CommonDFU::store_status(FWUpdateStatus status, const wchar_t* text, int reportId) {
    const std::lock_guard lock(m_stateMutex);
    m_stored = {status, text, reportId};
}

void CommonDFU::report_error(const wchar_t* text) {
    LOG_ERROR("Reported error: " + utf8(text));
    store_status(FWU_STATUS_ERROR, (std::wstring(FWUInfo::FailurePrefix) + text).c_str(), 0);
}

void CommonDFU::report_status(FWUpdateStatus status, const wchar_t* text) {
    LOG_INFO("Sending status report. Status: %d message: %s", status, utf8(text).c_str());
    const Identity device = identity();
    FWUEventArgs report{status, DFU_PHASE_NONE, 0, device.productId, device.vendorId};
    report.setTexts(text);
    OnProgress(report);
}

void CommonDFU::report_progress(unsigned long percentage, const wchar_t* text, DFUPhase phase) {
    store_status(FWU_STATUS_IN_PROGRESS, text, 0);
    const Identity device = identity();
    FWUEventArgs report = makeFWUEventArgs(static_cast<int32_t>(percentage), text, phase);
    report.pid = device.productId;
    report.vid = device.vendorId;
    OnProgress(report);
}

void CommonDFU::report_status_id(FWUpdateStatus status, const wchar_t* text, int reportId) {
    LOG_INFO("Status: %s", GetFWUStatusStr(status, "*** default"));
    LOG_INFO("Message: " + utf8(text));
    LOG_INFO("Report: %d", reportId);
    const Identity device = identity();
    if (device.vendorId == 0) return report_status(status, text);
    FWUEventArgs report{status, DFU_PHASE_NONE, 0, device.productId,
                        reportId != 0 ? reportId : device.vendorId};
    report.setTexts(text, device.productName, m_fileName);
    OnProgress(report);
}

int32_t CommonDFU::productId() const {
    return identity().productId;
}

CommonDFU::Identity CommonDFU::identity() const {
    const std::lock_guard lock(m_stateMutex);
    return m_identity;
}
