#pragma once

#include "Api/Devices/InterfaceOf.h"
#include "DeviceManager/Common/DeviceMute.h"
#include "DeviceManager/FirstGeneration/BaseDeviceEvents.h"
#include "DeviceManager/FirstGeneration/BaseDeviceListener.h"
#include "DeviceManager/FirstGeneration/BaseHostCommand.h"
#include "DeviceManager/Model/Device.h"
#include "DeviceManager/Model/DeviceAttributes.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/VirtualDevice.h"

#include <functional>
#include <memory>
#include <stdexcept>

/// A virtual device with the `IDevice` over it, attached and with these handlers, but without a device
/// manager.
///
///     AttachedDevice<> headset(VirtualDevice::standard());
///     headset.unit.send({1, 0x01});      // comes up as events of headset.events()
template <typename Command = BaseHostCommand, typename Events = BaseDeviceEvents,
          typename Listener = BaseDeviceListener>
class AttachedDevice {
public:
    /// `prepare` runs before the product talks to the device, to set what it answers. `usagePage` is that of
    /// its collection.
    explicit AttachedDevice(VirtualDevice::Description description,
                            const std::function<void(VirtualDevice&)>& prepare = {},
                            uint16_t usagePage = 0xFFA0)
        : unit(std::move(description)), m_path(unit.path(usagePage)) {
        if (prepare) prepare(unit);
        hidal_init();
        unit.plug();
        device = openAgain();
    }
    ~AttachedDevice() {
        device.reset();
        hidal_deinit();
    }

    /// One more attached object of the device, as each of its users has one. It must end before this.
    std::unique_ptr<Device, IDisposableDeleter> openAgain() {
        HIDAL_Device* handle = nullptr;
        if (!eventually([&] { return (handle = hidal_open(m_path.c_str())) != nullptr; }))
            throw std::runtime_error("the virtual device did not arrive");
        HID_Info info;
        Product_Info product;
        hidal_get_attributes(handle, &info);
        hidal_get_product_info(handle, &product);
        std::unique_ptr<Device, IDisposableDeleter> made(new Device(handle, info, product, nullptr));
        made->setDeviceAttributes(new DeviceAttributes(handle));
        made->setHostCommand(make<Command>(*made));
        made->setDeviceEvents(make<Events>(*made));
        made->setDeviceListener(make<Listener>(*made));
        made->attach();
        return made;
    }

    Command& command() { return get<Command, IHostCommand>(&IDevice::getHostCommand); }
    Events& events() { return get<Events, IDeviceEvents>(&IDevice::getDeviceEvents); }
    Listener& listener() { return get<Listener, IDeviceListener>(&IDevice::getDeviceListener); }

    const VirtualBus bus;
    VirtualDevice unit;
    std::unique_ptr<Device, IDisposableDeleter> device;

private:
    const std::wstring m_path;

    /// Makes a handler as the device manager does.
    template <typename Handler>
    static std::shared_ptr<Handler> make(Device& device) {
        const std::shared_ptr<Handler> handler(new Handler(&device), IDisposableDeleter());
        if (auto* const user = interfaceOf<DeviceMute::User>(handler.get())) user->joinMute();
        return handler;
    }

    template <typename Handler, typename Interface>
    Handler& get(DMResult (IDevice::*getter)(Interface**)) {
        Interface* handler = nullptr;
        (device.get()->*getter)(&handler);
        return dynamic_cast<Handler&>(*handler);
    }
};
