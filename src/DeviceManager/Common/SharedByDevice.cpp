#include "DeviceManager/Common/SharedByDevice.h"

#include <iterator>

namespace {

std::mutex s_mutex;
std::map<std::wstring, unsigned> s_removals;

} // namespace

DeviceVisit visitOf(IDevice* device) {
    wchar_t path[256] = {};
    if (device) device->getDevicePath(path, std::size(path));
    const std::lock_guard lock(s_mutex);
    const auto removals = s_removals.find(path);
    return {path, removals == s_removals.end() ? 0 : removals->second};
}

void endVisit(const std::wstring& path) {
    const std::lock_guard lock(s_mutex);
    ++s_removals[path];
}
