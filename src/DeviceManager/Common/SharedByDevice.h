#pragma once

#include "Api/Devices/IDevice.h"

#include <iterator>
#include <map>
#include <memory>
#include <mutex>
#include <string>

/// The one `State` of all objects of the process for the same device: each of its users has a device object
/// of his own. It lives as long as one of them holds it.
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
