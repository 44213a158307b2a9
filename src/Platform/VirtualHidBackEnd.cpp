#include "Platform/HidBackEnd.h"

#include "Base/JsonDeSerializer.h"
#include "Base/Trace.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <memory>
#include <mutex>
#include <optional>
#include <poll.h>
#include <stdexcept>
#include <string>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <thread>
#include <unistd.h>
#include <utility>
#include <vector>

namespace Platform {
namespace {

using Bytes = std::vector<uint8_t>;

/// The other side's clock does not run faster in a test, so these are real seconds.
constexpr std::chrono::seconds kAnswerTime{5};
constexpr size_t kLongestMessage = size_t{64} * 1024;

/// The errno number for each status byte that a device can answer with.
constexpr int kErrors[] = {0, EIO, ETIMEDOUT, EOVERFLOW};

std::optional<Bytes> bytesOfHex(const std::string& text) {
    if (text.size() % 2 != 0) return std::nullopt;
    Bytes bytes(text.size() / 2);
    for (size_t i = 0; i < bytes.size(); ++i) {
        const char* const digits = text.data() + 2 * i;
        if (std::from_chars(digits, digits + 2, bytes[i], 16).ptr != digits + 2) return std::nullopt;
    }
    return bytes;
}

/// Reads a whole number. Returns false when it is missing or does not fit into `T`.
template <typename T>
bool readNumber(const JsonDeSerializer& json, const char* key, T& out) {
    long long number = 0;
    if (!json.tryGetValue(key, number) || !std::in_range<T>(number)) return false;
    out = static_cast<T>(number);
    return true;
}

std::optional<HidDeviceInfo> deviceOf(const JsonDeSerializer& json) {
    HidDeviceInfo info;
    std::string descriptor;
    if (!readNumber(json, "vendorId", info.vendorId) || !readNumber(json, "productId", info.productId) ||
        !readNumber(json, "versionNumber", info.versionNumber) ||
        !readNumber(json, "locationId", info.locationId) || !json.tryGetValue("product", info.product) ||
        !json.tryGetValue("manufacturer", info.manufacturer) ||
        !json.tryGetValue("serialNumber", info.serialNumber) || !json.tryGetValue("descriptor", descriptor))
        return std::nullopt;
    const std::optional<Bytes> bytes = bytesOfHex(descriptor);
    if (!bytes) return std::nullopt;
    info.descriptor = *bytes;
    info.readDescriptor();
    return info;
}

/// The connection of one device: carries its requests, one at a time.
class VirtualConnection : public HidNode, public std::enable_shared_from_this<VirtualConnection> {
public:
    VirtualConnection(int socket, std::shared_ptr<HidBackEndHost> host)
        : m_socket(socket), m_host(std::move(host)) {
        const timeval limit{kAnswerTime.count(), 0};
        ::setsockopt(socket, SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof(limit));
    }

    /// Reads one message, on the loop's thread. Returns false when the connection has ended.
    bool readMessage() {
        const ssize_t length =
            ::recv(m_socket.get(), m_buffer.data(), m_buffer.size(), MSG_DONTWAIT | MSG_TRUNC);
        if (length < 0) return errno == EAGAIN || errno == EINTR;
        if (length == 0 || static_cast<size_t>(length) > m_buffer.size()) return false;
        return take({m_buffer.begin(), m_buffer.begin() + length});
    }
    /// Works like `readMessage`, but reads all remaining messages at once when the device has left. Otherwise
    /// its removal could be reported after the arrival of the same device plugged in again.
    bool readMessages() {
        do
            if (!readMessage()) return false;
        while (hasPeerLeft());
        return true;
    }

    /// Unplugs the device.
    void close() {
        {
            const std::lock_guard lock(m_mutex);
            m_closed = true;
        }
        m_changed.notify_all();
        ::shutdown(m_socket.get(), SHUT_RDWR);
        if (m_role == Role::Device) m_host->remove(shared_from_this());
    }

    std::shared_ptr<HidDevice> open() override;

    /// Sends one request and waits for its answer. Returns 0 or an errno number; `answer` gets the report
    /// bytes.
    int request(char kind, const uint8_t* bytes, size_t length, Bytes& answer) {
        const std::lock_guard oneAtATime(m_requestMutex);
        std::unique_lock lock(m_mutex);
        if (m_closed) return ENODEV;
        m_waiting = true;
        m_answer.clear();
        lock.unlock();

        Bytes message{static_cast<uint8_t>(kind)};
        message.insert(message.end(), bytes, bytes + length);
        const bool isSent = ::send(m_socket.get(), message.data(), message.size(), MSG_NOSIGNAL) >= 0;
        const int error = isSent ? 0 : errno;

        lock.lock();
        if (isSent) m_changed.wait_for(lock, kAnswerTime, [this] { return m_closed || !m_answer.empty(); });
        m_waiting = false;
        // An answer counts even if the device has left since, as one does that restarts on a command.
        if (isSent && !m_answer.empty()) {
            answer.assign(m_answer.begin() + 1, m_answer.end());
            return m_answer[0] < std::size(kErrors) ? kErrors[m_answer[0]] : EIO;
        }
        if (m_closed || error == EPIPE) return ENODEV;
        return isSent || error == EAGAIN ? ETIMEDOUT : error;
    }

    void addInput(const std::shared_ptr<const HidDevice::Input>& input) {
        const std::lock_guard lock(m_mutex);
        std::erase_if(m_inputs, [](const auto& former) { return former.expired(); });
        m_inputs.push_back(input);
    }

private:
    enum class Role { Unknown, Device, Power, Ignored };

    bool hasPeerLeft() const {
        pollfd socket{m_socket.get(), 0, 0};
        return ::poll(&socket, 1, 0) > 0 && (socket.revents & POLLHUP);
    }

    bool take(const Bytes& message) {
        if (m_role == Role::Unknown) return introduce(message);
        const char kind = static_cast<char>(message[0]);
        if (m_role == Role::Power) {
            if (kind == 'S') m_host->power(HidBus::Event::Sleeping);
            if (kind == 'W') m_host->power(HidBus::Event::Woken);
        }
        if (m_role != Role::Device) return true;
        if (kind == 'I' && message.size() > 1) deliver({message.begin() + 1, message.end()});
        if (kind == 'A' && message.size() > 1) {
            const std::lock_guard lock(m_mutex);
            if (!m_waiting) return true; // the request has timed out already
            m_answer.assign(message.begin() + 1, message.end());
            m_changed.notify_all();
        }
        return true;
    }

    bool introduce(const Bytes& message) {
        const JsonDeSerializer json(std::string(message.begin(), message.end()));
        bool isPower = false;
        if (json.tryGetValue("power", isPower) && isPower) {
            m_role = Role::Power;
            return true;
        }
        const std::optional<HidDeviceInfo> device = deviceOf(json);
        if (!device) {
            LOG_ERROR("a virtual device did not describe itself");
            return false;
        }
        if (!m_host->serves(device->vendorId, device->productId)) {
            LOG_INFO("virtual device %04x:%04x is not served", device->vendorId, device->productId);
            m_role = Role::Ignored;
            return true;
        }
        m_role = Role::Device;
        info = *device;
        m_host->add(shared_from_this(), true);
        return true;
    }

    void deliver(const Bytes& report) {
        std::vector<std::weak_ptr<const HidDevice::Input>> inputs;
        {
            const std::lock_guard lock(m_mutex);
            inputs = m_inputs;
        }
        for (const auto& opened : inputs)
            if (const auto input = opened.lock()) input->deliver(report);
    }

    const File m_socket;
    const std::shared_ptr<HidBackEndHost> m_host;
    // on the loop's thread
    Bytes m_buffer = Bytes(kLongestMessage);
    Role m_role = Role::Unknown;

    std::mutex m_requestMutex; ///< held for a whole request
    std::mutex m_mutex;
    std::condition_variable m_changed;
    bool m_closed = false;
    bool m_waiting = false;
    Bytes m_answer;
    /// There is one entry for each open `HidDevice`.
    std::vector<std::weak_ptr<const HidDevice::Input>> m_inputs;
};

class VirtualHidDevice : public HidDevice {
public:
    VirtualHidDevice(HidDeviceInfo info, std::shared_ptr<VirtualConnection> connection)
        : HidDevice(std::move(info)), m_connection(std::move(connection)) {
        m_connection->addInput(m_input);
    }

    int setOutputReport(const uint8_t* report, size_t length) override {
        Bytes nothing;
        return m_connection->request('O', report, length, nothing);
    }
    int setFeatureReport(const uint8_t* report, size_t length) override {
        Bytes nothing;
        return m_connection->request('F', report, length, nothing);
    }
    int getFeatureReport(uint8_t* buffer, size_t length, size_t& received) override {
        return get('G', buffer, length, received);
    }
    int getInputReport(uint8_t* buffer, size_t length, size_t& received) override {
        return get('P', buffer, length, received);
    }

private:
    int get(char kind, uint8_t* buffer, size_t length, size_t& received) {
        Bytes report;
        const int error = m_connection->request(kind, buffer, 1, report);
        if (error != 0) return error;
        received = std::min(length, report.size());
        std::copy_n(report.begin(), received, buffer);
        return 0;
    }

    const std::shared_ptr<VirtualConnection> m_connection;
};

std::shared_ptr<HidDevice> VirtualConnection::open() {
    return std::make_shared<VirtualHidDevice>(info, shared_from_this());
}

class VirtualHidBackEnd : public HidBackEnd {
public:
    VirtualHidBackEnd(std::shared_ptr<HidBackEndHost> host, std::string path)
        : m_host(std::move(host)), m_path(std::move(path)),
          m_socket(
              std::make_shared<File>(::socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC | SOCK_NONBLOCK, 0))) {
        listen();
        m_host->loop().watch(m_socket->get(), [this, socket = m_socket] {
            accept(*socket);
            return true;
        });
    }
    ~VirtualHidBackEnd() override { ::unlink(m_path.c_str()); }

private:
    void listen() {
        sockaddr_un address{};
        address.sun_family = AF_UNIX;
        if (m_path.empty() || m_path.size() >= sizeof(address.sun_path))
            throw std::runtime_error("the path in TESSEL_HID_SOCKET is empty or too long");
        std::copy(m_path.begin(), m_path.end(), address.sun_path);
        struct stat old {};
        const bool isThere = ::lstat(m_path.c_str(), &old) == 0 && S_ISSOCK(old.st_mode);
        if (isThere && !isInUse(address)) ::unlink(m_path.c_str());

        // Set before the name exists, so that nobody else can ever connect.
        ::fchmod(m_socket->get(), S_IRUSR | S_IWUSR);
        if (::bind(m_socket->get(), reinterpret_cast<const sockaddr*>(&address), sizeof(address)) != 0 ||
            ::listen(m_socket->get(), SOMAXCONN) != 0)
            throw std::runtime_error("cannot listen at " + m_path + ": " + std::strerror(errno));
    }

    /// Returns whether a program still listens on the socket. One that was killed leaves only the socket file
    /// behind.
    static bool isInUse(const sockaddr_un& address) {
        const File probe(::socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
        return ::connect(probe.get(), reinterpret_cast<const sockaddr*>(&address), sizeof(address)) == 0 ||
               errno != ECONNREFUSED;
    }

    void accept(const File& socket) {
        const int peer = ::accept4(socket.get(), nullptr, nullptr, SOCK_CLOEXEC);
        if (peer < 0) {
            // The process is most likely out of descriptors. The peer still waits, so without a pause the
            // loop would spin.
            if (errno != EAGAIN) std::this_thread::sleep_for(std::chrono::milliseconds(50));
            return;
        }
        const auto connection = std::make_shared<VirtualConnection>(peer, m_host);
        // The device is unplugged when the watch ends, be it by the peer or with the bus.
        const std::shared_ptr<void> plugged(nullptr, [connection](void*) { connection->close(); });
        m_host->loop().watch(peer, [connection, plugged] { return connection->readMessages(); });
    }

    const std::shared_ptr<HidBackEndHost> m_host;
    const std::string m_path;
    const std::shared_ptr<File> m_socket;
};

} // namespace

std::unique_ptr<HidBackEnd> makeVirtualHidBackEnd(const std::shared_ptr<HidBackEndHost>& host,
                                                  const std::string& path) {
    return std::make_unique<VirtualHidBackEnd>(host, path);
}

} // namespace Platform
