#include "Firmware/Handlers/PnxDFU.h"

#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/FirmwareProducts.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/ProductIds.h"
#include "Base/Trace.h"
#include "DeviceManager/HID/HidAccess.h"
#include "Firmware/Manager/DFUDevice.h"
#include "Portico/Clock.h"

#include <algorithm>
#include <chrono>
#include <string>
#include <utility>
#include <vector>

using namespace std::chrono_literals;

namespace {

enum ReportId : uint8_t {
    StatusReport = 1,
    StateReport = 2,
    ReadyReport = 4,
    DataReport = 8,
    ResetReport = 9
};
/// The states are numbered as in USB DFU 1.1.
enum State : uint8_t { Idle = 2, DownloadSync = 3, DownloadBusy = 4, DownloadIdle = 5, ManifestSync = 6 };

constexpr size_t kHeadBytes = 4;
constexpr size_t kBlockBytes = 2048;
constexpr uint8_t kFiller = 0xFF;
constexpr uint8_t kClosingMark = 0xFF;

constexpr auto kPause = 5s;
constexpr int kAttachPasses = 12;
constexpr int kLoaderPasses = 60;
constexpr int kMostStrangeStates = 100; ///< in a row, 100 ms apart
constexpr auto kLongestBusyTime = 60s;  ///< before the loader asks for the next block

constexpr const wchar_t* kResultTexts[] = {
    L"AppIdle",         L"AppDetach",       L"DfuIdle ",        L"DfuDownLoadSync",      L"DfuDownLoadBusy",
    L"DfuDownLoadIdle", L"DfuManifestSync", L"DfuManifestSync", L"DfuMainfestWaitReset", L"DfuUploadIdle",
    L"DfuError",
};

} // namespace

PnxDFU::PnxDFU(std::wstring devicePath, std::wstring fileName, IDeviceManager* deviceManager)
    : CommonDFU(std::move(devicePath), std::move(fileName), deviceManager, false) {}

void PnxDFU::RunUpdate() {
    FUNCLOG;
    if (const wchar_t* const error = update())
        report_error(error);
    else
        store_status(FWU_STATUS_COMPLETED, FWUInfo::Completed, 0);
    detach_device();
}

const wchar_t* PnxDFU::update() {
    // The file is read first, because the switch to the loader gives up the old firmware.
    if (!process_firmware_file()) return FWUInfo::FileNotFound;
    if (!read_file()) return L"Invalid firmware file";
    if (!attach_device_wait()) return FWUInfo::DeviceNotFound;
    if (isLoaderBusy()) {
        // The reset starts the firmware if the earlier attempt had sent all of it. A loader that is not idle
        // afterwards takes an image all the same.
        reset_device();
        if (!attach_device_wait()) return FWUInfo::DeviceNotFound;
    }
    if (!isInLoader()) {
        if (!ValidateSKU(device()->getProductID(), m_fileName.c_str())) return FWUInfo::SKUValidationFailed;
        report_status_id(FWU_STATUS_STARTED, FWUInfo::Started, 0);
        corrupt_device();
    }
    detach_device();
    if (!find_vendor_device_wait()) return L"Corrupted device not found";

    const bool isWritten = write_firmware();
    LOG_DEBUG("Exit write_firmware with result %d", isWritten);
    if (!isWritten) return FWUInfo::Failed;
    Platform::sleepFor(kPause);
    reset_device();
    detach_device();
    return isLeftInLoader() ? FWUInfo::Failed : nullptr;
}

/// Gives the device a minute to restart. It may stay away, but it must not be in its loader afterwards.
bool PnxDFU::isLeftInLoader() {
    return !attach_device_wait(&PnxDFU::attach_firmware) && find_vendor_device();
}

bool PnxDFU::attach_device() {
    return CommonDFU::attach_device() || attach_firmware();
}

bool PnxDFU::attach_firmware() {
    const uint32_t port = hidal_private_get_location_id(m_devicePath);
    for (const OwnedDevice& device : DFUHelper::DFUDevice::detail::GetUsbDevices(m_deviceManager))
        if (const std::wstring path = DeviceDecorator(device.get()).getDevicePath();
            isIn(ProductSet::kPnxUsbDfu, device->getProductID()) &&
            hidal_private_get_location_id(path) == port)
            return attach_device_at(path);
    return false;
}

bool PnxDFU::isInLoader() const {
    const Device held = device();
    return held && held->getProductID() == ProductId::kPnxBootloader;
}

bool PnxDFU::isLoaderBusy() {
    InputReport input{};
    return isInLoader() && get_input_report(StateReport, input) && input[1] != Idle;
}

bool PnxDFU::attach_device_wait(bool (PnxDFU::*attach)()) {
    for (int pass = 0; pass < kAttachPasses; ++pass) {
        LOG_INFO("wait for device, pass #%d", pass);
        Platform::sleepFor(kPause);
        if ((this->*attach)()) return true;
    }
    return false;
}

bool PnxDFU::find_vendor_device() {
    return hold_loader(kPnxVendorId, ProductId::kPnxBootloader);
}

bool PnxDFU::find_vendor_device_wait() {
    for (int pass = 0; pass < kLoaderPasses; ++pass) {
        Platform::sleepFor(kPause);
        if (find_vendor_device()) return true;
    }
    return false;
}

bool PnxDFU::write_firmware() {
    InputReport input{};
    if (!get_input_report(StateReport, input)) return false;
    std::chrono::milliseconds busyTime{0};
    int strangeStates = 0;
    auto deadline = Platform::deadlineAfter(kLongestBusyTime);
    for (uint8_t state = input[1]; Platform::now() < deadline;) {
        const bool isAllSent = m_sentBytes == m_firmware.size();
        const int strangeBefore = std::exchange(strangeStates, 0);
        if (state == DownloadSync) {
            if (!get_input_report(StatusReport, input)) return false;
            busyTime = std::chrono::milliseconds(input[2] | input[3] << 8);
            state = input[4];
            continue;
        }
        if (state == ManifestSync && isAllSent) return is_image_confirmed();
        if (state == DownloadIdle || (state == Idle && !isAllSent)) {
            if (!get_input_report(ReadyReport, input)) return false;
            if (m_isClosed) return is_image_confirmed();
            if (!write_next()) return false;
            deadline = Platform::deadlineAfter(kLongestBusyTime);
        } else if (state == DownloadBusy) {
            Platform::sleepFor(busyTime + 1ms);
        } else {
            strangeStates = strangeBefore + 1;
            if (strangeStates > kMostStrangeStates) return false;
            Platform::sleepFor(100ms);
        }
        if (!get_input_report(StateReport, input)) return false;
        state = input[1];
    }
    return false;
}

bool PnxDFU::write_next() {
    const size_t size = m_firmware.size();
    const size_t count = std::min(kBlockBytes, size - m_sentBytes);
    m_isClosed = count == 0;
    std::vector<uint8_t> report{DataReport, m_isClosed ? kClosingMark : uint8_t{0}, 0, 0};
    report.resize(kHeadBytes + kBlockBytes, kFiller);
    std::copy_n(m_firmware.data() + m_sentBytes, count, report.data() + kHeadBytes);
    m_sentBytes += count;
    if (!m_isClosed)
        report_progress((m_sentBytes * 100 + size - 1) / size, FWUInfo::Writing, DFU_PHASE_WRITING);
    return write_raw_output(report.data(), static_cast<int32_t>(report.size()));
}

bool PnxDFU::is_image_confirmed() {
    InputReport status{};
    if (!get_input_report(StatusReport, status)) return false;
    const size_t code = status[1];
    if (code != 0)
        report_error(code < std::size(kResultTexts) ? kResultTexts[code] : std::to_wstring(code).c_str());
    return code == 0;
}

bool PnxDFU::get_input_report(uint8_t id, InputReport& report) {
    report[0] = id;
    const bool isRead = read_inputCT(report.data(), static_cast<int32_t>(report.size()));
    if (!isRead) report_error(FWUInfo::ReadFailed);
    LOG_DEBUG("Exit get_input_report with result %d", isRead);
    return isRead;
}

void PnxDFU::reset_device() {
    InputReport report{ResetReport};
    if (!read_inputCT(report.data(), static_cast<int32_t>(report.size())))
        LOG_INFO("read_inputCT returned 0");
}
