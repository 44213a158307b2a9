#include "tools/common/PlayedSoftphone.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <iostream>
#include <map>
#include <mutex>
#include <poll.h>
#include <sstream>
#include <string>
#include <string_view>
#include <systemd/sd-bus.h>
#include <thread>

using Console::say;

namespace {

constexpr const char* kUsage = R"(Usage: virtual-one-x [--in-call ID | --stranger]

Plays Avaya one-X Communicator for the product, on the session bus.
  --in-call ID  it has an active call with this id from the start
  --stranger    it sends its signals without owning one-X's name, as any program could
)";
constexpr char kName[] = "local.onex.ASCHeadSetConnection";
constexpr char kObject[] = "/ASCHeadSetConnection";
constexpr char kInterface[] = "local.onex.AvayaHeadSetInterface";

class VirtualOneX : public PlayedSoftphone {
public:
    explicit VirtualOneX(int activeCall) {
        if (activeCall != 0) m_calls[m_lastId = activeCall] = {"Ann", "Active"};
    }
    ~VirtualOneX() override {
        m_isEnding = true;
        if (m_thread.joinable()) m_thread.join();
        sd_bus_flush_close_unref(m_bus);
    }

    bool start(bool ownsName) {
        if (sd_bus_open_user(&m_bus) < 0 || sd_bus_add_object(m_bus, nullptr, kObject, &called, this) < 0)
            return false;
        if (ownsName && sd_bus_request_name(m_bus, kName, 0) < 0) return false;
        m_thread = std::thread([this] { serve(); });
        return true;
    }

    void ring(const std::string& name, const std::string&) override { open(name, "kASCIncomingCallSession"); }
    void dial(const std::string& number) override { open(number, "kASCOutgoingCallSession"); }
    bool answer() override { return move(kAnswer); }
    bool hold() override { return move(kHold); }
    bool resume() override { return move(kResume); }
    bool end() override { return move(kEnd); }
    void mute(bool muted) override { notify(muted ? "kASCPhoneMutedEvent" : "kASCPhoneUnmutedEvent"); }

    /// The id 0 leaves the dictionary empty.
    void notify(const std::string& name, int id = 0) {
        const std::lock_guard lock(m_mutex);
        sd_bus_message* signal = nullptr;
        if (sd_bus_message_new_signal(m_bus, &signal, kObject, kInterface, name.c_str()) < 0)
            return say("that signal cannot be sent");
        appendCall(signal, id);
        sd_bus_send(m_bus, signal, nullptr);
        sd_bus_message_unref(signal);
        sd_bus_flush(m_bus);
    }

private:
    struct Call {
        std::string caller, state;
    };
    /// An empty `from` takes any call; an empty `to` ends it.
    struct Move {
        std::string_view method, from, to;
        const char* signal;
    };
    // clang-format off
    static constexpr Move kAnswer{"answerCallWithAudio", "Incoming", "Active", "kASCEstablishedCallSession"};
    static constexpr Move kHold  {"holdCallWithId",      "Active",   "OnHold", "kASCCallHeldEvent"};
    static constexpr Move kResume{"resumeCallWithId",    "OnHold",   "Active", "kASCCallUnheldEvent"};
    static constexpr Move kEnd   {"endCallWithId",       "",         "",       "kASCCallEnded"};
    // clang-format on

    void open(const std::string& caller, const char* signal) {
        const std::lock_guard lock(m_mutex);
        m_calls[++m_lastId] = {caller, "Incoming"};
        notify(signal, m_lastId);
    }

    /// Without an id it takes the newest call to which the move applies.
    bool move(const Move& step, int id = 0) {
        const std::lock_guard lock(m_mutex);
        const auto found = std::find_if(m_calls.rbegin(), m_calls.rend(), [&](const auto& call) {
            return (id == 0 || call.first == id) && (step.from.empty() || call.second.state == step.from);
        });
        if (found == m_calls.rend()) return false;
        id = found->first;
        found->second.state = step.to;
        notify(step.signal, id);
        if (step.to.empty()) m_calls.erase(id);
        return true;
    }

    void appendCall(sd_bus_message* message, int id) const {
        const auto found = m_calls.find(id);
        if (found != m_calls.end())
            sd_bus_message_append(message, "a{sv}", 3, "callIdKey", "i", id, "callerIdKey", "s",
                                  found->second.caller.c_str(), "stateOfCallKey", "s",
                                  found->second.state.c_str());
        else
            sd_bus_message_append(message, "a{sv}", id != 0 ? 1 : 0, "callIdKey", "i", id);
    }

    void listCalls(sd_bus_message* question) const {
        sd_bus_message* answer = nullptr;
        if (sd_bus_message_new_method_return(question, &answer) < 0) return;
        sd_bus_message_open_container(answer, 'a', "a{sv}");
        for (const auto& [id, call] : m_calls)
            appendCall(answer, id);
        sd_bus_message_close_container(answer);
        sd_bus_send(m_bus, answer, nullptr);
        sd_bus_message_unref(answer);
    }

    /// Prints the product's message, then does what one-X would do.
    void receive(sd_bus_message* message) {
        const std::string method = sd_bus_message_get_member(message);
        std::string sentence = "the product sends " + method;
        const char* number = nullptr;
        if (sd_bus_message_read(message, "s", &number) > 0) sentence += std::string(" ") + number;
        int id = 0; // the last argument
        while (sd_bus_message_read(message, "i", &id) > 0)
            sentence += " " + std::to_string(id);
        say(sentence);

        if (method == "findActiveCallIds") listCalls(message);
        if (method == "makeAudioCall" && number) dial(number);
        if (method == "muteCallWithId" || method == "unMuteCallWithId") mute(method == "muteCallWithId");
        for (const Move& step : {kAnswer, kHold, kResume, kEnd})
            if (method == step.method) move(step, id);
    }

    static int called(sd_bus_message* message, void* self, sd_bus_error*) {
        if (!sd_bus_message_is_method_call(message, kInterface, nullptr)) return 0;
        static_cast<VirtualOneX*>(self)->receive(message);
        return 1;
    }

    void serve() {
        pollfd bus{-1, POLLIN, 0};
        while (!m_isEnding) {
            std::unique_lock lock(m_mutex);
            const int processed = sd_bus_process(m_bus, nullptr);
            if (processed < 0) return say("the session bus is gone");
            bus.fd = sd_bus_get_fd(m_bus);
            lock.unlock();
            if (processed == 0) poll(&bus, 1, 50);
        }
    }

    std::recursive_mutex m_mutex; ///< guards the bus and the calls
    sd_bus* m_bus = nullptr;
    std::map<int, Call> m_calls;
    int m_lastId = 0;
    std::atomic<bool> m_isEnding = false;
    std::thread m_thread;
};

} // namespace

int main(int count, char** arguments) {
    runUnderName("Avaya one-X Communicator", arguments);
    const std::string option = count > 1 ? arguments[1] : "";
    const bool isInCall = option == "--in-call" && count == 3;
    const bool isStranger = option == "--stranger" && count == 2;
    if (count > 1 && !isInCall && !isStranger) {
        std::cerr << kUsage;
        return 1;
    }
    VirtualOneX oneX(isInCall ? std::atoi(arguments[2]) : 0);
    if (!oneX.start(!isStranger)) {
        std::cerr << "cannot start; is there a session bus, and does no other virtual-one-x run?\n";
        return 1;
    }
    const auto signal = [&](const std::string& rest) {
        std::string name;
        int id = 0;
        std::istringstream(rest) >> name >> id;
        oneX.notify(name, id);
        return true;
    };
    const Console::Command command{"signal NAME ID", "send any notification; the call's id may be left out",
                                   signal};
    oneX.play({command});
    return 0;
}
