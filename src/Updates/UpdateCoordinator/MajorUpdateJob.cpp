#include "Updates/UpdateCoordinator/MajorUpdateJob.h"

#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Utility/Computer/SystemInfo.h"
#include "Utility/Files/ArchiveUtils.h"
#include "Utility/Files/FileReplacement.h"
#include "Utility/Files/StoredFile.h"
#include "Utility/Installation/PathUtils.h"

#include <strings.h>

#include <array>
#include <filesystem>
#include <fstream>
#include <functional>
#include <memory>
#include <optional>
#include <sstream>
#include <string>
#include <system_error>
#include <vector>

namespace fs = std::filesystem;
using Corvex::PathUtils;

namespace {

constexpr unsigned kBootstrapperAttempts = 30;
constexpr const char* kInstallerKinds[] = {"msi", "exe", "dmg"};
/// Is written in place of an unknown version, so that the update id stays the file's second word.
constexpr char kUnknownVersion[] = "0";

/// Returns an empty text when the version cannot be read.
std::string runningVersion() {
    std::string version;
    Corvex::SystemInfo::getTesselVersion(version, "");
    return version;
}

/// The parts of "major.minor.patch.build" that tell which version is newer; the patch is not among them.
std::optional<std::array<int32_t, 3>> comparedParts(const std::string& version) {
    std::vector<int32_t> parts;
    std::istringstream text(version);
    for (std::string part; std::getline(text, part, '.');)
        parts.push_back(ConvertTo<int32_t>::From(part, base::dec));
    if (parts.size() != 4) return {};
    return std::array{parts[0], parts[1], parts[3]};
}

fs::path currentVersionFile() {
    return utf8(PathUtils::getCurrentVersionFilepath());
}

bool doUpdate(const UpdateServiceServices& services, const std::string& installer,
              const std::string& sha512) {
    std::future<int> started = services.StartUpdate(installer, sha512);
    LOG_INFO("Waiting for Tessel close event or for the bootstrapper process to finish...");
    if (const int result = started.get(); result != 0) {
        LOG_INFO("Process terminated with exit code: %d", result);
        return false;
    }
    LOG_INFO("Update done.");
    return true;
}

/// Returns the name of the only file that the rules name, or nothing when they name several or it is no
/// installer.
std::optional<std::string> installerOf(const std::vector<Rules::Component>& components) {
    if (components.size() != 1 || components[0].files.size() != 1) return {};
    const auto& [kind, name] = components[0].files[0];
    for (const char* known : kInstallerKinds)
        if (strcasecmp(kind.c_str(), known) == 0) return name;
    return {};
}

} // namespace

bool SWVersionAcceptable(const std::string& version) {
    const auto offered = comparedParts(version);
    const auto running = comparedParts(runningVersion());
    return offered && running && *offered > *running;
}

AdvertiseSilentJobPrereq::AdvertiseSilentJobPrereq(UpdateServiceServices::SrvUpdateType type)
    : runUpdate(std::bind_front(doUpdate, UpdateServiceServices(type, kBootstrapperAttempts))) {}

MajorUpdateJob::MajorUpdateJob(UpdateID id, const IUpdateHandler::SWUpdate& update,
                               const AdvertiseSilentJobPrereq& prerequisite,
                               std::vector<std::wstring> processNames)
    : UpdateJob(id, update.kind == IUpdateHandler::SWUpdate::kDesktopSoftware ? 1 : 0, update.url,
                update.notesUrl, utSoftware, update.notificationInterval, update.allowDecline,
                update.displayNote),
      CommonJobExecution(static_cast<UpdateJob&>(*this)), m_update(id, update), m_prerequisite(prerequisite),
      m_processNames(std::move(processNames)) {
    packageSize = update.size;
    m_update.url = url;
    m_update.currentVersion = runningVersion();
}

int MajorUpdateJob::execute(const std::string& archivePath, Progress progress) {
    FUNCLOG;
    const auto fail = [&](UpdFailReason reason) {
        report(progress, UpdateExecutionInfo::failure(reason));
        return -1;
    };
    ExecResult archive = CommonJobExecution::execute(archivePath, m_prerequisite, progress);
    if (archive.result != 0) return archive.result;
    if (m_update.deployMode == IUpdateHandler::dmSilent) m_prerequisite.activeProcessList(m_processNames);
    m_update.newVersion.set(archive.rules.version);
    const std::optional<std::string> name = installerOf(archive.rules.components);
    if (!name) return fail(UpdFailReason::BadMetadata);

    report(progress, {UpdateState::Executing, 50});
    std::string folder;
    std::string installer;
    if (!PathUtils::getUniqueTemporaryFolder(folder) ||
        !Corvex::ArchiveUtils::getUnzippedFile(*name, archivePath, folder, installer, "") ||
        !writeCurrentVersion())
        return fail(UpdFailReason::FileSystem);
    hasWritten = true;
    if (!m_prerequisite.runUpdate(installer, archive.digests[*name])) return fail(UpdFailReason::None);
    report(progress, {UpdateState::Executing, 90});
    return 0;
}

bool MajorUpdateJob::writeCurrentVersion() const {
    const fs::path path = currentVersionFile();
    std::error_code ignored;
    fs::create_directories(path.parent_path(), ignored);
    const std::string version = m_update.currentVersion.empty() ? kUnknownVersion : m_update.currentVersion;
    Corvex::FileReplacement file(path);
    if (file.isOpen() && file.commit(version + "\n" + m_update.updateId)) return true;
    const std::string reason = std::generic_category().message(errno);
    LOG_ERROR("file open at path " + path.string() + " failed, error: " + reason);
    return false;
}

std::shared_ptr<SWcheckJob> SWcheckJob::fromCurrentVersionFile() {
    const fs::path path = currentVersionFile();
    const std::optional<std::string> text = Corvex::readStoredFile(path);
    if (!text) return nullptr;
    std::string version;
    std::string id;
    std::istringstream(*text) >> version >> id;
    std::remove(path.c_str());

    std::string emptyFile;
    if (!PathUtils::getTemporaryFile(emptyFile) || !std::ofstream(emptyFile)) return nullptr;
    return std::make_shared<SWcheckJob>(id.c_str(), emptyFile.c_str(), version);
}

SWcheckJob::SWcheckJob(UpdateID id, const char* emptyFile, std::string previousVersion)
    : UpdateJob(id, 0, emptyFile, nullptr, utSoftware, 0, false, nullptr),
      m_previousVersion(std::move(previousVersion)) {}

SWcheckJob::~SWcheckJob() {
    std::remove(url.c_str());
}

int SWcheckJob::execute(const std::string&, Progress progress) {
    FUNCLOG;
    const std::string version = runningVersion();
    report(progress, {UpdateState::Executing, 50});
    if (version.empty() || version == m_previousVersion) {
        LOG_INFO("Major update failed. Same version is still on the system.");
        report(progress, {UpdateState::Failed, 50});
        return -1;
    }
    report(progress, {UpdateState::Done, 100});
    LOG_INFO("Major update succeeded.");
    return 0;
}
