#pragma once

#include <cstdint>
#include <memory>
#include <vector>

class IConnectedDevice;
class IConnectedDeviceSettings;

struct ConnectedDeviceArrivedArgs {
    int32_t productId = 0;
    int32_t originProductId = 0; ///< of the base or adapter that carries it
};

class IConnectedDeviceProviderListener {
public:
    virtual void onConnectedDeviceArrived(const ConnectedDeviceArrivedArgs& args) = 0;

protected:
    virtual ~IConnectedDeviceProviderListener() = default;
};

/// Knows the children that are connected behind the attached bases and adapters. It may be used from any
/// thread.
class IConnectedDeviceProvider {
public:
    struct IConnectedDeviceData {
        std::shared_ptr<IConnectedDevice> device;
        std::shared_ptr<IConnectedDeviceSettings> settings;
    };

    /// Returns the first child with this product id, or null when there is none.
    virtual std::shared_ptr<IConnectedDeviceData> getConnectedDeviceFromPid(int32_t productId) = 0;
    /// The product ids of the children behind the attached device with this product id.
    virtual std::vector<int32_t> getListOfConnectedDevices(int32_t originProductId) = 0;

    /// The listener is not owned.
    virtual void registerConnectedDeviceProviderListener(IConnectedDeviceProviderListener* listener) = 0;
    virtual void unregisterConnectedDeviceProviderListener(IConnectedDeviceProviderListener* listener) = 0;
    /// Returns all children with this product id.
    virtual std::vector<std::shared_ptr<IConnectedDevice>> getConnectedDevices(int32_t productId) = 0;

protected:
    virtual ~IConnectedDeviceProvider() = default;
};
