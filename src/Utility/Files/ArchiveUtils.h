#pragma once

#include <string>
#include <vector>

namespace Corvex {

/// Zip archives, plain files and compressed texts. Paths are UTF-8. Nothing is kept between calls.
class ArchiveUtils {
public:
    /// Writes a flat archive: entries carry the file names only. Missing files, and files whose name is
    /// taken by an earlier one, are logged and left out. It always returns true, so a caller who needs to
    /// know the outcome must check the archive.
    static bool zipFiles(std::vector<std::string> files, std::string zipPath);

    /// Extracts every file into `destination` (an empty one stands for a new temporary folder) and appends
    /// the extracted paths. When an entry fails, it stops, empties the list and returns false; what was
    /// extracted before stays on disk.
    static bool unzipFilesFromArchive(const std::string& archive, std::vector<std::string>& extracted,
                                      std::string destination, const std::string& password);

    /// Stores the names of all entries except folders. Returns false when the archive is missing or empty.
    static bool getFilesInArchive(std::vector<std::string>& names, const std::string& archive);

    /// Extracts the entry of exactly this name to `destination` + "/" + name. Its folders must exist. Returns
    /// false, and leaves no file, when the entry is missing, damaged or would lie outside the destination.
    /// `path` is valid only on success.
    static bool getUnzippedFile(const std::string& name, const std::string& archive,
                                const std::string& destination, std::string& path,
                                const std::string& password);

    /// Returns the full paths of the folder's direct entries, except folders. When the folder cannot be read,
    /// it logs a warning and returns an empty list.
    static std::vector<std::string> getFilesInDirectory(const std::string& directory);

    /// Returns all bytes of the file. When it cannot be opened, it logs a warning and returns an empty text.
    static std::string getFileContents(const std::string& path);

    /// These throw std::runtime_error when zlib fails.
    static std::string compress_string_gzip(const std::string& text);
    static std::string compress_string_deflate(const std::string& text);
};

} // namespace Corvex
