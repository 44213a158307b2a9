#pragma once

#include "DeviceManager/HID/HidAccess.h"
#include "DeviceManager/Model/DeviceAttributes.h"
#include "Portico/Clock.h"
#include "tests/Support/VirtualDevice.h"

#include <utility>

/// Test helper: the HID layer running with one virtual device, for tests of the objects above it.
class OpenVirtualDevice {
public:
    explicit OpenVirtualDevice(const VirtualDevice::Description& description = VirtualDevice::standard());
    ~OpenVirtualDevice();

    /// For an object that takes it over.
    HIDAL_Device* release() { return std::exchange(handle, nullptr); }

private:
    const Platform::FasterClock m_fast{50};
    const VirtualBus m_bus;

public:
    VirtualDevice device;
    HIDAL_Device* handle = nullptr;
};
