#pragma once

#include <map>
#include <string>
#include <vector>

namespace Corvex {

/// Entries of an update archive. The check file has the form that `sha512sum` writes.
constexpr char kRulesFileName[] = "rules.json";
constexpr char kCheckFileName[] = "signature.sha512";

/// SHA-512 digests in lower-case hexadecimal, by the name of their entry.
using ArchiveDigests = std::map<std::string, std::string>;

/// Compares without regard to letter case, because the rules may name an entry in any case.
bool isSameEntryName(const std::string& one, const std::string& other);

bool HasCheckFile(const std::string& archive);

/// Returns whether the archive has a check file, every digest in that file matches its entry, and the file
/// lists the rules file and all of `namedFiles`, in any letter case. This detects damage; it does not prove
/// who made the archive. Logs what is wrong. `digests` may be null, and is written only on success.
bool VerifyArchive(const std::string& archive, const std::vector<std::string>& namedFiles = {},
                   ArchiveDigests* digests = nullptr);

} // namespace Corvex
