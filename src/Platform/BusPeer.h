#pragma once

#include "Platform/PollLoop.h"
#include "Portico/Clock.h"

#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <variant>
#include <vector>

struct sd_bus;
struct sd_bus_message;

namespace Platform {

/// The link to whichever program owns a name on the session bus, with a thread of its own. The listener and
/// the posted tasks run on that thread, one at a time. A missing bus is one log line, and is looked for
/// again.
class BusPeer {
public:
    struct Address {
        const char *name, *object, *interface;
    };
    using Value = std::variant<int32_t, std::string>;
    /// An `a{sv}`, without the entries of other types than those of `Value`.
    using Dictionary = std::map<std::string, Value>;

    struct Listener {
        /// The name got an owner, or lost it. When the owner changes, `lost` is called and then `found`.
        std::function<void()> found, lost;
        /// Receives the signals of the name's owner. Those of other programs are dropped.
        std::function<void(const std::string& name, const Dictionary&)> signalled;
    };

    BusPeer(const std::string& threadName, Address address, Listener listener);
    ~BusPeer() { stop(); }
    BusPeer(const BusPeer&) = delete;
    BusPeer& operator=(const BusPeer&) = delete;

    /// Any thread may post. Tasks that are due at the same time run in the order of their posting.
    void post(std::function<void()> task, Duration delay = {});
    /// Joins the thread, so never call it there. Tasks that have not begun are dropped.
    void stop();

    // The following operations may be called only on the link's thread.

    /// Calls a method and asks for no reply. Does nothing while the name has no owner.
    void send(const char* method, const std::vector<Value>& arguments = {});
    /// Calls a method that answers `aa{sv}`. Returns an empty list when the name has no owner, or when no
    /// such answer comes in time.
    std::vector<Dictionary> ask(const char* method, Duration limit);

private:
    void run();
    bool runDueTask();
    void wait();
    void connect();
    void disconnect(int error);
    void setOwner(const std::string& owner);
    void wake();

    void onOwnerAnswer(sd_bus_message* message);
    void onOwnerChanged(sd_bus_message* message);
    void onSignal(sd_bus_message* message);

    const Address m_address;
    const Listener m_listener;
    const File m_wake;

    std::mutex m_mutex; ///< guards the tasks and the flag
    std::multimap<TimePoint, std::function<void()>> m_tasks;
    bool m_isEnding = false;

    // Only the link's thread uses these.
    sd_bus* m_bus = nullptr;
    std::string m_owner; ///< its unique name; empty while there is none
    bool m_isFailureLogged = false;

    std::thread m_thread;
};

} // namespace Platform
