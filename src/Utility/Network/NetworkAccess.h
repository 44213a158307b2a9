#pragma once

namespace Corvex {

/// Sets `accessible` to whether the system has a route to the internet now, without sending anything. Always
/// returns true.
bool isInternetAccessible(bool& accessible);

/// For tests: `isInternetAccessible` reports `accessible` while this object lives. Only one such object may
/// exist at a time.
class PretendedInternetAccess {
public:
    explicit PretendedInternetAccess(bool accessible);
    ~PretendedInternetAccess();
    PretendedInternetAccess(const PretendedInternetAccess&) = delete;
    PretendedInternetAccess& operator=(const PretendedInternetAccess&) = delete;
};

} // namespace Corvex
