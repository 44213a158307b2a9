#include "Utility/Files/ArchiveUtils.h"

#include "Base/Trace.h"
#include "Utility/Files/StoredFile.h"
#include "Utility/Files/Unzipper.h"
#include "Utility/Installation/PathUtils.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <zip.h>
#include <zlib.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <optional>
#include <stdexcept>
#include <utility>

namespace Corvex {
namespace {

namespace fs = std::filesystem;

constexpr size_t kOutputChunk = 32768;

/// A new file below a folder. It refuses every way out of that folder: absolute names, "..", symbolic links.
class ContainedFile {
public:
    ContainedFile(const std::string& folder, const fs::path& name) {
        if (name.is_absolute()) return;
        m_folder = open(folder.c_str(), O_DIRECTORY | O_CLOEXEC);
        for (const fs::path& part : name.parent_path()) {
            if (!enter(part)) return;
        }
        m_name = name.filename();
        if (m_folder < 0 || m_name == ".." || m_name == ".") return;
        m_file =
            openat(m_folder, m_name.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW | O_CLOEXEC, 0666);
    }
    ~ContainedFile() {
        if (m_file >= 0) ::close(m_file);
        if (m_folder >= 0) ::close(m_folder);
    }
    ContainedFile(const ContainedFile&) = delete;
    ContainedFile& operator=(const ContainedFile&) = delete;

    bool isOpen() const { return m_file >= 0; }

    bool write(const char* data, size_t length) {
        while (length > 0) {
            const ssize_t written = ::write(m_file, data, length);
            if (written < 0 && errno == EINTR) continue;
            if (written <= 0) return false;
            data += written;
            length -= static_cast<size_t>(written);
        }
        return true;
    }

    bool close() { return ::close(std::exchange(m_file, -1)) == 0; }
    void remove() { unlinkat(m_folder, m_name.c_str(), 0); }

private:
    bool enter(const fs::path& part) {
        if (m_folder < 0 || part == "..") return false;
        const int next = openat(m_folder, part.c_str(), O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
        ::close(std::exchange(m_folder, next));
        return next >= 0;
    }

    int m_folder = -1;
    fs::path m_name;
    int m_file = -1;
};

bool extract(Unzipper& archive, const Unzipper::Entry& entry, const std::string& destination,
             const std::string& password) {
    ContainedFile file(destination, entry.name);
    if (!file.isOpen()) return false;
    const bool copied = archive.read(
        entry, password, [&](const char* data, size_t length) { return file.write(data, length); });
    if (file.close() && copied) return true;
    file.remove();
    return false;
}

bool extract(const std::string& name, const std::string& archivePath, const std::string& destination,
             std::string& path, const std::string& password) {
    Unzipper archive(archivePath);
    if (!archive.first()) return false;
    do {
        const std::optional<Unzipper::Entry> entry = archive.entry();
        if (!entry) return false;
        if (entry->isFolder() || entry->name != name) continue;
        path = destination + "/" + entry->name;
        return extract(archive, *entry, destination, password);
    } while (archive.next());
    return false;
}

/// A file that cannot be read gives no data. Opening it at once keeps it from spoiling the whole archive,
/// which libzip writes only at the end.
zip_source_t* sourceOf(zip_t* archive, const std::string& path) {
    if (FILE* const file = std::fopen(path.c_str(), "rbe")) {
        if (zip_source_t* const source = zip_source_filep(archive, file, 0, -1)) return source;
        std::fclose(file);
    }
    return zip_source_buffer(archive, nullptr, 0, 0);
}

/// libzip writes no archive without entries. Such an archive is only the record that ends its directory.
void writeEmptyArchive(const std::string& path) {
    constexpr char kEndOfDirectory[22] = "PK\5\6";
    std::ofstream(path, std::ios::binary).write(kEndOfDirectory, sizeof kEndOfDirectory);
}

void addToArchive(zip_t* archive, const std::string& path) {
    struct stat status {};
    if (stat(path.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) {
        LOG_WARN("File does not exist: " + path);
        return;
    }
    if (!archive) return;
    zip_source_t* const source = sourceOf(archive, path);
    const zip_int64_t index = zip_file_add(archive, PathUtils::getPathFilename(path).c_str(), source, 0);
    if (index < 0) {
        LOG_WARN("File is left out of the archive: " + path + ": " + zip_strerror(archive));
        zip_source_free(source);
        return;
    }
    zip_file_set_mtime(archive, static_cast<zip_uint64_t>(index), status.st_mtime, 0);
    // Without permissions of its own, an extracted file gets the user's usual ones.
    zip_file_set_external_attributes(archive, static_cast<zip_uint64_t>(index), 0, ZIP_OPSYS_DOS, 0);
}

/// Compresses with a stream that has just been initialised, and ends it.
std::string compress(z_stream& stream, const std::string& text) {
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(text.data()));
    stream.avail_in = static_cast<uInt>(text.size());
    std::string compressed;
    std::vector<char> output(kOutputChunk);
    int result = Z_OK;
    while (result == Z_OK) {
        stream.next_out = reinterpret_cast<Bytef*>(output.data());
        stream.avail_out = static_cast<uInt>(output.size());
        result = deflate(&stream, Z_FINISH);
        compressed.append(output.data(), output.size() - stream.avail_out);
    }
    const std::string reason = stream.msg ? stream.msg : "";
    deflateEnd(&stream);
    if (result == Z_STREAM_END) return compressed;
    throw std::runtime_error("Exception during zlib compression: (" + std::to_string(result) + ") " + reason);
}

} // namespace

bool ArchiveUtils::zipFiles(std::vector<std::string> files, std::string zipPath) {
    FUNCLOG;
    std::ranges::replace(zipPath, '\\', '/');
    zip_t* const archive = zip_open(zipPath.c_str(), ZIP_CREATE | ZIP_TRUNCATE, nullptr);
    for (std::string& file : files) {
        std::ranges::replace(file, '\\', '/');
        addToArchive(archive, file);
    }
    if (!archive) return true;
    if (zip_get_num_entries(archive, 0) == 0) {
        zip_discard(archive);
        writeEmptyArchive(zipPath);
    } else if (zip_close(archive) != 0) {
        LOG_WARN("Archive is not written: " + zipPath + ": " + zip_strerror(archive));
        zip_discard(archive);
    }
    return true;
}

bool ArchiveUtils::unzipFilesFromArchive(const std::string& archive, std::vector<std::string>& extracted,
                                         std::string destination, const std::string& password) {
    FUNCLOG;
    if (destination.empty() && !PathUtils::getUniqueTemporaryFolder(destination)) return false;
    std::error_code ignored;
    fs::create_directories(destination, ignored);
    std::vector<std::string> names;
    if (!getFilesInArchive(names, archive)) return false;
    for (const std::string& name : names) {
        std::string path;
        if (!getUnzippedFile(name, archive, destination, path, password)) {
            extracted.clear();
            return false;
        }
        extracted.push_back(path);
    }
    return true;
}

bool ArchiveUtils::getFilesInArchive(std::vector<std::string>& names, const std::string& path) {
    FUNCLOG;
    names.clear();
    Unzipper archive(path);
    if (!archive.first()) return false;
    do {
        const std::optional<Unzipper::Entry> entry = archive.entry();
        if (!entry) return false;
        if (!entry->isFolder()) names.push_back(entry->name);
    } while (archive.next());
    return true;
}

bool ArchiveUtils::getUnzippedFile(const std::string& name, const std::string& archivePath,
                                   const std::string& destination, std::string& path,
                                   const std::string& password) {
    FUNCLOG;
    return extract(name, archivePath, destination, path, password);
}

std::vector<std::string> ArchiveUtils::getFilesInDirectory(const std::string& directory) {
    FUNCLOG;
    std::error_code error;
    if (!fs::is_directory(directory, error)) {
        LOG_WARN("Destion path does not exist or is not a directory: " + directory);
        return {};
    }
    try {
        std::vector<std::string> files;
        for (const fs::directory_entry& entry : fs::directory_iterator(directory)) {
            if (!entry.is_directory()) files.push_back(entry.path().string());
        }
        return files;
    } catch (const std::exception&) {
        LOG_WARN("Exception while checking path: " + directory + ". Authentication required?");
        return {};
    }
}

std::string ArchiveUtils::getFileContents(const std::string& path) {
    FUNCLOG;
    const std::optional<std::string> content = readStoredFile(path);
    if (!content) LOG_WARN("Error opening file: " + path);
    return content.value_or("");
}

std::string ArchiveUtils::compress_string_gzip(const std::string& text) {
    FUNCLOG;
    constexpr int kWindowWithGzipHeader = 15 + 16;
    constexpr int kMemoryLevel = 9;
    z_stream stream{};
    if (deflateInit2(&stream, Z_BEST_COMPRESSION, Z_DEFLATED, kWindowWithGzipHeader, kMemoryLevel,
                     Z_DEFAULT_STRATEGY) != Z_OK)
        throw std::runtime_error("deflateInit2 failed while compressing.");
    return compress(stream, text);
}

std::string ArchiveUtils::compress_string_deflate(const std::string& text) {
    FUNCLOG;
    z_stream stream{};
    if (deflateInit(&stream, Z_BEST_COMPRESSION) != Z_OK)
        throw std::runtime_error("deflateInit failed while compressing.");
    return compress(stream, text);
}

} // namespace Corvex
