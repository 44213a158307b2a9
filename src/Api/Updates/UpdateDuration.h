#pragma once

#include <cstdint>
#include <string>
#include <vector>

class JsonDeSerializer;

/// Estimates how long a firmware update takes, in the unit of the components' durations.
class UpdateDuration {
public:
    /// One entry of "components" in an update archive's "rules.json".
    struct FWUComponent {
        std::string type; // "tuning" for a tuning component
        std::string pid;
        std::int32_t maxDuration = 0;
        std::int32_t headsetId = 0; // whose tuning it is

        static FWUComponent deserialize(JsonDeSerializer& reader);
    };

    /// Adds up the tuning components of each headset and returns the largest sum, as headsets are tuned side
    /// by side.
    static std::int32_t CalculateTuningDuration(const std::vector<FWUComponent>& components);
    /// Adds up the longest component of each type, the tuning duration and some time for the start, and
    /// rounds the sum down to a multiple of 5.
    static std::int32_t CalculateUpdateDuration(const std::vector<FWUComponent>& components);
};
