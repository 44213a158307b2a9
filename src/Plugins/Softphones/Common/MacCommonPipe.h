#pragma once

#include "Platform/MessagePort.h"
#include "Plugins/Softphones/Common/JabberCallArgs.h"

#include <functional>
#include <memory>
#include <string_view>

namespace Jabber {

/// One end of the Jabber link. Messages go one way and are not acknowledged. Each looks for the other end
/// anew, so the ends may start and stop in any order.
class MacCommonPipe {
public:
    struct Ports {
        const char* local;
        const char* remote;
    };
    static constexpr Ports kHostEnd{"div.izuvizado.atrium", "zar.uzozazeva.vivovo"};
    static constexpr Ports kJabberEnd{kHostEnd.remote, kHostEnd.local};

    /// Runs on the pipe's thread. It may send, but neither start, stop nor destroy the pipe.
    using Receiver = std::function<void(const Message&)>;

    /// Opens nothing.
    MacCommonPipe(Ports ports, Receiver receiver) : m_ports(ports), m_receiver(std::move(receiver)) {}
    MacCommonPipe(const MacCommonPipe&) = delete;
    MacCommonPipe& operator=(const MacCommonPipe&) = delete;

    /// Stops the pipe and listens anew. When another process has the local port, the pipe only sends. One
    /// thread at a time starts and stops.
    void StartPipe();
    /// Waits for a running receiver. Does nothing to a stopped pipe.
    void StopPipe() { m_port.reset(); }

    /// Any thread may send, also while the pipe is stopped. The message is dropped at once when the other end
    /// does not listen, and after 5 seconds when it does not take it.
    void Send(const Message& message) const;

private:
    void DecodeAndFire(std::string_view bytes) const;

    const Ports m_ports;
    const Receiver m_receiver;
    std::unique_ptr<Platform::MessagePort> m_port;
};

} // namespace Jabber
