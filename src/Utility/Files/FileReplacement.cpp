#include "Utility/Files/FileReplacement.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <utility>

namespace Corvex {
namespace {

constexpr mode_t kAllRights = S_IRWXU | S_IRWXG | S_IRWXO;

std::filesystem::path withEnding(std::filesystem::path file, const char* ending) {
    return file += ending;
}

mode_t rightsOf(const std::filesystem::path& file) {
    struct stat status {};
    return stat(file.c_str(), &status) == 0 ? status.st_mode & kAllRights
                                            : S_IRUSR | S_IWUSR | S_IRGRP | S_IROTH;
}

/// A service that runs as root must not take a file away from its user; nobody else can give files away.
void keepOwner(int newFile, const std::filesystem::path& file) {
    struct stat status {};
    if (geteuid() == 0 && lstat(file.c_str(), &status) == 0)
        (void)!fchown(newFile, status.st_uid, status.st_gid);
}

} // namespace

FileReplacement::FileReplacement(std::filesystem::path file)
    : m_file(std::move(file)), m_newFile(withEnding(m_file, ".new")) {
    m_folder = open(m_file.parent_path().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (m_folder < 0) return;
    // Some network file systems cannot lock a folder; the replacement itself works there too.
    while (flock(m_folder, LOCK_EX) != 0 && errno == EINTR) {
    }
    m_new = open(m_newFile.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW | O_CLOEXEC, S_IRUSR | S_IWUSR);
}

FileReplacement::~FileReplacement() {
    if (isOpen()) {
        close(m_new);
        unlink(m_newFile.c_str());
    }
    if (m_folder >= 0) close(m_folder);
}

bool FileReplacement::commit(const std::string& content, std::optional<mode_t> rights) {
    keepOwner(m_new, m_file);
    if (!write(content, rights.value_or(rightsOf(m_file)))) return false;
    if (rename(m_newFile.c_str(), m_file.c_str()) != 0) return false;
    close(std::exchange(m_new, -1));
    fsync(m_folder); // a power cut may bring back the old file, but no broken one
    return true;
}

bool FileReplacement::write(const std::string& content, mode_t rights) const {
    if (fchmod(m_new, rights) != 0) return false;
    for (size_t done = 0; done < content.size();) {
        const ssize_t count = ::write(m_new, content.data() + done, content.size() - done);
        if (count > 0)
            done += static_cast<size_t>(count);
        else if (errno != EINTR)
            return false;
    }
    return fsync(m_new) == 0;
}

} // namespace Corvex
