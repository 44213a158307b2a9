#pragma once

#include "tools/virtual-headset/WqResponder.h"

#include <array>
#include <map>
#include <mutex>
#include <optional>
#include <vector>

namespace VirtualWq {

/// The tuning files of a second-generation device. A header or a block lies under a token, and a file counts
/// once it has a directory entry. It may be used from any thread.
class TuningDirectory {
public:
    struct Entry {
        std::array<uint16_t, 3> words; ///< from the file's header; the last is its version
        uint16_t blocks;
        uint16_t token; ///< of its header
        bool operator==(const Entry&) const = default;
    };
    static constexpr uint16_t kFirstToken = 7;

    /// It starts with a file without blocks for each version.
    explicit TuningDirectory(const std::vector<uint16_t>& versions = {}, Say say = {});

    /// A hook for `WqResponder`.
    std::optional<WqResponder::Packets> answer(const Packet& request);
    /// Whether the request is one of those that clear the directory, or write, test or enter a file.
    static bool isStep(const Packet& request);

    std::vector<Entry> entries() const;
    void setEntries(std::vector<Entry> entries);
    /// The header or the data under this token.
    Bytes stored(uint16_t token) const;
    /// The file of the last entry.
    Bytes newestFile() const;

private:
    /// The words behind the id; nothing for a request that makes no sense.
    std::optional<std::vector<uint16_t>> perform(const Bytes& request);
    bool isWhole(uint16_t token) const;

    const Say m_say;
    mutable std::recursive_mutex m_mutex;
    std::vector<Entry> m_entries;
    std::map<uint16_t, Bytes> m_stored;
};

} // namespace VirtualWq
