#include "tests/Support/Usb/SimulatedUsbBus.h"

#include "Platform/UsbLocation.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <linux/usbdevice_fs.h>
#include <list>
#include <memory>
#include <optional>
#include <sstream>
#include <stdexcept>
#include <string>
#include <string_view>
#include <sys/ioctl.h>
#include <umockdev.h>
#include <vector>

using Platform::UsbSetup;
using Bytes = SimulatedUsbDevice::Bytes;
using Reply = SimulatedUsbDevice::Reply;

namespace {

constexpr uint8_t kToHost = 0x80;
constexpr size_t kSetupLength = 8;
constexpr size_t kDeviceDescriptorLength = 18;

struct DataUnref {
    void operator()(UMockdevIoctlData* data) const { umockdev_ioctl_data_unref(data); }
};
/// Memory of the program that calls the ioctl.
using Memory = std::unique_ptr<UMockdevIoctlData, DataUnref>;

Memory resolve(UMockdevIoctlData* data, size_t offset, size_t length) {
    return Memory(umockdev_ioctl_data_resolve(data, offset, length, nullptr));
}

template <typename Argument>
Argument argumentOf(UMockdevIoctlClient* client) {
    Argument argument;
    std::memcpy(&argument, resolve(umockdev_ioctl_client_get_arg(client), 0, sizeof(argument))->data,
                sizeof(argument));
    return argument;
}

std::string hexOf(const Bytes& bytes) {
    std::string text;
    for (const uint8_t byte : bytes)
        text += {"0123456789ABCDEF"[byte >> 4], "0123456789ABCDEF"[byte & 15]};
    return text;
}

std::string threeDigits(int number) {
    return std::to_string(1000 + number).substr(1);
}

/// The device in umockdev's notation.
std::string recordOf(const std::string& path, int address, const SimulatedUsbDevice::Description& device) {
    const std::string node = "bus/usb/001/" + threeDigits(address);
    std::ostringstream text;
    text << "P: " << path << "\nN: " << node << "=" << hexOf(device.descriptors)
         << "\nE: SUBSYSTEM=usb\nE: DEVTYPE=usb_device\nE: BUSNUM=001\nE: DEVNUM=" << threeDigits(address)
         << "\nE: DEVNAME=/dev/" << node << "\nA: busnum=1\\n\nA: devnum=" << address
         << "\\n\nA: speed=12\\n\nA: bConfigurationValue=" << (device.configured ? "1" : "") << "\\n\n";
    for (const auto& [name, offset] : {std::pair{"idVendor", 8}, {"idProduct", 10}, {"bcdDevice", 12}})
        text << "A: " << name << "=" << hexOf({device.descriptors.at(offset + 1), device.descriptors[offset]})
             << "\\n\n";
    for (const auto& [name, offset] : {std::pair{"manufacturer", 14}, {"product", 15}, {"serial", 16}})
        if (const auto found = device.strings.find(device.descriptors.at(offset));
            found != device.strings.end())
            text << "A: " << name << "=" << found->second << "\\n\n";
    text << "H: descriptors=" << hexOf(device.descriptors) << "\n\n";
    for (const auto& [interface, driver] : device.drivers)
        text << "P: " << path << path.substr(path.rfind('/')) << ":1." << int{interface}
             << "\nE: SUBSYSTEM=usb\nE: DEVTYPE=usb_interface\nE: DRIVER=" << driver << "\n\n";
    return text.str();
}

} // namespace

/// The kernel's side: sysfs, the events and the ioctls of the device nodes.
class SimulatedUsbKernel {
public:
    SimulatedUsbKernel() {
        g_signal_connect(m_handler, "handle-ioctl", G_CALLBACK(handleIoctl), this);
        PlainUsbDevice hub(0x1D6B, 0x0002);
        hub.description.drivers.clear();
        publish(recordOf("/devices/usb1", 1, hub.description));
    }

    ~SimulatedUsbKernel() {
        for (const auto& device : devices)
            device->unplug();
        {
            const auto lock = SimulatedUsbDevice::lock();
            for (const auto& device : devices)
                device->m_bus = nullptr;
            s_current = nullptr;
        }
        g_object_unref(m_testbed);
        g_object_unref(m_handler);
    }

    void add(SimulatedUsbDevice& device) {
        s_current = this;
        m_lastAddress = m_lastAddress == 127 ? 2 : m_lastAddress + 1;
        while (m_nodes.contains(nodeOf(m_lastAddress)) && m_nodes[nodeOf(m_lastAddress)].isThere())
            m_lastAddress = m_lastAddress == 127 ? 2 : m_lastAddress + 1;
        const std::string node = nodeOf(m_lastAddress);
        if (!m_nodes.contains(node))
            umockdev_testbed_attach_ioctl(m_testbed, node.c_str(), m_handler, nullptr);
        m_nodes[node] = {&device, device.m_arrival};
        publish(recordOf(pathOf(device), m_lastAddress, device.m_description));
    }

    void remove(const SimulatedUsbDevice& device) {
        const std::string path = "/sys" + pathOf(device);
        for (const auto& [interface, driver] : device.m_description.drivers) {
            const std::string name = path.substr(path.rfind('/')) + ":1." + std::to_string(interface);
            umockdev_testbed_remove_device(m_testbed, (path + name).c_str());
        }
        umockdev_testbed_uevent(m_testbed, path.c_str(), "remove");
        umockdev_testbed_remove_device(m_testbed, path.c_str());
    }

    std::vector<std::shared_ptr<SimulatedUsbDevice>> devices;

private:
    /// A device during one stay on the bus.
    struct Stay {
        SimulatedUsbDevice* device = nullptr;
        int arrival = 0;

        bool isThere() const { return device && device->m_arrival == arrival; }
    };

    struct Transfer {
        Memory urbMemory;
        Memory buffer;
        bool isDone = false;

        usbdevfs_urb& urb() const { return *reinterpret_cast<usbdevfs_urb*>(urbMemory->data); }
        void finish(int status) {
            urb().status = status;
            isDone = true;
        }
        void deliver(const Bytes& data, size_t offset) {
            const size_t room = urb().buffer_length - offset;
            urb().actual_length = static_cast<int>(std::min(data.size(), room));
            std::copy_n(data.begin(), urb().actual_length, buffer->data + offset);
            finish(data.size() > room ? -EOVERFLOW : 0);
        }
    };

    struct OpenNode : Stay {
        std::list<Transfer> transfers;
        std::set<uint8_t> claimed;
    };

    static std::string nodeOf(int address) { return "/dev/bus/usb/001/" + threeDigits(address); }
    static std::string pathOf(const SimulatedUsbDevice& device) {
        return "/devices/usb1/1-" + std::to_string(device.m_port);
    }

    void publish(const std::string& record) {
        GError* error = nullptr;
        if (!umockdev_testbed_add_from_string(m_testbed, record.c_str(), &error))
            throw std::runtime_error(error->message);
    }

    static gboolean handleIoctl(UMockdevIoctlBase*, UMockdevIoctlClient* client, gpointer kernel) {
        const auto lock = SimulatedUsbDevice::lock();
        const int error = kernel == s_current ? s_current->ioctl(client) : ENODEV;
        umockdev_ioctl_client_complete(client, error ? -1 : 0, error);
        return TRUE;
    }

    /// A program that ends loses its claims, but the drivers do not come back.
    static void handleClose(gpointer kernel, GObject* client) {
        const auto lock = SimulatedUsbDevice::lock();
        if (kernel != s_current) return;
        const auto closed = s_current->m_open.extract(reinterpret_cast<UMockdevIoctlClient*>(client));
        if (!closed || !closed.mapped().isThere()) return;
        for (const uint8_t interface : closed.mapped().claimed)
            closed.mapped().device->m_claimed.erase(interface);
    }

    /// Answers the error number.
    int ioctl(UMockdevIoctlClient* client) {
        const auto [entry, isNew] = m_open.try_emplace(client);
        OpenNode& node = entry->second;
        if (isNew) {
            static_cast<Stay&>(node) = m_nodes[umockdev_ioctl_client_get_devnode(client)];
            // The signal "client-vanished" does not come.
            g_object_weak_ref(G_OBJECT(client), handleClose, this);
        }

        const gulong request = umockdev_ioctl_client_get_request(client);
        if (request == USBDEVFS_REAPURB || request == USBDEVFS_REAPURBNDELAY) return reap(node, client);
        if (request == USBDEVFS_DISCARDURB) return discard(node, client);
        if (!node.isThere()) return ENODEV;
        switch (request) {
        case USBDEVFS_SUBMITURB:
            return submit(node, client);
        case USBDEVFS_GET_CAPABILITIES:
            return ENOTTY;
        case USBDEVFS_DISCONNECT_CLAIM:
            return claim(node, argumentOf<usbdevfs_disconnect_claim>(client).interface, true);
        case USBDEVFS_CLAIMINTERFACE:
            return claim(node, argumentOf<unsigned>(client), false);
        case USBDEVFS_RELEASEINTERFACE:
            return release(node, argumentOf<unsigned>(client));
        case USBDEVFS_IOCTL: {
            const auto command = argumentOf<usbdevfs_ioctl>(client);
            node.device->bindDriver(command.ifno, command.ioctl_code == USBDEVFS_CONNECT);
            return 0;
        }
        case USBDEVFS_SETCONFIGURATION:
            umockdev_testbed_set_attribute(m_testbed, ("/sys" + pathOf(*node.device)).c_str(),
                                           "bConfigurationValue",
                                           (std::to_string(argumentOf<int>(client)) + "\n").c_str());
            return 0;
        case USBDEVFS_RESET:
            node.device->resetPort();
            return node.isThere() ? 0 : ENODEV;
        default:
            return 0;
        }
    }

    static int claim(OpenNode& node, uint8_t interface, bool detaches) {
        if (node.device->m_claimed.contains(interface)) return node.claimed.contains(interface) ? 0 : EBUSY;
        if (node.device->m_bound.contains(interface) && !detaches) return EBUSY;
        node.device->bindDriver(interface, false);
        node.device->m_claimed.insert(interface);
        node.claimed.insert(interface);
        return 0;
    }

    static int release(OpenNode& node, uint8_t interface) {
        if (!node.claimed.erase(interface)) return EINVAL;
        node.device->m_claimed.erase(interface);
        return 0;
    }

    static int submit(OpenNode& node, UMockdevIoctlClient* client) {
        Transfer transfer{resolve(umockdev_ioctl_client_get_arg(client), 0, sizeof(usbdevfs_urb))};
        transfer.buffer =
            resolve(transfer.urbMemory.get(), offsetof(usbdevfs_urb, buffer), transfer.urb().buffer_length);
        if (transfer.urb().type == USBDEVFS_URB_TYPE_CONTROL) {
            const uint8_t* const bytes = transfer.buffer->data;
            const UsbSetup setup{bytes[0], bytes[1], static_cast<uint16_t>(bytes[2] | bytes[3] << 8),
                                 static_cast<uint16_t>(bytes[4] | bytes[5] << 8)};
            if (node.device->isHeldByDriver(setup)) return EBUSY;
            Bytes data(bytes + kSetupLength, bytes + transfer.urb().buffer_length);
            const Reply reply = node.device->answer(setup, data);
            if (reply == Reply::Done && node.isThere()) transfer.deliver(data, kSetupLength);
            if (reply == Reply::Stall && node.isThere()) transfer.finish(-EPIPE);
        }
        node.transfers.push_back(std::move(transfer));
        return 0;
    }

    static int reap(OpenNode& node, UMockdevIoctlClient* client) {
        for (Transfer& transfer : node.transfers) {
            if (transfer.isDone) continue;
            Bytes data;
            if (!node.isThere())
                transfer.finish(-ESHUTDOWN);
            else if (node.device->takeInterrupt(transfer.urb().endpoint, data) == Reply::Done)
                transfer.deliver(data, 0);
        }
        const auto done = std::ranges::find(node.transfers, true, &Transfer::isDone);
        if (done == node.transfers.end()) return node.isThere() ? EAGAIN : ENODEV;
        const Memory pointer = resolve(umockdev_ioctl_client_get_arg(client), 0, sizeof(void*));
        umockdev_ioctl_data_set_ptr(pointer.get(), 0, done->urbMemory.get());
        node.transfers.erase(done);
        return 0;
    }

    static int discard(OpenNode& node, UMockdevIoctlClient* client) {
        gulong address = 0;
        std::memcpy(&address, umockdev_ioctl_client_get_arg(client)->data, sizeof(address));
        for (Transfer& transfer : node.transfers) {
            if (transfer.isDone || transfer.urbMemory->client_addr != address) continue;
            transfer.finish(-ENOENT);
            return 0;
        }
        return EINVAL;
    }

    /// umockdev's thread may still call while the bus ends.
    static inline SimulatedUsbKernel* s_current = nullptr;

    UMockdevTestbed* const m_testbed = umockdev_testbed_new();
    UMockdevIoctlBase* const m_handler = umockdev_ioctl_base_new();
    int m_lastAddress = 1;
    std::map<std::string, Stay> m_nodes;
    std::map<UMockdevIoctlClient*, OpenNode> m_open;
};

SimulatedUsbBus::SimulatedUsbBus() : m_kernel(std::make_unique<SimulatedUsbKernel>()) {}

SimulatedUsbBus::~SimulatedUsbBus() = default;

void SimulatedUsbBus::adopt(std::shared_ptr<SimulatedUsbDevice> device, uint8_t port) {
    const auto lock = SimulatedUsbDevice::lock();
    device->unplug();
    device->m_bus = this;
    device->m_port = port;
    m_kernel->devices.push_back(device);
    device->arrive();
}

// --- A device ----------------------------------------------------------------------------------------------

std::unique_lock<std::recursive_mutex> SimulatedUsbDevice::lock() {
    static std::recursive_mutex mutex;
    return std::unique_lock(mutex);
}

Bytes SimulatedUsbDevice::bytesOf(std::string_view hex) {
    Bytes bytes;
    std::istringstream text{std::string(hex)};
    for (unsigned byte = 0; text >> std::hex >> byte;)
        bytes.push_back(static_cast<uint8_t>(byte));
    return bytes;
}

uint32_t SimulatedUsbDevice::locationId() const {
    return Platform::usbLocationId(1, &m_port, 1);
}

bool SimulatedUsbDevice::isPlugged() const {
    const auto held = lock();
    return m_arrival != 0;
}

std::set<uint8_t> SimulatedUsbDevice::claimed() const {
    const auto held = lock();
    return m_claimed;
}

int SimulatedUsbDevice::resets() const {
    const auto held = lock();
    return m_resets;
}

void SimulatedUsbDevice::arrive() {
    static int arrivals = 0;
    m_arrival = ++arrivals;
    m_interrupts.clear();
    m_description = describe();
    if (m_bus) m_bus->m_kernel->add(*this);
    for (const auto& [interface, driver] : m_description.drivers)
        bindDriver(interface, true);
}

void SimulatedUsbDevice::unplug() {
    const auto held = lock();
    if (m_arrival == 0) return;
    m_arrival = 0;
    m_claimed.clear();
    for (const auto& [interface, driver] : m_description.drivers)
        bindDriver(interface, false);
    if (m_bus) m_bus->m_kernel->remove(*this);
}

void SimulatedUsbDevice::replug() {
    const auto held = lock();
    unplug();
    arrive();
}

void SimulatedUsbDevice::sendInterrupt(uint8_t endpoint, Bytes data) {
    const auto held = lock();
    m_interrupts[endpoint].push_back(std::move(data));
}

Reply SimulatedUsbDevice::takeInterrupt(uint8_t endpoint, Bytes& data) {
    std::deque<Bytes>& waiting = m_interrupts[endpoint];
    if (waiting.empty()) return Reply::Silence;
    data = std::move(waiting.front());
    waiting.pop_front();
    return Reply::Done;
}

void SimulatedUsbDevice::bindDriver(uint8_t interface, bool bound) {
    if (!m_description.drivers.contains(interface)) return;
    if (bound ? m_bound.insert(interface).second : m_bound.erase(interface) > 0)
        driverChanged(interface, bound);
}

bool SimulatedUsbDevice::isHeldByDriver(const UsbSetup& setup) const {
    const bool isVendorRequest = (setup.requestType & 0x60) == 0x40;
    const bool goesToInterface = (setup.requestType & 0x1F) == 1;
    return goesToInterface && !isVendorRequest && m_bound.contains(setup.index & 0xFF);
}

void SimulatedUsbDevice::resetPort() {
    ++m_resets;
    if (reset() && m_arrival != 0) replug();
}

std::optional<Bytes> SimulatedUsbDevice::knownDescriptor(uint16_t value) const {
    const Bytes& all = m_description.descriptors;
    if (value == 0x0100) return Bytes(all.begin(), all.begin() + kDeviceDescriptorLength);
    if (value == 0x0200) return Bytes(all.begin() + kDeviceDescriptorLength, all.end());
    if (value == 0x0300) return bytesOf("04 03 09 04");
    const auto found = m_description.strings.find(value & 0xFF);
    if (value >> 8 != 3 || found == m_description.strings.end()) return std::nullopt;
    Bytes descriptor{static_cast<uint8_t>(2 + 2 * found->second.size()), 3};
    for (const char letter : found->second)
        descriptor.insert(descriptor.end(), {static_cast<uint8_t>(letter), 0});
    return descriptor;
}

Reply SimulatedUsbDevice::answer(const UsbSetup& setup, Bytes& data) {
    const size_t length = data.size();
    if (!(setup.requestType & kToHost)) {
        Bytes sent = data;
        return control(setup, sent);
    }
    const bool asksForDescriptor = setup.requestType == kToHost && setup.request == 6;
    const std::optional<Bytes> known = asksForDescriptor ? knownDescriptor(setup.value) : std::nullopt;
    data = known.value_or(Bytes(length));
    const Reply reply = known ? Reply::Done : control(setup, data);
    data.resize(std::min(data.size(), length));
    return reply;
}

class DirectUsbConnection : public Platform::UsbConnection {
public:
    explicit DirectUsbConnection(std::shared_ptr<SimulatedUsbDevice> device) : m_device(std::move(device)) {
        m_info.readDescriptors(m_device->m_description.descriptors);
        m_info.configurationValue = 1;
        m_info.locationId = m_device->locationId();
    }
    ~DirectUsbConnection() override {
        for (const uint8_t interface : m_device->claimed())
            release(interface);
    }

    const Platform::UsbDeviceInfo& info() const override { return m_info; }

    int control(const UsbSetup& setup, std::span<uint8_t> data, Platform::Duration) override {
        return whileThere([&] {
            if (m_device->isHeldByDriver(setup)) return Platform::UsbError::kIo;
            return transfer(data, [&](Bytes& bytes) { return m_device->answer(setup, bytes); });
        });
    }
    int interrupt(uint8_t endpoint, std::span<uint8_t> data, Platform::Duration) override {
        return whileThere([&] {
            return transfer(data, [&](Bytes& bytes) { return m_device->takeInterrupt(endpoint, bytes); });
        });
    }
    int claim(uint8_t interface) override {
        return whileThere([&] {
            m_device->m_claimed.insert(interface);
            m_device->bindDriver(interface, false);
            return 0;
        });
    }
    int release(uint8_t interface) override {
        return whileThere([&] {
            if (!m_device->m_claimed.erase(interface)) return Platform::UsbError::kNotFound;
            m_device->bindDriver(interface, true);
            return 0;
        });
    }
    int setConfiguration(uint8_t) override {
        return whileThere([] { return 0; });
    }
    int reset() override {
        const auto lock = SimulatedUsbDevice::lock();
        if (m_device->m_arrival == m_arrival) m_device->resetPort();
        return 0;
    }

private:
    int whileThere(const std::function<int()>& operation) {
        const auto lock = SimulatedUsbDevice::lock();
        const int result = m_device->m_arrival == m_arrival ? operation() : 0;
        return m_device->m_arrival == m_arrival ? result : Platform::UsbError::kNoDevice;
    }

    static int transfer(std::span<uint8_t> data, const std::function<Reply(Bytes&)>& run) {
        Bytes bytes(data.begin(), data.end());
        const Reply reply = run(bytes);
        if (reply == Reply::Stall) return Platform::UsbError::kStall;
        if (reply == Reply::Silence) return Platform::UsbError::kTimeout;
        if (bytes.size() > data.size()) return Platform::UsbError::kOverflow;
        std::ranges::copy(bytes, data.begin());
        return static_cast<int>(bytes.size());
    }

    const std::shared_ptr<SimulatedUsbDevice> m_device;
    const int m_arrival = m_device->m_arrival;
    Platform::UsbDeviceInfo m_info;
};

std::unique_ptr<Platform::UsbConnection> SimulatedUsbDevice::connectDirectly() {
    const auto held = lock();
    if (m_arrival == 0) arrive();
    return std::make_unique<DirectUsbConnection>(shared_from_this());
}

PlainUsbDevice::PlainUsbDevice(uint16_t vendorId, uint16_t productId) {
    description.descriptors = bytesOf("12 01 00 02 00 00 00 40 00 00 00 00 00 01 01 02 03 01 "
                                      "09 02 19 00 01 01 00 80 32 "
                                      "09 04 00 00 01 03 00 00 00 "
                                      "07 05 81 03 40 00 01");
    std::memcpy(&description.descriptors[8], &vendorId, 2);
    std::memcpy(&description.descriptors[10], &productId, 2);
    description.drivers[0] = "usbhid";
}
