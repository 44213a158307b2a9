#pragma once

#include "tools/virtual-headset/PlayedDevice.h"
#include "tools/virtual-headset/WqWire.h"

#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

namespace VirtualWq {

struct Setting {
    enum Trait : uint8_t {
        Plain = 0,
        Announced = 1, ///< A change is followed by an event with the command's id.
        PerLine = 2,   ///< The value is a byte array, and the command carries an index and one byte.
        Echoed = 4,    ///< The command's answer repeats its arguments.
    };

    uint16_t id = 0;
    Bytes value;          ///< the elements behind the id, as they go over the wire
    uint16_t command = 0; ///< the command whose arguments become the value; 0 when there is none
    std::string name = {};
    int traits = Plain;
};

/// One device that speaks WQ: the one that is plugged in, or one behind it. Its metadata lists all ids named
/// here.
struct Node {
    std::vector<Setting> settings = {};
    std::vector<uint16_t> commands = {}; ///< those that store nothing; they succeed
    std::vector<uint16_t> events = {};
    std::string name = "the device";
    uint8_t lowestVersion = 1;
    uint8_t highestVersion = 3;
};

/// Spoils the answers to the requests that it matches.
struct Fault {
    enum Effect {
        Silent, ///< The request is carried out, but not answered.
        Refuse, ///< The request is not carried out, and answered with the refusal of its kind.
        Late,   ///< The answer comes after `delay`.
        Hold,   ///< The answer comes at the next `release`.
    };

    Effect effect = Silent;
    /// The request's message type, or Metadata for the packet behind the version answer; all when not given.
    std::optional<uint8_t> type = {};
    std::optional<uint16_t> id = {};
    std::optional<Address> address = {};
    int times = -1;                    ///< how many requests it spoils; -1 for all
    std::chrono::milliseconds delay{}; ///< real time
};

/// The WQ side of a second-generation device and of the devices behind it. It joins fragments, answers
/// session openings, setting reads and commands, and keeps the settings. A node that is not there answers
/// nothing, and an id that a node lacks is refused, as is every file transfer that no hook takes.
///
/// All operations may be called on any thread. Hooks and `say` run without a lock on the thread that calls
/// `take`.
class WqResponder {
public:
    using Packets = std::vector<Packet>;
    /// Sees a request first. It returns the answers, which may be none, or nothing to leave the request to
    /// the hooks added before it and then to the node.
    using Hook = std::function<std::optional<Packets>(const Packet& request)>;

    static constexpr uint8_t kReportId = 8;
    static constexpr size_t kReportLength = 64;

    /// `sendReport` gets one input report at a time. `heard` gets every request before faults and hooks do.
    WqResponder(std::function<void(const Bytes&)> sendReport, Say say,
                std::function<void(const Packet&)> heard = {});
    ~WqResponder();

    /// Takes an output report with a fragment.
    void take(const Bytes& report);

    /// Adds or replaces a node without telling the product.
    void add(Address address, Node node);
    /// Makes a node appear or leave, with the event of its parent. What is behind it goes and comes with it,
    /// and all keep their settings.
    void connect(Address address, bool isConnected);
    /// Like `connect`, without the event.
    void setPresent(Address address, bool isPresent);
    /// Whether the node and all nodes on the way to it are there.
    bool isReachable(Address address) const;

    /// Empty when the node has no such setting.
    Bytes value(uint16_t id, Address address = kRoot) const;
    /// A setting that is new to the node is listed from the next session opening on.
    void setValue(uint16_t id, Bytes value, Address address = kRoot);

    void sendEvent(uint16_t id, const Bytes& elements, Address address = kRoot);
    /// Sends any bytes as one packet, in as many fragments as they need.
    void send(const Bytes& packet);

    void addHook(Hook hook);
    /// The first fault that matches a request decides.
    void addFault(const Fault& fault);
    /// Ends all faults. Answers that are late or held stay so.
    void clearFaults();
    /// Sends the answers that are held, also the one to a request that was heard a moment ago. A hook must
    /// not call it.
    void release();
    /// Forgets half a request and all answers not yet sent, as when the plug is pulled.
    void reset();

    /// The two answers to a read, a command or a step of a file transfer.
    static Packet success(const Packet& request, const Bytes& elements = {});
    static Packet refusal(const Packet& request);

private:
    using Clock = std::chrono::steady_clock;
    struct Kept {
        Node node;
        std::vector<Setting> defaults;
        bool isPresent = true;
    };

    std::optional<Packet> assemble(const Bytes& report);
    std::optional<Fault> faultFor(const Packet& packet);
    Packets answer(const Packet& request);
    void deliver(const Packets& packets, const std::optional<Fault>& fault);
    void sendWhenDue();

    // These need the lock.
    Packets metadata(Address address) const;
    Packets read(const Packet& request) const;
    Packets perform(const Packet& request, std::string& sentence);
    Bytes portsInUse(Address address) const;

    const std::function<void(const Bytes&)> m_sendReport;
    const Say m_say;
    const std::function<void(const Packet&)> m_heard;
    std::mutex m_taking; ///< held from hearing a request until its answer is sent or held; hooks run under it
    std::mutex m_sending; ///< keeps the fragments of a packet together; `sendReport` runs under it

    mutable std::mutex m_mutex; ///< guards what follows
    std::condition_variable m_changed;
    std::map<Address, Kept> m_nodes;
    std::vector<Hook> m_hooks;
    std::vector<Fault> m_faults;
    Bytes m_request;
    uint8_t m_lastFragment = 0;
    std::multimap<Clock::time_point, Packet> m_late;
    Packets m_held;
    bool m_isEnding = false;

    std::thread m_lateSender;
};

} // namespace VirtualWq
