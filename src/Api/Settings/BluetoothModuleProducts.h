#pragma once

#include "Api/Devices/ProductRange.h"

namespace ProductSet {

// clang-format off
/// A series of Bluetooth headsets whose module keeps the mute reminder under a key of its own.
constexpr ProductRange kJ4XX[] = {{0x010A, 0x010D}, {0x0124, 0x0125}, {0x0129, 0x012A}, {0x0139, 0x013C}};
// clang-format on

} // namespace ProductSet
