#include "tests/Kernel/UsbGadget.h"

#include <fcntl.h>
#include <linux/usb/functionfs.h>
#include <poll.h>
#include <sys/mount.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <string>
#include <system_error>
#include <utility>
#include <vector>

namespace fs = std::filesystem;

namespace {

const fs::path kGadget = "/sys/kernel/config/usb_gadget/device";
const fs::path kFunction = kGadget / "functions/ffs.device";
const fs::path kLinkedFunction = kGadget / "configs/only.1/ffs.device";
const fs::path kEndpoints = "/run/gadget";

void require(bool succeeded, const std::string& step) {
    if (!succeeded) throw std::system_error(errno, std::generic_category(), step);
}

void store(const char* attribute, const std::string& value) {
    std::ofstream(kGadget / attribute) << value << '\n';
}

/// FunctionFS takes blocks that begin with their kind and their length, and then more 32-bit numbers.
void writeBlock(int file, uint32_t kind, std::vector<uint32_t> numbers, const UsbGadget::Bytes& rest) {
    numbers.insert(numbers.begin(), {kind, static_cast<uint32_t>(4 * (numbers.size() + 2) + rest.size())});
    UsbGadget::Bytes block(reinterpret_cast<uint8_t*>(numbers.data()),
                           reinterpret_cast<uint8_t*>(numbers.data() + numbers.size()));
    std::ranges::copy(rest, std::back_inserter(block));
    require(write(file, block.data(), block.size()) >= 0, "describing the gadget");
}

void describe(int file, UsbGadget::Bytes interfaces) {
    uint32_t count = 0;
    for (size_t at = 0; at < interfaces.size(); at += interfaces[at], ++count)
        if (interfaces[at + 1] == USB_DT_INTERFACE)
            interfaces[at + offsetof(usb_interface_descriptor, iInterface)] = 0;
    UsbGadget::Bytes forBothSpeeds = interfaces;
    std::ranges::copy(interfaces, std::back_inserter(forBothSpeeds));
    writeBlock(file, FUNCTIONFS_DESCRIPTORS_MAGIC_V2,
               {FUNCTIONFS_HAS_FS_DESC | FUNCTIONFS_HAS_HS_DESC, count, count}, forBothSpeeds);
    writeBlock(file, FUNCTIONFS_STRINGS_MAGIC, {0, 0}, {});
}

} // namespace

UsbGadget::UsbGadget(const Description& description, Handlers handlers) : m_handlers(std::move(handlers)) {
    for (const fs::path& folder :
         {kGadget, kGadget / "strings/0x409", kLinkedFunction.parent_path(), kFunction, kEndpoints})
        fs::create_directory(folder);
    store("idVendor", std::to_string(description.vendorId));
    store("idProduct", std::to_string(description.productId));
    store("bcdDevice", std::to_string(description.release));
    store("strings/0x409/manufacturer", "Corvex");
    store("strings/0x409/product", description.product);
    store("strings/0x409/serialnumber", description.serialNumber);
    fs::create_directory_symlink(kFunction, kLinkedFunction);

    require(mount("device", kEndpoints.c_str(), "functionfs", 0, nullptr) == 0, "mounting FunctionFS");
    m_control = open((kEndpoints / "ep0").c_str(), O_RDWR | O_CLOEXEC);
    describe(m_control, description.interfaces);
    m_interrupt = open((kEndpoints / "ep1").c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
    m_thread = std::thread([this] { serve(); });
    store("UDC", "dummy_udc.0");
}

UsbGadget::~UsbGadget() {
    store("UDC", "");
    m_isEnding = true;
    m_thread.join();
    m_transfers.stop();
    close(m_interrupt);
    close(m_control);
    umount(kEndpoints.c_str());
    unlink(kLinkedFunction.c_str());
    rmdir(kFunction.c_str());
}

void UsbGadget::sendInterrupt(const Bytes& data) {
    m_transfers.post([this, data] { std::ignore = write(m_interrupt, data.data(), data.size()); });
}

void UsbGadget::serve() {
    bool wasConfigured = false;
    while (!m_isEnding) {
        pollfd waiting{m_control, POLLIN, 0};
        usb_functionfs_event event{};
        if (poll(&waiting, 1, 100) <= 0 || read(m_control, &event, sizeof event) != sizeof event) continue;
        if (event.type == FUNCTIONFS_SETUP) answer(event.u.setup);
        if (event.type == FUNCTIONFS_ENABLE && std::exchange(wasConfigured, true)) m_handlers.reset();
    }
}

/// Reading takes the host's data and writing answers it. Going the wrong way stalls the request. A transfer
/// that fails here has been given up by the host, which is all that a test can notice of it.
void UsbGadget::answer(const usb_ctrlrequest& request) {
    const Platform::UsbSetup setup{request.bRequestType, request.bRequest, request.wValue, request.wIndex};
    Bytes data(request.wLength);
    if (!(request.bRequestType & USB_DIR_IN)) {
        if (read(m_control, data.data(), data.size()) >= 0) m_handlers.control(setup, data);
    } else if (m_handlers.control(setup, data)) {
        std::ignore = write(m_control, data.data(), std::min<size_t>(data.size(), request.wLength));
    } else {
        std::ignore = read(m_control, nullptr, 0);
    }
}
