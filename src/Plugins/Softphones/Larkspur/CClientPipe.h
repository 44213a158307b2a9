#pragma once

#include "Base/SerialQueue.h"
#include "Portico/Clock.h"

#include <chrono>
#include <condition_variable>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string_view>
#include <thread>

namespace Platform {
class File;
}

/// The Unix stream socket on which the Avaya clients accept other programs: waits until the socket is there,
/// connects, and connects again whenever the connection has ended. It knows nothing of the messages.
///
/// Only the owner calls `StartPipe` and `StopPipe`, one call at a time. `Send` may be called from any thread,
/// also from the callbacks.
class CClientPipe {
public:
    /// Both callbacks run on one thread of the pipe, in the order in which things happened: `connected` after
    /// each new connection, `received` with each piece of what arrives on it.
    CClientPipe(std::function<void(std::string_view bytes)> received, std::function<void()> connected,
                std::chrono::milliseconds retryInterval);
    ~CClientPipe() { StopPipe(); }
    CClientPipe(const CClientPipe&) = delete;
    CClientPipe& operator=(const CClientPipe&) = delete;

    /// Has no effect while the pipe runs.
    void StartPipe();
    /// Ends the connection and waits for the pipe's threads, so never call it from a callback.
    void StopPipe();
    /// Sends all bytes before it returns. They are lost when there is no connection, or when the client does
    /// not take them within a second, which also ends the connection.
    void Send(std::string_view bytes);

    /// Where the client of this user has its socket.
    static std::filesystem::path getSocketPath();

private:
    using Socket = std::shared_ptr<Platform::File>;

    void PipeConnect();
    Socket connect(); ///< null when there is no client
    void Receive(const Socket& socket);
    // These return false when the pipe is to stop.
    bool waitUntil(Platform::TimePoint time);
    bool setSocket(const Socket& socket);

    const std::function<void(std::string_view)> m_received;
    const std::function<void()> m_connected;
    const std::chrono::milliseconds m_retryInterval;

    std::mutex m_mutex; ///< guards m_running and m_socket
    bool m_running = false;
    Socket m_socket; ///< null without a connection
    std::condition_variable m_stopped;

    std::mutex m_sendMutex; ///< one message at a time
    std::thread m_connectThread;
    std::optional<Platform::SerialQueue> m_callbacks;
};
