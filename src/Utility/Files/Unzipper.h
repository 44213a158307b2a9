#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

struct zip;

namespace Corvex {

/// Walks through a zip archive, from its first entry to its last.
class Unzipper {
public:
    struct Entry {
        std::string name;
        uint64_t size = 0;
        uint32_t checksum = 0;
        bool isProtected = false;

        bool isFolder() const { return size == 0 && name.ends_with('/'); }
    };
    /// Takes the next piece of an entry's data, and returns false to end the reading.
    using Write = std::function<bool(const char* data, size_t length)>;

    explicit Unzipper(const std::string& archive);
    ~Unzipper();
    Unzipper(const Unzipper&) = delete;
    Unzipper& operator=(const Unzipper&) = delete;

    /// Returns false when there is no archive, when it is empty, or when its directory is damaged.
    bool first();
    bool next();
    std::optional<Entry> entry() const;
    /// Reads the data of the entry that the walk has reached. Returns false when `write` refuses, the
    /// password is wrong or the data is damaged, which may show only at its end.
    bool read(const Entry& entry, const std::string& password, const Write& write);

private:
    zip* const m_archive;
    uint64_t m_index = 0;
};

/// Reads the first entry of exactly this name, without touching the disk. Returns nothing when there is none,
/// and an empty text when it is damaged or has more than `largestSize` bytes.
std::optional<std::string> readEntry(const std::string& archive, std::string_view name,
                                     size_t largestSize = 1 << 20);

} // namespace Corvex
