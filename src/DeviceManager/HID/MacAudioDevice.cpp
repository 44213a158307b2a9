#include "DeviceManager/HID/MacAudioDevice.h"

#include "Base/Guarded.h"
#include "Base/SerialQueue.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Platform/UsbLocation.h"
#include "Portico/Clock.h"

#include <chrono>
#include <cwchar>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <thread>
#include <utility>
#include <vector>

using Platform::SoundDevice;
using Platform::SoundDirection;

namespace {

constexpr std::chrono::seconds kServerSearchInterval{5};

struct UsbAudioDevice {
    SoundDevice first; ///< its first output, or else its first input
    int endPoints = MacAudioDevice::None;
};

std::map<std::string, UsbAudioDevice> usbAudioDevices() {
    std::map<std::string, UsbAudioDevice> devices;
    for (const SoundDirection direction : {SoundDirection::Output, SoundDirection::Input}) {
        const int endPoint =
            direction == SoundDirection::Output ? MacAudioDevice::Output : MacAudioDevice::Input;
        for (const SoundDevice& device : Platform::soundDevices(direction))
            if (device.bus == "usb" && !device.busPath.empty() && !device.isMonitor)
                devices.try_emplace(device.busPath, UsbAudioDevice{device}).first->second.endPoints |=
                    endPoint;
    }
    return devices;
}

std::set<std::string> getNewAudioDeviceIds() {
    std::set<std::string> ids;
    for (const auto& [id, device] : usbAudioDevices())
        ids.insert(id);
    return ids;
}

std::optional<AudioDeviceInfo> describe(const SoundDevice& device) {
    const std::string& name = device.product.empty() ? device.description : device.product;
    const auto vendorId = static_cast<uint16_t>(device.vendorId);
    const auto productId = static_cast<uint16_t>(device.productId);
    if (name.empty() || vendorId == 0 || productId == 0) return {};
    wchar_t deviceId[32] = {};
    std::swprintf(deviceId, std::size(deviceId), L"%x_vid_%04hx_pid_%04hx",
                  Platform::locationIdOfAddress(device.busPath), vendorId, productId);
    return AudioDeviceInfo{wide(name), deviceId, L"USB", productId, vendorId};
}

} // namespace

int MacAudioDevice::Init() {
    FUNCLOG;
    if (m_thread.joinable()) return 0;
    const bool isWatching = watch();
    if (isWatching) m_ids = getNewAudioDeviceIds();
    m_isEnding = false;
    m_thread = std::thread(&MacAudioDevice::run, this);
    return isWatching ? 0 : -1;
}

void MacAudioDevice::UnInit() {
    FUNCLOG;
    {
        const std::lock_guard lock(m_mutex);
        m_isEnding = true;
    }
    m_wake.notify_all();
    if (m_thread.joinable()) m_thread.join();
    m_watch.reset();
}

bool MacAudioDevice::watch() {
    const auto changed = [this] {
        const std::lock_guard lock(m_mutex);
        m_hasChanged = true;
        m_wake.notify_all();
    };
    m_watch = std::make_unique<Platform::SoundWatch>(changed, Platform::SoundWatch::ArrivalsAndRemovals);
    return m_watch->isWatching();
}

void MacAudioDevice::run() {
    Platform::setThreadName("audioDeviceQueue");
    const auto isWoken = [this] { return m_hasChanged || m_isEnding; };
    for (;;) {
        std::unique_lock lock(m_mutex);
        if (m_watch->isWatching())
            m_wake.wait(lock, isWoken);
        else
            Platform::waitFor(m_wake, lock, kServerSearchInterval, isWoken);
        if (m_isEnding) return;
        const bool hasChanged = std::exchange(m_hasChanged, false);
        lock.unlock();
        guarded("following the audio devices failed: ", [&] {
            if (hasChanged || watch()) updateAudioDevicesList();
        });
    }
}

void MacAudioDevice::updateAudioDevicesList() {
    const std::set<std::string> before = std::exchange(m_ids, getNewAudioDeviceIds());
    for (const std::string& id : before)
        if (!m_ids.contains(id)) m_callback(AudioDeviceRemoved, id);
    for (const std::string& id : m_ids)
        if (!before.contains(id)) m_callback(AudioDeviceAdded, id);
}

std::optional<AudioDeviceInfo> MacAudioDevice::getAudioDeviceInfo(const std::string& audioDeviceId) {
    return describe(usbAudioDevices()[audioDeviceId].first);
}

std::vector<AudioDeviceInfo> MacAudioDevice::getAttachedAudioDevices() {
    std::vector<AudioDeviceInfo> attached;
    for (const auto& [id, device] : usbAudioDevices())
        if (const auto info = describe(device.first)) attached.push_back(*info);
    return attached;
}

MacAudioDevice::EndPointType MacAudioDevice::getEndPointType(const std::string& audioDeviceId) {
    return static_cast<EndPointType>(usbAudioDevices()[audioDeviceId].endPoints);
}
