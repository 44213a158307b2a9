#pragma once

#include "Updates/Common/VerifyArchive.h"
#include "Updates/UpdateCoordinator/JobPrereqs.h"
#include "Updates/UpdateCoordinator/Rules.h"

#include <string>

struct FWUpdateJobTag {
    using Component = Rules::FWComponent;
    static constexpr char kPackageType[] = "firmware";
    static constexpr bool kNeedsCheckFile = false; ///< a check file that is present must still match
};

struct MajorUpdateJobTag {
    using Component = Rules::Component;
    static constexpr char kPackageType[] = "software";
    static constexpr bool kNeedsCheckFile = true;
};

/// The check with which every job begins that installs an archive.
template <typename Tag>
class CommonJobExecution {
public:
    /// On a failure `result` is -1 and the other members are empty.
    struct ExecResult {
        int result = -1;                                 ///< 0 for a sound archive
        Rules::RulesFile<typename Tag::Component> rules; ///< with the components in their order
        Corvex::ArchiveDigests digests;                  ///< of the check file, if there is one
    };

    explicit CommonJobExecution(UpdateJob& job) : m_job(job) {}

    /// Checks the rules file, its package type, the files that it names, and the check file. Reports the
    /// state `Executing` for the job, and at the end either `Executing` again or the failure.
    ExecResult execute(const std::string& archivePath, const ValidPrereq& prerequisite,
                       const UpdateJob::Progress& progress);

private:
    UpdateJob& m_job;
};
