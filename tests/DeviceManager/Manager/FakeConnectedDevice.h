#pragma once

#include "Api/Devices/IConnectedDevice.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceExt.h"
#include "Api/Devices/IDeviceManager.h"

#include <atomic>
#include <memory>
#include <string>

/// Test helper: devices that only pretend to be connected behind an attached one. A route is a text; a route
/// that begins with another one lies behind it.

inline IDeviceExtInternal& extensionOf(IDevice& device) {
    return dynamic_cast<IDeviceExtInternal&>(*device.getDeviceManager()->getDeviceExtension(&device, false));
}

class FakeAddress : public IConnectedDeviceExternalAddress {
public:
    FakeAddress(IDevice* origin, std::string route, bool enumerated = false)
        : m_origin(origin), m_route(std::move(route)), m_enumerated(enumerated) {}
    void Release() override { delete this; }
    bool isEqual(IConnectedDeviceAddress* other) override { return routeOf(other) == m_route; }
    bool contains(IConnectedDeviceAddress* other) override { return routeOf(other).starts_with(m_route); }
    IConnectedDeviceAddress* clone() override { return new FakeAddress(*this); }
    bool fromEnumeration() override { return m_enumerated; }
    IDevice* getOriginDevice() override { return m_origin; }
    IDevice* getUsingDevice() override { return nullptr; }
    void setUsingDevice(IDevice*) override {}
    IConnectedDeviceInternal* createConnectedDevice() override;
    uint8_t getUpStreamPort() override { return 1; }
    IConnectedDeviceExternalAddress* getUpStreamParentAddress() override {
        return m_route.size() < 2 ? nullptr
                                  : new FakeAddress(m_origin, m_route.substr(0, m_route.size() - 1));
    }
    const std::string& route() const { return m_route; }

private:
    static const std::string& routeOf(IConnectedDeviceAddress* address) {
        return dynamic_cast<FakeAddress&>(*address).m_route;
    }

    IDevice* const m_origin;
    const std::string m_route;
    const bool m_enumerated;
};

class FakeConnectedDevice : public IConnectedDeviceInternal {
public:
    explicit FakeConnectedDevice(const FakeAddress& address) : m_address(address) { ++alive; }
    ~FakeConnectedDevice() override { --alive; }

    void Release() override {
        bool inUse = false;
        ReleaseInternal(m_address.getOriginDevice(), inUse);
    }
    DMResult ReleaseInternal(IDevice* device, bool& inUse) override {
        IConnectedDeviceInternal* removed = nullptr;
        while (extensionOf(*device).RemoveConnectedDevice(&m_address, &removed) == DM_RESULT_SUCCESS)
            continue;
        extensionOf(*device).RemoveConnectedDeviceSubtree(&m_address, true);
        inUse = false;
        delete this;
        return DM_RESULT_SUCCESS;
    }
    bool ignorablePort(uint8_t) override { return m_address.route() == "i"; }

    int32_t getProductID() override { return productId; }
    int32_t getVendorID() override { return 0x047F; }
    DMResult getProductName(wchar_t* buffer, int length) override {
        std::swprintf(buffer, length, L"Headset %s", m_address.route().c_str());
        return DM_RESULT_SUCCESS;
    }
    DMResult getSerialNumber(unsigned char* buffer, int) override {
        std::fill_n(buffer, 16, uint8_t{0x0A});
        return DM_RESULT_SUCCESS;
    }
    DMResult getVersion(VersionType, wchar_t* buffer, unsigned int length) override {
        std::swprintf(buffer, length, L"1.2");
        return DM_RESULT_SUCCESS;
    }
    DMResult getManufacturerName(wchar_t*, int) override { return DM_RESULT_FAIL; }
    DMResult getModelID(unsigned short&) override { return DM_RESULT_FAIL; }
    DMResult getDeviceSettings(IConnectedDeviceSettings**) override { return DM_RESULT_FAIL; }
    DMResult registerCallback(IConnectedDeviceCallback* listener) override {
        return m_events.subscribe(listener);
    }
    DMResult unregisterCallback(IConnectedDeviceCallback* listener) override {
        return m_events.cancel_subscription(listener);
    }
    bool IsConnected() override { return true; }
    bool IsMobilePhone() override { return false; }
    bool IsHeadset() override { return true; }
    IConnectedDeviceAddress* getAddress() override { return m_address.clone(); }
    DMEvent<IConnectedDeviceCallback>& getConnectedDeviceEvents() override { return m_events; }

    static inline std::atomic<int> alive = 0;
    static inline std::atomic<int> productId = 0x0166;

private:
    FakeAddress m_address;
    DMEvent<IConnectedDeviceCallback> m_events;
};

inline IConnectedDeviceInternal* FakeAddress::createConnectedDevice() {
    return new FakeConnectedDevice(*this);
}
