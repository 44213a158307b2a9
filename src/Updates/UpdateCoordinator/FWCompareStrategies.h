#pragma once

#include "Updates/UpdateCoordinator/FWVersionComparer.h"

// --- Through the host command (HostCompareStrategies.cpp)

/// Compares every component that suits the device's language and headset with the version of its kind; the
/// newest decides. An absent device is CR_SAME.
struct StandardCompare final : IFWCompareStrategy {
    FWCompareResult CheckVersion(const FWUResponsePayload& offer) const override;
};

/// Compares the offer's own version with the device's set id, as far as both go. An absent device is CR_SAME.
struct SetIdCompare final : IFWCompareStrategy {
    FWCompareResult CheckVersion(const FWUResponsePayload& offer) const override;
};

/// For a headset that is attached itself or sits on a Naiadra base. An absent device is CR_ERROR.
struct KipFWVersionCompare final : IFWCompareStrategy {
    FWCompareResult CheckVersion(const FWUResponsePayload& offer) const override;
};

// --- Through `WQCommandWrapper` (WQCompareStrategies.cpp). An absent device is CR_ERROR.

/// The first difference decides, in the order firmware, bootloader, tuning package, languages, tunings.
struct ComponentCompare final : IFWCompareStrategy {
    FWCompareResult CheckVersion(const FWUResponsePayload& offer) const override;
};

/// The "bt" component decides or, when it is the same, that of the device's language.
struct GlimraCompare final : IFWCompareStrategy {
    FWCompareResult CheckVersion(const FWUResponsePayload& offer) const override;
};

/// Only the "bt" component counts.
struct UloCompare final : IFWCompareStrategy {
    FWCompareResult CheckVersion(const FWUResponsePayload& offer) const override;
};
