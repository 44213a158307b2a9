#include "Platform/HidBus.h"

#include <algorithm>
#include <map>
#include <optional>
#include <vector>

namespace Platform {
namespace {

constexpr uint8_t kLongItem = 0xFE;

enum ItemKind : uint8_t {
    Input = 0x80,
    Collection = 0xA0,
    UsagePage = 0x04,
    ReportSize = 0x74,
    ReportId = 0x84,
    ReportCount = 0x94,
    Push = 0xA4,
    Pop = 0xB4,
    Usage = 0x08,
    UsageMinimum = 0x18,
};

/// A short item of the descriptor.
struct Item {
    ItemKind kind; ///< its prefix without the size
    size_t size;
    uint32_t value;

    bool isMain() const { return (kind & 0x0C) == 0; }
};

/// Returns the item at `at` and moves `at` past it. Long items hold nothing of interest and are skipped.
/// Returns nothing at the end of the descriptor, and for an item that is cut off.
std::optional<Item> nextItem(const std::vector<uint8_t>& descriptor, size_t& at) {
    while (at < descriptor.size() && descriptor[at] == kLongItem)
        at += at + 1 < descriptor.size() ? size_t{3} + descriptor[at + 1] : 1;
    if (at >= descriptor.size()) return {};
    const uint8_t prefix = descriptor[at++];
    const size_t size = (prefix & 3) == 3 ? 4 : prefix & 3;
    if (size > descriptor.size() - at) return {};
    uint32_t value = 0;
    for (size_t i = 0; i < size; ++i)
        value |= uint32_t{descriptor[at + i]} << (8 * i);
    at += size;
    return Item{static_cast<ItemKind>(prefix & ~3), size, value};
}

struct GlobalState {
    uint32_t usagePage = 0;
    uint64_t reportSize = 0;
    uint32_t reportCount = 0;
    uint8_t reportId = 0;
};

} // namespace

void HidDeviceInfo::readDescriptor() {
    GlobalState global;
    std::vector<GlobalState> pushed;
    std::optional<uint32_t> usage; // the first one before a main item; its page in the upper half
    bool hasCollection = false;
    std::map<uint8_t, uint64_t> inputBits;

    size_t at = 0;
    while (const std::optional<Item> item = nextItem(descriptor, at)) {
        switch (item->kind) {
        case UsagePage:
            global.usagePage = item->value;
            break;
        case ReportSize:
            global.reportSize = item->value;
            break;
        case ReportCount:
            global.reportCount = item->value;
            break;
        case ReportId:
            global.reportId = static_cast<uint8_t>(item->value);
            hasReportIds = true;
            break;
        case Push:
            pushed.push_back(global);
            break;
        case Pop:
            if (pushed.empty()) break;
            global = pushed.back();
            pushed.pop_back();
            break;
        case Usage:
        case UsageMinimum:
            if (!usage) usage = item->size == 4 ? item->value : item->value | global.usagePage << 16;
            break;
        case Input:
            inputBits[global.reportId] += global.reportSize * global.reportCount;
            break;
        case Collection:
            if (hasCollection) break;
            hasCollection = true;
            primaryUsage = static_cast<uint16_t>(usage.value_or(0));
            primaryUsagePage = static_cast<uint16_t>(usage ? *usage >> 16 : global.usagePage);
            break;
        }
        if (item->isMain()) usage.reset();
    }

    uint64_t longest = 0;
    for (const auto& [id, bits] : inputBits)
        longest = std::max(longest, (bits + 7) / 8);
    if (longest != 0)
        maxInputReportSize = static_cast<uint16_t>(std::min<uint64_t>(longest + hasReportIds, 0xFFFF));
}

} // namespace Platform
