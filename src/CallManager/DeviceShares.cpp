#include "CallManager/DeviceShares.h"

#include "CallManager/DeviceInfo.h"

namespace Corvex {

void DeviceShares::update(const std::vector<std::unique_ptr<DeviceInfo>>& devices, const DeviceInfo* active) {
    std::vector<Share> shares;
    for (const auto& device : devices)
        shares.push_back({device->m_path, device->m_iDevice});
    std::shared_ptr<IDevice> activeShare = active ? active->m_iDevice : nullptr;
    const std::lock_guard lock(m_mutex);
    m_shares.swap(shares); // The old shares are released after unlocking.
    m_active.swap(activeShare);
}

std::shared_ptr<IDevice> DeviceShares::active() const {
    const std::lock_guard lock(m_mutex);
    return m_active;
}

std::shared_ptr<IDevice> DeviceShares::at(const std::wstring& path) const {
    const std::lock_guard lock(m_mutex);
    for (const Share& share : m_shares)
        if (share.path == path) return share.device;
    return nullptr;
}

std::shared_ptr<IDevice> DeviceShares::of(const IDevice* device) const {
    const std::lock_guard lock(m_mutex);
    for (const Share& share : m_shares)
        if (share.device.get() == device) return share.device;
    return nullptr;
}

} // namespace Corvex
