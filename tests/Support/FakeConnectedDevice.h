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

IDeviceExtInternal& extensionOf(IDevice& device);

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
    IConnectedDeviceExternalAddress* getUpStreamParentAddress() override;
    const std::string& route() const { return m_route; }

private:
    static const std::string& routeOf(IConnectedDeviceAddress* address);

    IDevice* const m_origin;
    const std::string m_route;
    const bool m_enumerated;
};

class FakeConnectedDevice : public IConnectedDeviceInternal {
public:
    explicit FakeConnectedDevice(const FakeAddress& address) : m_address(address) { ++alive; }
    ~FakeConnectedDevice() override { --alive; }

    void Release() override;
    DMResult ReleaseInternal(IDevice* device, bool& inUse) override;
    bool ignorablePort(uint8_t) override { return m_address.route() == "i"; }

    int32_t getProductID() override { return productId; }
    int32_t getVendorID() override { return 0x047F; }
    DMResult getProductName(wchar_t* buffer, int length) override;
    DMResult getSerialNumber(unsigned char* buffer, int) override;
    DMResult getVersion(VersionType, wchar_t* buffer, unsigned int length) override;
    DMResult getManufacturerName(wchar_t*, int) override { return DM_RESULT_FAIL; }
    DMResult getModelID(unsigned short&) override { return DM_RESULT_FAIL; }
    DMResult getDeviceSettings(IConnectedDeviceSettings**) override { return DM_RESULT_FAIL; }
    DMResult registerCallback(IConnectedDeviceCallback* listener) override;
    DMResult unregisterCallback(IConnectedDeviceCallback* listener) override;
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
