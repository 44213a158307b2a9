#pragma once

#include "Base/SerialQueue.h"
#include "Platform/MessagePort.h"
#include "Plugins/Softphones/Common/JabberCallArgs.h"

#include <functional>
#include <memory>
#include <mutex>
#include <stop_token>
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
    ~MacCommonPipe() { StopPipe(); }
    MacCommonPipe(const MacCommonPipe&) = delete;
    MacCommonPipe& operator=(const MacCommonPipe&) = delete;

    /// Stops the pipe and listens anew. When another process has the local port, the pipe only sends. One
    /// thread at a time starts and stops.
    void StartPipe();
    /// Waits for a running receiver, but not for the other end: it gets what it takes at once. Does nothing
    /// to a stopped pipe.
    void StopPipe();

    /// Returns at once, however busy the other end is. The message is dropped when that end does not listen,
    /// or does not take it within 5 seconds. Any thread may send, also while the pipe is stopped; the message
    /// then gets a single try.
    void Send(const Message& message) const;

private:
    void DecodeAndFire(std::string_view bytes) const;

    const Ports m_ports;
    const Receiver m_receiver;
    std::unique_ptr<Platform::MessagePort> m_port;

    mutable std::mutex m_senderMutex;                ///< guards the two below
    std::unique_ptr<Platform::SerialQueue> m_sender; ///< null while the pipe is stopped
    std::stop_source m_hurry;                        ///< for the messages that `m_sender` has at the end
};

} // namespace Jabber
