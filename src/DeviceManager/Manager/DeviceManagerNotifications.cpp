#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/ProductIds.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Common/DeviceMute.h"
#include "DeviceManager/Common/SharedByDevice.h"
#include "DeviceManager/HID/HidAccess.h"
#include "DeviceManager/Manager/DeviceManager.h"
#include "DeviceManager/Model/Device.h"

#include <algorithm>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace {

bool isAnnouncedCorvexDevice(Device& device) {
    return device.getVendorID() != kCorvexVendorId || device.getProductID() != ProductId::kCardamoBootloader;
}

bool isSupportedVideoDevice(Device& device) {
    return device.getVendorID() == kOrvanecomVendorId && device.getProductID() == ProductId::kVideoDevice;
}

bool isSupportedDellSKU(Device& device) {
    IDeviceAttributes* const attributes = device.getDeviceAttributes();
    return attributes && device.getVendorID() == kDellVendorId &&
           (attributes->HasUsage(kSecondGenerationPage, SecondGenerationUsage::kProtocol) ||
            device.getProductID() == ProductId::kDellHeadset);
}

struct Vendor {
    bool (*hasPath)(const wchar_t* path);
    const char* openFailure;
    bool (*isAnnounced)(Device& device);
};

// clang-format off
constexpr Vendor kVendors[] = {
    {hidal_is_corvex_device,    "Unable to open device.",       isAnnouncedCorvexDevice},
    {hidal_is_orvanecom_device, "Unable to open Video device.", isSupportedVideoDevice},
    {hidal_is_dell_device,      "Unable to open device.",       isSupportedDellSKU},
};
// clang-format on

NonCvxDeviceArgs argsOf(const NonCvxDeviceInfo& info) {
    NonCvxDeviceArgs args;
    info.deviceId.copy(args.idText, std::size(args.idText) - 1);
    info.name.copy(args.nameText, std::size(args.nameText) - 1);
    args.productId = info.productId;
    args.vendorId = info.vendorId;
    return args;
}

std::wstring textOf(const wchar_t* text) {
    return text ? text : L"";
}

} // namespace

// --- Events of the HID layer ------------------------------------------------------------------------------

void DeviceManager::HandleHidDeviceNotification(eDeviceNotificationEvent event, const wchar_t* path) {
    FUNCLOG;
    void_xcptnet([&] {
        DeviceManager* const manager = live();
        if (!manager) return;
        switch (event) {
        case DeviceArrival:
            return manager->hidDeviceArrived(path);
        case DeviceRemoval:
            return manager->hidDeviceRemoved(path);
        case SystemSuspending:
            return manager->notifySuspend();
        case SystemResuming:
            return manager->notifyResume();
        }
    });
}

void DeviceManager::hidDeviceArrived(const wchar_t* path) {
    const auto vendor = std::ranges::find_if(kVendors, [&](const Vendor& one) { return one.hasPath(path); });
    if (vendor == std::end(kVendors)) return;
    BuiltDevice device = getDeviceImp(path, true);
    if (!device) {
        LOG_DEBUG(vendor->openFailure);
        return;
    }
    if (vendor->isAnnounced(*device)) notifyDeviceAdded(std::move(device), path);
}

void DeviceManager::hidDeviceRemoved(const wchar_t* path) {
    endVisit(path);
    BuiltDevice removed; // released after unlocking
    {
        const std::lock_guard lock(m_internalMutex);
        if (m_internalDevice && DeviceDecorator(m_internalDevice.get()).getDevicePath() == path)
            removed = std::move(m_internalDevice);
    }
    removed.reset();
    notifyDeviceRemoved(path);
}

/// A raw USB device is announced without a device object.
void DeviceManager::HandleUsbRawDeviceNotification(eDeviceNotificationEvent event, const wchar_t* path) {
    FUNCLOG;
    void_xcptnet([&] {
        DeviceManager* const manager = live();
        if (!manager) return;
        auto& listeners = manager->m_genericListeners;
        const std::wstring device(path);
        switch (event) {
        case DeviceArrival:
            return listeners.announce([device](IGenericDeviceCallback& listener) {
                listener.onGenericDeviceAdded(nullptr, device.c_str());
            });
        case DeviceRemoval:
            return listeners.announce([device](IGenericDeviceCallback& listener) {
                listener.onGenericDeviceRemoved(device.c_str());
            });
        case SystemSuspending:
            LOG_INFO("System going into sleep mode");
            return listeners.announce(std::mem_fn(&IGenericDeviceCallback::onGenericSystemSuspending));
        case SystemResuming:
            LOG_INFO("System resuming from sleep mode");
            return listeners.announce(std::mem_fn(&IGenericDeviceCallback::onGenericSystemResuming));
        }
    });
}

// --- To the listeners -------------------------------------------------------------------------------------

/// The first listener gets this object, every other one a fresh one; what nobody took is released. A device
/// that has left meanwhile is not announced: its removal may have been announced already.
void DeviceManager::notifyDeviceAdded(OwnedDevice device, const std::wstring& path) {
    if (m_held.hold(device, path)) return;
    const auto first = std::make_shared<OwnedDevice>(std::move(device));
    m_listeners.announce([this, first, path](IDeviceManagerCallback& listener) {
        if (!m_hidNotifier->HasArrived(path.c_str())) return;
        OwnedDevice own = *first ? std::move(*first) : getDeviceImp(path.c_str(), true);
        if (own) listener.onDeviceAdded(own.release(), path.c_str());
    });
}

void DeviceManager::notifyDeviceRemoved(const std::wstring& path) {
    m_held.take(path).reset();
    m_listeners.announce(
        [path](IDeviceManagerCallback& listener) { listener.onDeviceRemoved(path.c_str()); });
}

void DeviceManager::notifySuspend() {
    LOG_INFO("System going into sleep mode");
    m_listeners.announce(std::mem_fn(&IDeviceManagerCallback::onSystemSuspending));
}

void DeviceManager::notifyResume() {
    LOG_INFO("System resuming from sleep mode");
    for (const std::shared_ptr<DeviceMute>& mute : sharedByDevices<DeviceMute>())
        mute->askAgain();
    m_listeners.announce(std::mem_fn(&IDeviceManagerCallback::onSystemResuming));
}

DMResult DeviceManager::registerCallback(IDeviceManagerCallback* listener) {
    return m_listeners.add(listener) ? DM_RESULT_SUCCESS : DM_RESULT_FAIL;
}

DMResult DeviceManager::unregisterCallback(IDeviceManagerCallback* listener) {
    LOG_DEBUG("callback: %p", static_cast<void*>(listener));
    const bool found = m_listeners.remove(listener);
    LOG_DEBUG("found: %d", found);
    return found ? DM_RESULT_SUCCESS : DM_RESULT_FAIL;
}

DMResult DeviceManager::registerCallback(IGenericDeviceCallback* listener) {
    return m_genericListeners.add(listener) ? DM_RESULT_SUCCESS : DM_RESULT_FAIL;
}

DMResult DeviceManager::unregisterCallback(IGenericDeviceCallback* listener) {
    return m_genericListeners.remove(listener) ? DM_RESULT_SUCCESS : DM_RESULT_FAIL;
}

// --- Devices kept back during a firmware update -----------------------------------------------------------

DMResult DeviceManager::issueAPB(int32_t productId, const wchar_t* serialNumber) {
    FUNCLOG;
    m_held.expect({productId, textOf(serialNumber)});
    return DM_RESULT_SUCCESS;
}

DMResult DeviceManager::cancelAPB(int32_t productId, const wchar_t* serialNumber) {
    FUNCLOG;
    for (HeldDevices::Held& held : m_held.release({productId, textOf(serialNumber)}))
        notifyDeviceAdded(std::move(held.device), held.path);
    return DM_RESULT_SUCCESS;
}

// --- Other makers' audio devices --------------------------------------------------------------------------

void DeviceManager::watchNonCvxDevices(
    const std::function<std::unique_ptr<INonCvxDeviceNotification>(NonCvxDeviceCallback)>& make) {
    m_nonCvxNotifier = make([this](eNonCvxDeviceNotificationEvent event, const NonCvxDeviceInfo& info) {
        notifyNonCvxDeviceEvent(event, info);
    });
    if (!m_nonCvxNotifier)
        LogWriter_error("NonCvxDevice notifier instantiation failed", __PRETTY_FUNCTION__, "DeviceManager");
    else
        m_nonCvxNotifier->Init(); // it logs what it lacks
}

void DeviceManager::notifyNonCvxDeviceEvent(eNonCvxDeviceNotificationEvent event,
                                            const NonCvxDeviceInfo& info) {
    LOG_INFO("Non cvx device event detected");
    m_genericListeners.announce([event, args = argsOf(info)](IGenericDeviceCallback& listener) {
        if (event == NonCvxDeviceAdded) listener.onNonCvxDeviceAdded(args);
        if (event == NonCvxDeviceRemoved) listener.onNonCvxDeviceRemoved(args);
    });
}

DMResult DeviceManager::getNonCvxDevices(NonCvxDeviceArgs** devices, int32_t& count) {
    if (!m_nonCvxNotifier) {
        LOG_ERROR("NonCvx device notification module is not insantiated.");
        return DM_RESULT_FAIL;
    }
    std::vector<NonCvxDeviceInfo> present;
    if (!m_nonCvxNotifier->getNonCvxDevices(present)) return DM_RESULT_FAIL;
    count = static_cast<int32_t>(present.size());
    if (present.empty()) return DM_RESULT_SUCCESS;
    *devices = new NonCvxDeviceArgs[present.size()];
    std::ranges::transform(present, *devices, argsOf);
    return DM_RESULT_SUCCESS;
}
