#pragma once

#include "Updates/Common/UpdateOffers.h"

#include <cstdint>
#include <string>

/// One family's way to tell whether an offer is newer than the firmware that the attached device runs. A
/// strategy holds no state and does not throw. It asks the device and blocks for up to several seconds, so it
/// may run on any thread but one that delivers device events.
class IFWCompareStrategy {
public:
    enum eCompareResult : int32_t {
        CR_OLDER = -1, ///< also when no component could be compared
        CR_SAME = 0,   ///< for some families also when the device is absent
        CR_NEWER = 1,
        CR_ERROR = 2, ///< the device's version cannot be read; treat the offer as new
    };

    struct FWCompareResult {
        eCompareResult result = CR_ERROR;
        std::string currentVersion; ///< for logs and records; "0" or empty when none was read

        bool operator==(const FWCompareResult&) const = default;
    };

    virtual FWCompareResult CheckVersion(const FWUResponsePayload& offer) const = 0;

protected:
    ~IFWCompareStrategy() = default;
};

/// Converts the result of a version comparison. Every value other than -1, 0 and 1 gives CR_ERROR.
IFWCompareStrategy::eCompareResult toCompareResult(int comparison);

/// Chooses the strategy by the product.
class FWVersionComparer {
public:
    static IFWCompareStrategy::FWCompareResult CheckVersion(const FWUResponsePayload& offer);
    /// Returns `StandardCompare` for a product that has no other.
    static const IFWCompareStrategy& getVersionComparer(int32_t productId);
};
