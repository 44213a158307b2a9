#pragma once

#include <algorithm>
#include <span>
#include <vector>

/// Product ids from `first` to `last`, both included.
struct ProductRange {
    constexpr ProductRange(int onlyOne) : first(onlyOne), last(onlyOne) {}
    constexpr ProductRange(int from, int to) : first(from), last(to) {}

    constexpr bool contains(int productId) const { return first <= productId && productId <= last; }

    int first;
    int last;
};

/// Whether one of the ranges holds the product.
template <typename Ranges>
bool isIn(const Ranges& ranges, int productId) {
    return std::ranges::any_of(ranges, [=](ProductRange range) { return range.contains(productId); });
}

/// Returns every id of the ranges, in their order.
inline std::vector<int> productIdsOf(std::span<const ProductRange> ranges) {
    std::vector<int> productIds;
    for (const ProductRange& range : ranges)
        for (int productId = range.first; productId <= range.last; ++productId)
            productIds.push_back(productId);
    return productIds;
}
