#pragma once

#include "Updates/UpdateCoordinator/FWVersionComparer.h"

// --- Through the host command (HostCompareStrategies.cpp)

/// Compares every component that suits the device's language and headset with the version of its kind; one
/// newer component makes the offer newer. An absent device gives CR_SAME.
struct StandardCompare final : IFWCompareStrategy {
    FWCompareResult CheckVersion(const FWUResponsePayload& offer) const override;
};

/// Compares the offer's own version with the device's set id, in as many parts as both have. An absent device
/// gives CR_SAME.
struct SetIdCompare final : IFWCompareStrategy {
    FWCompareResult CheckVersion(const FWUResponsePayload& offer) const override;
};

/// Compares a Kip headset that is attached directly or sits on a Naiadra base. An absent device gives
/// CR_ERROR.
struct KipFWVersionCompare final : IFWCompareStrategy {
    FWCompareResult CheckVersion(const FWUResponsePayload& offer) const override;
};

// --- Through `WQCommandWrapper` (WQCompareStrategies.cpp). An absent device is CR_ERROR.

/// The first difference decides, in the order firmware, bootloader, tuning package, languages, tunings.
struct ComponentCompare final : IFWCompareStrategy {
    FWCompareResult CheckVersion(const FWUResponsePayload& offer) const override;
};

/// The "bt" component decides. When its version equals the device's, the component for the device's language
/// decides.
struct GlimraCompare final : IFWCompareStrategy {
    FWCompareResult CheckVersion(const FWUResponsePayload& offer) const override;
};

/// Only the "bt" component counts.
struct UloCompare final : IFWCompareStrategy {
    FWCompareResult CheckVersion(const FWUResponsePayload& offer) const override;
};
