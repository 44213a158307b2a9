#pragma once

#include <string>
#include <vector>

namespace Corvex {

/// Zip archives, plain files and compressed texts. Paths are UTF-8. Nothing is kept between calls.
class ArchiveUtils {
public:
    /// Writes a flat archive: entries carry the file names only. Missing files, and files whose name is
    /// taken by an earlier one, are logged and left out. Always true; a caller who cares looks at the
    /// archive.
    static bool zipFiles(std::vector<std::string> files, std::string zipPath);

    /// Extracts every file into `destination` (an empty one stands for a new temporary folder) and appends
    /// the extracted paths. On the first failure: false, with an empty list; what was extracted before stays
    /// on disk.
    static bool unzipFilesFromArchive(const std::string& archive, std::vector<std::string>& extracted,
                                      std::string destination, const std::string& password);

    /// The names of all entries but folders. False when there is no archive, or nothing in it.
    static bool getFilesInArchive(std::vector<std::string>& names, const std::string& archive);

    /// Extracts the entry of exactly this name to `destination` + "/" + name. Its folders must exist. False,
    /// and no file, when the entry is missing, damaged or would lie outside the destination. `path` counts
    /// only on success.
    static bool getUnzippedFile(const std::string& name, const std::string& archive,
                                const std::string& destination, std::string& path,
                                const std::string& password);

    /// The full paths of all direct entries that are no folders; empty, and logged, when the folder cannot be
    /// read.
    static std::vector<std::string> getFilesInDirectory(const std::string& directory);

    /// All bytes; empty, and logged, when the file cannot be opened.
    static std::string getFileContents(const std::string& path);

    /// These throw std::runtime_error when zlib fails.
    static std::string compress_string_gzip(const std::string& text);
    static std::string compress_string_deflate(const std::string& text);
};

} // namespace Corvex
