#include "Utility/Processes/ProcessWatcher.h"

#include "Base/Guarded.h"
#include "Base/SerialQueue.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Platform/Processes.h"
#include "Portico/Clock.h"
#include "Portico/FileInfo.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

namespace {

using Runners = std::map<uint32_t, std::wstring>;

void call(ProcWatch_Callback callback, const ProcWatch_Args& arguments) {
    guarded("a process callback failed: ", [&] { callback(arguments); });
}

/// Whoever needs several of its mutexes takes them in the order of their declaration.
class ProcessWatcher {
public:
    static ProcessWatcher& instance();

    int32_t add(const std::wstring& name, ProcWatch_Callback callback);
    int32_t remove(const std::wstring& name, ProcWatch_Callback callback);
    void setAllProcessesCallback(ProcWatch_Callback callback);
    /// The smallest process id that the last scan saw for the name.
    std::optional<uint32_t> lastPid(const std::wstring& name);
    void stop();

private:
    void procwatcher();
    bool waitForNextScan();
    void scan();
    void notify(ProcWatch_Ntf kind, const char* text, const Runners::value_type& process);
    void DoTheCallback(ProcWatch_Ntf kind, const std::wstring& name, uint32_t pid);
    std::optional<uint32_t> findRunner(const std::wstring& name) const;

    /// Held while the thread is started or joined, so that a new watch never relies on a thread that is
    /// ending.
    std::mutex m_thread_mutex;
    std::thread m_watch_thread;

    /// Guards the two tables. It is held during the callbacks too: a module that has removed its callback may
    /// be unloaded at once.
    std::mutex m_mutex;
    std::multimap<std::wstring, ProcWatch_Callback> m_audience;
    /// The watched programs that the last scan saw.
    Runners m_runners;

    std::mutex m_all_proc_mutex;
    ProcWatch_Callback m_all_proc_cb = nullptr;

    std::mutex m_cond_mutex;
    std::condition_variable m_cond_thread;
    bool m_stop_thread = false;
};

/// Modules may remove their watches while the process exits, so the watcher is never destroyed. Only its
/// thread ends at the exit.
ProcessWatcher& ProcessWatcher::instance() {
    struct ProcessWatcherGarbageCollector {
        ProcessWatcher* const watcher = new ProcessWatcher;
        ~ProcessWatcherGarbageCollector() { watcher->stop(); }
    };
    static const ProcessWatcherGarbageCollector collector;
    return *collector.watcher;
}

int32_t ProcessWatcher::add(const std::wstring& name, ProcWatch_Callback callback) {
    const std::lock_guard threadLock(m_thread_mutex);
    const std::lock_guard lock(m_mutex);
    const auto [begin, end] = m_audience.equal_range(name);
    const bool wasWatched = begin != end;
    if (std::any_of(begin, end, [&](const auto& entry) { return entry.second == callback; })) return -1;

    if (!m_watch_thread.joinable()) {
        m_stop_thread = false;
        m_watch_thread = std::thread([this] { procwatcher(); });
    }
    m_audience.emplace(name, callback);
    // The next scan reports the program of a new name.
    const std::optional<uint32_t> pid = wasWatched ? findRunner(name) : std::nullopt;
    if (pid) call(callback, {ProcWatch_Started, name.c_str(), *pid, L""});
    return 0;
}

int32_t ProcessWatcher::remove(const std::wstring& name, ProcWatch_Callback callback) {
    const std::lock_guard threadLock(m_thread_mutex);
    std::unique_lock lock(m_mutex);
    const auto [begin, end] = m_audience.equal_range(name);
    const auto found = std::find_if(begin, end, [&](const auto& entry) { return entry.second == callback; });
    if (found == end) return -1;
    m_audience.erase(found);
    if (!m_audience.contains(name))
        std::erase_if(m_runners, [&](const Runners::value_type& runner) { return runner.second == name; });
    const bool wasLast = m_audience.empty();
    lock.unlock();
    if (wasLast) stop();
    return 0;
}

void ProcessWatcher::setAllProcessesCallback(ProcWatch_Callback callback) {
    const std::lock_guard lock(m_all_proc_mutex);
    m_all_proc_cb = callback;
}

std::optional<uint32_t> ProcessWatcher::lastPid(const std::wstring& name) {
    const std::lock_guard lock(m_mutex);
    return findRunner(name);
}

std::optional<uint32_t> ProcessWatcher::findRunner(const std::wstring& name) const {
    const auto found = std::ranges::find(m_runners, name, &Runners::value_type::second);
    return found == m_runners.end() ? std::nullopt : std::optional(found->first);
}

void ProcessWatcher::stop() {
    {
        const std::lock_guard lock(m_cond_mutex);
        m_stop_thread = true;
    }
    m_cond_thread.notify_all();
    if (m_watch_thread.joinable()) m_watch_thread.join();
}

void ProcessWatcher::procwatcher() {
    Platform::setThreadName("procwatcher");
    while (waitForNextScan())
        guarded("a scan of the running programs failed: ", [this] { scan(); });
}

bool ProcessWatcher::waitForNextScan() {
    std::unique_lock lock(m_cond_mutex);
    const std::chrono::milliseconds period(ProcWatchLL_GetScanPeriod());
    return !Platform::waitFor(m_cond_thread, lock, period, [this] { return m_stop_thread; });
}

void ProcessWatcher::scan() {
    Runners fresh = ProcWatchLL_GetRunningProcesses();
    const std::lock_guard lock(m_mutex);
    std::erase_if(fresh,
                  [this](const Runners::value_type& runner) { return !m_audience.contains(runner.second); });

    std::vector<std::pair<uint32_t, std::wstring>> stopped, started;
    std::ranges::set_difference(m_runners, fresh, std::back_inserter(stopped));
    std::ranges::set_difference(fresh, m_runners, std::back_inserter(started));
    m_runners = std::move(fresh);
    for (const auto& process : stopped)
        notify(ProcWatch_Stopped, "Detected stopped process: '", process);
    for (const auto& process : started)
        notify(ProcWatch_Started, "Detected started process: '", process);
}

void ProcessWatcher::notify(ProcWatch_Ntf kind, const char* text, const Runners::value_type& process) {
    const auto& [pid, name] = process;
    LOG_INFO(text + utf8(name) + "', pid: " + std::to_string(pid));
    DoTheCallback(kind, name, pid);
}

void ProcessWatcher::DoTheCallback(ProcWatch_Ntf kind, const std::wstring& name, uint32_t pid) {
    const std::wstring version = GetProcVersion(pid);
    const ProcWatch_Args arguments{kind, name.c_str(), pid, version.c_str()};
    {
        const std::lock_guard lock(m_all_proc_mutex);
        if (m_all_proc_cb) call(m_all_proc_cb, arguments);
    }
    const auto [begin, end] = m_audience.equal_range(name);
    std::for_each(begin, end, [&](const auto& entry) { call(entry.second, arguments); });
}

} // namespace

std::map<uint32_t, std::wstring> ProcWatchLL_GetRunningProcesses() {
    std::map<uint32_t, std::wstring> processes;
    for (const auto& [pid, name] : Platform::runningPrograms())
        processes[pid] = wide(name);
    return processes;
}

uint32_t ProcWatchLL_GetScanPeriod() {
    return 2000;
}

std::wstring GetProcVersion(uint32_t pid) {
    const std::string program = Platform::programOfProcess(pid);
    if (program.empty()) return {};
    return wide(Corvex::FileInfo::getFileVersion(program, ""));
}

int32_t ProcWatch_Add(const wchar_t* name, ProcWatch_Callback callback) {
    FUNCLOG;
    return name && callback ? ProcessWatcher::instance().add(name, callback) : -1;
}

int32_t ProcWatch_Remove(const wchar_t* name, ProcWatch_Callback callback) {
    FUNCLOG;
    return name && callback ? ProcessWatcher::instance().remove(name, callback) : -1;
}

int32_t ProcWatch_Add_AllProc(ProcWatch_Callback callback) {
    FUNCLOG;
    if (!callback) return -1;
    ProcessWatcher::instance().setAllProcessesCallback(callback);
    return 0;
}

int32_t ProcWatch_Remove_AllProc(ProcWatch_Callback callback) {
    FUNCLOG;
    if (!callback) return -1;
    ProcessWatcher::instance().setAllProcessesCallback(nullptr);
    return 0;
}

bool ProcWatch_IsRunning(const wchar_t* name) {
    FUNCLOG;
    if (!name) return false;
    const auto processes = ProcWatchLL_GetRunningProcesses();
    return std::ranges::any_of(processes, [&](const auto& process) { return process.second == name; });
}

bool ProcWatch_IsWatchedRunning(const wchar_t* name) {
    FUNCLOG;
    return name && ProcessWatcher::instance().lastPid(name);
}

int32_t ProcWatch_LastPid(const wchar_t* name, uint32_t* pid) {
    FUNCLOG;
    if (!name || !pid) return -1;
    const std::optional<uint32_t> found = ProcessWatcher::instance().lastPid(name);
    if (found) *pid = *found;
    return found ? 0 : -1;
}
