#include "Plugins/Firmware/Common/ByCable/TiHandler.h"

#include "Api/Devices/DeviceDecorator.h"
#include "Api/Firmware/FWUInfo.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Utility/Files/ArchiveUtils.h"

#include <algorithm>
#include <filesystem>
#include <utility>

TiHandler::TiHandler(const char* name, const wchar_t* subject, const wchar_t* devicePath,
                     const wchar_t* fileName, IDeviceManager* deviceManager)
    : BaseDFU(deviceManager), m_devicePath(devicePath ? devicePath : L""),
      m_fileName(fileName ? fileName : L""), m_name(name), m_subject(subject) {}

void TiHandler::onDeviceAdded(IDevice* device, const wchar_t* path) {
    const OwnedDevice released(device);
    LOG_DEBUG("Device added: " + utf8(path ? path : L""));
}

void TiHandler::DoUpdateThread() {
    FUNCLOG;
    LOG_DEBUG(m_name + ": Started with file: " + utf8(m_fileName));
    if (!m_deviceManager) return report_error(L"Device Manager is empty.");
    update();
}

OwnedDevice TiHandler::lookUp(const std::wstring& path) const {
    IDevice* found = nullptr;
    const DMResult result = m_deviceManager->getDevice(path.c_str(), &found);
    OwnedDevice device(found);
    return result == DM_RESULT_SUCCESS ? std::move(device) : nullptr;
}

bool TiHandler::fileExists() const {
    std::error_code error;
    return std::filesystem::exists(utf8(m_fileName), error);
}

TiHandler::Bytes TiHandler::readFile() const {
    const std::string content = Corvex::ArchiveUtils::getFileContents(utf8(m_fileName));
    return {content.begin(), content.end()};
}

void TiHandler::report_start() {
    FWUEventArgs started{
        .status = FWU_STATUS_STARTED, .pid = m_device->getProductID(), .vid = m_device->getVendorID()};
    started.setTexts(m_subject + L" update started.", DeviceDecorator(m_device.get()).getProductName(),
                     m_fileName);
    OnProgress(started);
}

void TiHandler::report_progress(size_t done, size_t total, DFUPhase phase) {
    const auto percentage = static_cast<int>((std::min(done, total) * 100 + total - 1) / total);
    if (std::exchange(m_percentage, percentage) == percentage) return;
    const bool isWriting = phase == DFU_PHASE_WRITING;
    LOG_DEBUG("%s: %s progress: %d", m_name.c_str(), isWriting ? "Download" : "Verification", percentage);
    OnProgress(makeFWUEventArgs(percentage, isWriting ? FWUInfo::Writing : FWUInfo::Verifying, phase));
}

void TiHandler::report_success() {
    LOG_DEBUG(m_name + ": Successfully finished");
    report({FWU_STATUS_COMPLETED}, m_subject + L" update succeeded.");
}

void TiHandler::report_error(const wchar_t* reason) {
    const std::wstring text = m_subject + L" update failed: " + reason;
    LOG_ERROR(m_name + ": " + utf8(text));
    report({.status = FWU_STATUS_ERROR, .reserved = 2}, text);
}

void TiHandler::report(FWUEventArgs report, const std::wstring& text) {
    report.setTexts(text);
    OnProgress(report);
}

bool TiHandler::fail(const std::string& text) {
    LOG_ERROR(text);
    return false;
}
