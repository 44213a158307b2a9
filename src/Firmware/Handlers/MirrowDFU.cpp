#include "Firmware/Handlers/MirrowDFU.h"

#include "Api/Devices/FirmwareProducts.h"
#include "Api/Devices/IDevice.h"
#include "Api/Firmware/HandlerReports.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "DeviceManager/HID/HidAccess.h"
#include "Portico/Clock.h"
#include "Utility/Files/ArchiveUtils.h"

#include <chrono>
#include <string>
#include <utility>
#include <vector>

using namespace std::chrono_literals;
using namespace Mirrow;

namespace {

constexpr int kBootloaderAttempts = 10;
constexpr int kGreetings = 10;
constexpr int kReturnAttempts = 15;

bool fail(const std::string& text) {
    LOG_ERROR(text);
    return false;
}

bool isOpen(const Loader& bootloader) {
    return bootloader.IsOkay() || fail("Unable to open Mirrow device in bootstrapper mode.");
}

bool isRefused(RecordResponse response) {
    return response != RecordResponse::Success && response != RecordResponse::NoReply;
}

template <typename Attempt>
bool tryEveryFiveSeconds(int attempts, Attempt attempt) {
    for (int number = 0; number < attempts; ++number) {
        LOG_INFO("Attempt number: %d", number);
        Platform::sleepFor(5s);
        if (attempt()) return true;
    }
    return false;
}

} // namespace

MirrowDFU::MirrowDFU(std::wstring devicePath, std::wstring fileName, IDeviceManager* deviceManager)
    : BaseDFU(deviceManager), m_devicePath(std::move(devicePath)), m_fileName(std::move(fileName)) {}

void MirrowDFU::onDeviceAdded(IDevice* device, const wchar_t* path) {
    LOG_INFO("Device added: " + utf8(path));
    if (device) device->Release();
}

void MirrowDFU::onDeviceRemoved(const wchar_t* path) {
    LOG_INFO("Device removed: " + utf8(path));
}

void MirrowDFU::DoUpdateThread() {
    FUNCLOG;
    const uint32_t ids = hidal_get_vid_pid(m_devicePath);
    OnProgress(HandlerReports::started(FWUInfo::Started, static_cast<uint16_t>(ids >> 16),
                                       static_cast<uint16_t>(ids), {}, m_fileName));
    if (!write_file())
        OnProgress(HandlerReports::failed(L"Unable to update the Mirrow device."));
    else if (!find_updated_device())
        OnProgress(HandlerReports::failed(L"Unable to find the updated Mirrow device."));
    else
        OnProgress(HandlerReports::completed(FWUInfo::Completed));
}

bool MirrowDFU::write_file() {
    // The file is checked first, because the switch to the bootloader gives up the old firmware.
    const std::string content = Corvex::ArchiveUtils::getFileContents(utf8(m_fileName));
    const Bytes file(content.begin(), content.end());
    const std::vector<ByteView> records = splitRecords(file);
    if (records.empty()) return fail("Unable to open Mirrow firmware file: " + utf8(m_fileName));

    if (!corrupt_device()) LOG_ERROR("Unable to toggle the Mirrow device to bootloader mode.");
    if (!find_corrupt_device()) LOG_ERROR("Unable to find the Mirrow device in bootloader mode.");
    return update_device(records, file.size());
}

bool MirrowDFU::corrupt_device() {
    Loader device(m_deviceManager, m_devicePath);
    if (!device.IsOkay()) return fail("Unable to attach to the Mirrow device.");
    const std::string version = device.GetVersion();
    LOG_INFO("Mirrow firmware version: " + version);
    if (device.CheckDeviceState() == DeviceState::Busy) return fail("The Mirrow device is busy.");
    device.EnableBootloader();
    return true;
}

bool MirrowDFU::find_corrupt_device() {
    // A bootloader that a cut run has greeted already stays silent.
    const bool wasInBootloader = idsInPath(m_devicePath).pid == ProductId::kMirrowBootloader;
    return tryEveryFiveSeconds(wasInBootloader ? 1 : kBootloaderAttempts, [this] {
        Loader bootloader(m_deviceManager, ProductId::kMirrowBootloader, false, m_devicePath);
        for (int greeting = 0; greeting < kGreetings && isOpen(bootloader); ++greeting)
            if (bootloader.CheckForDeviceReady() && bootloader.SendHostReady()) return true;
        return false;
    });
}

bool MirrowDFU::update_device(const std::vector<ByteView>& records, size_t totalBytes) {
    Loader bootloader(m_deviceManager, ProductId::kMirrowBootloader, false, m_devicePath);
    if (!isOpen(bootloader)) return false;
    size_t done = 0;
    for (const ByteView record : records) {
        if (!bootloader.WriteRecord(record)) return fail("Unable to write Mirrow firmware record.");
        RecordResponse response = bootloader.GetRecordResponse();
        // The first one is spoilt when a cut run has left half a record in the bootloader.
        if (done == 0 && isRefused(response) && bootloader.RepeatRecord(record))
            response = bootloader.GetRecordResponse();
        if (isRefused(response))
            return fail(std::string("Mirrow read record response error: ") + to_string(response));
        done += record.size();
        report_progress(done, totalBytes);
    }
    // It may restart before it has given its verdict, but only with an image that it has taken whole.
    const UpdateResponse response = bootloader.GetUpdateResponse();
    return response == UpdateResponse::Success ||
           (response == UpdateResponse::NoReply && bootloader.HasTakenAllRecords()) ||
           fail(std::string("Mirrow update error: ") + to_string(response));
}

bool MirrowDFU::find_updated_device() {
    return tryEveryFiveSeconds(kReturnAttempts, [this] {
        Loader device(m_deviceManager, ProductId::kMirrow, true, m_devicePath);
        if (!device.IsOkay()) return fail("Unable to open updated Mirrow device.");
        const std::string version = device.GetVersion();
        LOG_INFO("firmware version: " + version);
        return true;
    });
}

void MirrowDFU::report_progress(size_t done, size_t total) {
    const auto percentage = static_cast<int32_t>(done * 100 / total);
    if (std::exchange(m_lastPercentage, percentage) == percentage) return;
    LOG_INFO("Current percent: %d", percentage);
    OnProgress(makeFWUEventArgs(percentage, L"Firmware being updated.", DFU_PHASE_WRITING));
}
