#include "Updates/UpdateCoordinator/FWVersionComparer.h"

#include "Api/Devices/FirmwareProducts.h"
#include "Base/Trace.h"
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
constexpr std::pair<std::span<const ProductRange>, const IFWCompareStrategy*> kStrategies[] = {
    {ProductSet::kComparedByComponent, &kComponent},
    {ProductSet::kComparedAsGlimra,    &kGlimra},
    {ProductSet::kUlo,                 &kUlo},
    {ProductSet::kFinchly,             &kUlo},
    {ProductSet::kKip,                 &kKip},
    {ProductSet::kVireo,               &kSetId},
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
