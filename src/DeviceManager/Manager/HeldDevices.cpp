#include "DeviceManager/Manager/HeldDevices.h"

#include <algorithm>

void HeldDevices::expect(const Key& key) {
    const std::lock_guard lock(m_mutex);
    m_expected.insert(key);
}

bool HeldDevices::hold(OwnedDevice& device, const std::wstring& path) {
    wchar_t serialNumber[256] = {};
    device->getSerialNumber(serialNumber, std::size(serialNumber));
    const int32_t productId = device->getProductID();

    const std::lock_guard lock(m_mutex);
    for (const Key& key : {Key{productId, serialNumber}, Key{productId, {}}}) {
        if (!m_expected.contains(key)) continue;
        OwnedDevice older = takeLocked(path);
        m_held.push_back({key, path, std::move(device)});
        device = std::move(older);
        return true;
    }
    return false;
}

OwnedDevice HeldDevices::take(const std::wstring& path) {
    const std::lock_guard lock(m_mutex);
    return takeLocked(path);
}

std::vector<HeldDevices::Held> HeldDevices::release(const Key& key) {
    const std::lock_guard lock(m_mutex);
    m_expected.erase(key);
    const auto kept =
        std::ranges::stable_partition(m_held, [&](const Held& held) { return held.key != key; });
    std::vector<Held> released(std::make_move_iterator(kept.begin()), std::make_move_iterator(kept.end()));
    m_held.erase(kept.begin(), kept.end());
    return released;
}

OwnedDevice HeldDevices::takeLocked(const std::wstring& path) {
    const auto held = std::ranges::find(m_held, path, &Held::path);
    if (held == m_held.end()) return nullptr;
    OwnedDevice device = std::move(held->device);
    m_held.erase(held);
    return device;
}
