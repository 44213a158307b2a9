#pragma once

#include "Api/Devices/ProductIds.h"

/// The products that only firmware updates treat specially.

// clang-format off
namespace ProductId {

constexpr eProductID kKVA6xx = 0xAD05; ///< a USB adapter that may be visible only through its peripheral
constexpr eProductID kMirrow = 0x1200;
constexpr eProductID kKipA   = 0xACFE;
constexpr eProductID kKipB   = 0xACFF;

} // namespace ProductId

namespace ProductSet {

/// Headsets that may sit on a Naiadra base, and the bases that take each of them.
constexpr ProductRange kKip[]         = {{0xACFE, 0xACFF}};
constexpr ProductRange kKipAParents[] = {{0xAC22}, {0xAC25}, {0xAC2B}};
constexpr ProductRange kKipBParents[] = {{0xAC20}, {0xAC26}, {0xAC29}};
constexpr ProductRange kNaiadra[]     = {{0xAC20, 0xAC22}, {0xAC24, 0xAC26}, {0xAC29, 0xAC2B}};

/// These products report which adapter they are connected through, and may be updated through it.
constexpr ProductRange kHostReporting[] = {{0xAF00, 0xAF02}, {0xAF0E}};

/// For these products, as for kRX640, the update log leaves out the version of the headset.
constexpr ProductRange kNoHeadsetVersionInLog[] = {{0x02E6, 0x02EC}, {0x02F2, 0x02F5}, {0x8201, 0x8203}};

} // namespace ProductSet
// clang-format on
