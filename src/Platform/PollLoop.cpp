#include "Platform/PollLoop.h"

#include "Base/Guarded.h"
#include "Base/SerialQueue.h"
#include "Base/Trace.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <system_error>
#include <unistd.h>
#include <utility>
#include <vector>

namespace Platform {

File::~File() {
    if (m_descriptor >= 0) ::close(m_descriptor);
}

PollLoop::PollLoop(const std::string& name) : m_wake(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
    if (m_wake.get() < 0) throw std::system_error(errno, std::generic_category(), "eventfd");
    m_thread = std::thread([this, name] {
        setThreadName(name);
        run();
    });
}

uint64_t PollLoop::watch(int file, Handler readable) {
    uint64_t number = 0;
    {
        const std::lock_guard lock(m_mutex);
        number = ++m_lastWatch;
        if (!m_stopping) m_watches[number] = std::make_shared<Watch>(Watch{file, std::move(readable)});
    }
    wake();
    return number;
}

void PollLoop::unwatch(uint64_t watch) {
    std::shared_ptr<Watch> ended; // destroyed outside the lock, for it may own much
    {
        const std::lock_guard lock(m_mutex);
        const auto found = m_watches.find(watch);
        if (found == m_watches.end()) return;
        ended = std::move(found->second);
        m_watches.erase(found);
    }
    wake();
}

void PollLoop::stop() {
    {
        const std::lock_guard lock(m_mutex);
        m_stopping = true;
    }
    wake();
    {
        const std::lock_guard lock(m_joinMutex);
        if (!m_thread.joinable()) return;
        m_thread.join();
    }
    std::map<uint64_t, std::shared_ptr<Watch>> ended;
    const std::lock_guard lock(m_mutex);
    ended.swap(m_watches);
}

void PollLoop::wake() {
    const uint64_t one = 1;
    (void)!::write(m_wake.get(), &one, sizeof(one));
}

void PollLoop::run() {
    std::vector<pollfd> files;
    std::vector<std::pair<uint64_t, std::shared_ptr<Watch>>> watches;
    for (;;) {
        files.assign(1, {m_wake.get(), POLLIN, 0});
        watches.clear();
        {
            const std::lock_guard lock(m_mutex);
            if (m_stopping) return;
            watches.assign(m_watches.begin(), m_watches.end());
        }
        for (const auto& [number, watch] : watches)
            files.push_back({watch->file, POLLIN, 0});
        if (::poll(files.data(), files.size(), -1) < 0) continue;

        uint64_t wakes = 0;
        if (files[0].revents != 0) (void)!::read(m_wake.get(), &wakes, sizeof(wakes));
        for (size_t i = 0; i < watches.size(); ++i) {
            if (files[i + 1].revents == 0) continue;
            const bool staysWatched =
                guarded("reading a file failed: ", false, [&] { return watches[i].second->readable(); });
            if (!staysWatched) unwatch(watches[i].first);
        }
    }
}

} // namespace Platform
