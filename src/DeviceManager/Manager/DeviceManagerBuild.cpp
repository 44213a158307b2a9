#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/InterfaceOf.h"
#include "Api/Devices/ProductIds.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Common/DeviceMute.h"
#include "DeviceManager/FirstGeneration/BaseDeviceEvents.h"
#include "DeviceManager/FirstGeneration/BaseDeviceListener.h"
#include "DeviceManager/FirstGeneration/BaseHostCommand.h"
#include "DeviceManager/HID/HidAccess.h"
#include "DeviceManager/HID/InstalledDevices.h"
#include "DeviceManager/Manager/DeviceManager.h"
#include "DeviceManager/Model/Device.h"
#include "DeviceManager/Model/DeviceAttributes.h"

#include <cwchar>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

namespace {

/// Returns the vendor's name for the log.
const char* vendorName(int vendorId) {
    return vendorId == kCorvexVendorId ? "Corvex" : vendorId == kDellVendorId ? "Dell SKU" : "Orvanecom";
}

uint16_t topLevelPage(Device& device) {
    return device.getDeviceAttributes()->GetDeviceCaps()->UsagePage;
}

/// Returns the product id of the device's installed-devices entry, or nothing for an interface that is not
/// served.
std::optional<int> configuredProductId(Device& device) {
    const int productId = device.getProductID();
    if (productId != ProductId::kChimehall) return productId;
    switch (topLevelPage(device)) {
    case kConsumerPage:
        if (!device.getDeviceAttributes()->HasBtnUsage(kVendorPage, VendorUsage::kVolumeDownHeld,
                                                       ReportTypeInput))
            return {};
        return ProductId::kChimehall;
    case kSecondGenerationPage:
        return ProductId::kThalor;
    default:
        return {};
    }
}

bool usagePagesEqual(uint16_t page, const std::wstring& text) {
    return !text.empty() && std::wcstoul(text.c_str(), nullptr, 16) == page;
}

/// Makes an object of the class with this name, or of the first-generation class `Base` when the name is not
/// registered.
template <typename Base, typename Handler>
std::shared_ptr<Handler> createStaticIntf(const HandlerRegistry<Handler>& registry, const std::wstring& name,
                                          Device& device) {
    Handler* const registered = registry.create(name, &device);
    std::shared_ptr<Handler> handler(registered ? registered : new Base(&device), IDisposableDeleter());
    if (auto* const user = interfaceOf<DeviceMute::User>(handler.get())) user->joinMute();
    return handler;
}

} // namespace

/// Opens the device and gives it its attributes, but no handlers.
DeviceManager::BuiltDevice DeviceManager::openDevice(const wchar_t* path) {
    std::unique_ptr<HIDAL_Device, decltype(&hidal_close)> handle(hidal_open(path), hidal_close);
    if (!handle) return nullptr;
    HID_Info info;
    if (hidal_get_attributes(handle.get(), &info) != HIDAL_OK) {
        LOG_INFO("Unable to retrieve HID info"); // It has left while it was opened.
        return nullptr;
    }
    Product_Info product;
    if (hidal_get_product_info(handle.get(), &product) != HIDAL_OK) return nullptr;

    auto attributes = std::make_unique<DeviceAttributes>(handle.get());
    BuiltDevice device(new Device(handle.get(), info, product, this));
    handle.release();
    device->setDeviceAttributes(attributes.release());
    return device;
}

DeviceManager::BuiltDevice DeviceManager::getDeviceImp(const wchar_t* path) {
    return getDeviceImp(path, m_filterEnabled);
}

DeviceManager::BuiltDevice DeviceManager::getDeviceImp(const wchar_t* path, bool filter) {
    BuiltDevice device = openDevice(path);
    if (!device) return nullptr;

    const int vendorId = device->getVendorID();
    const int productId = device->getProductID();
    if (vendorId == kCorvexVendorId && isIn(ProductSet::kMustStayOpen, productId)) keepOpen(path);

    const bool isFiltered = vendorId == kCorvexVendorId || vendorId == kDellVendorId;
    const bool isSupported = isFiltered
                                 ? !filter || isSupportedDevice(*device)
                                 : vendorId != kOrvanecomVendorId || productId == ProductId::kVideoDevice;
    if (!isSupported) {
        LOG_INFO("%s Found %s device HID usage page which is NOT supported, PID: %x UsagePage: %x",
                 __PRETTY_FUNCTION__, vendorName(vendorId), productId, topLevelPage(*device));
        return nullptr;
    }
    const bool hasHandlers = setDeviceBehavior(*device) == 0;
    if (!isFiltered) return device; // with whatever handlers it got
    if (!hasHandlers) return nullptr;
    LOG_DEBUG("%s Found %s device HID usage page which IS supported, PID: %x UsagePage: %x",
              __PRETTY_FUNCTION__, vendorName(vendorId), productId, topLevelPage(*device));
    return device;
}

DeviceManager::BuiltDevice DeviceManager::getDeviceImp(uint16_t usagePage, const wchar_t* path) {
    BuiltDevice device = openDevice(path);
    if (!device) return nullptr;
    const uint16_t page = topLevelPage(*device);
    const int productId = device->getProductID();
    if (page != usagePage) {
        LOG_INFO("%sFound a device with non matching HID usage page, PID: %x UsagePage: %x",
                 __PRETTY_FUNCTION__, productId, page);
        return nullptr;
    }
    if (setDeviceBehavior(*device) != 0) return nullptr;
    LOG_DEBUG("%sFound a device with matching HID usage page, PID: %x UsagePage: %x", __PRETTY_FUNCTION__,
              productId, page);
    return device;
}

void DeviceManager::keepOpen(const wchar_t* path) {
    BuiltDevice device = openDevice(path);
    {
        const std::lock_guard lock(m_internalMutex);
        std::swap(device, m_internalDevice);
    }
    // `device` now holds the device that was kept open before. It is released here, after unlocking.
}

bool DeviceManager::isSupportedDevice(Device& device) {
    if (isIn(ProductSet::kUnsupported, device.getProductID())) return false;
    const IDeviceAttributes* const attributes = device.getDeviceAttributes();
    if (!attributes) {
        LOG_ERROR("%s Device IDeviceAttributes is nullptr", __PRETTY_FUNCTION__);
        return false;
    }
    const std::optional<int> productId = configuredProductId(device);
    if (!productId) return false;
    boost::shared_ptr<DeviceConfig> entry;
    if (GetDeviceHandler(*productId, entry) != DM_RESULT_SUCCESS)
        return DeviceAttributes::isCvxHid1UsagePageSupportedDevice(attributes) ||
               DeviceAttributes::isCvxHid2UsagePageSupportedDevice(attributes);

    const uint16_t page = topLevelPage(device);
    if (usagePagesEqual(page, entry->UsagePage)) return true;
    LOG_INFO("%s This device usage page: %x does not match DeviceConfig value from ZD.xml: 0x%lx",
             __PRETTY_FUNCTION__, page, std::wcstoul(entry->UsagePage.c_str(), nullptr, 16));
    return false;
}

/// Gives the device its name and its handlers, and returns 0. Returns -1 when the device is not served or a
/// handler cannot be made.
int DeviceManager::setDeviceBehavior(Device& device) {
    return xcptnet(-1, [&] {
        const std::optional<int> productId = configuredProductId(device);
        if (!productId) return -1;
        IDeviceAttributes& attributes = *device.getDeviceAttributes();
        boost::shared_ptr<DeviceConfig> entry;
        if (GetDeviceHandler(*productId, entry) == DM_RESULT_SUCCESS) {
            device.setInternalName(entry->Name);
            setHandlers(device, entry->HostCommandHandler, entry->DeviceEventHandler,
                        entry->DeviceListenerHandler);
            if (!entry->HostCommandDelay.empty())
                attributes.SetDelayTime(
                    static_cast<int>(std::wcstol(entry->HostCommandDelay.c_str(), nullptr, 10)));
        } else if (attributes.HasUsage(kSecondGenerationPage, SecondGenerationUsage::kProtocol)) {
            const bool display = attributes.HasUsage(kSecondGenerationPage, SecondGenerationUsage::kDisplay);
            device.setInternalName(L"BaseDevice2");
            setHandlers(device, L"BaseHostCommand2", L"BaseDeviceEvents2",
                        display ? L"BaseDisplayDeviceListener2" : L"BaseDeviceListener2");
        } else if (device.getProductID() == ProductId::kVideoDevice) {
            device.setInternalName(L"VideoBaseDevice");
            setHandlers(device, L"VideoBaseHostCommand", L"VideoBaseDeviceEvents",
                        L"VideoBaseDeviceListener");
        } else {
            device.setInternalName(L"BaseDevice");
            setHandlers(device, L"BaseHostCommand", L"BaseDeviceEvents", L"BaseDeviceListener");
        }
        return 0;
    });
}

/// The order matters: each handler fetches the earlier ones from the device.
void DeviceManager::setHandlers(Device& device, const std::wstring& hostCommand,
                                const std::wstring& deviceEvents, const std::wstring& deviceListener) {
    device.setHostCommand(createStaticIntf<BaseHostCommand>(m_hostCommands, hostCommand, device));
    device.setDeviceEvents(createStaticIntf<BaseDeviceEvents>(m_deviceEvents, deviceEvents, device));
    device.setDeviceListener(createStaticIntf<BaseDeviceListener>(m_deviceListeners, deviceListener, device));
}
