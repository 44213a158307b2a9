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

/// They tell which adapter they sit behind, and may be updated there.
constexpr ProductRange kHostReporting[] = {{0xAF00, 0xAF02}, {0xAF0E}};

/// The update log leaves out the version of their headset, as it does for kRX640.
constexpr ProductRange kNoHeadsetVersionInLog[] = {{0x02E6, 0x02EC}, {0x02F2, 0x02F5}, {0x8201, 0x8203}};

} // namespace ProductSet
// clang-format on
