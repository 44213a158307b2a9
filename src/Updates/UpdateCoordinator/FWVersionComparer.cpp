#include "Updates/UpdateCoordinator/FWVersionComparer.h"

#include "Base/Trace.h"
#include "Firmware/FirmwareProducts.h"
#include "Updates/UpdateCoordinator/FWCompareStrategies.h"

#include <span>

namespace {

constexpr StandardCompare kStandard;
constexpr ComponentCompare kComponent;
constexpr GlimraCompare kGlimra;
constexpr UloCompare kUlo;
constexpr KipFWVersionCompare kKip;
constexpr SetIdCompare kSetId;

// clang-format off
constexpr ProductRange kComponentProducts[] = {
    {0x011A, 0x011D}, {0x0127}, {0x0137, 0x0138}, {0x015A, 0x015B}, {0x02ED, 0x02EF}, {0x02F2, 0x02F7},
    {0x02FA, 0x02FC}, {0x4304}, {0x430A, 0x430F}, {0x4311, 0x4315}, {0x4317}, {0x4319, 0x431F}, {0x8201, 0x8203},
    {0xA511}, {0xA513}, {0xA900, 0xA901}, {0xA9FF}, {0xAF00, 0xAF02}, {0xAF0E}, {0xC059},
};
constexpr ProductRange kGlimraProducts[] = {
    {0x0130}, {0x0132, 0x0135}, {0x0140, 0x0143}, {0x0146, 0x0147}, {0x014D, 0x014E}, {0x0151, 0x0152},
    {0x0156, 0x0159}, {0xA512}, {0xB01A},
};
constexpr ProductRange kUloProducts[]   = {{0x0154}, {0x015C, 0x016D}, {0x02E6, 0x02E9}};
constexpr ProductRange kSetIdProducts[] = {{0x0117, 0x0119}, {0x011E, 0x0121}, {0x012E}};

constexpr std::pair<std::span<const ProductRange>, const IFWCompareStrategy*> kStrategies[] = {
    {kComponentProducts, &kComponent},
    {kGlimraProducts,    &kGlimra},
    {kUloProducts,       &kUlo},
    {ProductSet::kKip,   &kKip},
    {kSetIdProducts,     &kSetId},
};
// clang-format on

} // namespace

IFWCompareStrategy::eCompareResult toCompareResult(int comparison) {
    LOG_DEBUG("result: %d", comparison);
    if (comparison < -1 || comparison > 1) return IFWCompareStrategy::CR_ERROR;
    return static_cast<IFWCompareStrategy::eCompareResult>(comparison);
}

IFWCompareStrategy::FWCompareResult FWVersionComparer::CheckVersion(const FWUResponsePayload& offer) {
    FUNCLOG;
    const auto productId = static_cast<int32_t>(strtoul(offer.productId.c_str(), nullptr, 16));
    return getVersionComparer(productId).CheckVersion(offer);
}

const IFWCompareStrategy& FWVersionComparer::getVersionComparer(int32_t productId) {
    LOG_INFO("Retrieving version comparer for pid: %d", productId);
    for (const auto& [products, strategy] : kStrategies)
        if (isIn(products, productId)) return *strategy;
    return kStandard;
}
