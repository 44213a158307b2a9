#include "Utility/Processes/SystemUtils.h"

#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Platform/ChildProcess.h"
#include "Utility/Files/StoredValues.h"
#include "Utility/Installation/PathUtils.h"

#include <sys/stat.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>

namespace Corvex::SystemUtils {
namespace {

class MacPlatformProcess : public Process {
public:
    explicit MacPlatformProcess(std::unique_ptr<Platform::ChildProcess> task) : m_task(std::move(task)) {}

    SystemObject* GetNativeHandle() override { return this; }
    void Release() override { delete this; }
    bool IsRunning() override { return m_task->isRunning(); }
    int32_t GetExitCode() override { return m_task->exitCode(); }

private:
    const std::unique_ptr<Platform::ChildProcess> m_task;
};

class Semaphore {
public:
    void signal() {
        {
            const std::lock_guard lock(m_mutex);
            ++m_count;
        }
        m_changed.notify_one();
    }

    /// Returns false when the time ran out. With 0 it waits without limit.
    bool wait(std::chrono::milliseconds atMost) {
        std::unique_lock lock(m_mutex);
        const auto isSignalled = [this] { return m_count > 0; };
        if (atMost.count() == 0)
            m_changed.wait(lock, isSignalled);
        else if (!Platform::waitFor(m_changed, lock, atMost, isSignalled))
            return false;
        --m_count;
        return true;
    }

private:
    std::mutex m_mutex;
    std::condition_variable m_changed;
    uint64_t m_count = 0;
};

class MacPlatformUnnamedEvent : public UnnamedEvent {
public:
    SystemObject* GetNativeHandle() override { return this; }
    void Release() override { delete this; }
    void Set() override { m_semaphore->signal(); }
    bool Wait(uint32_t milliseconds) override {
        // The waiter keeps the semaphore alive, because an owner may set the event and release it at once.
        const std::shared_ptr<Semaphore> semaphore = m_semaphore;
        return !semaphore->wait(std::chrono::milliseconds(milliseconds));
    }

private:
    const std::shared_ptr<Semaphore> m_semaphore = std::make_shared<Semaphore>();
};

enum Completion : int32_t { kPending = 0, kProcessEnded = 1, kEventSet = 2 };

/// Waits up to 100 ms for an unnamed event. Named events never complete.
Completion examine(SystemObject* object) {
    constexpr uint32_t kEventMilliseconds = 100;
    SystemObject* const handle = object->GetNativeHandle();
    if (auto* const process = dynamic_cast<Process*>(handle))
        return process->IsRunning() ? kPending : kProcessEnded;
    auto* const event = dynamic_cast<UnnamedEvent*>(handle);
    return event && !event->Wait(kEventMilliseconds) ? kEventSet : kPending;
}

/// Runs `isDone` about once a second until it is true. Returns false when `milliseconds` have passed first.
template <typename IsDone>
bool poll(uint64_t milliseconds, IsDone isDone) {
    const Platform::TimePoint start = Platform::now();
    while (!isDone()) {
        const auto elapsed = std::chrono::duration_cast<std::chrono::milliseconds>(Platform::now() - start);
        if (static_cast<uint64_t>(elapsed.count()) > milliseconds) return false;
        Platform::sleepFor(std::chrono::seconds(1));
    }
    return true;
}

bool isUsable(RegType type, const std::wstring& key) {
    return type <= RegTypeUser && !key.empty();
}

} // namespace

SystemObject* SystemObject::CreateFromStdThread(std::thread&& thread) {
    FUNCLOG;
    if (thread.joinable()) thread.detach();
    LOG_WARN("SystemObject::CreateFromNativeHandle NOT IMPLEMENTED FOR MAC");
    return nullptr;
}

Process* Process::OpenProcess(uint32_t) {
    FUNCLOG;
    LOG_WARN("Process::OpenProcess NOT IMPLEMENTED FOR MAC");
    return nullptr;
}

Process* Process::StartNewProcess(const std::string& program, const std::vector<std::string>& arguments) {
    FUNCLOG;
    auto task = Platform::ChildProcess::start(program, arguments);
    return task ? new MacPlatformProcess(std::move(task)) : nullptr;
}

UnnamedEvent* UnnamedEvent::CreateSystemEvent() {
    FUNCLOG;
    return new MacPlatformUnnamedEvent;
}

int32_t WaitForFirstOrSecond(SystemObject* first, SystemObject* second, uint64_t milliseconds) {
    FUNCLOG;
    if (!first || !second) return -1;
    Completion completion = kPending;
    poll(milliseconds, [&] {
        completion = examine(first);
        if (completion == kPending) completion = examine(second);
        return completion != kPending;
    });
    return completion;
}

int32_t WaitForAll(SystemObject* const* objects, uint32_t count, uint64_t milliseconds) {
    FUNCLOG;
    if (!objects) return -1;
    std::vector<SystemObject*> pending(objects, objects + count);
    if (std::ranges::find(pending, nullptr) != pending.end()) return -1;
    return poll(milliseconds, [&] {
        std::erase_if(pending, [](SystemObject* object) { return examine(object) != kPending; });
        return pending.empty();
    });
}

std::filesystem::path createUniqueTemporaryDirectory(std::error_code* error) {
    FUNCLOG;
    std::error_code failure;
    std::string path;
    if (!PathUtils::getTemporaryFile(path)) {
        if (error) *error = std::make_error_code(std::errc::permission_denied);
        return {};
    }
    std::filesystem::path directory = std::filesystem::path(path).replace_extension();
    std::filesystem::create_directories(directory.parent_path(), failure);
    if (mkdir(directory.c_str(), S_IRWXU) != 0 && error)
        *error = std::error_code(errno, std::generic_category());
    return directory;
}

bool SetRegValueForKey(RegType type, const std::wstring& key, const std::wstring& value) {
    FUNCLOG;
    return isUsable(type, key) && StoredValues::ofThisProgram().set(utf8(key), utf8(value));
}

bool GetRegValueForKey(RegType type, const std::wstring& key, std::wstring& value) {
    FUNCLOG;
    if (!isUsable(type, key)) return false;
    const std::optional<std::string> stored = StoredValues::ofThisProgram().get(utf8(key));
    if (stored) value = wide(*stored);
    return stored.has_value();
}

bool RemoveRegValueForKey(RegType type, const std::wstring& key) {
    FUNCLOG;
    return isUsable(type, key) && StoredValues::ofThisProgram().remove(utf8(key));
}

} // namespace Corvex::SystemUtils
