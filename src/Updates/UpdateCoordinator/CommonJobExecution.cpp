#include "Updates/UpdateCoordinator/CommonJobExecution.h"

#include "Base/Trace.h"
#include "Updates/UpdateCoordinator/UpdateCoordinatorUtils.h"

#include <algorithm>
#include <string>
#include <strings.h>

template <typename Tag>
typename CommonJobExecution<Tag>::ExecResult
CommonJobExecution<Tag>::execute(const std::string& archivePath, const ValidPrereq& prerequisite,
                                 const UpdateJob::Progress& progress) {
    FUNCLOG;
    using RulesFile = Rules::RulesFile<typename Tag::Component>;
    const auto reject = [&](const UpdateExecutionInfo& record) {
        m_job.report(progress, record);
        return ExecResult();
    };
    const UpdateExecutionInfo badMetadata = UpdateExecutionInfo::failure(UpdFailReason::BadMetadata);

    m_job.report(progress, {UpdateState::Executing});
    if (!prerequisite) return reject(badMetadata);
    auto [isRead, failure, rules] = UpdateCoordinatorUtils::ParseRules<RulesFile>(archivePath);
    if (!isRead) return reject(failure);
    if (strcasecmp(rules.type.c_str(), Tag::kPackageType) != 0) return reject(badMetadata);
    std::ranges::stable_sort(rules.components, {}, &Rules::Component::order);
    if (!UpdateCoordinatorUtils::has_component_files(rules, archivePath)) return reject(badMetadata);

    Corvex::ArchiveDigests digests;
    const bool isChecked = Tag::kNeedsCheckFile || Corvex::HasCheckFile(archivePath);
    if (isChecked && !Corvex::VerifyArchive(archivePath, rules.fileNames(), &digests))
        return reject(badMetadata);
    m_job.report(progress, {UpdateState::Executing});
    return {0, std::move(rules), std::move(digests)};
}

template class CommonJobExecution<FWUpdateJobTag>;
template class CommonJobExecution<MajorUpdateJobTag>;
