#pragma once

#include "Api/Devices/IConnectedDeviceAddress.h"

#include <memory>

class BaseHostCommand2;
class WQAddress;

/// Names one device behind a second-generation device: its route, the attached device through which it is
/// reached, and the node and port on which it hangs. The WQ addresses are copied; the devices and the host
/// command are borrowed. It has no lock, so each thread uses a copy of its own.
class WQConnectedDeviceAddress final : public IConnectedDeviceExternalAddress {
public:
    /// `address` must not be null; `parent` may be.
    WQConnectedDeviceAddress(BaseHostCommand2* hostCommand, IDevice* device, const WQAddress* address,
                             const WQAddress* parent, uint8_t port);
    /// A key to look a device up by its route alone.
    explicit WQConnectedDeviceAddress(const WQAddress* address)
        : WQConnectedDeviceAddress(nullptr, nullptr, address, nullptr, 0) {}

    void Release() override { delete this; }
    bool isEqual(IConnectedDeviceAddress* other) override;
    bool contains(IConnectedDeviceAddress* other) override;
    IConnectedDeviceAddress* clone() override { return new WQConnectedDeviceAddress(*this); }
    bool fromEnumeration() override { return m_fromEnumeration; }
    IDevice* getOriginDevice() override { return m_usingDevice ? m_usingDevice : m_originDevice; }
    IDevice* getUsingDevice() override { return m_usingDevice; }
    void setUsingDevice(IDevice* device) override { m_usingDevice = device; }
    IConnectedDeviceInternal* createConnectedDevice() override;
    uint8_t getUpStreamPort() override { return m_upStreamPort; }
    /// Returns null when there is no parent. The address that is returned has no parent of its own.
    IConnectedDeviceExternalAddress* getUpStreamParentAddress() override;

    /// A copy of the route.
    std::shared_ptr<WQAddress> route() const;
    /// The device through which it was discovered, whichever device is using it.
    IDevice* discoveredThrough() const { return m_originDevice; }
    /// Returns the host command of the device through which it was discovered. Logs an error and returns null
    /// when there is no such device, or when its host command is of another class.
    BaseHostCommand2* getHostCommand() const;
    void forgetDevices() { m_originDevice = m_usingDevice = nullptr; }

    bool m_fromEnumeration = false;

private:
    // Copies of this object share the two routes, which never change.
    std::shared_ptr<const WQAddress> m_address;
    std::shared_ptr<const WQAddress> m_parentAddress;
    IDevice* m_usingDevice = nullptr;
    IDevice* m_originDevice;
    BaseHostCommand2* m_hostCommand;
    uint8_t m_upStreamPort;
};
