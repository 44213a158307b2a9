#include "Plugins/Firmware/Common/OverTheAir/OTAHandler.h"

#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/HidAccessForModules.h"
#include "Api/Firmware/FWUInfo.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Plugins/Firmware/Common/OverTheAir/HandleFile.h"
#include "Portico/Clock.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cwchar>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <utility>

using namespace std::chrono_literals;

namespace {

constexpr unsigned kSearchMilliseconds = 5000;
constexpr int kRestartMarginSeconds = 100;
constexpr uint16_t kMostPartitions = 64;
constexpr uint16_t kDefaultLanguage = 0x8001;

} // namespace

OTAHandler::OTAHandler(const OTAFamily& family, const wchar_t* devicePath, const wchar_t* fileName,
                       IDeviceManager* deviceManager, const AdditionalFWParams* params)
    : m_family(family), m_manager(deviceManager), m_fileName(fileName ? fileName : L""),
      m_component(params ? *params : AdditionalFWParams{}), m_devicePath(devicePath ? devicePath : L"") {}

void OTAHandler::onDeviceAdded(IDevice* device, const wchar_t*) {
    if (device) device->Release();
}

void OTAHandler::setRestoreState(const BTDeviceSettingParams* settings, unsigned long count, int) {
    m_settings.assign(settings, settings + count);
    // A component for a base may be for the headset behind it. Then the number is that of the base.
    const wchar_t* const serialNumber = DFUParam::find(m_settings, DFUParam::kSerialNumber);
    if (serialNumber && isIn(m_family.headsets, m_component.pid)) m_headset.serialNumber = serialNumber;
}

// --- The run -----------------------------------------------------------------------------------------------

void OTAHandler::DoUpdateThread() {
    FUNCLOG;
    LOG_INFO("Trying OTA DFU on device with path:" + utf8(m_devicePath) + " with file " + utf8(m_fileName));
    try {
        require(getIntVersion(m_versionValue, m_component.version), "Bad version of update file.");
        FWUEventArgs report{FWU_STATUS_COMPLETED};
        report.setTexts(update());
        OnProgress(report);
    } catch (const std::exception& failure) {
        report_error(failure.what());
    }
}

bool OTAHandler::getIntVersion(uint16_t& version, const std::wstring& text) {
    version = 0;
    for (size_t start = 0; !text.empty() && start <= text.size();) {
        const size_t dot = std::min(text.find(L'.', start), text.size());
        const std::wstring piece = text.substr(start, dot - start);
        wchar_t* end = nullptr;
        errno = 0;
        const unsigned long value = std::wcstoul(piece.c_str(), &end, 16);
        if (end == piece.c_str() || errno == ERANGE) {
            LOG_ERROR("Error in language ID or version number in rules.json file");
            return false;
        }
        version = static_cast<uint16_t>(version * 256UL + value);
        start = dot + 1;
    }
    return true;
}

void OTAHandler::require(bool hasSucceeded, const char* failure) {
    if (!hasSucceeded) throw std::runtime_error(failure);
}

void OTAHandler::report_error(const std::string& text) {
    LOG_ERROR(text);
    FWUEventArgs report{.status = FWU_STATUS_ERROR, .reserved = 2};
    report.setTexts(FWUInfo::FailurePrefix + wide(text));
    OnProgress(report);
}

bool OTAHandler::isByCable() const {
    const int attached = idsInPath(m_devicePath).pid;
    return isIn(m_family.headsets, attached) ||
           (isIn(m_family.adapters, attached) && isIn(m_family.adapters, m_component.pid));
}

OTAHandler::Operations OTAHandler::getOtaOperationsPtr() {
    LOG_INFO("Searching for %s connected Glimra device", isByCable() ? "USB" : "BT");
    return isByCable() ? makeUSBOperations(m_manager, m_family)
                       : makeBTOperations(m_manager, m_family, m_headset);
}

OTAHandler::Operations OTAHandler::preparedOperations() {
    Operations operations = getOtaOperationsPtr();
    if (operations->Prepare(m_devicePath.c_str(), kSearchMilliseconds) != DM_RESULT_SUCCESS) return nullptr;
    return operations;
}

void OTAHandler::openDevice() {
    m_operations = preparedOperations();
    require(m_operations != nullptr, "Get device failed.");
}

bool OTAHandler::isReady() {
    bool ready = false;
    return m_operations->getOTADFUReady(ready) != DM_RESULT_SUCCESS || ready;
}

void OTAHandler::prepareTransfer(const std::function<void(uint32_t)>& closeStaleFile) {
    require(isReady(), "OTA DFU ready command reports device not ready. Quit without loading file.");
    require(readFile(), kTransferFailed);
    if (m_operations->GetSerialNumber(m_serialNumber)) m_serialNumber.clear();
    m_formerVersion = versionOf(*m_operations);
    uint32_t handle = 0;
    uint32_t crc = 0;
    if (HandleFile::RestoreHandle(m_serialNumber, handle, crc) != DM_RESULT_SUCCESS) return;
    closeStaleFile(handle);
    if (HandleFile::RemoveHandle(m_serialNumber) == DM_RESULT_SUCCESS)
        LOG_INFO("Removing file handle sucessfull.");
    else
        LOG_ERROR("Removing file handle failed.");
}

bool OTAHandler::readFile() {
    const std::string path = utf8(m_fileName);
    std::error_code error;
    const uintmax_t size = std::filesystem::file_size(path, error);
    if (error || size == 0 || !std::in_range<uint32_t>(size)) {
        LOG_ERROR("The image is missing, empty or too large: " + path);
        return false;
    }
    LOG_INFO("Reading %ju characters... ", size);
    m_image.resize(size);
    std::ifstream file(path, std::ios::binary);
    if (!file.read(reinterpret_cast<char*>(m_image.data()), std::ssize(m_image))) {
        LOG_ERROR("error: only %td could be read", file.gcount());
        return false;
    }
    LOG_INFO("all characters read successfully.");
    return true;
}

bool OTAHandler::sendImage(const BlockTransfer::Form& form) {
    return BlockTransfer(*m_operations, m_image, form).run([this](uint32_t percentage) {
        OnProgress(makeFWUEventArgs(static_cast<int32_t>(percentage), FWUInfo::Writing, DFU_PHASE_WRITING));
    });
}

// --- Restarts ----------------------------------------------------------------------------------------------

/// An update may change the product id, so that does not count.
std::wstring OTAHandler::FindMatchingDevice() const {
    IDeviceGroup* group = nullptr;
    if (m_manager->getDevices(kCorvexVendorId, &group) != DM_RESULT_SUCCESS) return {};
    const std::unique_ptr<IDeviceGroup, IDisposableDeleter> owned(group);
    while (const OwnedDevice device{owned ? owned->getDevice() : nullptr})
        if (std::ranges::count(m_family.vendors, device->getVendorID()) != 0 && m_chosen.isSame(*device))
            return DeviceDecorator(device.get()).getDevicePath();
    return {};
}

bool OTAHandler::waitForDisconnect() {
    m_chosen = {m_serialNumber, hidal_private_get_location_id(m_devicePath)};
    m_chosen.noteBystanders(m_devicePath);
    for (int pass = 0; pass < m_family.disconnectPasses; ++pass) {
        IDevice* device = nullptr;
        m_hasLeft = m_manager->getDevice(m_devicePath.c_str(), &device) != DM_RESULT_SUCCESS || !device;
        if (m_hasLeft) return true;
        device->Release();
        LOG_INFO("Waiting for device reset for: %d00 milliseconds.", pass);
        Platform::sleepFor(100ms);
    }
    LOG_ERROR("Device did not disconnect.");
    return false;
}

void OTAHandler::waitForDeparture(std::chrono::milliseconds timeout) {
    m_hasLeft = m_operations->waitForDeparture(static_cast<unsigned>(timeout.count()));
    if (!m_hasLeft) LOG_WARN("The headset was not seen to leave for its restart.");
}

bool OTAHandler::findByCable(int seconds) {
    m_operations = makeUSBOperations(m_manager, m_family);
    for (int pass = 0; pass < seconds; ++pass) {
        Platform::sleepFor(1s);
        if (const std::wstring path = FindMatchingDevice(); !path.empty()) {
            Platform::sleepFor(m_family.settleTime);
            m_devicePath = path;
            if (m_operations->Prepare(path.c_str(), kSearchMilliseconds) == DM_RESULT_SUCCESS) return true;
        }
        LOG_INFO("Waiting for device to reappear. Elapsed time:%d", pass);
    }
    return false;
}

bool OTAHandler::findOverTheAir(int seconds) {
    m_operations = makeBTOperations(m_manager, m_family, m_headset);
    if (m_operations->Prepare(m_devicePath.c_str(), static_cast<unsigned>(seconds) * 1000) ==
        DM_RESULT_SUCCESS)
        return true;
    LOG_ERROR("Failed to find connected device after reboot.");
    return false;
}

bool OTAHandler::RebootDevice(uint8_t powerState) {
    FUNCLOG;
    uint16_t announcedSeconds = 0;
    if (m_operations->getDevicePowerState(powerState, announcedSeconds)) return false;
    const int limit = announcedSeconds + kRestartMarginSeconds;
    LOG_INFO("Starting reboot of device with serial number" + utf8(m_serialNumber));
    if (m_operations->setDevicePowerState(powerState)) return false;

    if (isByCable()) {
        if (!waitForDisconnect()) return false;
        if (findByCable(limit)) return true;
        LOG_ERROR("Failed to find USB device after reboot.");
        return false;
    }
    waitForDeparture(m_family.disconnectPasses * 100ms); // or the search would find it before its restart
    LOG_INFO("Searching for BT connected Glimra device");
    return findOverTheAir(limit);
}

bool OTAHandler::RebootDeviceWithSingleLock(uint8_t powerState) {
    m_operations->SetSingleRemoteLock(true);
    const bool isBack = RebootDevice(powerState);
    m_operations->SetSingleRemoteLock(false);
    return isBack;
}

bool OTAHandler::hasInstalledImage() {
    const wchar_t* const requested = DFUParam::find(m_settings, DFUParam::kVersion);
    const wchar_t* const text = requested ? requested : m_component.version;
    const std::optional<int> running = versionOf(*m_operations);
    int wanted = 0;
    const bool isKnown = readDecimal(text, wanted) && running;
    if (isKnown && running == wanted) return true;
    // A language pack has a version of its own. One with several parts cannot be compared with the headset's.
    const bool mustChange = m_component.fileType != DFU_FILE_LANGUAGE_OTA && !std::wcschr(text, L'.');
    const bool hasRefused = isKnown && mustChange && running == m_formerVersion;
    if (m_hasLeft && !hasRefused) return true;
    LOG_ERROR("The headset does not run the new version.");
    return false;
}

// --- Questions to the headset ------------------------------------------------------------------------------

uint16_t OTAHandler::languageInEffect(DFUParam::Settings settings) {
    uint16_t language = kUSEnglish;
    if (const std::optional<int32_t> requested = DFUParam::languageId(settings)) {
        language = static_cast<uint16_t>(*requested);
        if (language == kDefaultLanguage) language = kUSEnglish;
        LOG_INFO("Found language parameter, selected language =  %d", language);
        return language;
    }
    const Operations operations = preparedOperations();
    return operations && operations->getLanguage(language) == DM_RESULT_SUCCESS ? language : kUSEnglish;
}

std::optional<uint32_t> OTAHandler::GetStackVersion() {
    uint8_t type = 0;
    uint16_t major = 0;
    uint16_t minor = 0;
    const Operations operations = preparedOperations();
    if (!operations || operations->getStackVersion(type, major, minor)) return std::nullopt;
    return minor;
}

bool OTAHandler::isSameStack(const Plan& plan, DFUParam::Settings settings) {
    return !DFUParam::isRecovery(settings) && GetStackVersion() == plan.front().csrVersion;
}

bool OTAHandler::runsVersion(IOTADFUOperations& operations, const wchar_t* text) {
    int wanted = 0;
    return readDecimal(text, wanted) && versionOf(operations) == wanted;
}

std::optional<int> OTAHandler::versionOf(IOTADFUOperations& operations) {
    int version = 0;
    return operations.getVersion(version) == DM_RESULT_SUCCESS ? std::optional(version) : std::nullopt;
}

bool OTAHandler::IsSameVersion(const std::wstring& text) {
    const Operations operations = preparedOperations();
    return operations && runsVersion(*operations, text.c_str());
}

bool OTAHandler::IsSameLanguage(uint16_t language) {
    uint16_t spoken = 0;
    const Operations operations = preparedOperations();
    return operations && operations->getLanguage(spoken) == DM_RESULT_SUCCESS && spoken == language;
}

std::vector<GlimraPartitionInfo> OTAHandler::readPartitions(IOTADFUOperations& operations) {
    std::vector<GlimraPartitionInfo> partitions;
    for (uint16_t index = 0; index < kMostPartitions; ++index) {
        GlimraPartitionInfo next{.index = index};
        if (operations.getPartitionInfo(next.index, next.contentId, next.version, next.partitionNumber))
            break;
        partitions.push_back(next);
    }
    return partitions;
}

std::optional<GlimraPartitionInfo> OTAHandler::GetLanguageIDandVersion() {
    if (const Operations operations = preparedOperations())
        for (const GlimraPartitionInfo& partition : readPartitions(*operations))
            if (partition.holdsLanguage()) return partition;
    return std::nullopt;
}
