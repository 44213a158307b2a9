#pragma once

#include "Api/Devices/IDevice.h"

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

/// A device path, and how often a device has been removed from it.
using DeviceVisit = std::pair<std::wstring, unsigned>;

DeviceVisit visitOf(IDevice* device);

/// The device has been removed. What its objects share is not shared with the objects that are made from now
/// on: a device that is plugged in again begins anew.
void endVisit(const std::wstring& path);

namespace detail {

template <typename State>
struct SharedStates {
    std::mutex mutex;
    std::map<DeviceVisit, std::weak_ptr<State>> known;
};

template <typename State>
SharedStates<State>& sharedStates() {
    static SharedStates<State> states;
    return states;
}

} // namespace detail

/// Returns the one `State` that all objects of the process share for the same attached device. That is needed
/// because each user of a device has a device object of its own. The state lives as long as somebody holds
/// it. Its constructor gets the device, if it takes one.
template <typename State>
std::shared_ptr<State> sharedByDevice(IDevice* device) {
    const DeviceVisit visit = visitOf(device);
    auto& states = detail::sharedStates<State>();
    const std::lock_guard lock(states.mutex);
    std::erase_if(states.known, [](const auto& entry) { return entry.second.expired(); });
    std::weak_ptr<State>& entry = states.known[visit];
    std::shared_ptr<State> shared = entry.lock();
    if (shared) return shared;
    if constexpr (std::is_constructible_v<State, IDevice*>)
        shared = std::make_shared<State>(device);
    else
        shared = std::make_shared<State>();
    entry = shared;
    return shared;
}

/// The states of this kind of all devices.
template <typename State>
std::vector<std::shared_ptr<State>> sharedByDevices() {
    auto& states = detail::sharedStates<State>();
    const std::lock_guard lock(states.mutex);
    std::vector<std::shared_ptr<State>> all;
    for (const auto& [visit, state] : states.known)
        if (auto live = state.lock()) all.push_back(std::move(live));
    return all;
}
