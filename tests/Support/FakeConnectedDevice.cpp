#include "tests/Support/FakeConnectedDevice.h"

#include <algorithm>
#include <cwchar>

IDeviceExtInternal& extensionOf(IDevice& device) {
    return dynamic_cast<IDeviceExtInternal&>(*device.getDeviceManager()->getDeviceExtension(&device, false));
}

IConnectedDeviceExternalAddress* FakeAddress::getUpStreamParentAddress() {
    return m_route.size() < 2 ? nullptr : new FakeAddress(m_origin, m_route.substr(0, m_route.size() - 1));
}

const std::string& FakeAddress::routeOf(IConnectedDeviceAddress* address) {
    return dynamic_cast<FakeAddress&>(*address).m_route;
}

void FakeConnectedDevice::Release() {
    bool inUse = false;
    ReleaseInternal(m_address.getOriginDevice(), inUse);
}

DMResult FakeConnectedDevice::ReleaseInternal(IDevice* device, bool& inUse) {
    IConnectedDeviceInternal* removed = nullptr;
    while (extensionOf(*device).RemoveConnectedDevice(&m_address, &removed) == DM_RESULT_SUCCESS)
        continue;
    extensionOf(*device).RemoveConnectedDeviceSubtree(&m_address, true);
    inUse = false;
    delete this;
    return DM_RESULT_SUCCESS;
}

DMResult FakeConnectedDevice::getProductName(wchar_t* buffer, int length) {
    std::swprintf(buffer, length, L"Headset %s", m_address.route().c_str());
    return DM_RESULT_SUCCESS;
}

DMResult FakeConnectedDevice::getSerialNumber(unsigned char* buffer, int) {
    std::fill_n(buffer, 16, uint8_t{0x0A});
    return DM_RESULT_SUCCESS;
}

DMResult FakeConnectedDevice::getVersion(VersionType, wchar_t* buffer, unsigned int length) {
    std::swprintf(buffer, length, L"1.2");
    return DM_RESULT_SUCCESS;
}

DMResult FakeConnectedDevice::registerCallback(IConnectedDeviceCallback* listener) {
    return m_events.subscribe(listener);
}

DMResult FakeConnectedDevice::unregisterCallback(IConnectedDeviceCallback* listener) {
    return m_events.cancel_subscription(listener);
}

IConnectedDeviceInternal* FakeAddress::createConnectedDevice() {
    return new FakeConnectedDevice(*this);
}
