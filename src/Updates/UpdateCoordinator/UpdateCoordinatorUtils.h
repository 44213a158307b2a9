#pragma once

#include "Api/Updates/UpdateTypes.h"
#include "Updates/UpdateCoordinator/Rules.h"

#include <string>
#include <tuple>
#include <vector>

/// What the jobs do with a downloaded archive. Nothing here keeps state or leaves a temporary folder behind.
/// `RulesT` is the `Rules::RulesFile` of `Rules::FWComponent` or of `Rules::Component`.
namespace UpdateCoordinatorUtils {

/// Returns the text of the archive's rules file, or an empty text when it has none or that is damaged.
std::string read_rules_text(const std::string& archive);

/// Returns whether the rules could be read, a record that is empty or tells the failure, and the rules as far
/// as they were read.
template <typename RulesT>
std::tuple<bool, UpdateExecutionInfo, RulesT> ParseRules(const std::string& archive);

/// Whether every file of the rules is an entry of the archive. Whole names are compared, without regard to
/// letter case.
template <typename RulesT>
bool has_component_files(const RulesT& rules, const std::string& archive);

/// Makes `target` a copy of `source`, and its folder if need be. On failure the old target may be gone.
bool replace_dll_file(const std::string& target, const std::string& source);

enum FileServicesResult { UNZIP_FAILED = 0, REPLACE_FAILED = 1, REPLACE_SUCCEEDED = 2 };

/// Replaces the named files in `destination` by the archive's entries, all or none. A file that cannot be put
/// back after a failure stays as "<name>.backup".
FileServicesResult unzip_replace_transact(const std::vector<std::string>& names, const std::string& archive,
                                          const std::string& destination);

/// Reads the hexadecimal number at the start of the text. Returns 0 without one, and the nearest limit for
/// one that is too large.
int32_t hexstr_to_int(const std::string& text);

} // namespace UpdateCoordinatorUtils
