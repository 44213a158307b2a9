#pragma once

#include "Api/Devices/IDevice.h"

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <type_traits>
#include <utility>

/// A device path, and how often a device has been removed from it.
using DeviceVisit = std::pair<std::wstring, unsigned>;

DeviceVisit visitOf(IDevice* device);

/// The device has been removed. What its objects share is not shared with the objects that are made from now
/// on: a device that is plugged in again begins anew.
void endVisit(const std::wstring& path);

/// Returns the one `State` that all objects of the process share for the same attached device. That is needed
/// because each user of a device has a device object of its own. The state lives as long as somebody holds
/// it. Its constructor gets the device, if it takes one.
template <typename State>
std::shared_ptr<State> sharedByDevice(IDevice* device) {
    static std::mutex mutex;
    static std::map<DeviceVisit, std::weak_ptr<State>> known;

    const DeviceVisit visit = visitOf(device);
    const std::lock_guard lock(mutex);
    std::erase_if(known, [](const auto& entry) { return entry.second.expired(); });
    std::weak_ptr<State>& entry = known[visit];
    std::shared_ptr<State> shared = entry.lock();
    if (shared) return shared;
    if constexpr (std::is_constructible_v<State, IDevice*>)
        shared = std::make_shared<State>(device);
    else
        shared = std::make_shared<State>();
    entry = shared;
    return shared;
}
