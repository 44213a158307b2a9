#pragma once

#include "Platform/Usb.h"

#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

class SimulatedUsbBus;

/// A device model for the simulated bus. All hooks run under `lock()`, which is one recursive lock for the
/// bus and all models: take it in what a test or another thread calls, and wait for nothing under it.
class SimulatedUsbDevice : public std::enable_shared_from_this<SimulatedUsbDevice> {
public:
    using Bytes = std::vector<uint8_t>;

    struct Description {
        Bytes descriptors; ///< the device descriptor, then the configuration
        /// The bus answers requests for these by index; sysfs shows those that the device descriptor names.
        std::map<uint8_t, std::string> strings;
        /// The kernel's drivers by interface number. Requests to such an interface fail until it is claimed.
        std::map<uint8_t, std::string> drivers;
        bool configured = true;
    };

    enum class Reply {
        Done,
        Stall,
        Silence, ///< the transfer waits until its time-out or the unplug
    };

    virtual ~SimulatedUsbDevice() = default;

    static std::unique_lock<std::recursive_mutex> lock();
    /// "12 01 00" as bytes.
    static Bytes bytesOf(std::string_view hex);

    /// Valid from the first SimulatedUsbBus::plug on.
    uint32_t locationId() const;
    bool isPlugged() const;
    /// These two may be called from a hook too; the transfer during which the device leaves fails.
    void unplug();
    /// The device leaves, when it is there, and arrives at its port with a new address and description.
    void replug();

    /// The interfaces that somebody has claimed.
    std::set<uint8_t> claimed() const;
    /// How often the port was reset.
    int resets() const;

    /// A connection to the model without libusb and without a bus, for long runs. Silence is a time-out at
    /// once. `unplug` and `replug` end it.
    std::unique_ptr<Platform::UsbConnection> connectDirectly();

protected:
    /// Asked at every arrival.
    virtual Description describe() = 0;
    /// Gets every control request but those for the device descriptor, the configuration and the strings of
    /// the description. `data` is what the host sends or, for a request to the host, zeros of the length
    /// asked for: replace them by the answer, which is cut to that length.
    virtual Reply control(const Platform::UsbSetup& setup, Bytes& data) = 0;
    /// The port is reset. True lets the device leave and arrive anew.
    virtual bool reset() { return false; }
    /// The kernel's driver takes or loses an interface: at arrival and removal, at a claim and its release.
    /// Here a headset plugs and unplugs its device on the virtual HID bus.
    virtual void driverChanged(uint8_t /*interface*/, bool /*bound*/) {}

    /// Queues one transfer for the host to read from an interrupt endpoint.
    void sendInterrupt(uint8_t endpoint, Bytes data);

private:
    friend class SimulatedUsbBus;
    friend class SimulatedUsbKernel;
    friend class DirectUsbConnection;

    void arrive();
    void bindDriver(uint8_t interface, bool bound);
    bool isHeldByDriver(const Platform::UsbSetup& setup) const;
    Reply answer(const Platform::UsbSetup& setup, Bytes& data);
    std::optional<Bytes> knownDescriptor(uint16_t value) const;
    Reply takeInterrupt(uint8_t endpoint, Bytes& data);
    void resetPort();

    SimulatedUsbBus* m_bus = nullptr;
    uint8_t m_port = 0;
    int m_arrival = 0; ///< tells this stay on the bus from all others; 0 while unplugged
    int m_resets = 0;
    Description m_description;
    std::set<uint8_t> m_bound;
    std::set<uint8_t> m_claimed;
    std::map<uint8_t, std::deque<Bytes>> m_interrupts;
};

/// USB bus 1 under umockdev, so that the real libusb and libudev run, in this process and in its children. It
/// hides the computer's own devices. One at a time; make it before threads, and keep it longer than its
/// users. libusb spins while it waits here, so measure nothing. The test folder links UsbTestSupport.
///
///     SimulatedUsbBus bus;
///     const auto device = bus.plug(std::make_shared<MyModel>());
///     const auto connection = Platform::openUsbDevice(*Platform::usbDeviceAt(device->locationId()));
class SimulatedUsbBus {
public:
    SimulatedUsbBus();
    ~SimulatedUsbBus();

    /// The bus keeps the model until its own end. Port 2 is the location 0x01200000.
    template <typename Model>
    std::shared_ptr<Model> plug(std::shared_ptr<Model> device, uint8_t port = 2) {
        adopt(device, port);
        return device;
    }

private:
    friend class SimulatedUsbDevice;

    void adopt(std::shared_ptr<SimulatedUsbDevice> device, uint8_t port);

    const std::unique_ptr<class SimulatedUsbKernel> m_kernel;
};

/// A device that only is there: it stalls every request of its own.
class PlainUsbDevice : public SimulatedUsbDevice {
public:
    PlainUsbDevice(uint16_t vendorId, uint16_t productId);

    /// Counts from the next arrival on. At first it has one HID interface and no strings.
    Description description;

protected:
    Description describe() override { return description; }
    Reply control(const Platform::UsbSetup&, Bytes&) override { return Reply::Stall; }
};
