#include "Api/Devices/IDeviceManager.h"
#include "Base/SerialQueue.h"
#include "Base/Trace.h"
#include "DeviceManager/HID/INonCvxDeviceNotification.h"
#include "DeviceManager/HID/MacAudioDevice.h"

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace {

/// Returns nothing for a Corvex device and for one that is not connected through USB.
std::optional<NonCvxDeviceInfo> loadNonCvxInfo(const AudioDeviceInfo& info) {
    if (info.vendorId == kCorvexVendorId) return {};
    if (info.transport != L"USB" && info.transport != L"usb") {
        LOG_INFO("Non cvx device ,not connected through USB, detected.");
        return {};
    }
    return NonCvxDeviceInfo{info.name, info.deviceId, info.productId, info.vendorId};
}

/// No lock is held during the callback, so a listener may ask for the list.
class MacNonCvxDeviceNotification : public INonCvxDeviceNotification {
public:
    explicit MacNonCvxDeviceNotification(NonCvxDeviceCallback callback) : m_callback(std::move(callback)) {}
    ~MacNonCvxDeviceNotification() override {
        m_audioDevices.UnInit();
        m_worker.stop();
    }

    int Init() override {
        FUNCLOG;
        if (m_isInitialised) {
            LOG_INFO("WinNonCvxDeviceNotificaiton is already initialized.");
            return 0;
        }
        m_isInitialised = m_audioDevices.Init() == 0;
        if (m_isInitialised) return 0;
        LOG_WARN("There is no sound server, so other makers' audio devices are not seen until one starts.");
        return -1;
    }

    bool getNonCvxDevices(std::vector<NonCvxDeviceInfo>& devices) override {
        FUNCLOG;
        const std::vector<AudioDeviceInfo> attached = MacAudioDevice::getAttachedAudioDevices();
        for (const AudioDeviceInfo& each : attached)
            if (const auto info = loadNonCvxInfo(each)) devices.push_back(*info);
        return !attached.empty() || Platform::hasSoundServer();
    }

private:
    void handleAudioDeviceEvent(eAudioDeviceNotificationEvent event, const std::string& id) {
        m_worker.post([this, event, id] { event == AudioDeviceAdded ? added(id) : removed(id); });
    }

    void added(const std::string& id) {
        const auto attached = MacAudioDevice::getAudioDeviceInfo(id);
        const auto info = attached ? loadNonCvxInfo(*attached) : std::nullopt;
        if (info && m_reported.emplace(id, *info).second) m_callback(NonCvxDeviceAdded, *info);
    }

    void removed(const std::string& id) {
        if (const auto reported = m_reported.extract(id)) m_callback(NonCvxDeviceRemoved, reported.mapped());
    }

    const NonCvxDeviceCallback m_callback;
    bool m_isInitialised = false;                       ///< with a sound server
    std::map<std::string, NonCvxDeviceInfo> m_reported; ///< only on the worker
    Platform::SerialQueue m_worker{"NonCvxDevices"};
    MacAudioDevice m_audioDevices{
        std::bind_front(&MacNonCvxDeviceNotification::handleAudioDeviceEvent, this)};
};

} // namespace

std::unique_ptr<INonCvxDeviceNotification> createNonCvxDeviceNotifier(NonCvxDeviceCallback callback) {
    return std::make_unique<MacNonCvxDeviceNotification>(std::move(callback));
}
