#pragma once

#include <cstdint>
#include <cstring>
#include <functional>
#include <iomanip>
#include <sstream>
#include <stdexcept>
#include <string>
#include <sys/socket.h>
#include <sys/un.h>
#include <thread>
#include <unistd.h>
#include <utility>
#include <vector>

/// A device on the product's virtual HID bus: it is plugged in while this object lives.
/// Report bytes begin with the report id, 0 where the descriptor has none.
class HidSocketDevice {
public:
    using Report = std::vector<uint8_t>;

    struct Description {
        uint16_t vendorId = 0x047F;
        uint16_t productId = 0;
        uint16_t versionNumber = 0x0100;
        uint32_t locationId = 0x01100000;
        std::string product;
        std::string manufacturer = "Corvex";
        std::string serialNumber;
        std::vector<uint8_t> descriptor; ///< the HID report descriptor
    };

    enum Request : char {
        OutputReport = 'O',
        SetFeature = 'F',
        GetFeature = 'G',     ///< the report holds the id only; the handler replaces it by the whole report
        GetInputReport = 'P', ///< the same
    };
    enum Status : uint8_t { Done = 0, Failed = 1, NoAnswer = 2, Overrun = 3 };

    /// Runs on the device's own thread for every request of the bus.
    using Handler = std::function<Status(Request, Report&)>;

    /// Connects to the bus at `socketPath`; throws when nobody listens there. `unplugged` runs on the
    /// device's thread when the bus ends the connection.
    HidSocketDevice(const std::string& socketPath, const Description& description, Handler handler,
                    std::function<void()> unplugged = {})
        : m_socket(connectTo(socketPath)), m_handler(std::move(handler)), m_unplugged(std::move(unplugged)) {
        const std::string hello = helloOf(description);
        send(hello.data(), hello.size());
        m_thread = std::thread([this] { serve(); });
    }

    ~HidSocketDevice() {
        ::shutdown(m_socket, SHUT_RDWR);
        if (m_thread.joinable()) m_thread.join();
        ::close(m_socket);
    }
    HidSocketDevice(const HidSocketDevice&) = delete;
    HidSocketDevice& operator=(const HidSocketDevice&) = delete;

    /// Takes no further requests, and returns when the running one has been answered.
    void stopServing() {
        ::shutdown(m_socket, SHUT_RD);
        m_thread.join();
    }

    bool sendInput(const Report& report) {
        Report message{'I'};
        message.insert(message.end(), report.begin(), report.end());
        return send(message.data(), message.size());
    }

    static int connectTo(const std::string& socketPath) {
        sockaddr_un address{};
        address.sun_family = AF_UNIX;
        if (socketPath.size() >= sizeof(address.sun_path))
            throw std::runtime_error("the socket's path is too long");
        std::memcpy(address.sun_path, socketPath.c_str(), socketPath.size());
        const int file = ::socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0);
        if (file < 0 || ::connect(file, reinterpret_cast<const sockaddr*>(&address), sizeof(address)) != 0) {
            const std::string reason = std::strerror(errno);
            if (file >= 0) ::close(file);
            throw std::runtime_error("no virtual HID bus at " + socketPath + ": " + reason);
        }
        return file;
    }

private:
    static std::string helloOf(const Description& device) {
        std::ostringstream json;
        json << "{\"vendorId\":" << device.vendorId << ",\"productId\":" << device.productId
             << ",\"versionNumber\":" << device.versionNumber << ",\"locationId\":" << device.locationId
             << ",\"product\":" << std::quoted(device.product)
             << ",\"manufacturer\":" << std::quoted(device.manufacturer)
             << ",\"serialNumber\":" << std::quoted(device.serialNumber) << ",\"descriptor\":\"" << std::hex
             << std::setfill('0');
        for (const uint8_t byte : device.descriptor)
            json << std::setw(2) << static_cast<int>(byte);
        json << "\"}";
        return json.str();
    }

    bool send(const void* bytes, size_t length) {
        return ::send(m_socket, bytes, length, MSG_NOSIGNAL) == static_cast<ssize_t>(length);
    }

    void serve() {
        Report message(64 * 1024);
        for (;;) {
            const ssize_t length = ::recv(m_socket, message.data(), message.size(), 0);
            if (length < 0 && errno == EINTR) continue;
            if (length <= 0) break;
            const auto request = static_cast<Request>(message[0]);
            Report report(message.begin() + 1, message.begin() + length);
            Report answer{'A', m_handler(request, report)};
            if (request == GetFeature || request == GetInputReport)
                answer.insert(answer.end(), report.begin(), report.end());
            send(answer.data(), answer.size());
        }
        if (m_unplugged) m_unplugged();
    }

    const int m_socket;
    const Handler m_handler;
    const std::function<void()> m_unplugged;
    std::thread m_thread;
};
