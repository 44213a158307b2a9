#include "DeviceManager/Common/UsageChanges.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Common/DeviceMute.h"
#include "DeviceManager/Common/SharedByDevice.h"

#include <algorithm>
#include <iterator>
#include <span>

namespace {

std::vector<USAGE> difference(std::span<const USAGE> of, std::span<const USAGE> without) {
    std::vector<USAGE> rest;
    std::ranges::copy_if(of, std::back_inserter(rest),
                         [&](USAGE usage) { return std::ranges::find(without, usage) == without.end(); });
    return rest;
}

bool hasAny(const std::vector<USAGE>& usages, std::span<const USAGE> of) {
    return std::ranges::find_first_of(usages, of) != usages.end();
}

/// The audio links of both generations, and the headset's range.
constexpr USAGE kLinks[] = {
    SharedUsage::kInRange,  SharedUsage::kAudioLinkState,         VendorUsage::kAudioLink,
    VendorUsage::kVOIPLink, SecondGenerationUsage::kWirelessLink, SecondGenerationUsage::kVOIPLine};
/// Active while the headset is out of its stand, or on its cord.
constexpr USAGE kPlaces[] = {SharedUsage::kDockState, SecondGenerationUsage::kHeadsetPlugged};

} // namespace

ActiveUsages::ActiveUsages(IDevice* device, uint16_t page)
    : m_page(page), m_mute(sharedByDevice<DeviceMute>(device)) {}

std::optional<UsageChanges> ActiveUsages::update(IDeviceUsage& input, const uint8_t* report, int32_t length) {
    // Whether the device has such usages follows from the longest possible list, not from how many are active
    // now.
    const unsigned room = input.GetMaxUsageListLength(m_page);
    if (room == 0) return std::nullopt;
    std::vector<USAGE> active(room);
    unsigned count = room;
    if (const DMResult result = input.GetUsages(m_page, active.data(), count, report, length))
        throw DevMgrExc(result, "GetUsages failed");
    active.resize(std::min(count, room));
    std::erase(active, 0);

    const auto [last, isFirst] = m_active.try_emplace(report[0]);
    UsageChanges changes{difference(active, last->second), difference(last->second, active), isFirst};
    last->second = std::move(active);
    if (std::ranges::count(changes.made, SharedUsage::kMute) > 0) m_mute->keyPressed();
    if (isFirst)
        std::erase_if(changes.made, [](USAGE usage) { return std::ranges::count(kPlaces, usage) > 0; });
    // A first report that tells of more than links may come long after they have changed.
    const bool isLate = isFirst && !difference(changes.made, kLinks).empty();
    if (!isLate && (hasAny(changes.made, kLinks) || hasAny(changes.broken, kLinks))) m_mute->linkChanged();
    return changes;
}
