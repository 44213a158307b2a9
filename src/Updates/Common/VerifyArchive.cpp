#include "Updates/Common/VerifyArchive.h"

#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Utility/Files/ArchiveUtils.h"
#include "Utility/Files/Unzipper.h"

#include <algorithm>
#include <functional>
#include <memory>
#include <openssl/evp.h>
#include <openssl/sha.h>
#include <optional>
#include <set>
#include <sstream>
#include <stdexcept>
#include <strings.h>

namespace Corvex {
namespace {

constexpr size_t kDigestDigits = 2 * SHA512_DIGEST_LENGTH;
constexpr size_t kLargestCheckFile = 1 << 20;

void refuse(const std::string& why) {
    throw std::runtime_error(why);
}

template <typename Visit>
void forEachFile(const std::string& archive, Visit visit) {
    Unzipper unzipper(archive);
    for (bool hasEntry = unzipper.first(); hasEntry; hasEntry = unzipper.next()) {
        const std::optional<Unzipper::Entry> entry = unzipper.entry();
        if (!entry) refuse("its directory is damaged");
        if (!entry->isFolder()) visit(unzipper, *entry);
    }
}

std::string readCheckFile(const std::string& archive) {
    std::string text;
    const auto append = [&](const char* data, size_t length) {
        return text.append(data, length).size() <= kLargestCheckFile;
    };
    forEachFile(archive, [&](Unzipper& unzipper, const Unzipper::Entry& entry) {
        if (entry.name == kCheckFileName && !unzipper.read(entry, "", append))
            refuse("its check file cannot be read");
    });
    if (text.empty()) refuse("it has no check file");
    return text;
}

/// A line is the digest, a blank, a blank or "*", and the name.
ArchiveDigests parseCheckFile(const std::string& text) {
    ArchiveDigests digests;
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);) {
        if (line.ends_with('\r')) line.pop_back();
        if (line.empty()) continue;
        const std::string separator = line.substr(std::min(line.size(), kDigestDigits), 2);
        if (separator != "  " && separator != " *") refuse("a line of its check file is malformed");
        std::string digest = line.substr(0, kDigestDigits);
        std::ranges::transform(digest, digest.begin(), [](unsigned char digit) { return tolower(digit); });
        std::string name = line.substr(kDigestDigits + separator.size());
        if (name.starts_with("./")) name.erase(0, 2);
        if (digests.try_emplace(name, digest).first->second != digest) refuse(name + " has two digests");
    }
    return digests;
}

/// Returns an empty text when the entry is damaged. The entry is hashed as it is read, because an installer
/// is too large to be held in memory.
std::string digestOf(Unzipper& unzipper, const Unzipper::Entry& entry) {
    const std::unique_ptr<EVP_MD_CTX, void (*)(EVP_MD_CTX*)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    const auto add = [&](const char* data, size_t length) {
        return EVP_DigestUpdate(context.get(), data, length) == 1;
    };
    unsigned char digest[SHA512_DIGEST_LENGTH];
    const bool isRead = context && EVP_DigestInit_ex(context.get(), EVP_sha512(), nullptr) == 1 &&
                        unzipper.read(entry, "", add) &&
                        EVP_DigestFinal_ex(context.get(), digest, nullptr) == 1;
    return isRead ? bcdtostr(digest, kDigestDigits) : std::string();
}

ArchiveDigests verify(const std::string& archive, std::vector<std::string> needed) {
    const ArchiveDigests digests = parseCheckFile(readCheckFile(archive));
    needed.emplace_back(kRulesFileName);
    std::set<std::string> checked;
    forEachFile(archive, [&](Unzipper& unzipper, const Unzipper::Entry& entry) {
        const auto namesIt = [&](const std::string& name) { return isSameEntryName(name, entry.name); };
        if (const auto listed = digests.find(entry.name); listed != digests.end()) {
            if (digestOf(unzipper, entry) != listed->second) refuse(entry.name + " does not fit its digest");
            checked.insert(entry.name);
        } else if (std::ranges::any_of(needed, namesIt)) {
            refuse(entry.name + " has no digest");
        }
    });
    for (const auto& [name, digest] : digests)
        if (!checked.contains(name)) refuse(name + " is missing");
    for (const std::string& name : needed)
        if (std::ranges::none_of(checked, std::bind_front(isSameEntryName, name)))
            refuse(name + " is missing");
    return digests;
}

} // namespace

bool isSameEntryName(const std::string& one, const std::string& other) {
    return one.size() == other.size() && strcasecmp(one.c_str(), other.c_str()) == 0;
}

bool HasCheckFile(const std::string& archive) {
    std::vector<std::string> names;
    return ArchiveUtils::getFilesInArchive(names, archive) && std::ranges::count(names, kCheckFileName) != 0;
}

bool VerifyArchive(const std::string& archive, const std::vector<std::string>& namedFiles,
                   ArchiveDigests* digests) {
    FUNCLOG;
    try {
        ArchiveDigests verified = verify(archive, namedFiles);
        if (digests) *digests = std::move(verified);
        return true;
    } catch (const std::runtime_error& error) {
        LOG_ERROR("The archive %s is refused: %s", archive.c_str(), error.what());
        return false;
    }
}

} // namespace Corvex
