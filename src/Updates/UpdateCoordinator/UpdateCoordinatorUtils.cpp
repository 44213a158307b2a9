#include "Updates/UpdateCoordinator/UpdateCoordinatorUtils.h"

#include "Base/Trace.h"
#include "Updates/Common/VerifyArchive.h"
#include "Utility/Files/ArchiveUtils.h"
#include "Utility/Files/Unzipper.h"
#include "Utility/Installation/PathUtils.h"

#include <algorithm>
#include <filesystem>
#include <string>
#include <vector>

namespace fs = std::filesystem;
using Corvex::ArchiveUtils;

namespace UpdateCoordinatorUtils {
namespace {

/// A temporary folder that is removed when this object is destroyed.
class Extraction {
public:
    Extraction() {
        if (!Corvex::PathUtils::getUniqueTemporaryFolder(m_folder)) m_folder.clear();
    }
    ~Extraction() {
        if (std::error_code ignored; hasFolder()) fs::remove_all(m_folder, ignored);
    }
    Extraction(const Extraction&) = delete;
    Extraction& operator=(const Extraction&) = delete;

    bool hasFolder() const { return !m_folder.empty(); }
    bool extract(const std::string& name, const std::string& archive, std::string& path) const {
        return hasFolder() && ArchiveUtils::getUnzippedFile(name, archive, m_folder, path, "");
    }

private:
    std::string m_folder;
};

struct Replacement {
    std::string target;
    bool hasBackup;

    std::string backup() const { return target + ".backup"; }
};

void finish(const Replacement& replacement, bool rollBack) {
    std::error_code ignored;
    if (!replacement.hasBackup) {
        if (rollBack) fs::remove(replacement.target, ignored);
    } else if (!rollBack || replace_dll_file(replacement.target, replacement.backup())) {
        fs::remove(replacement.backup(), ignored);
    }
}

} // namespace

std::string read_rules_text(const std::string& archive) {
    return Corvex::readEntry(archive, Corvex::kRulesFileName).value_or("");
}

template <typename RulesT>
std::tuple<bool, UpdateExecutionInfo, RulesT> ParseRules(const std::string& archive) {
    FUNCLOG;
    RulesT rules;
    const bool isRead = rules.Parse(read_rules_text(archive));
    return {isRead, isRead ? UpdateExecutionInfo() : UpdateExecutionInfo::failure(UpdFailReason::BadMetadata),
            std::move(rules)};
}

template <typename RulesT>
bool has_component_files(const RulesT& rules, const std::string& archive) {
    FUNCLOG;
    std::vector<std::string> entries;
    return ArchiveUtils::getFilesInArchive(entries, archive) &&
           std::ranges::all_of(rules.fileNames(), [&](const std::string& needed) {
               return std::ranges::any_of(
                   entries, [&](const std::string& entry) { return Corvex::isSameEntryName(entry, needed); });
           });
}

using FirmwareRules = Rules::RulesFile<Rules::FWComponent>;
using PlainRules = Rules::RulesFile<Rules::Component>;
template std::tuple<bool, UpdateExecutionInfo, FirmwareRules> ParseRules<FirmwareRules>(const std::string&);
template std::tuple<bool, UpdateExecutionInfo, PlainRules> ParseRules<PlainRules>(const std::string&);
template bool has_component_files(const FirmwareRules&, const std::string&);
template bool has_component_files(const PlainRules&, const std::string&);

bool replace_dll_file(const std::string& target, const std::string& source) {
    FUNCLOG;
    std::error_code error;
    if (const fs::path folder = fs::path(target).parent_path(); !folder.empty())
        fs::create_directories(folder, error);
    if (!error) fs::remove(target, error);
    if (!error) fs::copy_file(source, target, fs::copy_options::overwrite_existing, error);
    LOG_INFO("Dll replace %s", error ? "failed" : "succeeded");
    return !error;
}

FileServicesResult unzip_replace_transact(const std::vector<std::string>& names, const std::string& archive,
                                          const std::string& destination) {
    FUNCLOG;
    const Extraction extraction;
    if (!extraction.hasFolder()) return UNZIP_FAILED;
    FileServicesResult result = REPLACE_SUCCEEDED;
    std::vector<Replacement> journal;
    for (const std::string& name : names) {
        std::string extracted;
        if (!extraction.extract(name, archive, extracted)) {
            result = UNZIP_FAILED;
            break;
        }
        const std::string target = destination + "/" + name;
        // A second backup of the same file would overwrite the old content.
        if (std::ranges::count(journal, target, &Replacement::target) != 0) continue;
        std::error_code ignored;
        const Replacement replacement{target, fs::exists(target, ignored)};
        if (replacement.hasBackup && !replace_dll_file(replacement.backup(), target)) {
            result = REPLACE_FAILED;
            break;
        }
        journal.push_back(replacement);
        if (!replace_dll_file(target, extracted)) result = REPLACE_FAILED;
    }
    for (const Replacement& replacement : journal)
        finish(replacement, result != REPLACE_SUCCEEDED);
    return result;
}

int32_t hexstr_to_int(const std::string& text) {
    int32_t number = 0;
    std::istringstream(text) >> std::hex >> number;
    return number;
}

} // namespace UpdateCoordinatorUtils
