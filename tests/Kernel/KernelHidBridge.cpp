#include "tests/Kernel/KernelHidBridge.h"

#include "Base/BlockingQueue.h"
#include "tests/Kernel/UsbGadget.h"
#include "tools/virtual-headset/HidSocketDevice.h"

#include <boost/algorithm/hex.hpp>
#include <fcntl.h>
#include <json/reader.h>
#include <linux/uhid.h>
#include <poll.h>

#include <algorithm>
#include <functional>
#include <stdexcept>
#include <vector>

namespace {

using Bytes = std::vector<uint8_t>;

/// The bus's end of one virtual device's connection. All simulated devices use report ids.
class Connection {
public:
    explicit Connection(int socket) : m_socket(socket) {
        const Bytes first = receive();
        Json::Reader().parse(std::string(first.begin(), first.end()), hello);
        boost::algorithm::unhex(hello["descriptor"].asString(), std::back_inserter(descriptor));
    }
    ~Connection() { close(m_socket); }

    /// Sends a request and waits for its answer, which replaces `report`. One thread at a time.
    bool ask(HidSocketDevice::Request kind, Bytes& report) {
        report.insert(report.begin(), kind);
        if (send(m_socket, report.data(), report.size(), MSG_NOSIGNAL) < 0) return false;
        Bytes answer;
        m_answers.Dequeue(answer);
        report.assign(answer.begin() + 2, answer.end());
        return answer[1] == HidSocketDevice::Done;
    }

    /// Hands on the input reports until the device is unplugged.
    void pump(const std::function<void(const Bytes&)>& takeInput) {
        for (Bytes message = receive(); !message.empty(); message = receive()) {
            if (message[0] == 'I') takeInput({message.begin() + 1, message.end()});
            if (message[0] == 'A') m_answers.Enqueue(message);
        }
        m_answers.Enqueue({'A', HidSocketDevice::Failed});
    }

    Json::Value hello;
    Bytes descriptor;

private:
    Bytes receive() {
        Bytes message(0x10000);
        message.resize(std::max<ssize_t>(0, recv(m_socket, message.data(), message.size(), 0)));
        return message;
    }

    const int m_socket;
    Corvex::BlockingQueue<Bytes> m_answers;
};

void tellKernel(int uhid, const uhid_event& event) {
    if (write(uhid, &event, sizeof event) < 0) perror("uhid");
}

void answerKernel(int uhid, const uhid_event& event, Connection& device) {
    uhid_event reply{};
    if (event.type == UHID_OUTPUT) {
        Bytes report(event.u.output.data, event.u.output.data + event.u.output.size);
        device.ask(HidSocketDevice::OutputReport, report);
    } else if (event.type == UHID_SET_REPORT) {
        const uhid_set_report_req& request = event.u.set_report;
        const bool isFeature = request.rtype == UHID_FEATURE_REPORT;
        Bytes report(request.data, request.data + request.size);
        reply.type = UHID_SET_REPORT_REPLY;
        reply.u.set_report_reply.id = request.id;
        reply.u.set_report_reply.err =
            device.ask(isFeature ? HidSocketDevice::SetFeature : HidSocketDevice::OutputReport, report) ? 0
                                                                                                        : EIO;
    } else if (event.type == UHID_GET_REPORT) {
        const uhid_get_report_req& request = event.u.get_report;
        const bool isFeature = request.rtype == UHID_FEATURE_REPORT;
        Bytes report{request.rnum};
        reply.type = UHID_GET_REPORT_REPLY;
        reply.u.get_report_reply.id = request.id;
        reply.u.get_report_reply.err =
            device.ask(isFeature ? HidSocketDevice::GetFeature : HidSocketDevice::GetInputReport, report)
                ? 0
                : EIO;
        reply.u.get_report_reply.size = report.size();
        std::ranges::copy(report, reply.u.get_report_reply.data);
    }
    if (reply.type != 0) tellKernel(uhid, reply);
}

void playThroughUhid(Connection& device) {
    const int uhid = open("/dev/uhid", O_RDWR | O_CLOEXEC);
    uhid_event creation{.type = UHID_CREATE2};
    uhid_create2_req& made = creation.u.create2;
    std::ranges::copy(device.hello["product"].asString(), made.name);
    std::ranges::copy(device.hello["serialNumber"].asString(), made.uniq);
    std::ranges::copy(device.descriptor, made.rd_data);
    made.rd_size = device.descriptor.size();
    made.bus = BUS_USB;
    made.vendor = device.hello["vendorId"].asUInt();
    made.product = device.hello["productId"].asUInt();
    tellKernel(uhid, creation);

    std::jthread requests([&](std::stop_token stop) {
        for (uhid_event event; !stop.stop_requested();) {
            pollfd waiting{uhid, POLLIN, 0};
            if (poll(&waiting, 1, 100) > 0 && read(uhid, &event, sizeof event) > 0)
                answerKernel(uhid, event, device);
        }
    });
    device.pump([&](const Bytes& report) {
        uhid_event input{.type = UHID_INPUT2};
        input.u.input2.size = report.size();
        std::ranges::copy(report, input.u.input2.data);
        tellKernel(uhid, input);
    });
    requests = {};
    close(uhid);
}

bool answerHost(Connection& device, const Platform::UsbSetup& setup, Bytes& data) {
    constexpr uint8_t kGetReport = 1, kGetDescriptor = 6, kSetReport = 9, kFeature = 3;
    const bool isFeature = setup.value >> 8 == kFeature;
    if (setup.request == kGetDescriptor) data = device.descriptor;
    if (setup.request == kSetReport)
        return device.ask(isFeature ? HidSocketDevice::SetFeature : HidSocketDevice::OutputReport, data);
    if (setup.request != kGetReport) return true;
    data = {static_cast<uint8_t>(setup.value)};
    return device.ask(isFeature ? HidSocketDevice::GetFeature : HidSocketDevice::GetInputReport, data);
}

void playThroughUsb(Connection& device) {
    const auto lengthByte = [&](int shift) {
        return static_cast<uint8_t>(device.descriptor.size() >> shift);
    };
    // clang-format off
    const Bytes interface = {
        9, 0x04, 0, 0, 1, 3, 0, 0, 0,                              // one interface of the class HID
        9, 0x21, 0x11, 1, 0, 1, 0x22, lengthByte(0), lengthByte(8), // the length of its report descriptor
        7, 0x05, 0x81, 3, 64, 0, 4,                                // its interrupt endpoint
    };
    // clang-format on
    const auto number = [&](const char* key) { return static_cast<uint16_t>(device.hello[key].asUInt()); };
    UsbGadget gadget({number("vendorId"), number("productId"), number("versionNumber"),
                      device.hello["product"].asString(), device.hello["serialNumber"].asString(), interface},
                     {.control = std::bind_front(answerHost, std::ref(device))});
    device.pump([&](const Bytes& report) { gadget.sendInterrupt(report); });
}

} // namespace

KernelHidBridge::KernelHidBridge(Way way)
    : socketPath(way == Way::Usb ? "/run/usb-bridge" : "/run/uhid-bridge"),
      m_listener(socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0)) {
    sockaddr_un address{.sun_family = AF_UNIX};
    std::ranges::copy(socketPath, address.sun_path);
    unlink(socketPath.c_str());
    if (bind(m_listener, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0 ||
        listen(m_listener, 8) != 0)
        throw std::runtime_error("nobody can listen at " + socketPath);

    m_acceptor = std::thread([this, way] {
        for (int socket; (socket = accept4(m_listener, nullptr, nullptr, SOCK_CLOEXEC)) >= 0;) {
            if (way == Way::Usb) m_devices.clear(); // waits until the port is free
            m_devices.emplace_back([socket, way] {
                Connection device(socket);
                way == Way::Usb ? playThroughUsb(device) : playThroughUhid(device);
            });
        }
    });
}

KernelHidBridge::~KernelHidBridge() {
    shutdown(m_listener, SHUT_RDWR);
    m_acceptor.join();
    close(m_listener);
}
