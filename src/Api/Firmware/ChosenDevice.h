#pragma once

#include <cstdint>
#include <string>
#include <vector>

class IDevice;

/// The device that an update writes, as it was when the update chose it. By this the manager and the handlers
/// know it again after each restart, each re-plug and each change of its product id. Its serial number
/// decides. Where one of the two tells none, the port does.
struct ChosenDevice {
    std::wstring serialNumber; ///< empty when it told none or was in its loader
    uint32_t port = 0;         ///< its USB location, or that of the base behind which it sits
    /// The paths of the devices that stayed when it left for a restart. None of them is the one that returns.
    std::vector<std::wstring> bystanders = {};

    /// Call it before the device at `itsPath` can be back.
    void noteBystanders(const std::wstring& itsPath);

    bool isSame(IDevice& device) const;
    /// The same for what is reached by this path. `toldNumber` is empty for a loader, because that may tell a
    /// number of its own.
    bool isSame(const std::wstring& path, const std::wstring& toldNumber) const;
};
