#include "Platform/HidBus.h"

#include <algorithm>
#include <map>

namespace Platform {
namespace {

constexpr uint8_t kLongItem = 0xFE;

// An item's prefix without its size.
enum Item : uint8_t {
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
    uint32_t usage = 0; // the first one before a main item; its page in the upper half, if it brings one
    bool hasUsage = false;
    bool hasCollection = false;
    std::map<uint8_t, uint64_t> inputBits;

    for (size_t at = 0; at < descriptor.size();) {
        const uint8_t prefix = descriptor[at++];
        if (prefix == kLongItem) {
            at += at < descriptor.size() ? size_t{2} + descriptor[at] : 0;
            continue;
        }
        const size_t size = (prefix & 3) == 3 ? 4 : prefix & 3;
        if (size > descriptor.size() - at) break;
        uint32_t value = 0;
        for (size_t i = 0; i < size; ++i)
            value |= uint32_t{descriptor[at + i]} << (8 * i);
        at += size;

        const auto item = static_cast<Item>(prefix & ~3);
        switch (item) {
        case UsagePage:
            global.usagePage = value;
            break;
        case ReportSize:
            global.reportSize = value;
            break;
        case ReportCount:
            global.reportCount = value;
            break;
        case ReportId:
            global.reportId = static_cast<uint8_t>(value);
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
            if (!hasUsage) usage = size == 4 ? value : value | global.usagePage << 16;
            hasUsage = true;
            break;
        case Input:
            inputBits[global.reportId] += global.reportSize * global.reportCount;
            break;
        case Collection:
            if (hasCollection) break;
            hasCollection = true;
            primaryUsage = static_cast<uint16_t>(hasUsage ? usage : 0);
            primaryUsagePage = static_cast<uint16_t>(hasUsage ? usage >> 16 : global.usagePage);
            break;
        }
        const bool isMainItem = (prefix & 0x0C) == 0;
        if (isMainItem) hasUsage = false;
    }

    uint64_t longest = 0;
    for (const auto& [id, bits] : inputBits)
        longest = std::max(longest, (bits + 7) / 8);
    if (longest != 0)
        maxInputReportSize = static_cast<uint16_t>(std::min<uint64_t>(longest + hasReportIds, 0xFFFF));
}

} // namespace Platform
