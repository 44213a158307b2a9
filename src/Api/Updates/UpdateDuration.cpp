#include "Api/Updates/UpdateDuration.h"

#include "Base/JsonDeSerializer.h"

#include <algorithm>
#include <limits>
#include <map>

namespace {

constexpr const char* kTuning = "tuning";

/// The durations come from outside and may add up to more than fits.
std::int32_t fitted(std::int64_t duration) {
    using Limits = std::numeric_limits<std::int32_t>;
    return static_cast<std::int32_t>(std::clamp<std::int64_t>(duration, Limits::min(), Limits::max()));
}

} // namespace

UpdateDuration::FWUComponent UpdateDuration::FWUComponent::deserialize(JsonDeSerializer& reader) {
    FWUComponent component;
    reader.getValue("type", component.type);
    reader.getValue("pid", component.pid);
    reader.getValue("maxDuration", component.maxDuration);
    reader.getValue("headsetId", component.headsetId);
    return component;
}

std::int32_t UpdateDuration::CalculateTuningDuration(const std::vector<FWUComponent>& components) {
    std::map<std::int32_t, std::int64_t> headsets;
    for (const FWUComponent& component : components)
        if (component.type == kTuning) headsets[component.headsetId] += component.maxDuration;
    std::int64_t longest = 0;
    for (const auto& [headset, duration] : headsets)
        longest = std::max(longest, duration);
    return fitted(longest);
}

std::int32_t UpdateDuration::CalculateUpdateDuration(const std::vector<FWUComponent>& components) {
    std::map<std::string, std::int32_t> types;
    for (const FWUComponent& component : components) {
        if (component.type == kTuning) continue;
        std::int32_t& longest = types.try_emplace(component.type, component.maxDuration).first->second;
        longest = std::max(longest, component.maxDuration);
    }
    std::int64_t total = 4 + std::int64_t(CalculateTuningDuration(components));
    for (const auto& [type, duration] : types)
        total += duration;
    return fitted(total / 5 * 5);
}
