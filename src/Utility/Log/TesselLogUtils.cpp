#include "Utility/Log/TesselLogUtils.h"

#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Utility/Files/ArchiveUtils.h"
#include "Utility/Installation/PathUtils.h"
#include "Utility/Log/USBToplogyUtils.h"

#include <boost/regex.hpp>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <optional>
#include <vector>

namespace Corvex {
namespace {

namespace fs = std::filesystem;

constexpr char kSystemInformation[] = "FullSystemInfo.txt";
constexpr char kTopology[] = "UsbTopology.txt";

/// The logs of the short archive.
constexpr const char* kCurrentLogs[] = {"Tessel.log", "CVXCloudConnector.log", "DeviceManager.log",
                                        "DFUManager.log", "SessionManager.log"};

/// Regular expressions for the names of the files in the full archive.
constexpr const char* kAllLogs[] = {
    R"(Tessel.log.*)",          R"(Tessel.xml.*)",
    R"(CorvexDFU.log.*)",       R"(Corvex_.*\.log)",
    R"(crashdump.dmp)",         R"(UsbTopology.txt)",
    R"(FullSystemInfo.txt)",    R"(CVXCloudConnector*.log.*)",
    R"(DeviceManager*.log.*)",  R"(DFUManager*.log.*)",
    R"(SessionManager*.log.*)", R"(fwuapi\.log)",
    R"(Vigilo.log.*)",
};

fs::path logFolder() {
    std::string userData;
    PathUtils::getUserAppDataDirectory(userData);
    return userData + "/Corvex/Logs";
}

bool isLog(const std::string& name) {
    return std::ranges::any_of(
        kAllLogs, [&](const char* pattern) { return boost::regex_match(name, boost::regex(pattern)); });
}

/// Returns nothing when the folder cannot be listed.
std::optional<std::vector<std::string>> allLogsIn(const fs::path& folder) {
    std::vector<std::string> files;
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        std::error_code unreadable; // such an entry is no regular file
        if (entry->is_regular_file(unreadable) && isLog(entry->path().filename()))
            files.push_back(entry->path());
    }
    if (!error) return files;
    LOG_ERROR("The log folder cannot be read: %s", error.message().c_str());
    return {};
}

std::vector<std::string> currentLogsIn(const fs::path& folder) {
    std::vector<std::string> files{folder / kSystemInformation};
    for (const char* log : kCurrentLogs)
        files.push_back(folder / log);
    return files;
}

} // namespace

void TesselLogUtils::createLogArchive(const std::wstring& archive, const std::wstring& systemInformation,
                                      bool full) {
    FUNCLOG;
    const fs::path folder = logFolder();
    const std::string archivePath = utf8(archive);
    std::error_code ignored;
    fs::remove(archivePath, ignored);
    fs::remove(folder / kSystemInformation, ignored);
    if (full) {
        std::ofstream topology(folder / kTopology);
        USBToplogyUtils::writeUSBTopologyToFile(topology);
    }
    std::ofstream(folder / kSystemInformation) << utf8(systemInformation);

    const auto files = full ? allLogsIn(folder) : currentLogsIn(folder);
    if (files) ArchiveUtils::zipFiles(*files, archivePath);
}

} // namespace Corvex
