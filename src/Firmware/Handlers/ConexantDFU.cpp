#include "Firmware/Handlers/ConexantDFU.h"

#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/DevicePath.h"
#include "Api/Devices/FirmwareProducts.h"
#include "Api/Devices/HidAccessForModules.h"
#include "Api/Devices/IDeviceSettingsExt.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/InterfaceOf.h"
#include "Api/Devices/Usages.h"
#include "Api/Firmware/FWUInfo.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Platform/Usb.h"
#include "Protocols/CxAudioHidLib/CxAudioHidDevFactory.h"
#include "Protocols/CxAudioHidLib/Flash/FlashFacets.h"
#include "Protocols/CxAudioHidLib/Flash/UpgradePlan.h"

#include <algorithm>
#include <filesystem>
#include <memory>
#include <string_view>
#include <strings.h>
#include <vector>

namespace {

using namespace CxAudio;

constexpr uint32_t kWriteAndVerify = PatchOption::kWrite | PatchOption::kVerify;
constexpr uint16_t kDefaultLanguage = 0x409;

enum class cx_file_type { Unknown, MemoryPatch, SfsImage };

cx_file_type get_firmware_file_type(const std::string& path) {
    const std::string extension = std::filesystem::path(path).extension();
    if (strcasecmp(extension.c_str(), ".ptc") == 0) return cx_file_type::MemoryPatch;
    return strcasecmp(extension.c_str(), ".sfs") == 0 ? cx_file_type::SfsImage : cx_file_type::Unknown;
}

const char* CXHID2str(Status status) {
    return numberOf(status) < kStatusCount ? CxAudioHidGetStatusStringAscii(status) : "!?!?";
}

Status logged(Status status, const char* failure) {
    if (status != Status::Ok) LOG_ERROR("%s, error %u (%s)", failure, numberOf(status), CXHID2str(status));
    return status;
}

/// Checks a patch file. A flash image passes here, because it is checked later against the chip's flash.
Status validate_firmware_file(const std::string& path) {
    const cx_file_type type = get_firmware_file_type(path);
    if (type == cx_file_type::Unknown) return Status::InvalidPatchFile;
    __S37_FILE file;
    return type == cx_file_type::MemoryPatch ? CxMemoryPatchCheckFile(path.c_str(), &file) : Status::Ok;
}

Status ptc_total_bytes(const std::string& path, uint32_t& total) {
    __S37_FILE file;
    CX_TRY(CxMemoryPatchCheckFile(path.c_str(), &file));
    total = file.PayloadBytes;
    return Status::Ok;
}

Status sfs_total_bytes(ICxAudioHidDev& chip, const std::string& path, uint32_t& total) {
    sfs_info_s image;
    CX_TRY(HandleImageFile(path.c_str(), &image));
    CX_TRY(chip.EepromPrepareForPatch());
    const auto memory = queryFacet<ICxAudioHidDevSpimem>(chip);
    if (!memory) return Status::SystemError;
    sfs_flash_info_s flash;
    CX_TRY(memory->SpimemInfo(&flash));
    sfs_upgrade_info_s plan{};
    CX_TRY(GenerateUpgradeInfo(kWriteAndVerify, &image, &flash, &plan));
    total = plan.totalBlocks * SFS_BLOCKSIZE;
    return Status::Ok;
}

/// Computes the number of bytes that the library's progress callback will count up to.
Status get_total_bytes(ICxAudioHidDev& chip, const std::string& path, uint32_t& total) {
    const bool isImage = get_firmware_file_type(path) == cx_file_type::SfsImage;
    CX_TRY(isImage ? sfs_total_bytes(chip, path, total) : ptc_total_bytes(path, total));
    return total == 0 ? Status::InvalidPatchFile : Status::Ok;
}

/// Opens the device at the path's port, which tells equal headsets apart.
std::unique_ptr<Platform::UsbConnection> openAt(const std::wstring& path, HID_VIDPID ids) {
    const auto device = Platform::usbDeviceAt(hidal_private_get_location_id(path));
    const bool isThere = device && HID_VIDPID{device->vendorId, device->productId} == ids;
    return isThere ? Platform::openUsbDevice(*device) : nullptr;
}

/// The library's connection. Destroying it gives the headset back to the system.
struct Connection {
    explicit Connection(std::unique_ptr<Platform::UsbConnection> device)
        : chip(CxAudioHidDevConnectByConnection(std::move(device), &status)) {}
    ~Connection() {
        chip.reset();
        CxAudioHidDevDisconnect();
    }

    Status status = Status::SystemError;
    Held<ICxAudioHidDev> chip;
};

} // namespace

ConexantDFU::ConexantDFU(std::wstring devicePath, std::wstring fileName, IDeviceManager* deviceManager)
    : BaseDFU(deviceManager), m_devicePath(std::move(devicePath)), m_fileName(std::move(fileName)) {}

void ConexantDFU::onDeviceAdded(IDevice* device, const wchar_t*) {
    if (device) device->Release();
}

void ConexantDFU::DFUFileDescriptorFilter(std::vector<DFUFileDescriptor>& plan,
                                          const std::vector<BTDeviceSettingParams>& settings) {
    FUNCLOG;
    if (!isIn(ProductSet::kImageForEachLanguage, idsInPath(m_devicePath).pid)) return;
    int32_t language = kDefaultLanguage;
    if (const OwnedDevice device = attach_device()) {
        auto* const command = interfaceOf<IDeviceSettingsExt>(DeviceDecorator(device.get()).getHostCommand());
        if (uint16_t spoken = 0; command && command->getLanguage(spoken) == DM_RESULT_SUCCESS)
            language = spoken;
    }
    language = DFUParam::languageId(settings).value_or(language);
    LOG_INFO("Selected language = %d", language);
    std::erase_if(plan, [=](const DFUFileDescriptor& component) { return component.languageId != language; });
}

void ConexantDFU::DoUpdateThread() {
    FUNCLOG;
    std::error_code ignored;
    if (!std::filesystem::exists(utf8(m_fileName), ignored)) return report_error(FWUInfo::FileNotFound);
    const std::optional<HID_VIDPID> ids = identify();
    if (!ids) return;

    report({.status = FWU_STATUS_STARTED, .pid = ids->pid, .vid = ids->vid}, FWUInfo::Started);
    if (const uint32_t status = update_device(*ids))
        return report_error(L"Error status: " + std::to_wstring(status));
    report({.status = FWU_STATUS_COMPLETED}, FWUInfo::Completed);
}

OwnedDevice ConexantDFU::attach_device() const {
    if (!m_deviceManager || m_devicePath.empty()) return nullptr;
    IDevice* working = nullptr;
    m_deviceManager->getDevice(m_devicePath.c_str(), &working);
    if (working) return OwnedDevice(working);

    IDeviceGroup* found = nullptr;
    m_deviceManager->getHIDDevices(kBootloaderPage, &found);
    const std::unique_ptr<IDeviceGroup, IDisposableDeleter> group(found);
    while (OwnedDevice device{group ? group->getDevice() : nullptr})
        if (DeviceDecorator(device.get()).getDevicePath() == m_devicePath) return device;
    return nullptr;
}

bool ConexantDFU::isKtlVoltraOrvanecomDevice() const {
    const HID_VIDPID ids = idsInPath(m_devicePath);
    const bool isOne = ids.vid == kCorvexVendorId && isIn(ProductSet::kKtl, ids.pid);
    LOG_INFO("isKtlVoltraOrvanecomDevice: %s", isOne ? "true" : "false");
    return isOne;
}

std::optional<HID_VIDPID> ConexantDFU::identify() {
    if (const OwnedDevice device = attach_device()) {
        if (ValidateSKU(device->getProductID(), m_fileName.c_str())) {
            m_productName = DeviceDecorator(device.get()).getProductName();
            return HID_VIDPID{static_cast<uint16_t>(device->getVendorID()),
                              static_cast<uint16_t>(device->getProductID())};
        }
        report_error(FWUInfo::SKUValidationFailed);
    } else if (isKtlVoltraOrvanecomDevice()) {
        m_productName = L"Bricked new Conexant device";
        return idsInPath(m_devicePath);
    } else {
        report_error(FWUInfo::DeviceNotFound);
    }
    return std::nullopt;
}

uint32_t ConexantDFU::update_device(HID_VIDPID ids) {
    FUNCLOG;
    const ProgressCallback PatchCallbackAction = [](void* handler, uint32_t bytesWritten,
                                                    const _MEMOP_FEEDBACK*) {
        static_cast<ConexantDFU*>(handler)->report_progress(bytesWritten);
        return 0;
    };
    const std::string path = utf8(m_fileName);
    const Connection connection(openAt(m_devicePath, ids));
    const auto update = [&](ICxAudioHidDev& chip) {
        CX_TRY(logged(validate_firmware_file(path), "Patch file check failed"));
        CX_TRY(logged(get_total_bytes(chip, path, m_totalBytes), "Unable to compute total bytes"));
        _MEMOP_FEEDBACK feedback;
        chip.SetPatchCallbackRoutine(this, PatchCallbackAction);
        const Status status = chip.EepromPatch(kWriteAndVerify, path.c_str(), &feedback);
        chip.SetPatchCallbackRoutine(this, nullptr);
        return logged(status, "Failed to patch EEPROM");
    };
    return numberOf(connection.chip ? update(*connection.chip)
                                    : logged(connection.status, "Failed to connect"));
}

void ConexantDFU::report(FWUEventArgs event, std::wstring_view text) {
    event.setTexts(text, m_productName, m_fileName);
    OnProgress(event);
}

void ConexantDFU::report_error(std::wstring_view text) {
    FWUEventArgs event{.status = FWU_STATUS_ERROR, .reserved = 2};
    event.setTexts(std::wstring(FWUInfo::FailurePrefix).append(text));
    OnProgress(event);
}

void ConexantDFU::report_progress(uint32_t bytesWritten) {
    const uint64_t percentage = std::min(bytesWritten, m_totalBytes) * uint64_t{100} / m_totalBytes;
    OnProgress(makeFWUEventArgs(static_cast<int32_t>(percentage), FWUInfo::Writing, DFU_PHASE_WRITING));
}
