#include "Firmware/Handlers/TavikUsbDFU.h"

#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/FirmwareProducts.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/IDeviceUsage.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/IPeripheralDevice.h"
#include "Api/Devices/ReportDataEventArgs.h"
#include "Api/Devices/Usages.h"
#include "Base/Trace.h"
#include "DeviceManager/HID/HidAccess.h"
#include "Firmware/Manager/DFUDevice.h"
#include "Portico/Clock.h"

#include <algorithm>
#include <chrono>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

using namespace std::chrono_literals;
using namespace DFUHelper;

namespace {

constexpr uint8_t kReportId = 0x61;
enum Command : uint8_t { Switch = '0', Init = '1', Write = '2', Finish = '3' };
constexpr size_t kWriteHeadBytes = 8;
constexpr uint8_t kHeaderBytes = 20;
constexpr uint16_t kReplyBytes = 64;
constexpr size_t kReplyStatusIndex = 2;

constexpr auto kReplyTimeout = 4s;
constexpr int kBootloaderSearches = 60;
constexpr int kAdapterPolls = 10;

/// Builds a report from the report id, `head` and `numbers`, which are written in little-endian order.
std::vector<uint8_t> makeReport(std::initializer_list<uint8_t> head,
                                std::initializer_list<uint32_t> numbers) {
    std::vector<uint8_t> report{kReportId};
    std::ranges::copy(head, std::back_inserter(report));
    for (const uint32_t number : numbers)
        for (int shift = 0; shift < 32; shift += 8)
            report.push_back(static_cast<uint8_t>(number >> shift));
    return report;
}

} // namespace

TavikUsbDFU::TavikUsbDFU(std::wstring devicePath, std::wstring fileName, IDeviceManager* deviceManager,
                         bool isForKVA6xx)
    : CommonDFU(std::move(devicePath), std::move(fileName), deviceManager, true), m_isForKVA6xx(isForKVA6xx) {
}

void TavikUsbDFU::stopThreads() {
    m_reader.reset();
    CommonDFU::stopThreads();
}

void TavikUsbDFU::RunUpdate() {
    FUNCLOG;
    if (const wchar_t* const error = update())
        report_error(error);
    else
        store_status(FWU_STATUS_COMPLETED, FWUInfo::Completed, 0);
}

const wchar_t* TavikUsbDFU::update() {
    // The file is checked first, because the switch to the bootloader gives up the old firmware.
    if (!process_firmware_file()) return FWUInfo::NoFilesFound;
    read_file();
    const auto image = HexImage::parse({reinterpret_cast<const char*>(m_firmware.data()), m_firmware.size()});
    if (!image) return FWUInfo::NoFilesMatching;

    const bool isFound = attach_device() || find_vendor_device() || findHostKVA6xx();
    const int32_t pid = [&] {
        const Device found = device();
        return isFound && found ? found->getProductID() : 0;
    }();
    if (pid == 0) return FWUInfo::DeviceNotFound;
    const bool wasInLoader = pid == ProductId::kTavikBootloader;
    if (!wasInLoader) {
        if (!ValidateSKU(pid, m_fileName.c_str())) return FWUInfo::SKUValidationFailed;
        report_status_id(FWU_STATUS_STARTED, FWUInfo::Started, kCorvexVendorId);
        // A device may leave the bus before it has confirmed the switch, so a failure here does not end the
        // update. The wait for the bootloader decides.
        if (!corrupt_device()) report_error(FWUInfo::DeviceNotFound);
    }
    detach_device();
    return find_vendor_device_wait() ? update_device(*image, wasInLoader) : FWUInfo::DeviceNotFound;
}

// --- Reaching the bootloader -------------------------------------------------------------------------------

bool TavikUsbDFU::corrupt_device() {
    const Device held = device();
    if (!held) return false;
    IDeviceAttributes& attributes = *DeviceDecorator(held.get()).getDeviceAttributes();
    if (!attributes.HasBtnUsage(kSecondGenerationPage, VendorUsage::kCorruptDevice, ReportTypeOutput))
        return send(makeReport({Switch}, {}));
    const std::unique_ptr<IDeviceUsage, IDisposableDeleter> usage(
        attributes.GetDeviceUsage(ReportTypeOutput));
    return usage &&
           usage->SetOutputUsage(kSecondGenerationPage, VendorUsage::kCorruptDevice, 1) ==
               DM_RESULT_SUCCESS &&
           usage->WriteReport() == DM_RESULT_SUCCESS;
}

/// An adapter that shows no device of its own is switched by the peripheral behind it.
bool TavikUsbDFU::findHostKVA6xx() {
    if (!m_isForKVA6xx || !m_devicePath.empty()) return false;
    const std::vector<OwnedDevice> devices = DFUDevice::detail::GetUsbDevices(m_deviceManager);
    const auto peripheral = std::ranges::find_if(devices, [](const OwnedDevice& each) {
        return isIn(ProductSet::kHostReporting, each->getProductID()) && DFUDevice::isBehindKVA6xx(*each);
    });
    if (peripheral == devices.end()) return false;
    dynamic_cast<IPeripheralDevice&>(*DeviceDecorator(peripheral->get()).getHostCommand())
        .setHostDeviceDFUMode();

    for (int poll = 0; poll < kAdapterPolls; ++poll) {
        Platform::sleepFor(500ms);
        IDeviceGroup* adapters = nullptr;
        m_deviceManager->getDevices(kCorvexVendorId, ProductId::kKVA6xx, &adapters);
        if (DFUDevice::detail::takeDevices(adapters).empty() && find_vendor_device()) return true;
    }
    return false;
}

bool TavikUsbDFU::find_vendor_device() {
    return hold_loader(kCorvexVendorId, ProductId::kTavikBootloader);
}

bool TavikUsbDFU::find_vendor_device_wait() {
    for (int search = 0; search < kBootloaderSearches; ++search) {
        if (find_vendor_device()) return true;
        Platform::sleepFor(1s);
    }
    return false;
}

// --- Writing -----------------------------------------------------------------------------------------------

const wchar_t* TavikUsbDFU::update_device(const HexImage& image, bool mayOweReply) {
    const size_t length = get_output_report_length();
    if (length == 0) return FWUInfo::Failed;
    const auto isTooLong = [&](const auto& line) { return kWriteHeadBytes + line.data.size() > length; };
    if (std::ranges::any_of(image.lines, isTooLong)) return FWUInfo::NoFilesMatching;
    for (const size_t read : image.lineEnds)
        progress(read * 50 / m_firmware.size());

    const bool isReading = read_start();
    if (isReading && mayOweReply) Platform::sleepFor(kReplyTimeout);
    const bool isWritten = isReading && load_hexfile(image);
    m_reader.reset();
    return isWritten ? nullptr : FWUInfo::Failed;
}

bool TavikUsbDFU::load_hexfile(const HexImage& image) {
    const HexImage::IMAGE_HEADER& header = image.header;
    if (!exchange(makeReport({Init}, {header.startAddress, header.startAddress + header.length - 1})))
        return false;
    const size_t count = image.lines.size();
    for (size_t index = 0; index < count; ++index) {
        progress(50 + 50 * index / count);
        const auto& [address, data] = image.lines[index];
        Report report =
            makeReport({Write, static_cast<uint8_t>(index), static_cast<uint8_t>(data.size())}, {address});
        report.insert(report.end(), data.begin(), data.end());
        if (!exchange(std::move(report))) return false;
    }
    return exchange(
        makeReport({Finish, static_cast<uint8_t>(count), kHeaderBytes},
                   {header.magic, header.checksum, header.startAddress, header.length, header.dataSum}));
}

void TavikUsbDFU::progress(size_t percentage) {
    if (std::exchange(m_lastPercentage, percentage) != percentage)
        report_progress(percentage, FWUInfo::Writing, DFU_PHASE_WRITING);
}

// --- Reports -----------------------------------------------------------------------------------------------

size_t TavikUsbDFU::get_output_report_length() const {
    const Device held = device();
    const DeviceCaps* const caps =
        held ? DeviceDecorator(held.get()).getDeviceAttributes()->GetDeviceCaps() : nullptr;
    if (!caps) LOG_ERROR("No output report length found.");
    return caps ? caps->OutputReportByteLength : 0;
}

bool TavikUsbDFU::send(Report report) {
    const size_t length = get_output_report_length();
    if (report.size() > length) return false;
    report.resize(length);
    return write_raw_output(report.data(), static_cast<int32_t>(length));
}

bool TavikUsbDFU::read_start() {
    if (const Device held = device())
        m_reader = GetReportReader(DeviceDecorator(held.get()).getDevicePath(), kReplyBytes);
    return m_reader && m_reader->StartRead(this) == 0;
}

bool TavikUsbDFU::exchange(Report command) {
    setReply(std::nullopt);
    if (!send(std::move(command))) return false;
    std::unique_lock lock(m_replyMutex);
    Platform::waitFor(m_replied, lock, kReplyTimeout, [this] { return m_isAccepted.has_value(); });
    return m_isAccepted.value_or(false);
}

void TavikUsbDFU::OnReportDataReceived(const ReportDataEventArgs& args) {
    setReply(args.length > kReplyStatusIndex && args.length <= kReplyBytes &&
             args.data[kReplyStatusIndex] == 0);
}

void TavikUsbDFU::setReply(std::optional<bool> isAccepted) {
    const std::lock_guard lock(m_replyMutex);
    m_isAccepted = isAccepted;
    m_replied.notify_all();
}
