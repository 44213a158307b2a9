#include "Firmware/Manager/RecoveryStore.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/FWUConfigArchive.h"
#include "Api/Devices/OwnedDeviceDecorator.h"
#include "Firmware/Manager/DFUDevice.h"
#include "Utility/ArchiveUtils.h"

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <ranges>
#include <span>
#include <string>
#include <system_error>

namespace fs = std::filesystem;

namespace RecoveryStore {

namespace {

using Recovery = IUpdateRequester::DeviceRecoveryData;

constexpr int32_t kMostNonopDevices = 20;
/// The copy may later be flashed without anybody watching, so nobody else may change it.
constexpr mode_t kCopyRights = 0600;

std::wstring wide(const char* utf8) {
    return Converter::ConvertUTF8ToWString(utf8 ? utf8 : "");
}

/// Returns an empty path when the user's data folder is not available.
fs::path storeFolder() {
    std::wstring folder;
    FWUHelper::getFWUpgradeCfgPath(folder);
    return Converter::ConvertAnyToUTF8String(folder);
}

/// The files of one product.
struct Entry {
    Entry(const fs::path& folder, PID_T pid)
        : record(folder / (longtowstr(pid, 16) + L".xml")), copy(fs::path(record).replace_extension(".zip")) {
    }

    bool read(FWUConfig& config) const { return serializer().Deserialize(config); }
    bool write(const FWUConfig& config) const { return serializer().Serialize(config); }
    Corvex::Serializer<FWUConfig> serializer() const {
        return Corvex::Serializer<FWUConfig>(wide(record.c_str()));
    }

    fs::path record, copy;
};

bool keepArchive(const fs::path& archive, const fs::path& copy) {
    std::error_code error;
    if (fs::equivalent(archive, copy, error)) return true;
    fs::create_directories(copy.parent_path(), error);
    const std::string content = Corvex::ArchiveUtils::getFileContents(archive);
    Corvex::FileReplacement file(copy);
    if (!content.empty() && file.isOpen() && file.commit(content, kCopyRights)) return true;
    error.assign(errno, std::generic_category());
    LOG_ERROR("Copying bundle for DFU recovery failed, code = %d, message = %s", error.value(),
              error.message().c_str());
    return false;
}

void removeFile(const fs::path& file) {
    std::error_code error;
    fs::remove(file, error);
    if (error)
        LOG_ERROR("Removing file %s, code = %d, message = %s", file.c_str(), error.value(),
                  error.message().c_str());
    else
        LOG_INFO("Removing file %s succeeded", file.c_str());
}

std::optional<Recovery> recoveryOf(const fs::path& folder, PID_T pid) {
    const Entry entry(folder, pid);
    std::error_code error;
    if (!fs::is_regular_file(entry.record, error)) return std::nullopt;
    FWUConfig config;
    if (!entry.read(config)) config = {};
    const std::string archive = Converter::ConvertAnyToUTF8String(config.Filename);
    if (!fs::is_regular_file(archive, error)) {
        LOG_WARN("Could not find file (mentioned in recovery data): " + archive);
        return std::nullopt;
    }
    Recovery recovery;
    recovery.pid = pid;
    setTextField(recovery.productName, config.ProductName);
    setTextField(recovery.filePath, archive);
    setTextField(recovery.updateId, config.UpdateID);
    setTextField(recovery.lastFirmwareVersion, config.LastFirmwareVersion);
    setTextField(recovery.serialNumber, config.SerialNumber);
    recovery.langId = config.LangId;
    recovery.nextComponent = config.nextComponent;
    return recovery;
}

} // namespace

void save_DFU_params(const char* archivePath, const DFUFileDescriptor& first, const char* updateId,
                     int nextComponent, const char* lastFirmwareVersion) {
    LOG_INFO("Storing DFU recovery params");
    LOG_DEBUG("Next: %d", nextComponent);
    const fs::path folder = storeFolder();
    if (folder.empty()) {
        LOG_WARN("Storing DFU recovery params failed: the upgrade bundle path is not available");
        return;
    }
    const Entry entry(folder, first.pid);
    FWUConfig config(longtowstr(first.pid, 16).c_str(), L"", wide(entry.copy.c_str()).c_str(), L"",
                     wide(updateId).c_str(), static_cast<uint16_t>(first.languageId), nextComponent,
                     wide(lastFirmwareVersion));
    void_xcptnet([&] {
        const OwnedDeviceDecorator device(first.pid);
        config.ProductName = device.getProductName();
        config.SerialNumber = device.getSerialNumber();
    });
    // A device in its bootloader reports neither its name nor its serial number, so a recovery keeps those
    // from the record of the interrupted update.
    if (FWUConfig earlier; config.ProductName.empty() && entry.read(earlier)) {
        config.ProductName = earlier.ProductName;
        config.SerialNumber = earlier.SerialNumber;
    }
    if (!keepArchive(archivePath, entry.copy)) removeFile(entry.copy); // it would be another update's archive
    if (entry.write(config)) LOG_INFO("DFU recovery params saved");
}

void setNextComponent(PID_T pid, int nextComponent) {
    const fs::path folder = storeFolder();
    const Entry entry(folder, pid);
    FWUConfig config;
    if (folder.empty() || !entry.read(config) || config.nextComponent == nextComponent) return;
    config.nextComponent = nextComponent;
    const bool isSaved = entry.write(config);
    LOG_DEBUG("Next: %d Saved: %d", nextComponent, isSaved);
}

void remove_DFU_files(PID_T pid) {
    LOG_INFO("Removing DFU (recovery) file");
    const fs::path folder = storeFolder();
    if (folder.empty()) {
        LOG_WARN("Removing DFU file failed: Could not retreive upgrade bundle path");
        return;
    }
    const Entry entry(folder, pid);
    removeFile(entry.record);
    removeFile(entry.copy);
}

IUpdateRequester::RecoveryCheckResult findRecoveries(uint32_t* count, Recovery* records) {
    LOG_INFO("Retrieving device recovery data");
    const auto devices = DFUHelper::DFUDevice::detail::GetNonopDevices(kMostNonopDevices);
    if (!devices || !count) return IUpdateRequester::RecoveryError;
    if (devices->size() > 1) {
        LOG_INFO("Found more than one non-operable device");
        return IUpdateRequester::MoreThanOneDevice;
    }
    if (devices->empty()) {
        LOG_INFO("No non-operable devices found");
        return IUpdateRequester::NoNonOperableDevice;
    }
    const auto& device = devices->front();
    LOG_INFO("Found non-operable device: pid: %x, path: %s", device.productId,
             Converter::ConvertAnyToUTF8String(device.devicePath).c_str());

    const fs::path folder = storeFolder();
    if (folder.empty()) {
        LOG_WARN("Non-operable devices retrieval failed: Could not get upgrade config path");
        return IUpdateRequester::RecoveryError;
    }
    if (std::error_code error; !fs::is_directory(folder, error)) LOG_INFO("No recovery file found");
    // Products share a bootloader, and a failed update of another one leaves a record too. The device is most
    // likely the one that was written last.
    std::multimap<fs::file_time_type, Recovery, std::greater<>> found;
    for (const PID_T pid : std::span(device.candidateProductIds, device.candidateCount))
        if (const std::optional<Recovery> recovery = recoveryOf(folder, pid)) {
            std::error_code error;
            found.emplace(fs::last_write_time(Entry(folder, pid).record, error), *recovery);
        }
    if (!found.empty() && (!records || found.size() > *count)) return IUpdateRequester::BufferTooSmall;
    std::ranges::copy(found | std::views::values, records);
    *count = static_cast<uint32_t>(found.size());
    return found.empty() ? IUpdateRequester::NoRecoveryData : IUpdateRequester::RecoveryFound;
}

} // namespace RecoveryStore
