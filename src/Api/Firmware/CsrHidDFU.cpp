#include "Api/Firmware/CsrHidDFU.h"
#include "Api/Devices/InterfaceOf.h"

#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/DevicePath.h"
#include "Api/Devices/HidAccessForModules.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/IDeviceUsage.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/IHostCommandExt.h"
#include "Api/Devices/IWQCommandInternal.h"
#include "Api/Devices/IWQSettings.h"
#include "Api/Devices/ProductIds.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"

#include "Api/Firmware/HandlerReports.h"
#include "Portico/Clock.h"
#include "Utility/Installation/PathUtils.h"
#include "Utility/Installation/SharedLibrary.h"

#include <boost/algorithm/hex.hpp>

#include <algorithm>
#include <chrono>
#include <cwchar>
#include <filesystem>
#include <optional>
#include <span>
#include <utility>
#include <vector>

using namespace std::chrono_literals;

namespace {

// These usages are all on kSecondGenerationPage.
constexpr uint16_t kCopyFinished = 0x95;  ///< input
constexpr uint16_t kCopyResult = 0x96;    ///< feature, 0 for success
constexpr uint16_t kDriverlessDFU = 0x97; ///< output
constexpr uint16_t kCopyNeeded = 0x97;    ///< feature
constexpr uint16_t kStartCopy = 0x9A;     ///< output
constexpr uint16_t kReset = 0x9B;         ///< output

constexpr int32_t kStillRunning = -14;
constexpr int kNormalTimeScale = 1000;
constexpr int kLeastBatteryMinutes = 120;
constexpr int kBatteryReads = 3;
constexpr int kFeatureQuestions = 4;
constexpr int kSilentCopySeconds = 40;
constexpr int kCopyWaits = 60;
constexpr int kCopyProgressSteps = 80;
/// The download, its check and the post-processing each take a third of the progress range.
constexpr int kThird = 33;
constexpr eVendorID kVendors[] = {kCorvexVendorId, kDellVendorId};

using OwnedUsage = std::unique_ptr<IDeviceUsage, IDisposableDeleter>;

template <typename... Key>
OwnedDevice lookUp(IDeviceManager& manager, Key... key) {
    IDevice* device = nullptr;
    manager.getDevice(key..., &device);
    return OwnedDevice(device);
}

OwnedUsage usageOf(IDevice* device, ReportType type) {
    IDeviceAttributes* attributes = nullptr;
    if (device) device->getDeviceAttributes(&attributes);
    return OwnedUsage(attributes ? attributes->GetDeviceUsage(type) : nullptr);
}

struct Feature {
    DMResult result = DM_RESULT_FAIL;
    std::optional<unsigned> value; ///< empty when the report that was read lacks the usage

    bool isUnanswered() const { return result != DM_RESULT_SUCCESS && result != DM_RESULT_USAGE_NOT_FOUND; }
};

Feature readFeature(IDevice& device, uint16_t usage) {
    const OwnedUsage report = usageOf(&device, ReportTypeFeature);
    if (!report) return {};
    report->AddUsage(kSecondGenerationPage, usage);
    Feature feature{report->ReadFeature(), std::nullopt};
    if (unsigned value = 0; report->GetValue(kSecondGenerationPage, usage, value) == DM_RESULT_SUCCESS)
        feature.value = value;
    return feature;
}

/// A device that has just come back, or has just copied its image, may not answer at once. `wait` makes the
/// pause before the next question, and returns false when the device has left.
template <typename Wait>
Feature askForFeature(IDevice& device, uint16_t usage, Wait wait) {
    Feature feature = readFeature(device, usage);
    for (int question = 1; question < kFeatureQuestions && feature.isUnanswered() && wait(); ++question)
        feature = readFeature(device, usage);
    return feature;
}

bool isAnyDeviceBricked() {
    const std::vector<std::wstring> paths = csr_get_all_paths();
    if (!paths.empty()) LOG_ERROR("Found device bricked in CSR mode.");
    for (const std::wstring& path : paths)
        LOG_ERROR("Bricked CSR device with path:" + utf8(path));
    return !paths.empty();
}

bool isAnotherInLoader(int vid, const std::wstring& devicePath) {
    const uint32_t port = hidal_private_get_location_id(devicePath);
    return std::ranges::any_of(hidal_get_all_paths(), [=](const std::wstring& path) {
        const HID_VIDPID ids = idsInPath(path);
        return ids.vid == vid && ids.pid == ProductId::kHidCsrBootloader &&
               hidal_private_get_location_id(path) != port;
    });
}

/// Measures a wait in whole seconds, and tells when its time limit has passed.
class DeviceWait {
public:
    explicit DeviceWait(int timeScale)
        : m_limit(timeScale == kNormalTimeScale ? 10min : std::chrono::milliseconds(timeScale)) {}
    std::chrono::seconds elapsed() const {
        return std::chrono::floor<std::chrono::seconds>(Platform::now() - m_start);
    }
    bool isOver() const { return elapsed() >= m_limit; }

private:
    const Platform::TimePoint m_start = Platform::now();
    const std::chrono::milliseconds m_limit;
};

/// While this object lives, the device manager does not announce arrivals of the product.
class ScopedDeviceAPB {
public:
    ScopedDeviceAPB(IDeviceManagerInternal* manager, int pid, const wchar_t* serial)
        : m_manager(manager), m_pid(pid), m_serial(serial) {
        manager->issueAPB(pid, serial);
    }
    ~ScopedDeviceAPB() { cancel(); }
    ScopedDeviceAPB(const ScopedDeviceAPB&) = delete;
    ScopedDeviceAPB& operator=(const ScopedDeviceAPB&) = delete;

    void cancel() {
        if (!std::exchange(m_isCancelled, true)) m_manager->cancelAPB(m_pid, m_serial.c_str());
    }

private:
    IDeviceManagerInternal* const m_manager;
    const int m_pid;
    const std::wstring m_serial;
    bool m_isCancelled = false;
};

struct SwitchWQOn {
    void operator()(IWQSettings* settings) const { settings->WQEnable(true); }
};

} // namespace

// --- The library -------------------------------------------------------------------------------------------

struct CsrHidDFU::ThirdPartyLib {
    explicit ThirdPartyLib(const std::string& path) : library(LoadSharedLibrary(path, 2)) {
        if (!library) LOG_ERROR("CSR HID firmware update library not found.");
    }
    ~ThirdPartyLib() {
        if (library) FreeSharedLibrary(library);
    }

    template <typename Function>
    Function* find(const char* name) {
        void* const address = library ? GetFunction(library, name) : nullptr;
        isComplete = isComplete && address;
        return reinterpret_cast<Function*>(address);
    }

    void logLastError() const {
        const char* const text = getLastError();
        LOG_ERROR("CSR HID device DFU failed, reason: %s", text ? text : "");
    }

    using Connect = int32_t(uint16_t vid, uint16_t pid, uint16_t, uint16_t);

    SharedLibrary* const library;
    bool isComplete = true;
    // clang-format off
    void (*const getVersion)()             = find<void()>("hidDfuGetVersion");
    Connect* const connect                 = find<Connect>("hidDfuConnect");
    int32_t (*const disconnect)()          = find<int32_t()>("hidDfuDisconnect");
    void (*const backup)()                 = find<void()>("hidDfuBackup");
    int32_t (*const upgrade)(const char*)  = find<int32_t(const char*)>("hidDfuUpgrade");
    int32_t (*const resetDevice)()         = find<int32_t()>("hidDfuResetDevice");
    uint8_t (*const getProgress)()         = find<uint8_t()>("hidDfuGetProgress");
    int32_t (*const getResult)()           = find<int32_t()>("hidDfuGetResult");
    const char* (*const getLastError)()    = find<const char*()>("hidDfuGetLastError");
    void (*const sendCommand)()            = find<void()>("hidDfuSendCommand");
    // clang-format on
};

CsrHidDFU::CsrHidDFU(const wchar_t* devicePath, const wchar_t* fileName, IDeviceManager* deviceManager,
                     IDeviceManagerInternal* deviceManagerInternal, const AdditionalFWParams* params)
    : BaseDFU(deviceManager), m_devicePath(devicePath ? devicePath : L""),
      m_targetPid(params ? params->pid : 0), m_fileName(fileName ? fileName : L""),
      m_deviceManagerInternal(deviceManagerInternal), m_params(params ? *params : AdditionalFWParams()),
      m_library(std::make_unique<ThirdPartyLib>(utf8(Corvex::PathUtils::getCsrHidDfuLibraryPath()))) {}

CsrHidDFU::~CsrHidDFU() = default;

bool CsrHidDFU::isThirdPartyOK() const {
    return m_library->isComplete;
}

bool CsrHidDFU::isCopyDue(IDevice& device) {
    // Without this usage the feature may mean something else.
    unsigned char id = 0;
    const OwnedUsage output = usageOf(&device, ReportTypeOutput);
    if (!output || output->GetReportID(kSecondGenerationPage, kStartCopy, id) != DM_RESULT_SUCCESS)
        return false;
    const Feature due = askForFeature(device, kCopyNeeded, [path = DeviceDecorator(&device).getDevicePath()] {
        Platform::sleepFor(1s);
        return std::ranges::count(hidal_get_all_paths(), path) != 0;
    });
    return due.result == DM_RESULT_SUCCESS && due.value.value_or(0) != 0;
}

// --- The run -----------------------------------------------------------------------------------------------

void CsrHidDFU::DoUpdateThread() {
    FUNCLOG;
    LOG_INFO("Trying to apply update file:" + utf8(m_fileName));
    if (!isThirdPartyOK()) return report_error(L"Third party driver (HIDDFU) not loaded.");
    if (isAnyDeviceBricked()) return report_error(L"There is already a device stuck in CSR mode.");
    if (!m_deviceManager || !m_deviceManagerInternal) return report_error(L"Device Manager empty.");
    if (!process_firmware_file()) return report_error(L"file not found.");

    m_chosen.port = hidal_private_get_location_id(m_devicePath);
    const HID_VIDPID ids = idsInPath(m_devicePath);
    const bool isInLoader = find_device(ids.vid, ProductId::kHidCsrBootloader);
    ScopedDeviceAPB holdBack(m_deviceManagerInternal, m_targetPid, L"");
    if (isInLoader)
        report_start(ids.pid, ids.vid);
    else if (!leave_firmware(ids.vid))
        return;

    int progress = 0;
    if (!perform_update(ids.vid, ProductId::kHidCsrBootloader, progress)) return;
    HID_VIDPID found;
    if (!wait_for_any_target_device(found)) return report_error(L"Device failed to be restored after DFU.");
    if (!post_process(found, progress)) return report_error(L"Could not perform post DFU load processing.");
    const OwnedDevice device = lookUp(*m_deviceManager, m_returnedPath.c_str());
    if (!device) return report_error(L"Could not get device after restoring.");
    if (hasRefusedImage(*device)) return report_error(L"Device has refused the image.");
    holdBack.cancel();
    do_scalable_sleep(2000);
    report_success();
}

bool CsrHidDFU::leave_firmware(int vid) {
    const auto fail = [this](const wchar_t* text) { return report_error(text), false; };
    const OwnedDevice device = lookUp(*m_deviceManager, m_devicePath.c_str());
    if (!device) return fail(L"Could not find device.");
    m_productName = DeviceDecorator(device.get()).getProductName();
    m_chosen.serialNumber = DeviceDecorator(device.get()).getSerialNumber();
    m_formerVersion = device->getVersionNumber();
    report_start(device->getProductID(), device->getVendorID());
    if (!check_battery(device.get())) return fail(L"Battery condition not satisfied.");
    if (!is_update_acceptable(device.get(), static_cast<unsigned>(m_params.languageId), m_params.version)) {
        report_success();
        return false;
    }

    LOG_INFO("Switching CSR HID device to Driverless DFU mode.");
    IHostCommand* command = nullptr;
    device->getHostCommand(&command);
    auto* const wqCommand = interfaceOf<IWQCommandInternal>(command);
    std::unique_ptr<IWQSettings, SwitchWQOn> silenced(wqCommand ? wqCommand->getWQSettings() : nullptr);
    if (silenced) silenced->WQEnable(false);
    do_scalable_sleep(1000);
    const bool isSwitched = switch_to_driverless_dfu(device.get());
    if (isSwitched && wait_for_device(vid, ProductId::kHidCsrBootloader)) return true;
    silenced.reset();
    return fail(isSwitched ? L"Device did not appear as DFU device."
                           : L"Failed to switch to driverless DFU mode..");
}

bool CsrHidDFU::process_firmware_file() const {
    std::error_code error;
    const uintmax_t size = std::filesystem::file_size(utf8(m_fileName), error);
    return !error && size != 0;
}

bool CsrHidDFU::is_update_acceptable(IDevice*, unsigned int, std::wstring) {
    return true;
}

bool CsrHidDFU::check_battery(IDevice* device) {
    IHostCommand* command = nullptr;
    if (device) device->getHostCommand(&command);
    const auto* const extended = interfaceOf<IHostCommandExt>(command);
    if (!extended) {
        LOG_ERROR(!device    ? "Empty device."
                  : !command ? "Could not get host command."
                             : "Could not get extended host command.");
        return false;
    }
    for (int attempt = 1; attempt <= kBatteryReads; ++attempt) {
        do_scalable_sleep(100);
        BTBatteryStatus status{};
        BTChargingStatus charging{};
        if (int minutes = 0; extended->getBatteryInfo(&status, &minutes, &charging) == DM_RESULT_SUCCESS) {
            LOG_INFO("Check battery status: succeeded in attempt: %d", attempt);
            if (minutes < kLeastBatteryMinutes) LOG_ERROR("Battery life not sufficient for DFU.");
            return minutes >= kLeastBatteryMinutes;
        }
        LOG_INFO("Check battery status: failed in attempt: %d", attempt);
    }
    LOG_WARN("Could not read battery info.");
    return true;
}

bool CsrHidDFU::write_usage(IDevice* device, uint16_t page, uint16_t usage) {
    const OwnedUsage report = usageOf(device, ReportTypeOutput);
    if (!report) return false;
    report->AddUsage(page, usage, 1);
    report->SetUsage();
    return report->WriteReport() == DM_RESULT_SUCCESS;
}

bool CsrHidDFU::switch_to_driverless_dfu(IDevice* device) {
    return write_usage(device, kSecondGenerationPage, kDriverlessDFU);
}

bool CsrHidDFU::reset_device(IDevice* device) {
    return write_usage(device, kSecondGenerationPage, kReset);
}

// --- The download ------------------------------------------------------------------------------------------

bool CsrHidDFU::perform_update(int vid, int pid, int& progress) {
    const auto fail = [this](const wchar_t* text) { return report_error(text), false; };
    const auto explain = [&](const wchar_t* text) { return m_library->logLastError(), fail(text); };
    // The library would connect to the first loader that it finds.
    if (isAnotherInLoader(vid, m_devicePath)) return fail(L"Another device is in DFU mode.");
    m_library->disconnect();
    do_scalable_sleep(100);
    if (m_library->connect(static_cast<uint16_t>(vid), static_cast<uint16_t>(pid), 0, 0) != 0)
        return fail(L"Failed to connect to DFU handler.");
    m_narrowFileName = utf8(m_fileName);
    if (m_library->upgrade(m_narrowFileName.c_str()) != 0) return fail(L"DFU loading failed to start.");
    if (!follow_download(progress) || m_library->getResult() != 0)
        return explain(L"Firmware update unsuccessful.");
    do_scalable_sleep(2000);
    m_chosen.noteBystanders(m_devicePath);
    if (m_library->resetDevice() != 0) return explain(L"Failed to reset device at the end of DFU process.");
    do_scalable_sleep(2000);
    return m_library->disconnect() == 0 || explain(L"Failed to disconnect.");
}

bool CsrHidDFU::follow_download(int& progress) {
    std::optional<DeviceWait> standstill(m_timeScale);
    for (int pass = 0, last = 0; last < 99; ++pass) {
        const int now = m_library->getProgress();
        do_scalable_sleep(100);
        if (std::exchange(last, now) != now) {
            standstill.emplace(m_timeScale);
            LOG_INFO("CSR HID download progress: %d", now);
            report_progress(now / 3);
        }
        if (is_download_failed(pass) || standstill->isOver()) return false;
    }
    // The library stays at 99 while the device checks the image, which takes about 80 seconds.
    const auto estimate = [](int seconds) { return kThird + std::min(seconds * kThird / 80, kThird); };
    int seconds = 0;
    standstill.emplace(m_timeScale);
    for (progress = kThird; m_library->getProgress() <= 99; ++seconds) {
        do_scalable_sleep(1000);
        if (is_download_failed(seconds) || standstill->isOver()) return false;
        report_progress(estimate(seconds));
    }
    progress = estimate(seconds);
    return true;
}

bool CsrHidDFU::is_download_failed(int pass) {
    const int32_t result = m_library->getResult();
    if (result == 0 || result == kStillRunning) return false;
    LOG_ERROR("The download has failed in pass %d with result %d", pass, result);
    return true;
}

// --- After the download ------------------------------------------------------------------------------------

bool CsrHidDFU::post_process(HID_VIDPID, int& progress) {
    const OwnedDevice device = lookUp(*m_deviceManager, m_returnedPath.c_str());
    if (!device) return false;
    // Without the copy the device would keep its old firmware.
    const Feature isCopyNeeded = askForFeature(*device, kCopyNeeded, [this] { return isThereInASecond(); });
    if (isCopyNeeded.isUnanswered() && !isThereInASecond()) return false;
    if (isCopyNeeded.result == DM_RESULT_SUCCESS) {
        if (isCopyNeeded.value.value_or(0) != 0) return copy_internally(*device, progress);
        LOG_INFO("No internal copy is needed.");
        return true;
    }

    LOG_INFO("Found newer version of RevA firmware. Post process (sleep (40 s)).");
    for (int second = 0, start = progress; second < kSilentCopySeconds; ++second) {
        do_scalable_sleep(1000);
        progress = start + (100 - start) * second / kSilentCopySeconds - 1;
        report_progress(progress);
    }
    // It may only have been too busy to answer.
    return !isCopyDue(*device) || copy_internally(*device, progress);
}

bool CsrHidDFU::hasRefusedImage(IDevice& device) const {
    wchar_t* end = nullptr;
    const long wanted = std::wcstol(m_params.version, &end, 16);
    const bool isKnown = m_formerVersion && end != m_params.version && *end == L'\0';
    const int running = device.getVersionNumber();
    return isKnown && !isLanguagePack() && running == m_formerVersion && running != wanted;
}

/// A read that failed because the device was unplugged returns a moment before the removal becomes known.
bool CsrHidDFU::isThereInASecond() const {
    do_scalable_sleep(1000);
    return std::ranges::count(hidal_get_all_paths(), m_returnedPath) != 0;
}

bool CsrHidDFU::copy_internally(IDevice& device, int& progress) {
    const auto fail = [](const char* text) {
        LOG_ERROR(text);
        return false;
    };
    m_copyingDevice = &device;
    m_copyFinished.Reset();
    device.attach();
    device.registerCallback(this);
    const bool isStarted = write_usage(&device, kSecondGenerationPage, kStartCopy);
    LOG_INFO("CSR internal copy command issued.");
    const bool isFinished = isStarted && wait_for_copy(progress);
    device.unregisterCallback(this);
    m_copyingDevice = nullptr;
    if (!isFinished) return fail(isStarted ? "Internal copy timed out." : "Can not start internal copy.");

    const Feature outcome = askForFeature(device, kCopyResult, [this] { return isThereInASecond(); });
    if (outcome.result != DM_RESULT_SUCCESS) return false;
    if (!outcome.value) LOG_ERROR("Copy result usage not found.");
    if (outcome.value != 0u) return fail("Internal copy failed.");
    if (!reset_device(&device)) return fail("Reset failed.");
    do_scalable_sleep(1000);
    HID_VIDPID found;
    return wait_for_any_target_device(found) || fail("Device didn't appear after reset.");
}

bool CsrHidDFU::wait_for_copy(int& progress) {
    const auto after = [start = progress](int waits) {
        return start + (100 - start) * waits / kCopyProgressSteps;
    };
    for (int waits = 0; waits < kCopyWaits; ++waits) {
        const bool isFinished = m_copyFinished.WaitOne(m_timeScale);
        report_progress(after(waits));
        if (!isFinished) continue;
        progress = after(waits + 1);
        return true;
    }
    return false;
}

void CsrHidDFU::onDataReceived(const ReportDataEventArgs& report) {
    ReportDataEventArgs copy = report;
    LOG_DEBUG("Received(<-): " + boost::algorithm::hex(std::string(copy.data, copy.data + copy.length)) +
              ".");
    const OwnedUsage input = usageOf(m_copyingDevice, ReportTypeInput);
    unsigned char id = 0;
    unsigned value = 0;
    if (!input || input->GetReportID(kSecondGenerationPage, kCopyFinished, id) != DM_RESULT_SUCCESS ||
        id != copy.data[0])
        return;
    input->GetValue(kSecondGenerationPage, kCopyFinished, copy.data, 64, value);
    if (value == 0) return;
    LOG_INFO("Received indication that CSR HID firmware update has finished");
    m_copyFinished.Set();
}

// --- Waiting for devices -----------------------------------------------------------------------------------

void CsrHidDFU::onDeviceAdded(IDevice* device, const wchar_t*) {
    if (device)
        device->Release();
    else
        LOG_ERROR("Device pointer == nullptr");
}

void CsrHidDFU::do_scalable_sleep(int milliseconds) const {
    Platform::sleepFor(std::chrono::microseconds(int64_t{milliseconds} * m_timeScale));
}

bool CsrHidDFU::find_device(int vid, int pid) {
    return std::ranges::any_of(hidal_get_all_paths(), [&](const std::wstring& path) {
        const HID_VIDPID ids = idsInPath(path);
        return ids.vid == vid && ids.pid == pid;
    });
}

bool CsrHidDFU::wait_for_device(int vid, int pid) {
    for (const DeviceWait wait(m_timeScale); !wait.isOver();) {
        if (find_device(vid, pid)) return true;
        do_scalable_sleep(1000);
        if (isAnyDeviceBricked()) return false;
    }
    return false;
}

bool CsrHidDFU::wait_for_any_target_device(HID_VIDPID&) {
    LOG_ERROR("The handler does not know which device to wait for.");
    return false;
}

bool CsrHidDFU::do_wait_for_any_target_device(HID_VIDPID& found, int* pids, int count) {
    const std::span products(pids, static_cast<size_t>(std::max(count, 0)));
    const auto hasLoader = [](eVendorID vid) { return find_device(vid, ProductId::kHidCsrBootloader); };
    for (const DeviceWait wait(m_timeScale); !wait.isOver();) {
        for (const std::wstring& path : hidal_get_all_paths()) {
            const HID_VIDPID ids = idsInPath(path);
            if (std::ranges::count(kVendors, ids.vid) == 0 || std::ranges::count(products, ids.pid) == 0)
                continue;
            const OwnedDevice device = lookUp(*m_deviceManager, path.c_str());
            if (!device || !m_chosen.isSame(*device)) continue;
            found = ids;
            m_returnedPath = path;
            return true;
        }
        do_scalable_sleep(1000);
        if (wait.elapsed() > 10s && std::ranges::any_of(kVendors, hasLoader)) {
            LOG_ERROR("We found corrupted CSR HID device while waiting for a regular one.");
            return false;
        }
    }
    return false;
}

// --- Reports -----------------------------------------------------------------------------------------------

void CsrHidDFU::report_start(int pid, int vid) {
    OnProgress(HandlerReports::started(FWUInfo::Started, pid, vid, m_productName, m_fileName));
}

void CsrHidDFU::report_progress(int percentage) {
    OnProgress(makeFWUEventArgs(percentage, FWUInfo::Writing, DFU_PHASE_WRITING));
}

void CsrHidDFU::report_success() {
    OnProgress(HandlerReports::completed(L"Firmware update succeeded.", m_productName, m_fileName));
}

void CsrHidDFU::report_error(const wchar_t* text) {
    OnProgress(HandlerReports::failed(text, L"CSR HID firmware update failed: "));
}
