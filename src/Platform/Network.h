#pragma once

#include <functional>
#include <string>

namespace Platform {

/// Whether packets to the internet have a way out: an IPv4 default route whose interface is up. Sends
/// nothing.
bool hasDefaultRoute();

/// Returns the first IPv4 address of an interface other than loopback, or an empty text when there is none.
std::string ipv4Address();

/// Whether a wireless interface has an IPv4 address.
bool isWirelessConnected();

/// Tells when an IPv4 address is added to or removed from a network interface.
class NetworkWatch {
public:
    /// Throws std::system_error when the system refuses to tell.
    NetworkWatch();
    ~NetworkWatch();
    NetworkWatch(const NetworkWatch&) = delete;
    NetworkWatch& operator=(const NetworkWatch&) = delete;

    /// Calls `onChange` on this thread once per change, until stop().
    void run(const std::function<void()>& onChange);
    /// Ends run(), even one that begins later. It may be called from any thread.
    void stop();

private:
    const int m_notices;
    const int m_stop;
};

} // namespace Platform
