#include "Plugins/Softphones/Bramble/AccessoryAPI.h"
#include "tools/common/PlayedSoftphone.h"

#include <algorithm>
#include <cstdlib>
#include <dlfcn.h>
#include <filesystem>
#include <iostream>
#include <mutex>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

using Console::say;

namespace {

constexpr const char* kUsage = R"(Usage: virtual-jabber [--log]

Plays Cisco Jabber for the product: it runs under that program's name and loads the plug-in Bramble from the build
folder. --log also prints what the plug-in writes to Jabber's log.
)";

using Callbacks = Accessory_CallControlCallback_v1_0_t;

/// The plug-in calls it on a thread of its own. The plug-in's callbacks run under the mutex, which is safe
/// because they never call back.
class VirtualJabber : public PlayedSoftphone {
public:
    void ring(const std::string& name, const std::string& number) override { begin(Ringing, name, number); }
    void dial(const std::string& number) override { begin(Dialling, "", number); }
    bool answer() override { return move({Ringing, Dialling}, Connected, &Callbacks::onConnected); }
    bool hold() override { return move({Connected}, Held, &Callbacks::onHold); }
    bool resume() override { return move({Held}, Connected, &Callbacks::onConnected); }
    bool end() override { return move({Connected, Dialling, Ringing, Held}, Ended, &Callbacks::onOnHook); }
    bool reject() { return move({Ringing}, Ended, &Callbacks::onOnHook); }

    void mute(bool muted) override {
        const std::lock_guard lock(m_mutex);
        if (m_callbacks) (muted ? m_callbacks->onAudioMute : m_callbacks->onAudioUnmute)();
    }
    bool chooseDevice(const std::string& device) {
        const std::lock_guard lock(m_mutex);
        if (m_callbacks) m_callbacks->onActiveDeviceChanged({}, device.c_str(), "");
        return true;
    }
    bool setNextId(const std::string& id) {
        const std::lock_guard lock(m_mutex);
        return static_cast<bool>(std::istringstream(id) >> m_nextId);
    }
    /// The calls are forgotten, as the plug-in forgets them.
    short setCallbacks(const Callbacks* callbacks) {
        const std::lock_guard lock(m_mutex);
        m_callbacks = callbacks;
        m_calls.clear();
        return 0;
    }

private:
    enum State { Ringing, Dialling, Connected, Held, Ended };
    struct Call {
        Accessory_CallInfo_v1_0_t info;
        State state;
    };

    void begin(State state, const std::string& name, const std::string& number) {
        const std::lock_guard lock(m_mutex);
        Call call{{}, state};
        call.info.callId = m_nextId++;
        name.copy(call.info.remoteName, sizeof call.info.remoteName);
        number.copy(call.info.remoteNumber, sizeof call.info.remoteNumber);
        std::erase_if(m_calls, [&](const Call& other) { return other.info.callId == call.info.callId; });
        const auto ringing = m_calls.empty() ? &Callbacks::onIncoming : &Callbacks::onCallWaiting;
        m_calls.push_back(call);
        tell(state == Ringing ? ringing : &Callbacks::onRemoteAlerting, call);
    }

    /// Takes the first call of the first of these states that has one.
    bool move(std::initializer_list<State> from, State to, Accessory_CallCallback Callbacks::*callback) {
        const std::lock_guard lock(m_mutex);
        for (const State state : from) {
            const auto call = std::ranges::find(m_calls, state, &Call::state);
            if (call == m_calls.end()) continue;
            call->state = to;
            tell(callback, *call);
            if (to == Ended) m_calls.erase(call);
            return true;
        }
        return false;
    }

    void tell(Accessory_CallCallback Callbacks::*callback, Call& call) {
        if (m_callbacks) (m_callbacks->*callback)(&call.info, nullptr, 0);
    }

    std::mutex m_mutex;
    const Callbacks* m_callbacks = nullptr;
    std::vector<Call> m_calls;
    int32_t m_nextId = 1;
};

// The accessory API has plain functions.
VirtualJabber jabber;
bool printsLog = false;

/// Prints the request, then does what Jabber would do.
template <typename Action>
short asked(const std::string& what, const char* device, Action action) {
    say("the product " + what + " [" + device + "]");
    action();
    return 0;
}

short asked(const std::string& what, const char* device) {
    return asked(what, device, [] {});
}

short makeCall(const char* device, const char* number) {
    if (!*number) return asked("brings Jabber to the foreground", device);
    return asked(std::string("dials ") + number, device, [number] { jabber.dial(number); });
}

// clang-format off
const Accessory_CallControlAPI_v1_0_t kCallControl{
    .makeCall            = makeCall,
    .answerCall          = [](const char* device) { return asked("answers the call", device, [] { jabber.answer(); }); },
    .endCall             = [](const char* device) { return asked("ends the call",    device, [] { jabber.end(); }); },
    .sendDtmf            = [](const char* device, int key) { return asked(std::string("sends the key ") + char(key), device); },
    .mute                = [](const char* device) { return asked("mutes",            device, [] { jabber.mute(true); }); },
    .unmute              = [](const char* device) { return asked("unmutes",          device, [] { jabber.mute(false); }); },
    .isMuted             = nullptr,
    .holdCall            = [](const char* device) { return asked("holds the call",   device, [] { jabber.hold(); }); },
    .resumeCall          = [](const char* device) { return asked("resumes the call", device, [] { jabber.resume(); }); },
    .activeDeviceChanged = [](const char* device) { return asked("chooses a device", device); },
    .leaveDevice         = [](const char* device) { return asked("leaves a device",  device); },
    .registerCallbacks   = [](Callbacks* table)   { return jabber.setCallbacks(table); },
    .unregisterCallbacks = [](Callbacks*)         { return jabber.setCallbacks(nullptr); },
    .rejectCall          = [](const char* device) { return asked("rejects the call", device, [] { jabber.reject(); }); },
};
// clang-format on

const Accessory_LoggerAPI_v1_0_t kLogger{
    .getLogger = [](const char*, ACCLogger_t*) -> short { return 0; },
    .writeLog =
        [](ACCLogger_t*, Accessory_LogMsg_Severity severity, const char* text) {
            if (printsLog) say("log " + std::to_string(severity) + ": " + text);
        },
};

short entryPoint(Accessory_APIVersion_t version, void* table) {
    if (version == ACCESSORY_CALL_CONTROL_API)
        *static_cast<Accessory_CallControlAPI_v1_0_t*>(table) = kCallControl;
    else if (version == ACCESSORY_LOGGER_API)
        *static_cast<Accessory_LoggerAPI_v1_0_t*>(table) = kLogger;
    else
        return ACCESSORY_FAILURE;
    return 0;
}

std::filesystem::path pluginFile() {
    return std::filesystem::read_symlink("/proc/self/exe").parent_path() /
           "../../Corvex Atrium/Contents/Resources/Bramble.so";
}

/// Ends the program when that fails.
void* loadPlugin() {
    void* const plugin = dlopen(pluginFile().c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!plugin ||
        reinterpret_cast<int (*)(accessoryAPIEntryPoint_t)>(dlsym(plugin, "initialize"))(entryPoint) != 0) {
        std::cerr << (plugin ? "the plug-in did not start" : dlerror()) << '\n';
        std::exit(1);
    }
    say("the plug-in is loaded");
    return plugin;
}

void unloadPlugin(void* plugin) {
    reinterpret_cast<int (*)()>(dlsym(plugin, "uninitialize"))();
    dlclose(plugin);
    say(dlopen(pluginFile().c_str(), RTLD_NOW | RTLD_NOLOAD) ? "the plug-in stays in memory"
                                                             : "the plug-in is unloaded");
}

} // namespace

int main(int count, char** arguments) {
    runUnderName("Jabber", arguments);
    printsLog = count == 2 && std::string(arguments[1]) == "--log";
    if (count > 1 && !printsLog) {
        std::cerr << kUsage;
        return 1;
    }
    void* plugin = loadPlugin();
    const auto reload = [&] {
        unloadPlugin(plugin);
        plugin = loadPlugin();
    };
    // clang-format off
    jabber.play({
        {"id N",                 "give the next call this id",          [](const std::string& id) { return jabber.setNextId(id); }},
        {"device TEXT",          "choose a device in Jabber",           [](const std::string& text) { return jabber.chooseDevice(text); }},
        Console::plain("reload", "unload the plug-in and load it anew", reload),
    });
    // clang-format on
    unloadPlugin(plugin);
    return 0;
}
