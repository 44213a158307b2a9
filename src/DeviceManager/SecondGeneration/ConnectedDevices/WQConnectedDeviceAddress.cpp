#include "DeviceManager/SecondGeneration/ConnectedDevices/WQConnectedDeviceAddress.h"

#include "Api/Devices/IDevice.h"
#include "DeviceManager/SecondGeneration/ConnectedDevices/WQConnectedDevice.h"
#include "DeviceManager/SecondGeneration/HostCommand/BaseHostCommand2.h"

WQConnectedDeviceAddress::WQConnectedDeviceAddress(BaseHostCommand2* hostCommand, IDevice* device,
                                                   const WQAddress* address, const WQAddress* parent,
                                                   uint8_t port)
    : m_address(address->clone()), m_parentAddress(parent ? parent->clone() : nullptr),
      m_originDevice(device), m_hostCommand(hostCommand), m_upStreamPort(port) {}

bool WQConnectedDeviceAddress::isEqual(IConnectedDeviceAddress* other) {
    const auto* const same = dynamic_cast<WQConnectedDeviceAddress*>(other);
    return same && m_address->isEqual(same->m_address.get());
}

bool WQConnectedDeviceAddress::contains(IConnectedDeviceAddress* other) {
    const auto* const same = dynamic_cast<WQConnectedDeviceAddress*>(other);
    return same && m_address->contains(same->m_address.get());
}

IConnectedDeviceInternal* WQConnectedDeviceAddress::createConnectedDevice() {
    return m_hostCommand ? WQConnectedDevice::createConnectedDevice(*this) : nullptr;
}

IConnectedDeviceExternalAddress* WQConnectedDeviceAddress::getUpStreamParentAddress() {
    if (!m_parentAddress) return nullptr;
    return new WQConnectedDeviceAddress(m_hostCommand, m_originDevice, m_parentAddress.get(), nullptr, 0);
}

std::shared_ptr<WQAddress> WQConnectedDeviceAddress::route() const {
    return std::shared_ptr<WQAddress>(m_address->clone());
}

BaseHostCommand2* WQConnectedDeviceAddress::getHostCommand() const {
    IHostCommand* command = nullptr;
    if (m_originDevice)
        m_originDevice->getHostCommand(&command);
    else
        LOG_ERROR(" Invalid Device");
    auto* const host = dynamic_cast<BaseHostCommand2*>(command);
    if (!host) LOG_ERROR(" Invalid BaseHostCommand2");
    return host;
}
