#include "Platform/HidBackEnd.h"

#include "Base/Trace.h"
#include "Platform/Udev.h"
#include "Platform/UsbLocation.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <fstream>
#include <functional>
#include <iterator>
#include <linux/hidraw.h>
#include <linux/input.h>
#include <linux/usbdevice_fs.h>
#include <memory>
#include <poll.h>
#include <string>
#include <sys/inotify.h>
#include <sys/ioctl.h>
#include <unistd.h>
#include <vector>

namespace Platform {
namespace {

/// The longest report that the kernel passes on.
constexpr size_t kLongestReport = 16384;
/// How long the kernel may take to notice an unplug that has already broken a transfer.
constexpr int kUnplugNoticeMs = 300;

bool isAccessible(const std::string& node) {
    return ::access(node.c_str(), R_OK | W_OK) == 0;
}

/// Where a HID device is on USB.
struct UsbInterface {
    std::string deviceNode; ///< empty when it is on another bus
    int number = 0;
};

class HidRawDevice : public HidDevice {
public:
    HidRawDevice(HidDeviceInfo info, std::shared_ptr<HidBackEndHost> host, std::shared_ptr<File> file,
                 UsbInterface usb)
        : HidDevice(std::move(info)), m_host(std::move(host)), m_file(std::move(file)),
          m_usb(std::move(usb)) {
        m_watch = m_host->loop().watch(
            m_file->get(), [file = m_file, input = m_input, hasReportIds = this->info().hasReportIds] {
                return readReport(*file, *input, hasReportIds);
            });
    }
    ~HidRawDevice() override { m_host->loop().unwatch(m_watch); }

    int setOutputReport(const uint8_t* report, size_t length) override {
        return ::write(m_file->get(), report, length) < 0 ? failure() : 0;
    }

    int setFeatureReport(const uint8_t* report, size_t length) override {
        return ::ioctl(m_file->get(), HIDIOCSFEATURE(length), report) < 0 ? failure() : 0;
    }

    int getFeatureReport(uint8_t* buffer, size_t length, size_t& received) override {
        return finish(::ioctl(m_file->get(), HIDIOCGFEATURE(length), buffer), received);
    }

    int getInputReport(uint8_t* buffer, size_t length, size_t& received) override {
        return finish(::ioctl(m_file->get(), HIDIOCGINPUT(length), buffer), received);
    }

    int reset() override {
        if (m_usb.deviceNode.empty()) return ENOTSUP;
        const File usb(::open(m_usb.deviceNode.c_str(), O_WRONLY | O_CLOEXEC));
        if (usb.get() < 0) return errno;
        // The HID driver is unbound first. Otherwise it would stay bound through the reset, and the device
        // would neither leave nor arrive.
        if (const int error = tellDriver(usb, USBDEVFS_DISCONNECT)) return error;
        const int resetError = ::ioctl(usb.get(), USBDEVFS_RESET, nullptr) < 0 ? errno : 0;
        const int connectError = tellDriver(usb, USBDEVFS_CONNECT);
        if (resetError != 0) return resetError;
        return connectError == EBUSY ? 0 : connectError; // EBUSY: the kernel has bound the driver itself.
    }

private:
    int tellDriver(const File& usb, int code) const {
        usbdevfs_ioctl command{.ifno = m_usb.number, .ioctl_code = code, .data = nullptr};
        return ::ioctl(usb.get(), USBDEVFS_IOCTL, &command) < 0 ? errno : 0;
    }

    /// Returns the error of the request that has just failed. The kernel first reports an unplug as a broken
    /// transfer, so after such an error this waits briefly, and returns ENODEV when the device has gone.
    int failure() const {
        const int error = errno;
        if (error != EPROTO && error != EIO && error != EILSEQ && error != ESHUTDOWN) return error;
        pollfd node{m_file->get(), 0, 0};
        return ::poll(&node, 1, kUnplugNoticeMs) > 0 ? ENODEV : error;
    }

    int finish(int result, size_t& received) const {
        if (result < 0) return failure();
        received = static_cast<size_t>(result);
        return 0;
    }

    static bool readReport(const File& file, const Input& input, bool hasReportIds) {
        uint8_t buffer[1 + kLongestReport];
        buffer[0] = 0;
        const ssize_t length = ::read(file.get(), buffer + 1, kLongestReport);
        if (length < 0) return errno == EAGAIN || errno == EINTR;
        if (length == 0) return false;
        input.deliver({buffer + hasReportIds, buffer + 1 + length});
        return true;
    }

    const std::shared_ptr<HidBackEndHost> m_host;
    const std::shared_ptr<File> m_file;
    const UsbInterface m_usb;
    uint64_t m_watch = 0;
};

class HidRawNode : public HidNode {
public:
    explicit HidRawNode(std::shared_ptr<HidBackEndHost> host) : m_host(std::move(host)) {}

    std::shared_ptr<HidDevice> open() override {
        const auto file = std::make_shared<File>(::open(node.c_str(), O_RDWR | O_CLOEXEC | O_NONBLOCK));
        if (file->get() >= 0) return std::make_shared<HidRawDevice>(info, m_host, file, usb);
        const int error = errno;
        LOG_ERROR("cannot open %s: %s", node.c_str(), std::strerror(error));
        return nullptr;
    }

    std::string systemPath;
    std::string node;
    UsbInterface usb;

private:
    const std::shared_ptr<HidBackEndHost> m_host;
};

class HidRawBackEnd : public HidBackEnd {
public:
    explicit HidRawBackEnd(const std::shared_ptr<HidBackEndHost>& host) : m_host(host) {
        // When a user's session becomes the active one, the login service gives it access to the devices, and
        // udev tells nothing of that. The watch begins before the listing, so that no change is missed.
        const auto permissions = std::make_shared<File>(::inotify_init1(IN_CLOEXEC | IN_NONBLOCK));
        const bool isWatched = ::inotify_add_watch(permissions->get(), "/dev", IN_ATTRIB) >= 0;
        if (!isWatched) LOG_WARN("nobody tells of changed permissions: %s", std::strerror(errno));

        for (const Udev<udev_device>& device : presentDevices(m_monitor.context(), "hidraw"))
            add(device.get(), false);
        m_monitor.watch(m_host->loop(), std::bind_front(&HidRawBackEnd::onEvent, this));
        if (isWatched)
            m_host->loop().watch(permissions->get(), [this, permissions] {
                char changes[4096];
                while (::read(permissions->get(), changes, sizeof(changes)) > 0)
                    continue;
                renewAccessible();
                return true;
            });
    }

private:
    void renewAccessible() {
        for (const std::shared_ptr<HidRawNode>& node : std::vector(m_nodes)) {
            if (!hasGainedAccess(node->systemPath)) continue;
            const Udev<udev_device> device(
                udev_device_new_from_syspath(m_monitor.context(), node->systemPath.c_str()));
            if (device) onEvent("change", device.get());
        }
    }

    void onEvent(const std::string& action, udev_device* device) {
        const std::string systemPath = textOf(udev_device_get_syspath(device));
        // A device that has only now become accessible is reported as removed and arrived, as nobody could
        // open it before.
        const bool isRenewed = (action == "add" || action == "change") && hasGainedAccess(systemPath);
        if (action == "remove" || isRenewed) remove(systemPath);
        if (action == "add" || isRenewed) add(device, true);
    }

    bool hasGainedAccess(const std::string& systemPath) {
        const auto found = find(systemPath);
        return found != m_nodes.end() && !(*found)->info.isAccessible && isAccessible((*found)->node);
    }

    void add(udev_device* device, bool isNew) {
        const std::string systemPath = textOf(udev_device_get_syspath(device));
        if (find(systemPath) != m_nodes.end()) return;
        const auto node = std::make_shared<HidRawNode>(m_host);
        node->systemPath = systemPath;
        node->node = textOf(udev_device_get_devnode(device));
        if (!describe(*node, device)) return;
        node->info.isAccessible = isAccessible(node->node);
        if (!node->info.isAccessible)
            LOG_WARN("%s (%04x:%04x) stays closed; the product's udev rule gives access to headsets only",
                     node->node.c_str(), node->info.vendorId, node->info.productId);
        m_nodes.push_back(node);
        m_host->add(node, isNew);
    }

    void remove(const std::string& systemPath) {
        const auto found = find(systemPath);
        if (found == m_nodes.end()) return;
        m_host->remove(*found);
        m_nodes.erase(found);
    }

    std::vector<std::shared_ptr<HidRawNode>>::iterator find(const std::string& systemPath) {
        return std::ranges::find(m_nodes, systemPath, [](const auto& node) { return node->systemPath; });
    }

    /// Fills in the node from what udev and sysfs publish, so that nobody else's device is ever opened and a
    /// device without access is listed all the same. Returns false for devices that the bus does not serve.
    bool describe(HidRawNode& node, udev_device* device) {
        udev_device* const hid = udev_device_get_parent_with_subsystem_devtype(device, "hid", nullptr);
        if (!hid) return false;
        unsigned bus = 0;
        unsigned vendorId = 0;
        unsigned productId = 0;
        if (std::sscanf(propertyOf(hid, "HID_ID").c_str(), "%x:%x:%x", &bus, &vendorId, &productId) != 3)
            return false;
        HidDeviceInfo& info = node.info;
        info.vendorId = static_cast<uint16_t>(vendorId);
        info.productId = static_cast<uint16_t>(productId);
        if (!m_host->serves(info.vendorId, info.productId)) return false;

        // Above a Bluetooth device there may be a USB device too: the computer's adapter.
        udev_device* const usb =
            bus == BUS_USB ? udev_device_get_parent_with_subsystem_devtype(device, "usb", "usb_device")
                           : nullptr;
        if (usb)
            describeUsbDevice(node, usb, hid);
        else
            describeOtherDevice(info, hid);

        std::ifstream file(textOf(udev_device_get_syspath(hid)) + "/report_descriptor", std::ios::binary);
        info.descriptor.assign(std::istreambuf_iterator<char>(file), {});
        info.readDescriptor();
        return true;
    }

    static void describeUsbDevice(HidRawNode& node, udev_device* usb, udev_device* hid) {
        HidDeviceInfo& info = node.info;
        info.versionNumber =
            static_cast<uint16_t>(std::strtoul(attributeOf(usb, "bcdDevice").c_str(), nullptr, 16));
        info.product = attributeOf(usb, "product");
        info.manufacturer = attributeOf(usb, "manufacturer");
        info.serialNumber = attributeOf(usb, "serial");
        info.locationId = usbLocationId(textOf(udev_device_get_sysname(usb)));
        node.usb.deviceNode = textOf(udev_device_get_devnode(usb));
        if (udev_device* const interface =
                udev_device_get_parent_with_subsystem_devtype(hid, "usb", "usb_interface"))
            node.usb.number = static_cast<int>(
                std::strtol(attributeOf(interface, "bInterfaceNumber").c_str(), nullptr, 16));
    }

    static void describeOtherDevice(HidDeviceInfo& info, udev_device* hid) {
        info.product = propertyOf(hid, "HID_NAME");
        info.serialNumber = propertyOf(hid, "HID_UNIQ");
        // On Bluetooth HID_PHYS names the computer's adapter and HID_UNIQ the device.
        info.locationId = locationIdOfAddress(propertyOf(hid, "HID_PHYS") + " " + info.serialNumber);
    }

    const std::shared_ptr<HidBackEndHost> m_host;
    UdevMonitor m_monitor{"hidraw", nullptr};
    /// Only the loop's thread uses it once the monitor is watched.
    std::vector<std::shared_ptr<HidRawNode>> m_nodes;
};

} // namespace

std::unique_ptr<HidBackEnd> makeHidRawBackEnd(const std::shared_ptr<HidBackEndHost>& host) {
    return std::make_unique<HidRawBackEnd>(host);
}

} // namespace Platform
