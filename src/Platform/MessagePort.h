#pragma once

#include "Platform/PollLoop.h"
#include "Portico/Clock.h"

#include <functional>
#include <memory>
#include <stop_token>
#include <string>
#include <string_view>

namespace Platform {

/// A name under which one of the user's processes receives messages from the others, without connection or
/// reply. It is a Unix datagram socket in their meetingFolder(); whoever holds the lock on the file beside it
/// owns the name.
class MessagePort {
public:
    /// Runs on the port's own thread, for one message at a time. What it throws is logged.
    using Receiver = std::function<void(std::string_view message)>;
    /// Longer messages are dropped, and so are those of other users.
    static constexpr size_t kLongestMessage = 8192;

    /// The port receives from the moment this returns. Returns null, and logs an error, when the name is
    /// taken or the folder is not the user's alone.
    static std::unique_ptr<MessagePort> create(const std::string& name, Receiver receiver);
    /// Waits for a running receiver, so never destroy the port from there.
    ~MessagePort();

    /// Returns false at once when nobody has the name, and after `timeout` when its queue stays full. Once
    /// `hurry` is requested, the message gets one try and no wait. Any thread may call it.
    static bool send(const std::string& name, std::string_view message, Duration timeout,
                     const std::stop_token& hurry = {});

private:
    MessagePort(const std::string& name, Receiver receiver);
    bool listen();
    void receive();

    const std::string m_name;
    const Receiver m_receiver;
    const File m_folder;
    const File m_lock;
    const File m_socket;
    bool m_isBound = false;
    PollLoop m_loop{"MessagePort"};
};

} // namespace Platform
