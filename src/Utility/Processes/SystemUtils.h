#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <system_error>
#include <thread>
#include <vector>

/// Things to wait for (events, child processes) and texts that are stored per user and program.
namespace Corvex::SystemUtils {

/// An object that `WaitForFirstOrSecond` and `WaitForAll` can wait for. The caller of a factory owns the
/// object and gives it back with Release().
class SystemObject {
public:
    /// Returns the handle that the waits examine, which on this platform is the object itself.
    virtual SystemObject* GetNativeHandle() = 0;
    virtual void Release() = 0;

    /// Not available on this platform: logs and gives null. The thread runs on by itself.
    static SystemObject* CreateFromStdThread(std::thread&& thread);

protected:
    virtual ~SystemObject() = default;
};

/// A child process.
class Process : public SystemObject {
public:
    virtual bool IsRunning() = 0;
    /// Returns the exit code, or the number of the signal that ended the process. Returns 0 while it runs.
    virtual int32_t GetExitCode() = 0;

    /// Not available on this platform: logs and gives null.
    static Process* OpenProcess(uint32_t pid);
    /// Returns null when the program cannot be started. The child goes on when its object is released.
    static Process* StartNewProcess(const std::string& program, const std::vector<std::string>& arguments);
};

/// An event inside this process. It counts: each Set() lets one Wait() through, a present or a later one.
class UnnamedEvent : public SystemObject {
public:
    virtual void Set() = 0;
    /// Returns true when the time ran out and false when the event was set. With 0 milliseconds it waits
    /// without limit.
    virtual bool Wait(uint32_t milliseconds) = 0;

    static UnnamedEvent* CreateSystemEvent();
};

/// An event between the programs of one machine, carried by the FIFO "/tmp/fifoDaemonAtrium". All names share
/// it: one waiter at a time. An event that is set while nobody is inside Wait() is lost.
class NamedEvent : public SystemObject {
public:
    /// Setting "Tessel_Close_Event" also asks the user's running Corvex Atrium to quit.
    virtual void Set() = 0;
    /// Blocks until some event is set. Returns true when it was this one, and false for another one or on
    /// failure.
    virtual bool Wait() = 0;
    /// Makes the present Wait() of this object and all later ones fail. It does not need the FIFO, and may be
    /// called from any thread.
    virtual void Cancel() = 0;

    /// Names are cut to 255 bytes.
    static NamedEvent* CreateNamedSystemEvent(const char* name);
};

/// Holds what one of the factories above has made, and releases it.
struct Releaser {
    void operator()(SystemObject* object) const { object->Release(); }
};
template <typename Object>
using Owned = std::unique_ptr<Object, Releaser>;

/// Polls about once a second. Returns 1 when a process among the objects has ended, 2 when an unnamed event
/// was set, 0 when the time ran out, and -1 when an object is null.
int32_t WaitForFirstOrSecond(SystemObject* first, SystemObject* second, uint64_t milliseconds);
/// Polls about once a second until every object has completed (a process ended, an unnamed event was set).
/// Returns 1 when all have, 0 when the time ran out first, and -1 when `objects` or one of them is null.
int32_t WaitForAll(SystemObject* const* objects, uint32_t count, uint64_t milliseconds);

/// Creates a folder with a name of its own in the user's temporary folder. Returns its path even when `error`
/// tells that it could not be created.
std::filesystem::path createUniqueTemporaryDirectory(std::error_code* error = nullptr);

/// Both types name the same store: the values of this user and this program. They last across runs.
enum RegType : uint32_t { RegTypeMachine = 0, RegTypeUser = 1 };

/// Returns false, without touching the store, for an empty key or an unknown type. Also returns false when
/// storing fails.
bool SetRegValueForKey(RegType type, const std::wstring& key, const std::wstring& value);
/// Reads texts only. For anything else it returns false and leaves `value` as it was.
bool GetRegValueForKey(RegType type, const std::wstring& key, std::wstring& value);
bool RemoveRegValueForKey(RegType type, const std::wstring& key);

} // namespace Corvex::SystemUtils
