#include "Platform/Usb.h"

#include "Base/Trace.h"

#include <algorithm>
#include <chrono>
#include <libusb.h>
#include <mutex>
#include <set>

using namespace std::chrono_literals;

namespace Platform {
namespace {

static_assert(UsbError::kIo == LIBUSB_ERROR_IO && UsbError::kInvalidParameter == LIBUSB_ERROR_INVALID_PARAM &&
              UsbError::kAccess == LIBUSB_ERROR_ACCESS && UsbError::kNoDevice == LIBUSB_ERROR_NO_DEVICE &&
              UsbError::kNotFound == LIBUSB_ERROR_NOT_FOUND && UsbError::kBusy == LIBUSB_ERROR_BUSY &&
              UsbError::kTimeout == LIBUSB_ERROR_TIMEOUT && UsbError::kOverflow == LIBUSB_ERROR_OVERFLOW &&
              UsbError::kStall == LIBUSB_ERROR_PIPE);

using Context = std::shared_ptr<libusb_context>;

/// The module's context lives only while a device is open, so that nothing is left when a plug-in is
/// unloaded.
Context sharedContext() {
    static std::mutex mutex;
    static std::weak_ptr<libusb_context> shared;
    const std::lock_guard lock(mutex);
    if (Context context = shared.lock()) return context;
    libusb_context* made = nullptr;
    if (const int error = libusb_init(&made)) {
        LOG_ERROR("USB is not available: %s", libusb_error_name(error));
        return nullptr;
    }
    Context context(made, libusb_exit);
    shared = context;
    return context;
}

/// A faster clock makes no device faster, so it shortens only the long time-outs.
unsigned millisecondsOf(Duration timeout) {
    const Duration real = std::max(realDuration(timeout), std::min<Duration>(timeout, 2s));
    return static_cast<unsigned>(std::chrono::ceil<std::chrono::milliseconds>(real).count());
}

class LibusbConnection : public UsbConnection {
public:
    LibusbConnection(Context context, libusb_device_handle* handle, UsbDeviceInfo info)
        : m_context(std::move(context)), m_handle(handle), m_info(std::move(info)) {
        libusb_set_auto_detach_kernel_driver(m_handle, 1);
    }

    ~LibusbConnection() override {
        // Closing alone would not bring the kernel's drivers back.
        for (const uint8_t interface : m_claimed)
            libusb_release_interface(m_handle, interface);
        libusb_close(m_handle);
    }

    const UsbDeviceInfo& info() const override { return m_info; }

    int control(const UsbSetup& setup, std::span<uint8_t> data, Duration timeout) override {
        if (data.size() > UINT16_MAX) return UsbError::kInvalidParameter;
        uint8_t none = 0;
        return libusb_control_transfer(m_handle, setup.requestType, setup.request, setup.value, setup.index,
                                       data.empty() ? &none : data.data(), static_cast<uint16_t>(data.size()),
                                       millisecondsOf(timeout));
    }

    int interrupt(uint8_t endpoint, std::span<uint8_t> data, Duration timeout) override {
        int moved = 0;
        const int error = libusb_interrupt_transfer(
            m_handle, endpoint, data.data(), static_cast<int>(data.size()), &moved, millisecondsOf(timeout));
        return error != 0 ? error : moved;
    }

    int claim(uint8_t interface) override {
        const int error = libusb_claim_interface(m_handle, interface);
        if (error == 0) m_claimed.insert(interface);
        return error;
    }

    int release(uint8_t interface) override {
        m_claimed.erase(interface);
        return libusb_release_interface(m_handle, interface);
    }

    int setConfiguration(uint8_t value) override { return libusb_set_configuration(m_handle, value); }

    int reset() override {
        const int error = libusb_reset_device(m_handle);
        return error == UsbError::kNotFound || error == UsbError::kNoDevice ? 0 : error;
    }

private:
    const Context m_context;
    libusb_device_handle* const m_handle;
    const UsbDeviceInfo m_info;
    std::set<uint8_t> m_claimed;
};

bool isSame(libusb_device* device, const UsbDeviceInfo& info) {
    return libusb_get_bus_number(device) == info.bus && libusb_get_device_address(device) == info.address;
}

int openListed(libusb_context* context, const UsbDeviceInfo& info, libusb_device_handle** handle) {
    libusb_device** list = nullptr;
    const ssize_t count = libusb_get_device_list(context, &list);
    if (count < 0) return static_cast<int>(count);
    libusb_device** const found =
        std::find_if(list, list + count, [&](libusb_device* device) { return isSame(device, info); });
    const int error = found == list + count ? UsbError::kNoDevice : libusb_open(*found, handle);
    libusb_free_device_list(list, 1);
    return error;
}

} // namespace

int UsbConnection::readString(uint8_t index, std::string& text) {
    text.clear();
    if (index == 0) return UsbError::kInvalidParameter;
    uint8_t descriptor[255] = {};
    const auto read = [&](uint8_t number, uint16_t language) {
        const auto value = static_cast<uint16_t>(LIBUSB_DT_STRING << 8 | number);
        return control({LIBUSB_ENDPOINT_IN, LIBUSB_REQUEST_GET_DESCRIPTOR, value, language}, descriptor, 2s);
    };
    int length = read(0, 0);
    if (length < 4) return length < 0 ? length : UsbError::kIo;
    length = read(index, static_cast<uint16_t>(descriptor[2] | descriptor[3] << 8));
    if (length < 0) return length;
    if (length < 2 || descriptor[1] != LIBUSB_DT_STRING || descriptor[0] > length) return UsbError::kIo;
    for (int i = 2; i + 1 < descriptor[0]; i += 2)
        text += descriptor[i] < 0x80 && descriptor[i + 1] == 0 ? static_cast<char>(descriptor[i]) : '?';
    return static_cast<int>(text.size());
}

std::unique_ptr<UsbConnection> openUsbDevice(const UsbDeviceInfo& device, int* error) {
    const Context context = sharedContext();
    libusb_device_handle* handle = nullptr;
    const int result = context ? openListed(context.get(), device, &handle) : UsbError::kIo;
    if (error) *error = result;
    if (result == UsbError::kAccess)
        LOG_WARN("no access to the USB device %04x:%04x; the product's udev rule gives access to headsets",
                 device.vendorId, device.productId);
    return result == 0 ? std::make_unique<LibusbConnection>(context, handle, device) : nullptr;
}

std::unique_ptr<UsbConnection> openUsbDevice(int file, int* error) {
    const Context context = sharedContext();
    libusb_device_handle* handle = nullptr;
    const int result = context ? libusb_wrap_sys_device(context.get(), file, &handle) : UsbError::kIo;
    if (error) *error = result;
    if (result != 0) return nullptr;
    const std::vector<UsbDeviceInfo> devices = usbDevices();
    const auto found = std::ranges::find_if(
        devices, [&](const UsbDeviceInfo& device) { return isSame(libusb_get_device(handle), device); });
    return std::make_unique<LibusbConnection>(context, handle,
                                              found != devices.end() ? *found : UsbDeviceInfo{});
}

} // namespace Platform
