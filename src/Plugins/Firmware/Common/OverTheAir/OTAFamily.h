#pragma once

#include "Api/Devices/FirmwareProducts.h"
#include "Api/Devices/IDeviceManager.h"

#include <chrono>
#include <span>

/// All that differs between the two over-the-air plug-ins in the code that they share.
struct OTAFamily {
    /// These products are updated by cable, or over the air behind a base or an adapter.
    std::span<const ProductRange> headsets;
    /// These products are updated by cable, but only when the component is for one of them.
    std::span<const ProductRange> adapters;
    /// After a restart, the headset is looked for among the devices of these vendors.
    std::span<const eVendorID> vendors;
    const char* foreignChildText;
    bool versionNeedsUsage;          ///< Only a device with VendorUsage::kBaseVersion tells its version.
    int disconnectPasses;            ///< how many tenths of a second a restarting device may stay on the bus
    std::chrono::seconds settleTime; ///< between its return and the first request
};

// clang-format off
constexpr eVendorID kUloVendors[]    = {kCorvexVendorId};
constexpr eVendorID kGlimraVendors[] = {kCorvexVendorId, kDellVendorId};

constexpr OTAFamily kUloFamily{
    .headsets          = ProductSet::kUlo,
    .adapters          = ProductSet::kFinchly,
    .vendors           = kUloVendors,
    .foreignChildText  = "Some other device is attached to dongle but it is not a Ulo platform device",
    .versionNeedsUsage = false,
    .disconnectPasses  = 400,
    .settleTime        = std::chrono::seconds(0),
};

constexpr OTAFamily kGlimraFamily{
    .headsets          = ProductSet::kGlimraByFileTransfer,
    .adapters          = {},
    .vendors           = kGlimraVendors,
    .foreignChildText  = "Somethnig is attached to dongle but it is not Glimra device.",
    .versionNeedsUsage = true,
    .disconnectPasses  = 200,
    .settleTime        = std::chrono::seconds(5),
};
// clang-format on
