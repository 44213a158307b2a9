#include "Plugins/Firmware/Birch/Birch.h"

#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/DeviceTest.h"
#include "Api/Devices/HidAccessForModules.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/IDeviceExtendedInfo.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/InterfaceOf.h"
#include "Api/Devices/ProductIds.h"
#include "Api/Devices/Usages.h"
#include "Base/Tokenizer.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Plugins/Firmware/Birch/SequinSettings.h"
#include "Plugins/Firmware/Common/ByCable/LanguageFilters.h"
#include "Portico/Clock.h"

#include <boost/endian/conversion.hpp>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <cwchar>
#include <optional>
#include <string>
#include <vector>

using namespace std::chrono_literals;

namespace {

constexpr size_t kHeaderSize = 72;
constexpr size_t kMajorVersionAt = 12;
constexpr size_t kMinorVersionAt = 16;
constexpr int kSearches = 12;
constexpr int kVersionQuestions = 4;

// clang-format off
/// The kinds of component whose version a device can be asked for.
constexpr std::pair<const wchar_t*, uint8_t> kComponentNumbers[] = {
    {L"usb",           1},
    {L"bootloader",    2},
    {L"tuning",        3},
    {L"tuningpackage", 5},
    {L"lang",          6},
};
// clang-format on

/// Attaches the device and returns its extended information, or logs the reason and returns null.
IDeviceExtendedInfo* extendedInfoOf(IDevice& device) {
    device.attach();
    IHostCommand* command = nullptr;
    const bool hasAnswered = device.getHostCommand(&command) == DM_RESULT_SUCCESS;
    auto* const info = interfaceOf<IDeviceExtendedInfo>(command);
    if (!info) LOG_ERROR(hasAnswered ? "Failed to cast to Extended info." : "Failed to get Host command");
    return info;
}

/// Parses four 16-bit hexadecimal numbers that are separated by full stops. Returns an empty list for any
/// other text.
std::vector<uint16_t> parseSetId(const std::string& text) {
    std::vector<uint16_t> numbers;
    for (const std::string& part : Tokenize(text, ".")) {
        char* end = nullptr;
        const unsigned long number = std::strtoul(part.c_str(), &end, 16);
        if (end == part.c_str() || number > UINT16_MAX) return {};
        numbers.push_back(static_cast<uint16_t>(number));
    }
    return numbers.size() == 4 ? numbers : std::vector<uint16_t>();
}

DMResult logged(DMResult result, const char* failure) {
    if (result != DM_RESULT_SUCCESS) LOG_ERROR(failure);
    return result;
}

} // namespace

Birch::Birch(const wchar_t* devicePath, const wchar_t* fileName, IDeviceManager* deviceManager,
             IDeviceManagerInternal*, const AdditionalFWParams* params)
    : TiHandler("Birch", L"Firmware", devicePath, fileName, deviceManager),
      m_component(params ? *params : AdditionalFWParams()) {}

void Birch::DFUFileDescriptorFilter(std::vector<DFUFileDescriptor>& plan,
                                    const std::vector<BTDeviceSettingParams>& settings) {
    std::optional<int32_t> language = DFUParam::languageId(settings);
    if (language) language = static_cast<uint16_t>(*language);
    dropOtherLanguagePacks(plan, language);
}

void Birch::update() {
    if (isKind(L"setid")) return updateSetId();
    const wchar_t* const failure = updateFirmware();
    detach_device();
    failure ? report_error(failure) : report_success();
}

// --- The image ---------------------------------------------------------------------------------------------

const wchar_t* Birch::updateFirmware() {
    if (!process_firmware_file()) return L"Process firmware file is failed.";
    if (!attach_device(m_devicePath)) return L"Could not attach to device.";
    if (!IsValidDevice()) return L"Device doesn't support DFU";
    m_chosen = {DeviceDecorator(m_device.get()).getSerialNumber(),
                hidal_private_get_location_id(m_devicePath)};
    report_start();
    const bool tellsVersion = askVersion(*m_device).has_value();
    if (!m_pipe.switch_to_dfu(*m_device)) return L"Failed to switch to DFU mode.";
    if (!m_pipe.write_firmware(m_image, [this](size_t done) { report_progress(done, m_image.size()); }))
        return L"Write firmware failed.";
    m_chosen.noteBystanders(m_devicePath);
    m_pipe.reset_device();
    detach_device();
    if (!wait_and_attach_to_device()) return L"Device failed to be restored after DFU";
    detach_device();
    Platform::sleepFor(5s);
    const OwnedDevice device = lookUp(m_returnedPath);
    if (!device) return L"Device failed to be restored after DFU";
    if (checkComponentVersion(*device, tellsVersion)) return nullptr;
    LOG_ERROR("Birch: Version check failed");
    return L"Version check failed";
}

bool Birch::verify_firmware() {
    const auto progress = [this](size_t done) { report_progress(done, m_image.size(), DFU_PHASE_VERIFYING); };
    return m_device && m_pipe.verify_firmware(m_image, progress);
}

bool Birch::process_firmware_file() {
    if (m_fileName.empty()) return true;
    if (!fileExists()) return fail("Birch: DFU file is not found");
    m_image = readFile();
    if (m_image.empty()) return fail("Birch: DFU file can't be read");
    return verify_image_header() || fail("Birch: Image header is invalid");
}

bool Birch::verify_image_header() const {
    if (m_image.size() < kHeaderSize) return fail("Birch: DFU file size is incorrect");
    LOG_DEBUG("Birch: Image header info: majorVersion: 0x%x minorVersion: 0x%x",
              boost::endian::load_big_u32(&m_image[kMajorVersionAt]),
              boost::endian::load_big_u32(&m_image[kMinorVersionAt]));
    return true;
}

bool Birch::checkComponentVersion(IDevice& device, bool toldVersion) const {
    const std::optional<long> version = askVersion(device);
    return version ? version == std::wcstol(m_component.version, nullptr, 10) : !toldVersion;
}

std::optional<long> Birch::askVersion(IDevice& device) const {
    const auto* const known =
        std::ranges::find_if(kComponentNumbers, [this](const auto& row) { return isKind(row.first); });
    const IDeviceExtendedInfo* const info = extendedInfoOf(device);
    if (!info || known == std::end(kComponentNumbers)) return std::nullopt;
    for (int question = 1; question <= kVersionQuestions; ++question) {
        uint8_t component = known->second;
        uint16_t version = 0, second = 0;
        // The device's digits are packed decimals: 0x0215 is the version 215.
        if (info->getComponentVersion(component, version, second) == DM_RESULT_SUCCESS)
            return std::strtol(longtostr(version, 16).c_str(), nullptr, 10);
        Platform::sleepFor(1s); // a device that has just come back may not answer yet
    }
    return std::nullopt;
}

// --- The device --------------------------------------------------------------------------------------------

bool Birch::attach_device(const std::wstring& path) {
    detach_device();
    m_device = lookUp(path);
    if (!m_device) return false;
    m_device->registerCallback(this);
    m_device->attach();
    return true;
}

void Birch::detach_device() {
    if (!m_device) return;
    m_device->unregisterCallback(this);
    m_device->detach();
    m_device.reset();
}

/// A Chimehall has two interfaces under one product id, and the one for its keys takes no update.
bool Birch::IsValidDevice() const {
    IDeviceAttributes* attributes = nullptr;
    if (m_device) m_device->getDeviceAttributes(&attributes);
    if (!attributes) return false;
    const DeviceCaps* const caps = attributes->GetDeviceCaps();
    return !(m_device->getProductID() == ProductId::kChimehall && caps && caps->UsagePage == kConsumerPage &&
             attributes->HasBtnUsage(kVendorPage, VendorUsage::kVolumeDownHeld, ReportTypeInput));
}

bool Birch::wait_and_attach_to_device() {
    Platform::sleepFor(isKind(L"bootloader") ? 60s : 10s);
    for (int search = 0; search < kSearches; ++search) {
        if (find_and_attach_to_expected_device()) {
            LOG_DEBUG("Birch: Device successfully reenumerated after restart");
            return true;
        }
        Platform::sleepFor(5s);
    }
    return false;
}

bool Birch::find_and_attach_to_expected_device() {
    LOG_DEBUG("Birch: Looking for Sequin device");
    for (const std::wstring& path : hidal_get_all_paths()) {
        if (idsInPath(path).pid != m_component.pid) continue;
        const OwnedDevice device = lookUp(path);
        if (!device || !m_chosen.isSame(*device) || !attach_device(path)) continue;
        m_returnedPath = path;
        if (!DeviceTest::isChimehallOrThalor(m_component.pid) || IsValidDevice()) return true;
        detach_device();
        return false;
    }
    return false;
}

// --- The set id --------------------------------------------------------------------------------------------

void Birch::updateSetId() {
    report({FWU_STATUS_STARTED}, L"SetID update started.");
    if (PerformSetIDUpdate() != DM_RESULT_SUCCESS) return report_error(L"SetID setting failed.");
    report({FWU_STATUS_COMPLETED}, L"SetID update succeeded.");
}

DMResult Birch::PerformSetIDUpdate() {
    LOG_INFO("Setting SetID");
    m_device = lookUp(m_devicePath);
    if (!m_device) return logged(DM_RESULT_FAIL, "Failed to get device");
    IDeviceExtendedInfo* const info = extendedInfoOf(*m_device);
    if (!info) return DM_RESULT_FAIL;
    const std::string text = utf8(m_component.version);
    const std::vector<uint16_t> id = parseSetId(text);
    if (id.empty()) return logged(DM_RESULT_FAIL, "Failed to get setID components.");

    if (const DMResult result = info->setSetIDWriteMode(true))
        return logged(result, "Failed to enable Write SetID,");
    LOG_INFO("Attempting to write SetID: [" + text + "] to the device.");
    if (const DMResult result = info->setSetID(id[0], id[1], id[2], id[3]))
        return logged(result, "Failed to set setID.");
    LOG_INFO("Successfully wrote SetID: [" + text + "] to the device.");
    if (const DMResult result = info->setSetIDWriteMode(false))
        return logged(result, "Failed to disable Write SetID,");
    LOG_DEBUG("Birch: Successfully finished");
    return DM_RESULT_SUCCESS;
}

// --- The settings ------------------------------------------------------------------------------------------

bool Birch::save_settings() {
    SequinSettings settings;
    if (settings.get(m_device.get()) != DM_RESULT_SUCCESS) return fail("Birch: Failed to read settings");
    return settings.serializeToFile() == DM_RESULT_SUCCESS || fail("Birch: Failed to save settings to file");
}

bool Birch::restore_settings() {
    SequinSettings settings;
    if (settings.deserializeFromFile() != DM_RESULT_SUCCESS)
        return fail("Birch: Failed to read settings from file");
    return settings.set(m_device.get()) == DM_RESULT_SUCCESS ||
           fail("Birch: Failed to restore device settings");
}
