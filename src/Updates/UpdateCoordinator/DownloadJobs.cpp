#include "Updates/UpdateCoordinator/DownloadJobs.h"

#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Firmware/Manager/DFURulesFile.h"
#include "Utility/Files/WorkFolder.h"

#include <algorithm>
#include <filesystem>
#include <string>

FWDownloadJob::FWDownloadJob(UpdateID id, const IUpdateHandler::FWDownload& download, const char* archiveUrl)
    : UpdateJob(id, download.pid, archiveUrl, nullptr, utDownloadAndDecodeForCSRDevices, 0, false, nullptr),
      m_deviceVersion(ConvertTo<std::string>::From(download.deviceVersion, base::hex)) {
    isUpdateValid = download.isUpdateValid;
}

int FWDownloadJob::execute(const std::string& archivePath, Progress) {
    FUNCLOG;
    using enum UpdFailReason;
    const Corvex::WorkFolder work;
    const std::string& folder = work.path;
    if (folder.empty())
        return fail(FileSystem, "DFU failed: Could not retrieve temporary path to unzip archive)");
    const std::string rulesPath = unpackRulesFile(archivePath, folder);
    if (rulesPath.empty())
        return fail(BadMetadata, "DFU failed: Could not retrieve rules.json file. Invalid archive?");
    DFURulesFile rules;
    if (!decodeRulesFile(archivePath, rulesPath, folder, rules) ||
        !unpackPstoreMaps(archivePath, folder, rules))
        return fail(BadMetadata, "DFU failed: parsing rules.json failed.");
    if (std::ranges::count(rules.pstoreMaps, m_deviceVersion, &pstoreEntry::version) == 0)
        return fail(BadMetadata, "PSTOREMAP failed: current version not found in pstoremap.");
    executionInfo.set({UpdateState::Done});
    return 0;
}

int FWDownloadJob::fail(UpdFailReason reason, const char* message) {
    LOG_ERROR("%s", message);
    executionInfo.set({UpdateState::Failed, executionInfo.get().progress, reason});
    return -1;
}

VerdantThemeDownloadJob::VerdantThemeDownloadJob(UpdateID id,
                                                 const IUpdateHandler::VerdantThemeDownload& download,
                                                 const char* themeUrl)
    : UpdateJob(id, 0, themeUrl, nullptr, utVerdantTheme, 0, false, nullptr),
      m_targetPath(download.targetPath) {
    isUpdateValid = false;
}

int VerdantThemeDownloadJob::execute(const std::string& themePath, Progress) {
    FUNCLOG;
    namespace fs = std::filesystem;
    // The soundscape may look for the theme meanwhile, and half a theme would pass for a whole one.
    const std::string unfinished = m_targetPath + ".new";
    std::error_code error;
    if (fs::exists(m_targetPath, error)) error = std::make_error_code(std::errc::file_exists);
    if (!error) fs::copy_file(themePath, unfinished, fs::copy_options::overwrite_existing, error);
    if (!error) fs::rename(unfinished, m_targetPath, error);
    if (error) {
        LOG_ERROR("Error copying file " + themePath + " to  " + m_targetPath + ": " + error.message());
        std::remove(unfinished.c_str());
    }
    std::remove(themePath.c_str());
    if (error) return -1;
    executionInfo.set({UpdateState::Done});
    return 0;
}
