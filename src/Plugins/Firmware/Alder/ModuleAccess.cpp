#include "Plugins/Firmware/Alder/ModuleAccess.h"

#include "Api/Devices/HidAccessForModules.h"
#include "Api/Devices/Usages.h"
#include "Base/Trace.h"
#include "Protocols/UsbDfu/PrivilegedScriptRunner.h"
#include "Utility/Installation/PathUtils.h"

#include <chrono>
#include <memory>
#include <string>
#include <vector>

using namespace std::chrono_literals;

namespace {

constexpr int kConnectAttempts = 30;
constexpr size_t kMostHidDevices = 8;
constexpr uint16_t kSecondGenerationSwitch = 0x98;

void doInstallKext(xj::DriverShield& shield) {
    if (!shield.isDriverInstalled()) LOG_DEBUG("Not installed");
    LOG_DEBUG("ShouldInstall: 1");
    shield.disconnect();
    LOG_DEBUG("Authorise kext installer");
    xj::PrivilegedScriptRunner runner("com_veltrix_dfu_installer.sh");
    if (!runner.authorise()) {
        LOG_ERROR("Kext installer is not authorised");
        return;
    }
    if (std::string folder; Corvex::PathUtils::getUniqueTemporaryFolder(folder))
        runner.setRedirect((folder + "/dfu_install_stdout.txt").c_str(),
                           (folder + "/dfu_install_stderr.txt").c_str());
    if (runner.startScript({"install", "#$APPLICATION_PATH", "#$RESOURCE_PATH", "#$=USER", "#$=HOME"}))
        runner.wait();
}

/// Sends 1 in the usage's output report or, without one, in its feature report.
bool setUsage(HIDAL_Device* device, uint16_t page, uint16_t usage) {
    const std::shared_ptr<HIDAL_Parser> parser = hidal_get_parser(device);
    DeviceCaps caps;
    if (hidal_get_device_capabilities(parser.get(), &caps) != 0) return false;
    for (const ReportType type : {ReportTypeOutput, ReportTypeFeature}) {
        const bool isOutput = type == ReportTypeOutput;
        const uint16_t length = isOutput ? caps.OutputReportByteLength : caps.FeatureReportByteLength;
        std::vector<uint8_t> report(length);
        if (length != 0 && hidal_set_value(parser.get(), type, page, usage, 1, report.data(), length) == 0)
            return (isOutput ? hidal_write_output : hidal_write_feature)(device, report.data(), length) == 0;
    }
    return false;
}

bool toggleHidSwitch(const xj::DfuEngine::DeviceInfo& module, uint16_t page, uint16_t usage) {
    std::vector<std::wstring> paths = hidal_get_all_paths();
    std::erase_if(paths, [&](const std::wstring& path) {
        return hidal_private_get_location_id(path) != module.locationId ||
               idsInPath(path) != HID_VIDPID{module.vendorId, module.productId};
    });
    if (paths.size() > kMostHidDevices) return false;
    bool isSet = false;
    for (const std::wstring& path : paths) {
        const std::unique_ptr<HIDAL_Device, decltype(&hidal_close)> device(hidal_open(path.c_str()),
                                                                           hidal_close);
        if (!device || !setUsage(device.get(), page, usage)) continue;
        isSet = true;
        Platform::sleepFor(2s);
    }
    return isSet;
}

} // namespace

void install_kext(xj::DriverShield& shield) {
    const bool isNeeded = !shield.isDriverCompatible();
    LOG_DEBUG(isNeeded ? "Install is needed" : "Install isn't needed");
    if (isNeeded) doInstallKext(shield);
    for (int left = kConnectAttempts; left > 0 && !shield.connect(); --left) {
        Platform::sleepFor(1s);
        LOG_DEBUG("Retry: %d", left - 1);
    }
    if (shield.open())
        LOG_DEBUG("Driver shield open successfully");
    else
        LOG_ERROR("Driver shield open failed");
}

void requestHciMode(const xj::DfuEngine::DeviceInfo& module) {
    if (toggleHidSwitch(module, kSecondGenerationPage, kSecondGenerationSwitch))
        LOG_DEBUG("Version 2 HID switch ok");
    else if (toggleHidSwitch(module, kVendorPage, VendorUsage::kBTDFUSupported))
        LOG_DEBUG("Version 1 HID switch ok");
    else
        LOG_WARN("Warning: HID switch error for device vid: %d pid: %d locationId: %u", module.vendorId,
                 module.productId, module.locationId);
}
