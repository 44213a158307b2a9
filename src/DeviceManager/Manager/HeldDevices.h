#pragma once

#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceManager.h"

#include <mutex>
#include <set>
#include <string>
#include <vector>

/// The devices that are kept back from the listeners while a firmware update owns them. All operations may be
/// called from any thread; none releases a device itself, so that no lock is held meanwhile.
class HeldDevices {
public:
    /// An empty serial number stands for every device of the product.
    struct Key {
        int32_t productId = 0;
        std::wstring serialNumber;
        auto operator<=>(const Key&) const = default;
    };
    struct Held {
        Key key;
        std::wstring path;
        OwnedDevice device;
    };

    void expect(const Key& key);
    /// Takes the device over and returns true when it is expected; a key with its own serial number is
    /// preferred to one for the whole product. `device` then holds the object that was kept for the same path
    /// before, if any. Otherwise it returns false and leaves `device` alone.
    bool hold(OwnedDevice& device, const std::wstring& path);
    /// Hands out what is kept for a path that was removed.
    OwnedDevice take(const std::wstring& path);
    /// Forgets exactly this key and hands out what was kept under it, in the order of arrival.
    std::vector<Held> release(const Key& key);

private:
    OwnedDevice takeLocked(const std::wstring& path);

    std::mutex m_mutex;
    std::set<Key> m_expected;
    std::vector<Held> m_held;
};
