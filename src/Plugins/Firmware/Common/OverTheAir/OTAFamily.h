#pragma once

#include "Api/Devices/IDeviceManager.h"
#include "Api/Devices/ProductRange.h"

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
namespace OTAProducts {

constexpr ProductRange kUlo[]     = {{0x0154}, {0x015C, 0x016D}};
constexpr ProductRange kFinchly[] = {{0x02E6, 0x02E9}};
constexpr ProductRange kGlimra[]  = {
    {0x0130}, {0x0132, 0x0135}, {0x0140, 0x0143}, {0x0146, 0x0147}, {0x014D, 0x014E}, {0x0151, 0x0152},
    {0x0156, 0x0159}, {0xA512},
};

constexpr eVendorID kUloVendors[]    = {kCorvexVendorId};
constexpr eVendorID kGlimraVendors[] = {kCorvexVendorId, kDellVendorId};

} // namespace OTAProducts

constexpr OTAFamily kUloFamily{
    .headsets          = OTAProducts::kUlo,
    .adapters          = OTAProducts::kFinchly,
    .vendors           = OTAProducts::kUloVendors,
    .foreignChildText  = "Some other device is attached to dongle but it is not a Ulo platform device",
    .versionNeedsUsage = false,
    .disconnectPasses  = 400,
    .settleTime        = std::chrono::seconds(0),
};

constexpr OTAFamily kGlimraFamily{
    .headsets          = OTAProducts::kGlimra,
    .adapters          = {},
    .vendors           = OTAProducts::kGlimraVendors,
    .foreignChildText  = "Somethnig is attached to dongle but it is not Glimra device.",
    .versionNeedsUsage = true,
    .disconnectPasses  = 200,
    .settleTime        = std::chrono::seconds(5),
};
// clang-format on
