#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

namespace Platform {

/// Owns a file descriptor, and closes it when it is destroyed.
class File {
public:
    explicit File(int descriptor) : m_descriptor(descriptor) {}
    ~File();
    File(const File&) = delete;
    File& operator=(const File&) = delete;

    int get() const { return m_descriptor; }

private:
    const int m_descriptor;
};

/// One thread that waits for files to become readable. Any thread may call the operations, handlers too.
class PollLoop {
public:
    /// Runs on the loop's thread whenever the file can be read or its other end is gone. Returning false ends
    /// the watch. It must be quick, and must own the file: the loop may look at the file until it has
    /// destroyed the handler.
    using Handler = std::function<bool()>;

    explicit PollLoop(const std::string& name);
    ~PollLoop() { stop(); }
    PollLoop(const PollLoop&) = delete;
    PollLoop& operator=(const PollLoop&) = delete;

    /// Starts watching the file, and returns the number that `unwatch` takes.
    uint64_t watch(int file, Handler readable);
    /// Does not wait for a running handler.
    void unwatch(uint64_t watch);
    /// Joins the thread and drops all watches.
    void stop();

private:
    struct Watch {
        int file;
        Handler readable;
    };

    void run();
    void wake();

    const File m_wake;
    std::mutex m_mutex;
    std::map<uint64_t, std::shared_ptr<Watch>> m_watches;
    uint64_t m_lastWatch = 0;
    bool m_stopping = false;
    std::mutex m_joinMutex;
    std::thread m_thread;
};

} // namespace Platform
