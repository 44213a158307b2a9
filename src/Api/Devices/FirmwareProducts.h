#pragma once

#include "Api/Devices/ProductIds.h"

#include <algorithm>
#include <span>
#include <utility>

/// The products that only firmware updates treat specially: the update manager, its handlers and modules, and
/// the update coordinator. As in ProductIds.h, a set answers one question, and sets with nearly the same ids
/// are kept apart on purpose. The sets are inline because constants of other headers point to them.

// clang-format off
namespace ProductId {

constexpr eProductID kKVA6xx      = 0xAD05; ///< a USB adapter that may be visible only through its peripheral
constexpr eProductID kMirrow      = 0x1200;
constexpr eProductID kKipA        = 0xACFE;
constexpr eProductID kKipB        = 0xACFF;
constexpr eProductID kUloNonTeams = 0x016D;

/// An Ulo headset that is to become the first product may still show the second id.
constexpr std::pair<int, int> kUloFormerIds[] = {
    {0x0163, 0x015C}, {0x0164, 0x015D}, {0x0165, 0x015E}, {0x0166, 0x015F},
};

} // namespace ProductId

namespace ProductSet {

// ---- Series

inline constexpr ProductRange kVireo[]   = {{0x0117, 0x0119}, {0x011E, 0x0121}, {0x012E}};
inline constexpr ProductRange kSelvane[] = {{0x011A}, {0x011C}, {0x0137, 0x0138}};
inline constexpr ProductRange kAzuro[]   = {{0x011B}, {0x011D}};
inline constexpr ProductRange kUlo[]     = {{0x0154}, {0x015C, 0x016D}};
inline constexpr ProductRange kKeltra[]  = {{0x0127}, {0x014B, 0x014C}, {0x0155}, {0x015A, 0x015B}, {0xA511}};

/// The adapters of kUlo, in the order in which they are looked for.
inline constexpr ProductRange kFinchly[] = {{0x02E8}, {0x02E6}, {0x02E9}, {0x02E7}};

/// Headsets that may sit on a base of kNaiadra, and the bases that take each of them, in the order in which
/// they are looked for.
inline constexpr ProductRange kKip[]         = {{ProductId::kKipA}, {ProductId::kKipB}};
inline constexpr ProductRange kKipAParents[] = {{0xAC22}, {0xAC2B}, {0xAC25}};
inline constexpr ProductRange kKipBParents[] = {{0xAC20}, {0xAC29}, {0xAC26}};
constexpr std::span<const ProductRange> basesOf(int productId) {
    if (productId == ProductId::kKipA) return kKipAParents;
    if (productId == ProductId::kKipB) return kKipBParents;
    return {};
}

/// The Glimra headsets that the CSR handler accepts by cable.
inline constexpr ProductRange kGlimraByCable[] = {
    {0x0130}, {0x0132, 0x0135}, {0x0140, 0x0143}, {0x0147}, {0x0151},
};

/// The Glimra headsets that are updated by file transfer.
inline constexpr ProductRange kGlimraByFileTransfer[] = {
    {0x0130}, {0x0132, 0x0135}, {0x0140, 0x0143}, {0x0146, 0x0147}, {0x014D, 0x014E}, {0x0151, 0x0152},
    {0x0156, 0x0159}, {0xA512},
};

// ---- What the built-in handlers serve, by handler and kind of component (Firmware/DfuBehaviour.cpp)

inline constexpr ProductRange kPnxUsbDfu[] = {
    {0xAA00, 0xAA0F}, {0xAA12, 0xAA15}, {0xAA18, 0xAA1B}, {0xAB01, 0xAB02}, {0xAB11, 0xAB12}, {0xAC01}, {0xAC11},
};
inline constexpr ProductRange kTuningDfu[] = {
    {0xAB01, 0xAB02}, {0xAB11, 0xAB12}, {0xAC01}, {0xAC11}, {0xAC21}, {0xAC2A},
};
inline constexpr ProductRange kMarivoBaseDfu[] = {
    {0xAB03, 0xAB05}, {0xAC01}, {0xAC11}, {0xAC20, 0xAC22}, {0xAC24, 0xAC2B}, {0xACFC, 0xACFF},
};
inline constexpr ProductRange kMarivoTuningDfu[] = {
    {0xAB03, 0xAB05}, {0xAC20}, {0xAC22}, {0xAC24, 0xAC29}, {0xAC2B}, {0xACFC, 0xACFF},
};
inline constexpr ProductRange kMarivoLanguageDfu[] = {{0xAB03, 0xAB05}, {0xAC27, 0xAC28}, {0xAC2B}, {0xACFC, 0xACFF}};
inline constexpr ProductRange kMarivoPicDfu[]      = {{0xAC20, 0xAC22}, {0xAC24, 0xAC2B}, {0xACFC, 0xACFD}};
inline constexpr ProductRange kMirrowUsbDfu[]      = {{ProductId::kMirrow}};
inline constexpr ProductRange kTavikUsbDfu[]       = {{0xAD03, 0xAD05}};
inline constexpr ProductRange kVenloUsbDfu[]       = {{0xCA01}, {0xCA03}};
inline constexpr ProductRange kVenloBaseDfu[]      = {{0xCA01}};

// ---- How an update runs

inline constexpr ProductRange kVenloUpdatedInBootloader[] = {{0xCA00, 0xCA01}};
inline constexpr ProductRange kVenloUpdatedInPlace[]      = {{0xCA03}};

/// DECT devices that come in two variants, each with an image file of its own.
inline constexpr ProductRange kDectUC[] = {{0xAB01, 0xAB02}, {0xAC01}, {0xCA01}};
inline constexpr ProductRange kDectOC[] = {{0xAB11, 0xAB12}, {0xAC11}, {0xCA00}};

/// These products report which adapter they are connected through, and may be updated through it.
inline constexpr ProductRange kHostReporting[] = {{0xAF00, 0xAF02}, {0xAF0E}};

/// For these products, as for kRX640, the update log leaves out the version of the headset.
inline constexpr ProductRange kNoHeadsetVersionInLog[] = {{0x02E6, 0x02EC}, {0x02F2, 0x02F5}, {0x8201, 0x8203}};

/// The archives of these products hold one image for each language.
inline constexpr ProductRange kImageForEachLanguage[] = {{0xC04C, 0xC04D}, {0xC053, 0xC054}};

/// The part of kMarivo that is updated in narrow band.
inline constexpr ProductRange kNarrowBandMarivo[] = {{0xAC01}, {0xAC11}};

/// The part of kKeltra that a scheduled update passes over behind an adapter: it takes no firmware over the air.
inline constexpr ProductRange kKeltraWithoutOTA[] = {{0x0127}, {ProductId::kDellHeadset}};

/// A headset that is to become one of these products may show ProductId::kUloNonTeams.
inline constexpr ProductRange kMayShowNonTeamsId[] = {{0x015C}, {0x0163}, {ProductId::kUloNonTeams}};

/// The duration of their update is not calculated from the components.
inline constexpr ProductRange kFixedUpdateDuration[] = {{0xAB01, 0xAB02}, {0xAB11, 0xAB12}, {0xAC01}, {0xAC11}};

// ---- How versions are compared (Updates/UpdateCoordinator/FWVersionComparer.cpp)

inline constexpr ProductRange kComparedByComponent[] = {
    {0x011A, 0x011D}, {0x0127}, {0x0137, 0x0138}, {0x015A, 0x015B}, {0x02ED, 0x02EF}, {0x02F2, 0x02F7},
    {0x02FA, 0x02FC}, {0x4304}, {0x430A, 0x430F}, {0x4311, 0x4315}, {0x4317}, {0x4319, 0x431F}, {0x8201, 0x8203},
    {0xA511}, {0xA513}, {0xA900, 0xA901}, {0xA9FF}, {0xAF00, 0xAF02}, {0xAF0E}, {0xC059},
};
inline constexpr ProductRange kComparedAsGlimra[] = {
    {0x0130}, {0x0132, 0x0135}, {0x0140, 0x0143}, {0x0146, 0x0147}, {0x014D, 0x014E}, {0x0151, 0x0152},
    {0x0156, 0x0159}, {0xA512}, {0xB01A},
};

} // namespace ProductSet
// clang-format on

/// Whether a device that shows the id `shown` is the product `wanted`, or may become it by an update.
inline bool isOrMayBecome(int shown, int wanted) {
    return shown == wanted || std::ranges::count(ProductId::kUloFormerIds, std::pair(wanted, shown)) != 0 ||
           (shown == ProductId::kUloNonTeams && isIn(ProductSet::kMayShowNonTeamsId, wanted)) ||
           (isIn(ProductSet::kFinchly, shown) && isIn(ProductSet::kFinchly, wanted));
}
