#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <vector>

class IDevice;

namespace Corvex {

struct DeviceInfo;

/// Shares of the devices in the call manager's set, for those who must not wait for its main lock. May be
/// used from any thread. A search returns null when it finds no device.
class DeviceShares {
public:
    /// To be called, with the main lock held, whenever the set or the active device has changed.
    void update(const std::vector<std::unique_ptr<DeviceInfo>>& devices, const DeviceInfo* active);

    std::shared_ptr<IDevice> active() const; ///< also when it is not attached any more
    std::shared_ptr<IDevice> at(const std::wstring& path) const;
    std::shared_ptr<IDevice> of(const IDevice* device) const;

private:
    struct Share {
        std::wstring path;
        std::shared_ptr<IDevice> device;
    };

    mutable std::mutex m_mutex;
    std::vector<Share> m_shares;
    std::shared_ptr<IDevice> m_active;
};

} // namespace Corvex
