#include "Utility/Files/Unzipper.h"

#include <array>
#include <memory>
#include <zip.h>

namespace Corvex {
namespace {

constexpr size_t kCopyChunk = 10240;

} // namespace

// libzip reads the whole directory here, and refuses one that does not hold as many records as it announces.
Unzipper::Unzipper(const std::string& archive) : m_archive(zip_open(archive.c_str(), ZIP_RDONLY, nullptr)) {}

Unzipper::~Unzipper() {
    if (m_archive) zip_discard(m_archive);
}

bool Unzipper::first() {
    m_index = 0;
    return m_archive && zip_get_num_entries(m_archive, 0) > 0;
}

bool Unzipper::next() {
    if (!m_archive || static_cast<zip_int64_t>(m_index + 1) >= zip_get_num_entries(m_archive, 0))
        return false;
    ++m_index;
    return true;
}

std::optional<Unzipper::Entry> Unzipper::entry() const {
    zip_stat_t status;
    if (!m_archive || zip_stat_index(m_archive, m_index, ZIP_FL_ENC_RAW, &status) != 0) return {};
    return Entry{status.name, status.size, status.crc, status.encryption_method != ZIP_EM_NONE};
}

bool Unzipper::read(const Entry& entry, const std::string& password, const Write& write) {
    if (!m_archive || (entry.isProtected && password.empty())) return false;
    const std::unique_ptr<zip_file_t, decltype(&zip_fclose)> file(
        zip_fopen_index_encrypted(m_archive, m_index, 0, entry.isProtected ? password.c_str() : nullptr),
        &zip_fclose);
    if (!file) return false;

    std::array<char, kCopyChunk> chunk;
    uint64_t size = 0;
    zip_int64_t length = 0;
    // Only the read that finds the end tells of a wrong checksum.
    while ((length = zip_fread(file.get(), chunk.data(), chunk.size())) > 0) {
        size += static_cast<uint64_t>(length);
        if (size > entry.size || !write(chunk.data(), static_cast<size_t>(length))) return false;
    }
    return length == 0 && size == entry.size;
}

std::optional<std::string> readEntry(const std::string& archive, std::string_view name, size_t largestSize) {
    Unzipper zip(archive);
    for (bool more = zip.first(); more; more = zip.next()) {
        const std::optional<Unzipper::Entry> entry = zip.entry();
        if (!entry || entry->name != name) continue;
        std::string text;
        const auto append = [&](const char* data, size_t length) {
            return text.append(data, length).size() <= largestSize;
        };
        return zip.read(*entry, "", append) ? text : "";
    }
    return {};
}

} // namespace Corvex
