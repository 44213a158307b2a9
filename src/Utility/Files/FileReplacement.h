#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <sys/types.h>

namespace Corvex {

/// Replaces a file at once: whoever reads it, also after a crash or a power cut, finds the old content or the
/// new one. Other replacements in the same folder wait, those of other processes too.
///
///     FileReplacement file(path);
///     if (!file.isOpen() || !file.commit(text)) … // `errno` tells why; the file is as it was
class FileReplacement {
public:
    /// `file` is an absolute path, whose folder must exist.
    explicit FileReplacement(std::filesystem::path file);
    ~FileReplacement(); ///< without a successful `commit` nothing has changed
    FileReplacement(const FileReplacement&) = delete;
    FileReplacement& operator=(const FileReplacement&) = delete;

    bool isOpen() const { return m_new >= 0; }
    /// Writes the content and replaces the file; call it only once. The file keeps its owner and gets the
    /// given access rights. Without `rights` it keeps its own, and a new file gets 0644.
    bool commit(const std::string& content, std::optional<mode_t> rights = {});

private:
    bool write(const std::string& content, mode_t rights) const;

    const std::filesystem::path m_file, m_newFile;
    int m_folder = -1;
    int m_new = -1;
};

} // namespace Corvex
