#pragma once

#include <list>
#include <string>
#include <thread>

/// Takes the place of the product's virtual HID bus, and hands each virtual device that connects to the
/// kernel. So the product meets the same simulated devices as in all other tests, but through hidraw. Its
/// devices must be unplugged before it ends.
class KernelHidBridge {
public:
    enum class Way {
        Uhid, ///< as a HID device without a USB device above it
        Usb,  ///< as a USB device, of which there can be only one
    };

    explicit KernelHidBridge(Way way);
    ~KernelHidBridge();

    const std::string socketPath;

private:
    const int m_listener;
    std::list<std::jthread> m_devices;
    std::thread m_acceptor;
};
