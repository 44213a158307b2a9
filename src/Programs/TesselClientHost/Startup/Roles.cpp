#include "Programs/TesselClientHost/Startup/Roles.h"

#include "Api/Configuration/IConfigurationManager.h"
#include "Api/Devices/DevicePath.h"
#include "Api/TesselRuntime.h"
#include "Api/Updates/EnterpriseConnector.h"
#include "Api/Updates/ISilentUpdater.h"
#include "Base/Trace.h"
#include "Platform/MessagePort.h"
#include "Platform/Processes.h"
#include "Portico/Clock.h"
#include "Programs/TesselClientHost/Startup/InstallerList.h"
#include "Programs/TesselClientHost/Startup/MacPostCrashReporter.h"
#include "Programs/TesselClientHost/Startup/UpdateShield.h"
#include "Utility/Installation/TesselFrameworkUtil.h"
#include "Utility/Log/Logger.h"
#include "Utility/Processes/MacGlobalMutex.h"

#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <string>

namespace ClientHost {
namespace {

constexpr std::chrono::seconds kLongestWaitForVirtualDevice{3};
constexpr std::chrono::milliseconds kVirtualDevicesDelay{500};
constexpr std::chrono::seconds kLongestWaitForReopening{1};

/// An unattended run looks for devices at once, and a virtual one can connect only when the bus listens. This
/// waits for the first one, and then a moment for the others.
void waitForVirtualDevices() {
    const Platform::TimePoint end = Platform::now() + kLongestWaitForVirtualDevice;
    while (hidal_get_all_paths().empty() && Platform::now() < end)
        Platform::sleepFor(std::chrono::milliseconds(20));
    Platform::sleepFor(kVirtualDevicesDelay);
}

std::string display() {
    for (const char* const name : {"WAYLAND_DISPLAY", "DISPLAY", "QT_QPA_PLATFORM"})
        if (const char* const value = std::getenv(name); value && *value) return value;
    return {};
}

bool hasDisplay() {
    return !display().empty();
}

int fail(const char* reason) {
    std::fprintf(stderr, "Corvex Atrium cannot start: %s\n", reason);
    return 1;
}

/// Another click on the program's icon starts another copy, which lets the running one show its window.
/// Returns false when there is none, or when it has no window.
bool reopenRunningCopy(const CommandLine& commandLine) {
    return !commandLine.isUnattended() && hasDisplay() &&
           Platform::MessagePort::send(reopenPort(), "show", kLongestWaitForReopening);
}

void refuseSecondCopy(const CommandLine& commandLine, const Desktop& desktop) {
    constexpr char kText[] = "Another instance of Corvex Atrium is already running";
    if (!commandLine.isUnattended() && hasDisplay()) return desktop.alert(commandLine, kText);
    std::fprintf(stderr, "%s\n", kText);
    InitLogger(nullptr, nullptr, nullptr, nullptr, true);
    LOG_ERROR(kText);
    StopLogger();
}

void updateAsScheduled(ISilentUpdater& updater, const CommandLine&) {
    updater.Init(nullptr);
    updater.Execute(nullptr);
    updater.Exit();
}

void runUnattendedUpdate(void (*update)(ISilentUpdater&, const CommandLine&),
                         const CommandLine& commandLine) {
    InitTesselUpdateModules();
    if (ISilentUpdater* updater = nullptr; getSilentUpdater(&updater) == 0) {
        if (std::getenv("TESSEL_HID_SOCKET")) waitForVirtualDevices();
        // Nobody announces updates in this role, so the whole run counts as one.
        UpdateShield shield(nullptr);
        shield.onFirmwareUpdateStarting();
        update(*updater, commandLine);
    }
    ShutDownTesselRuntime();
}

/// While it starts, the cloud connector sends "UpdatesStatus.json", if the stored sign-in is still valid.
bool sendUpdatesStatus() {
    if (!startFramework()) return false;
    IConfigurationManager* configuration = nullptr;
    EnterpriseConnector* connector = nullptr;
    if (getConfigManager(&configuration) == 0) configuration->Init();
    if (getEnterpriseConnector(&connector) == 0) connector->Init();
    LOG_DEBUG("Calling CloudConnector.Exit");
    if (connector) connector->Exit();
    if (configuration) configuration->Exit();
    ShutDownTesselRuntime();
    return true;
}

} // namespace

std::string reopenPort() {
    // Wayland's may be a path, and X's may end with the number of a screen.
    const std::string name = std::filesystem::path(display()).filename();
    return "desktop-window-" + name.substr(0, name.find('.', name.rfind(':')));
}

void updateFromArchive(ISilentUpdater& updater, const CommandLine& commandLine) {
    const std::string archive = commandLine.GetSwitchValue("archive");
    std::string log = commandLine.GetSwitchValue("logdfu");
    if (log.empty() && commandLine.HasSwitch("logdfu")) log = archive;
    // A file may have been named in place of its folder. The log tells of that, so it needs a folder.
    std::error_code ignored;
    if (std::filesystem::is_regular_file(log, ignored))
        log = std::filesystem::absolute(log, ignored).parent_path();
    updater.Init(log.c_str());
    updater.Execute(archive.c_str());
    updater.Exit();
}

bool startFramework() try {
    if (InitTesselRuntime() != 0) return false;
    InitTesselSupportModules();
    return true;
} catch (const std::exception& error) {
    LOG_ERROR("The framework cannot start: %s", error.what());
    return false;
}

int runRoles(const CommandLine& commandLine, const Desktop& desktop) {
    const std::filesystem::path program = Platform::programOfProcess(getpid());
    if (commandLine.HasSwitch("archive")) CloseOrKillRunningAtrium(program.filename());
    MacPostCrashReporter::setupPostCrashReporter(Corvex::TesselFrameworkUtil::instance().programName());
    std::unique_ptr<Corvex::MacGlobalMutex> guard;
    bool isOtherEnding = false;
    do {
        isOtherEnding = isRunningAtriumEnding(program.filename());
        if (!isOtherEnding && reopenRunningCopy(commandLine)) return 0;
        guard = Corvex::takeSingleInstanceGuard();
    } while (!guard && isOtherEnding); // This copy takes the place of one that is ending.
    if (!guard) {
        // A copy that was starting may have its window by now.
        if (!reopenRunningCopy(commandLine)) refuseSecondCopy(commandLine, desktop);
        return 0;
    }
    const sigset_t endSignals = Platform::blockEndSignals();
    applyInstallerList(program);

    const bool isInstallerEvent = commandLine.HasSwitch("installevent");
    isInstallerEvent ? SetMetricsRunningMode() : SetAtriumRunningMode();
    if (commandLine.HasSwitch("archive")) runUnattendedUpdate(updateFromArchive, commandLine);
    if (Platform::isAskedToEnd()) return 0;
    if (commandLine.HasSwitch("scheduled")) runUnattendedUpdate(updateAsScheduled, commandLine);
    if (Platform::isAskedToEnd() || commandLine.HasSwitch("exitonfinish")) return 0;

    if (!isInstallerEvent && !hasDisplay()) return fail("there is no display.");
    const bool hasRun = isInstallerEvent ? sendUpdatesStatus() : desktop.runSession(commandLine, endSignals);
    return hasRun ? 0 : fail("the log under ~/Library tells why.");
}

} // namespace ClientHost
