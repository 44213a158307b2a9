#include "Updates/UpdateCoordinator/UpdateServiceServices.h"

#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Portico/Clock.h"
#include "Utility/Computer/SystemInfo.h"
#include "Utility/Installation/InstallerLaunch.h"
#include "Utility/Installation/PathUtils.h"

#include <algorithm>
#include <chrono>
#include <fstream>
#include <string>
#include <thread>

namespace SystemUtils = Corvex::SystemUtils;
using namespace std::chrono_literals;

namespace {

constexpr char kRequestFile[] = "MajorUpgrade.config";
constexpr char kPidFile[] = "BSPID";

/// Returns an empty path without a common data folder.
std::string markerPath(const char* name) {
    std::string folder;
    return Corvex::PathUtils::getCommonAppDataDirectory(folder) == 0 ? folder + "/Corvex/" + name : "";
}

const char* wordOf(UpdateServiceServices::SrvUpdateType type) {
    using enum UpdateServiceServices::SrvUpdateType;
    if (type == Silent) return "silent";
    return type == Advertise ? "advertise" : "";
}

} // namespace

std::future<int> UpdateServiceServices::StartUpdate(const std::string& installer,
                                                    const std::string& sha512) const {
    FUNCLOG;
    return std::async(
        std::launch::async, [installer, sha512, interactive = m_type == SrvUpdateType::Advertise] {
            return SystemUtils::startInstallAndExitWithDMG(installer, interactive, sha512) == 0 ? 0 : -1;
        });
}

std::pair<bool, UpdateServiceServices::Handle>
UpdateServiceServices::updateServiceExecute(const std::string& installer,
                                            std::reference_wrapper<int> exitCode) const {
    FUNCLOG;
    std::remove(markerPath(kPidFile).c_str());
    if (m_type == SrvUpdateType::Silent) LOG_INFO("Silent update...");
    if (m_type == SrvUpdateType::Advertise) LOG_INFO("Advertise update...");
    Handle handle;
    if (informTesselUpdateService(installer)) {
        for (unsigned attempt = 0; !handle && attempt < std::max(m_attempts, 1u); ++attempt) {
            handle = getWaitableHandle(getProcessFromPIDFile(), exitCode);
            if (!handle && m_attempts > 0) Platform::sleepFor(1s);
        }
    }
    LOG_INFO("Process is returned from PID: %s", handle ? "true" : "false");
    return {handle != nullptr, handle};
}

bool UpdateServiceServices::informTesselUpdateService(const std::string& installer) const {
    FUNCLOG;
    std::wstring user;
    if (!Corvex::SystemInfo::getCurrentUserId(user)) return false;
    std::ofstream file(markerPath(kRequestFile));
    if (!file) return false;
    const std::string content = utf8(user) + "|" + wordOf(m_type) + "|" + installer;
    LOG_INFO("Marker file content: " + content);
    file << content;
    return true;
}

UpdateServiceServices::Process UpdateServiceServices::getProcessFromPIDFile() {
    FUNCLOG;
    std::ifstream file(markerPath(kPidFile));
    if (!file) {
        LOG_INFO("Marker file opening failed.");
        return nullptr;
    }
    uint32_t pid = 0;
    if (!(file >> pid) || pid == 0) {
        LOG_INFO("Error: Pid equals zero.");
        return nullptr;
    }
    LOG_INFO("Extracted pid: %u", pid);
    return SystemUtils::Owned<SystemUtils::Process>(SystemUtils::Process::OpenProcess(pid));
}

UpdateServiceServices::Handle UpdateServiceServices::getWaitableHandle(Process process,
                                                                       std::reference_wrapper<int> exitCode) {
    FUNCLOG;
    if (!process) return nullptr;
    std::thread watcher([process, exitCode] {
        while (process->IsRunning())
            Platform::sleepFor(100ms);
        exitCode.get() = process->GetExitCode();
    });
    return SystemUtils::Owned<SystemUtils::SystemObject>(
        SystemUtils::SystemObject::CreateFromStdThread(std::move(watcher)));
}
