#include "Plugins/Firmware/Alder/Alder.h"

#include "Api/Devices/HidAccessForModules.h"
#include "Api/Firmware/FWUInfo.h"
#include "Base/Crypto.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Platform/Usb.h"
#include "Plugins/Firmware/Alder/ModuleAccess.h"
#include "Plugins/Firmware/Alder/ModuleSettings.h"
#include "Portico/Clock.h"
#include "Utility/Installation/PathUtils.h"
#include "Utility/Installation/TesselFrameworkUtil.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <string_view>
#include <utility>

using namespace std::chrono_literals;

namespace {

constexpr int kAttempts = 3;
constexpr int kSwitchProbes = 3;
constexpr int kSecondsToReturn = 20;
constexpr uint32_t kRequestTimeoutMs = 5000;
constexpr uint32_t kProbeTimeoutMs = 20000;
constexpr unsigned kMostSettings = 30;
constexpr const wchar_t* kEnglish = L"1033";
constexpr const wchar_t* kNotDownloaded = L"DfuEngine:download failed: Firmware was not downloaded";

template <size_t Size>
std::string textIn(const char (&field)[Size]) {
    return {field, std::ranges::find(field, '\0')};
}

bool isWildcard(uint16_t productId) {
    return productId == 1 || productId == xj::DfuFirmware::kAnyId;
}

std::string serialNumberAt(uint32_t locationId) {
    const auto device = Platform::usbDeviceAt(locationId);
    return device ? device->serialNumber : "";
}

bool isInHidMode(const xj::DfuEngine::DeviceInfo& module) {
    return !module.runMode && !module.dfuMode;
}

/// Returns the setting's value, or null when `keys` hold none.
const wchar_t* valueIn(const BTSettingsUtils::Records& keys, std::wstring_view name) {
    const auto found = std::ranges::find_if(keys, [&](const BTDeviceSettingParams& record) {
        return record.psKeyName == name && BTSettingsUtils::wasRead(record);
    });
    return found == keys.end() ? nullptr : found->psKeyValue;
}

void setValue(BTDeviceSettingParams& record, const std::wstring& value) {
    setTextField(record.psKeyValue, value);
    record.psKeyValSize = 0;
}

/// Reads the release's hexadecimal digits as a decimal number, up to the first letter: 0x0215 gives 215.
int32_t keyMapVersion(int32_t release) {
    return ConvertTo<int32_t>::From(longtostr(release, 16), base::dec);
}

void removeFirmwareBackup() {
    std::string folder;
    if (Corvex::PathUtils::getUserAppDataDirectory(folder) != 0) return;
    const std::string& program = Corvex::TesselFrameworkUtil::instance().programName();
    if (program != "CorvexDFU" && program != "Quillon") folder += "/Corvex";
    std::remove((folder + "/backup.dfu").c_str());
}

FWUEventArgs makeEnd(FWUpdateStatus status, DFUPhase phase, const std::wstring& message) {
    FWUEventArgs report{status, phase};
    report.setTexts(message);
    return report;
}

DMResult refuse(DMResult result, const char* reason) {
    LOG_ERROR(reason);
    return result;
}

DfuResult protocolError(const char* reason) {
    LOG_ERROR(reason);
    return kDfuResultErrorProtocol;
}

} // namespace

Alder::Alder(const wchar_t* devicePath, const wchar_t* fileName, IDeviceManager* deviceManager,
             IDeviceManagerInternal*, const AdditionalFWParams*)
    : BaseDFU(deviceManager), m_firmwareFileName(fileName ? fileName : L""),
      m_moduleLocation(hidal_private_get_location_id(devicePath ? devicePath : L"")) {
    setTimeout(kRequestTimeoutMs, kProbeTimeoutMs);
    setIoDelay(1, 1);
    setOptions(kDfuOptionWaitAfterLastBlock);
    setCallback(*this, &Alder::callbackFunc);
    install_kext(m_driverShield);

    IDevice* device = nullptr;
    if (deviceManager) deviceManager->getDevice(devicePath, &device);
    m_currentDevice.reset(device);
    if (!device) return;
    if (const std::string serialNumber = serialNumberAt(m_moduleLocation); !serialNumber.empty())
        m_serialNumber = serialNumber;
    BTSettingsUtils::LoadPstoreConfig(device->getProductID(), keyMapVersion(device->getVersionNumber()),
                                      m_psmap, m_optionMap);
}

Alder::~Alder() {
    LOG_DEBUG("Alder::~Alder");
}

void Alder::setRestoreState(const BTDeviceSettingParams* settings, unsigned long count, int) {
    for (const BTDeviceSettingParams& record : std::span(settings, count))
        if (const std::wstring_view name = record.psKeyName;
            name != DFUParam::kVersion && name != DFUParam::kSerialNumber)
            m_psmap.push_back(record);
}

// --- The update --------------------------------------------------------------------------------------------

void Alder::DoUpdateThread() {
    if (m_psmap.empty()) {
        LOG_ERROR("No psmap available");
        return OnProgress(
            makeEnd(FWU_STATUS_ERROR, DFU_PHASE_FATAL, L"Firmware update failed. Can not read settings."));
    }
    if (std::error_code error; !std::filesystem::exists(utf8(m_firmwareFileName), error))
        return report_error(L"DFU file not found.");
    if (!getNewFirmware()) return report_error(L"Firmware load is failed");

    const auto announce = [this] { OnProgress(makeFWUEventArgs(0, FWUInfo::Writing, DFU_PHASE_WRITING)); };
    if (const Failure failure = attempt([this] { return updateOnce(); }, announce))
        return report_error(failure);
    LOG_DEBUG("DFU success");
    removeFirmwareBackup();
    // The handler of the plan's next component finds the module and its key map by the HID device.
    detectHIDDevice();
    OnProgress(makeEnd(FWU_STATUS_COMPLETED, DFU_PHASE_NONE, FWUInfo::Completed));
}

Alder::Failure Alder::attempt(const std::function<Failure()>& steps, const std::function<void()>& announce) {
    Failure failure = nullptr;
    for (int left = kAttempts; left > 0; --left) {
        LOG_DEBUG("RetryCount = %d", left);
        if (announce) announce();
        LOG_DEBUG("DfuEngine:open");
        failure = open(m_moduleLocation) == kDfuResultOk ? steps()
                                                         : L"DfuEngine:open failed: Device was not opened";
        LOG_DEBUG("DfuEngine:close");
        if (close() != kDfuResultOk && !failure)
            failure = L"DfuEngine:close failed: Device was not closed by engine";
        if (!failure || m_isRefused || m_isStuck) break;
    }
    if (failure && m_hasSwitched && !m_hasDownloaded) leaveHciMode();
    return failure;
}

Alder::Failure Alder::updateOnce() {
    LOG_DEBUG("DfuEngine:detach");
    if (detach() != kDfuResultOk)
        return m_isRefused ? kNotDownloaded : L"DfuEngine:detach failed: Device was not detached";
    if (!m_hasImage) {
        LOG_DEBUG("DfuEngine:download");
        if (download(m_firmware) != kDfuResultOk) return kNotDownloaded;
    }
    for (const int percentage : {0, 100})
        OnProgress(makeFWUEventArgs(percentage, FWUInfo::Verifying, DFU_PHASE_VERIFYING));

    LOG_DEBUG("DfuEngine:restart");
    restart();
    DeviceInfo info;
    DfuResult found = findModule(info);
    for (int left = kAttempts; left > 0 && found == kDfuResultOk && info.runMode; --left) {
        LOG_WARN("Warning: the module has missed its reset");
        DfuEngine::performRestart();
        found = findModule(info);
    }
    if (found != kDfuResultOk || !isInHidMode(info))
        return L"DfuEngine:restart failed: Device was not restarted";
    return m_hasTriedKeys || !backup().isOnlyCopy()
               ? nullptr
               : L"DfuEngine:restart failed: Device settings were not restored";
}

bool Alder::getNewFirmware() {
    const std::string path = utf8(m_firmwareFileName);
    LOG_DEBUG("File = " + path);
    DfuResult result = m_firmware.load(path);
    // The engine would refuse an empty image only after the module has entered DFU mode.
    if (result == kDfuResultOk && m_firmware.size() == 0) result = kDfuResultErrorInvalidFile;
    if (result != kDfuResultOk) LOG_DEBUG("Alder::getNewFirmware failed with error = %d", result);
    m_image = Crypto::sha512(m_firmware.data(), m_firmware.size());
    return result == kDfuResultOk;
}

bool Alder::isFirmwareForModule() const {
    if (m_firmware.vendorId() == m_module->vendorId && m_firmware.productId() == m_module->productId)
        return true;
    const bool isAccepted = isWildcard(m_module->productId) || isWildcard(m_firmware.productId());
    LOG_WARN("Warning: %s for firmware %d/%d --> device vid :%d pid: %d",
             isAccepted ? "bypassing safety checks" : "rejecting update request", m_firmware.vendorId(),
             m_firmware.productId(), m_module->vendorId, m_module->productId);
    return isAccepted;
}

void Alder::callbackFunc(const DfuNotification* notification) {
    LOG_DEBUG("Operation: %d action: %d result: %d progress: %g", notification->operation,
              notification->action, notification->result, notification->progress);
    const auto report = [&](const wchar_t* text, DFUPhase phase) {
        OnProgress(makeFWUEventArgs(static_cast<int32_t>(std::clamp(notification->progress, 0.0, 100.0)),
                                    text, phase));
    };
    if (notification->operation == kDfuOperationUpload) report(FWUInfo::Checking, DFU_PHASE_NONE);
    if (notification->operation == kDfuOperationDownload) report(FWUInfo::Writing, DFU_PHASE_WRITING);
    if (notification->operation == kDfuOperationVerify) report(FWUInfo::Verifying, DFU_PHASE_VERIFYING);
}

void Alder::report_error(Failure text) {
    FWUEventArgs report =
        makeEnd(FWU_STATUS_ERROR, DFU_PHASE_NONE, FWUInfo::FailurePrefix + std::wstring(text));
    report.reserved = 2;
    LOG_DEBUG("Alder::report_error: " + utf8(report.message));
    OnProgress(report);
}

// --- The engine's steps ------------------------------------------------------------------------------------

DfuResult Alder::performDetach() {
    m_hasImage = m_mayWriteKeys = m_hasTriedKeys = false;
    DeviceInfo info;
    if (const DfuResult failure = findModule(info)) return failure;
    m_isRefused = !isFirmwareForModule();
    if (m_isRefused) return kDfuResultErrorIncompatible;
    if (info.dfuMode) return kDfuResultOk;
    if (const DfuResult failure = enterHciMode(info)) return failure;
    m_hasImage = m_mayWriteKeys = backup().image() == m_image;
    if (m_hasImage) return kDfuResultOk;
    if (!readKeys()) return protocolError("Unable to access device for PSKEY update");
    return DfuEngine::performDetach();
}

DfuResult Alder::performDownload(const xj::DfuFirmware& firmware) {
    const KeyBackup keys = backup();
    // An earlier attempt may have restored the keys and removed their file.
    if (m_hasKeys && std::exchange(m_hasWrittenKeys, false) && !keys.save(m_psmap)) return kDfuResultErrorIo;
    const bool hasBackup = m_hasKeys || keys.isOnlyCopy();
    if (hasBackup && !keys.markAsOnlyCopy("")) return kDfuResultErrorIo;
    m_hasDownloaded = true;
    const DfuResult result = DfuEngine::performDownload(firmware);
    m_mayWriteKeys = result == kDfuResultOk;
    m_isStuck = result == kDfuResultErrorBusy;
    if (hasBackup && m_mayWriteKeys) keys.markAsOnlyCopy(m_image);
    return result;
}

DfuResult Alder::performRestart() {
    DeviceInfo info;
    if (const DfuResult failure = findModule(info)) return failure;
    if (info.dfuMode) {
        DfuEngine::performRestart();
        if (findModule(info) != kDfuResultOk || info.dfuMode)
            return protocolError("Failed to switch device back to run-mode");
    }
    // After a recovery only HID mode tells which module this is, and whether the backup is its own.
    if (info.runMode && m_mayWriteKeys && !m_serialNumber) {
        DfuEngine::performRestart();
        if (const DfuResult failure = findModule(info)) return failure;
    }
    // In HID mode is also a module that was plugged in again before it had its keys.
    if (m_mayWriteKeys && backup().isOnlyCopy())
        if (const DfuResult failure = enterHciMode(info)) return failure;
    if (!info.runMode) return kDfuResultOk;
    if (m_mayWriteKeys) {
        writeKeys();
        Platform::sleepFor(1s);
    } else {
        LOG_ERROR("Target device may have corrupt firmware - not reenabling PSKEY bootmode/vm_disable");
    }
    return DfuEngine::performRestart();
}

DfuResult Alder::performUpload(xj::DfuFirmware& firmware) {
    const DfuResult result = DfuEngine::performUpload(firmware);
    if (result == kDfuResultOk && m_module) {
        firmware.setVendorId(m_module->vendorId);
        firmware.setProductId(m_module->productId);
        firmware.setDeviceRelease(m_module->deviceRelease);
    }
    return result;
}

DfuResult Alder::findModule(DeviceInfo& info) {
    if (const DfuResult failure = probe(info, kProbeTimeoutMs)) return failure;
    if (info.dfuMode) LOG_WARN("Warning: device was discovered in DFU-Update state");
    if (info.runMode) LOG_WARN("Warning: device was discovered in DFU-Run state");
    if (!m_module || m_module->dfuMode) m_module = info;
    // A module may show other ids in other modes, so two devices are told apart in HID mode only.
    m_isRefused = false;
    if (!isInHidMode(info)) return kDfuResultOk;
    const std::string serialNumber = serialNumberAt(m_moduleLocation);
    if (!m_serialNumber) m_serialNumber = serialNumber;
    m_isRefused =
        serialNumber != *m_serialNumber || (isInHidMode(*m_module) && info.productId != m_module->productId);
    if (!m_isRefused) return kDfuResultOk;
    LOG_ERROR("Product %04x \"%s\" has taken the place of the module", info.productId, serialNumber.c_str());
    return kDfuResultErrorIncompatible;
}

DfuResult Alder::enterHciMode(DeviceInfo& info) {
    if (info.runMode) return kDfuResultOk;
    m_hasSwitched = true;
    requestHciMode(info);
    DfuResult result = kDfuResultOk;
    for (int round = 0; round < kSwitchProbes && !info.runMode; ++round) {
        Platform::sleepFor(2s);
        result = probe(info, kProbeTimeoutMs);
    }
    if (result != kDfuResultOk) {
        LOG_ERROR("Failed to query device state after DFU mode switch");
        return result;
    }
    if (!info.runMode) return protocolError("Device HID->HCI mode switch failed");
    if (!m_serialNumber.value_or("").empty()) return result;
    const std::string address = BTSettingsUtils::readAddress(m_psmap, this);
    if (m_address.empty()) m_address = address;
    m_isRefused = !address.empty() && address != m_address;
    if (!m_isRefused) return result;
    LOG_ERROR("The module %s has taken the place of %s", address.c_str(), m_address.c_str());
    DfuEngine::performRestart();
    return kDfuResultErrorIncompatible;
}

/// A module that stayed in HCI mode would be of no use to its owner until it is plugged in again.
void Alder::leaveHciMode() {
    if (open(m_moduleLocation) != kDfuResultOk) return;
    if (DeviceInfo info; probe(info, 0) == kDfuResultOk && info.runMode) DfuEngine::performRestart();
    close();
}

bool Alder::readFromChip() {
    if (BTSettingsUtils::ReadPSKeyStore(m_psmap, this) == DM_RESULT_SUCCESS) return true;
    LOG_ERROR("BTSettingsUtils::ReadPSKeyStore failed");
    return false;
}

/// Gets the keys that are to be restored. The backup takes precedence after a download, also an interrupted
/// one, because the chip then holds only the new firmware's defaults. These replace a damaged one.
bool Alder::readKeys() {
    if (m_hasDownloaded) return true;
    const KeyBackup keys = backup();
    m_hasKeys = (keys.isOnlyCopy() && keys.load(m_psmap)) || (readFromChip() && keys.save(m_psmap));
    return m_hasKeys;
}

void Alder::writeKeys() {
    m_hasWrittenKeys = m_hasTriedKeys = false;
    const KeyBackup keys = backup();
    if (!keys.load(m_psmap)) return keys.remove(); // a damaged one would be owed for ever
    m_hasKeys = true;
    const DMResult result = BTSettingsUtils::WritePSKeyStore(m_psmap, this);
    m_hasWrittenKeys = result == DM_RESULT_SUCCESS;
    m_hasTriedKeys = m_hasWrittenKeys || result == DM_RESULT_NOT_SUPPORTED;
    if (m_hasWrittenKeys)
        keys.remove();
    else
        LOG_ERROR("BTSettingsUtils::WritePSKeyStore failed");
}

// --- Settings ----------------------------------------------------------------------------------------------

DMResult Alder::getHCISettings(HCISetting* settings, unsigned int& count) {
    const unsigned room = std::exchange(count, 0);
    const std::optional<int32_t> productId = currentProductId();
    if (!productId) return refuse(DM_RESULT_FAIL, "No device found");
    if (!settings) return refuse(DM_RESULT_FAIL, "Invalid argument");
    if (m_psmap.empty()) return refuse(DM_RESULT_NOT_FOUND, "No psmap available");

    m_mayWriteKeys = false;
    if (!visitModule("DfuEngine:detach", L"Can not read HCI settings form device",
                     [this] { return readFromChip(); }) ||
        std::ranges::none_of(m_psmap, BTSettingsUtils::wasRead))
        return DM_RESULT_FAIL;
    for (const BTDeviceSettingParams& record : m_psmap) {
        if (count == room || !BTSettingsUtils::wasRead(record) ||
            !isSupportedSetting(*productId, record.psKeyName))
            continue;
        HCISetting& setting = settings[count++];
        setTextField(setting.name, utf8(record.psKeyName));
        setTextField(setting.value, idFromOption(m_optionMap, setting.name, utf8(record.psKeyValue)));
    }
    return DM_RESULT_SUCCESS;
}

DMResult Alder::setHCISettings(HCISetting* settings, const unsigned int& count) {
    if (!settings) return refuse(DM_RESULT_FAIL, "Invalid argument");
    if (m_psmap.empty()) return refuse(DM_RESULT_NOT_FOUND, "No psmap available");

    m_mayWriteKeys = true;
    m_hasWrittenKeys = false;
    const bool isBack =
        visitModule("WriteSettings", L"WriteSettings failed: Device settings was not updated", [&] {
            const bool isUpdated = updateKeys({settings, count});
            if (!isUpdated) LOG_ERROR("Unable to access device for PSKEY update");
            return isUpdated;
        });
    return isBack && m_hasWrittenKeys ? DM_RESULT_SUCCESS : DM_RESULT_FAIL;
}

bool Alder::visitModule(const char* step, Failure failure, const std::function<bool()>& work) {
    listenToDeviceManager();
    bool hasWorked = false;
    const Failure outcome = attempt([&]() -> Failure {
        LOG_DEBUG(step);
        DeviceInfo info;
        if (findModule(info) != kDfuResultOk) return failure;
        if (!info.dfuMode) {
            hasWorked = enterHciMode(info) == kDfuResultOk && work();
            if (!hasWorked) return failure;
        }
        LOG_DEBUG("DfuEngine:restart");
        restart();
        return nullptr;
    });
    const bool isBack = detectHIDDevice();
    if (outcome) report_error(outcome);
    return !outcome && hasWorked && isBack;
}

/// The new values go into the backup, which the restart writes to the chip.
bool Alder::updateKeys(std::span<const HCISetting> settings) {
    if (!readFromChip()) return false;
    // Keys that an update could not restore go back to the chip with this write.
    const KeyBackup keys = backup();
    BTSettingsUtils::Records saved;
    if (keys.isOnlyCopy()) keys.load(saved);
    for (BTDeviceSettingParams& record : m_psmap)
        if (const wchar_t* const value = valueIn(saved, record.psKeyName)) setValue(record, value);

    for (const HCISetting& setting : settings) {
        const std::string name = textIn(setting.name);
        const auto record =
            std::ranges::find(m_psmap, name, [](const auto& each) { return utf8(each.psKeyName); });
        if (record == m_psmap.end()) continue;
        setValue(*record, wide(valueFromOption(m_optionMap, name, textIn(setting.value))));
    }
    return keys.save(m_psmap);
}

void Alder::DFUFileDescriptorFilter(std::vector<DFUFileDescriptor>& plan,
                                    const std::vector<BTDeviceSettingParams>& settings) {
    // A copy that was found by the port may be another module's. Only HCI mode tells the address.
    if (m_serialNumber.value_or("").empty() && currentProductId() && backup().isOnlyCopy())
        visitModule("DfuEngine:detach", L"Can not read the address of the module", [] { return true; });
    if (backup().isOnlyCopy())
        for (DFUFileDescriptor& component : plan)
            component.version.clear();
    // Reading the module's language takes it out of HID mode for a while.
    if (std::ranges::all_of(plan, [](const auto& component) { return component.languageId == 0; })) return;
    const wchar_t* const requested = DFUParam::find(settings, DFUParam::kLanguageId);
    const auto language =
        static_cast<int32_t>(BTSettingsUtils::numberOf(requested ? requested : languageOfModule()));
    std::erase_if(plan, [&](const DFUFileDescriptor& component) {
        return component.languageId != 0 && component.languageId != language;
    });
}

std::wstring Alder::languageOfModule() {
    // After an interrupted update the module will get the language of the backup, whatever its chip says now.
    const KeyBackup keys = backup();
    if (BTSettingsUtils::Records saved; keys.isOnlyCopy() && keys.load(saved))
        if (const wchar_t* const language = valueIn(saved, L"language")) return language;

    std::vector<HCISetting> settings(kMostSettings);
    unsigned count = kMostSettings;
    getHCISettings(settings.data(), count);
    for (const HCISetting& setting : std::span(settings).first(count))
        if (textIn(setting.name) == "language") return wide(setting.value);
    return kEnglish;
}

// --- The module's HID device -------------------------------------------------------------------------------

void Alder::onDeviceAdded(IDevice* device, const wchar_t* path) {
    OwnedDevice arrived(device);
    if (arrived && hidal_private_get_location_id(path) == m_moduleLocation) replaceDevice(std::move(arrived));
}

void Alder::onDeviceRemoved(const wchar_t* path) {
    if (hidal_private_get_location_id(path) == m_moduleLocation) replaceDevice(nullptr);
}

/// The former device is released with the parameter, outside the lock.
void Alder::replaceDevice(OwnedDevice device) {
    const std::lock_guard lock(m_deviceMutex);
    m_currentDevice.swap(device);
}

std::optional<int32_t> Alder::currentProductId() {
    const std::lock_guard lock(m_deviceMutex);
    return m_currentDevice ? std::optional(m_currentDevice->getProductID()) : std::nullopt;
}

bool Alder::detectHIDDevice() {
    for (int second = 0; second < kSecondsToReturn; ++second) {
        if (currentProductId()) return true;
        Platform::sleepFor(1s);
    }
    return false;
}
