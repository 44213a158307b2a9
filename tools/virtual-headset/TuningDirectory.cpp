#include "tools/virtual-headset/TuningDirectory.h"

#include "tools/virtual-headset/WqIds.h"

#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace VirtualWq {

namespace {

enum Request : uint16_t {
    BaseToken = 10,
    Count = 11,
    ReadEntry = 12,
    AddEntry = 13,
    Clear = 15,
    WriteHeader = 17,
    WriteBlock = 19,
    Verify = 27,
};

constexpr size_t kHeaderSize = 16;

/// Tuning words have their low byte first.
uint16_t wordAt(const Bytes& bytes, size_t index) {
    return static_cast<uint16_t>(numberAt(bytes, 2 * index, 1) | numberAt(bytes, 2 * index + 1, 1) << 8);
}

/// Empty for any other packet.
Bytes tuningRequestIn(const Packet& packet) {
    const Bytes array = packet.arguments();
    const bool isTuning =
        !packet.isFileTransfer && packet.type == PerformCommand && packet.id() == Id::kTuning;
    return isTuning && array.size() > 2 ? Bytes(array.begin() + 2, array.end()) : Bytes();
}

} // namespace

TuningDirectory::TuningDirectory(const std::vector<uint16_t>& versions, Say say) : m_say(std::move(say)) {
    for (const uint16_t version : versions)
        m_entries.push_back({{0, 0, version}, 0, static_cast<uint16_t>(kFirstToken + m_entries.size())});
}

bool TuningDirectory::isStep(const Packet& request) {
    return wordAt(tuningRequestIn(request), 0) >= AddEntry;
}

std::optional<WqResponder::Packets> TuningDirectory::answer(const Packet& request) {
    const Bytes asked = tuningRequestIn(request);
    if (asked.empty()) return {};
    auto words = perform(asked);
    if (!words) return WqResponder::Packets{WqResponder::refusal(request)};
    if (m_say && wordAt(asked, 0) == AddEntry)
        m_say("it has the tuning file " + std::to_string(wordAt(asked, 3)));
    words->insert(words->begin(), wordAt(asked, 0));
    Bytes reply;
    for (const uint16_t word : *words)
        reply.insert(reply.end(), {static_cast<uint8_t>(word), static_cast<uint8_t>(word >> 8)});
    return WqResponder::Packets{WqResponder::success(request, byteArray(reply))};
}

std::optional<std::vector<uint16_t>> TuningDirectory::perform(const Bytes& request) {
    using Words = std::vector<uint16_t>;
    const auto word = [&](size_t index) { return wordAt(request, index); };
    const auto store = [&](size_t from, size_t size) -> std::optional<Words> {
        if (request.size() != from + size) return {};
        m_stored[word(1)] = Bytes(request.data() + from, request.data() + request.size());
        return Words();
    };
    const std::lock_guard lock(m_mutex);
    switch (word(0)) {
    case BaseToken:
        return Words{kFirstToken};
    case Count:
        return Words{static_cast<uint16_t>(m_entries.size())};
    case ReadEntry: {
        if (word(1) >= m_entries.size()) return {};
        const auto& [words, blocks, token] = m_entries[word(1)];
        return Words{word(1), words[0], words[1], words[2], blocks, token};
    }
    case AddEntry:
        m_entries.push_back({{word(1), word(2), word(3)}, word(4), word(5)});
        return Words();
    case Clear:
        m_entries.clear();
        m_stored.clear();
        return Words();
    case WriteHeader:
        return store(4, kHeaderSize);
    case WriteBlock:
        return store(6, 2u * word(2));
    case Verify:
        return Words{!isWhole(word(1))};
    default:
        return Words();
    }
}

/// The real checksum is not known, so this only counts the data.
bool TuningDirectory::isWhole(uint16_t token) const {
    const size_t size = 2u * wordAt(stored(token), 4);
    size_t found = 0;
    while (found < size && !stored(++token).empty())
        found += stored(token).size();
    return size != 0 && found == size;
}

std::vector<TuningDirectory::Entry> TuningDirectory::entries() const {
    const std::lock_guard lock(m_mutex);
    return m_entries;
}

void TuningDirectory::setEntries(std::vector<Entry> entries) {
    const std::lock_guard lock(m_mutex);
    m_entries = std::move(entries);
}

Bytes TuningDirectory::stored(uint16_t token) const {
    const std::lock_guard lock(m_mutex);
    const auto found = m_stored.find(token);
    return found == m_stored.end() ? Bytes() : found->second;
}

Bytes TuningDirectory::newestFile() const {
    const std::lock_guard lock(m_mutex);
    Bytes file;
    for (int part = 0; !m_entries.empty() && part <= m_entries.back().blocks; ++part)
        file = join({file, stored(static_cast<uint16_t>(m_entries.back().token + part))});
    return file;
}

} // namespace VirtualWq
