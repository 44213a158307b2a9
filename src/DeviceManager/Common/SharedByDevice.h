#pragma once

#include "Api/Devices/IDevice.h"

#include <iterator>
#include <map>
#include <memory>
#include <mutex>
#include <string>

/// Returns the one `State` that all objects of the process share for the same device path. That is needed
/// because each user of a device has a device object of its own. The state lives as long as somebody holds
/// it.
template <typename State>
std::shared_ptr<State> sharedByDevice(IDevice* device) {
    static std::mutex mutex;
    static std::map<std::wstring, std::weak_ptr<State>> known;

    wchar_t path[256] = {};
    if (device) device->getDevicePath(path, std::size(path));
    const std::lock_guard lock(mutex);
    std::erase_if(known, [](const auto& entry) { return entry.second.expired(); });
    std::weak_ptr<State>& entry = known[path];
    std::shared_ptr<State> shared = entry.lock();
    if (!shared) entry = shared = std::make_shared<State>();
    return shared;
}
