#include "tools/virtual-headset/WqStorage.h"

#include <algorithm>
#include <numeric>
#include <optional>
#include <sstream>
#include <string>
#include <utility>

namespace VirtualWq {

namespace {

enum FileStep : uint16_t {
    OpenToRead = 0,
    OpenToWrite = 1,
    Close = 2,
    Write = 6,
    Checksum = 7,
    WriteNoAck = 9,
    CloseWithCrc = 10
};
constexpr uint8_t kUloForm = 0;
constexpr size_t kBlockHeader = 12; // handle, offset and length

constexpr uint16_t kPowerState = 0x0814; // also a setting
constexpr uint16_t kPartition = 0x0E1C;  // the setting tells one, the command removes one
constexpr uint16_t kTarget = 0x0E24;
constexpr uint16_t kMount = 0x0E26;
constexpr uint16_t kCommands[] = {kPowerState, kPartition, kTarget, kMount};
constexpr uint16_t kRestartSeconds = 20;

std::string hex(uint32_t number) {
    std::ostringstream text;
    text << std::hex << std::uppercase << number;
    return text.str();
}

WqStorage::Outcome refuse(const Packet& request) {
    return {{WqResponder::refusal(request)}};
}

} // namespace

void WqStorage::declare(Node& node) {
    node.settings.push_back({kPowerState, {}});
    node.settings.push_back({kPartition, {}});
    node.commands.insert(node.commands.end(), std::begin(kCommands), std::end(kCommands));
}

bool WqStorage::isStep(const Packet& request) {
    return request.isFileTransfer ||
           (request.type == PerformCommand && std::ranges::count(kCommands, request.id()) != 0);
}

std::string WqStorage::describe(const Packet& step) {
    const Bytes arguments = step.arguments();
    const std::string block =
        std::to_string(numberAt(arguments, 8, 4)) + "@" + std::to_string(numberAt(arguments, 4, 4));
    const auto at = [&](size_t offset, size_t size) { return " " + hex(numberAt(arguments, offset, size)); };
    // clang-format off
    switch (step.id()) {
    case OpenToRead:   return "read";
    case OpenToWrite:  return "open";
    case Close:        return "close " + std::to_string(numberAt(arguments, 0, 4));
    case Write:        return "write " + block;
    case WriteNoAck:   return "send " + block;
    case Checksum:     return "checksum";
    case CloseWithCrc: return "close with" + at(4, 4);
    case kPowerState:  return "restart" + at(0, 1);
    case kPartition:   return "remove" + at(0, 2);
    case kTarget:      return "target" + at(0, 2);
    case kMount:       return "mount" + at(0, 2) + at(2, 2) + at(4, 2);
    default:           return "step " + hex(step.id());
    }
    // clang-format on
}

Packet WqStorage::writeError(const Packet& block, uint32_t offset) {
    Packet refusal = WqResponder::refusal(block);
    refusal.payload = join({u16(refusal.id()), u32(kHandle), u32(offset), u16(1)});
    return refusal;
}

std::optional<WqStorage::Outcome> WqStorage::take(const Packet& request) {
    if (isStep(request)) return request.isFileTransfer ? transfer(request) : perform(request);
    if (request.type != GetSetting) return {};
    if (request.id() == kPartition) return Outcome{{tellPartition(request)}};
    if (request.id() != kPowerState) return {};
    return Outcome{{WqResponder::success(request, join({request.arguments(), u16(kRestartSeconds)}))}};
}

Packet WqStorage::tellPartition(const Packet& request) const {
    const auto index = static_cast<uint16_t>(numberAt(request.arguments(), 0, 2));
    if (index >= partitions.size()) return WqResponder::refusal(request);
    const auto [content, version, number] = partitions[index];
    return WqResponder::success(request, join({u16(index), u16(content), u16(version), u16(number)}));
}

WqStorage::Outcome WqStorage::perform(const Packet& request) {
    const auto word = [&](size_t index) {
        return static_cast<uint16_t>(numberAt(request.arguments(), 2 * index, 2));
    };
    const Packet done = WqResponder::success(request);
    if (request.id() == kPowerState) return {{done}, "it restarts", true};

    const auto partition = std::ranges::find(
        partitions, word(0), request.id() == kPartition ? &Partition::content : &Partition::number);
    if (partition == partitions.end()) return refuse(request);
    if (request.id() == kTarget) {
        m_target = partition->number;
        return {{done}};
    }
    if (partition->content == kFirmware) return refuse(request);
    if (request.id() == kPartition) {
        *partition = {kFree, 0, partition->number};
        return {{done}, "it gives up the language 0x" + hex(word(0))};
    }
    if (image.empty() || m_target != partition->number) return refuse(request);
    *partition = {word(1), word(2), partition->number};
    return {{done}, "it has the language 0x" + hex(word(1)) + " now"};
}

WqStorage::Outcome WqStorage::transfer(const Packet& request) {
    const Packet done = WqResponder::success(request, u32(kHandle));
    switch (request.id()) {
    case OpenToRead:
        return !image.empty() && numberAt(request.arguments(), 4, 4) == image.size() ? Outcome{{done}}
                                                                                     : refuse(request);
    case OpenToWrite:
        if (request.type != kUloForm && !m_target) return refuse(request);
        m_file.emplace();
        m_isAbandoned = false;
        image.clear();
        return {{done}, "it receives a file"};
    case Write:
    case WriteNoAck:
        return write(request);
    case Checksum:
        if (!m_file) return refuse(request);
        return {{WqResponder::success(
            request, join({u32(kHandle), u32(std::accumulate(m_file->begin(), m_file->end(), 0U))}))}};
    case Close:
    case CloseWithCrc:
        return close(request);
    default:
        return refuse(request);
    }
}

/// A block that is sent again replaces all from its offset on.
WqStorage::Outcome WqStorage::write(const Packet& request) {
    const Bytes arguments = request.arguments();
    const uint32_t offset = numberAt(arguments, 4, 4);
    if (!m_file || arguments.size() != kBlockHeader + numberAt(arguments, 8, 4)) return refuse(request);
    if (offset > m_file->size()) return {{writeError(request, static_cast<uint32_t>(m_file->size()))}};
    m_file->resize(offset);
    m_file->insert(m_file->end(), arguments.begin() + kBlockHeader, arguments.end());
    if (request.id() == WriteNoAck) return {};
    return {{WqResponder::success(request, join({u32(kHandle), u32(offset)}))}};
}

WqStorage::Outcome WqStorage::close(const Packet& request) {
    const Packet done = WqResponder::success(request, u32(kHandle));
    const std::optional<Bytes> file = std::exchange(m_file, {});
    if (!file) return {{done}};
    const bool isUlo = request.type == kUloForm;
    if (m_isAbandoned || (isUlo && file->size() != numberAt(request.arguments(), 0, 4)))
        return {{done}, "it throws an unfinished file away"};
    image = *file;
    return {{done}, "it has a file of " + std::to_string(image.size()) + " bytes", isUlo};
}

} // namespace VirtualWq
