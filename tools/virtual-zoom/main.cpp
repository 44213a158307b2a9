#include "tools/common/PlayedSoftphone.h"
#include "tools/virtual-zoom/ZoomLink.h"

#include <algorithm>
#include <iostream>
#include <mutex>
#include <sstream>
#include <string>
#include <string_view>
#include <utility>

using Console::say;

namespace {

constexpr const char* kUsage = R"(Usage: virtual-zoom

Plays the Zoom client for the product, under that program's name. The product needs the library ZoomClientSdk that lies
beside this program; docs/virtual-devices.md tells where to put it.
)";

/// Zoom has one call at most, and tells neither name nor number.
class VirtualZoom : public PlayedSoftphone {
public:
    void ring(const std::string&, const std::string&) override { move({Idle}, Ringing, RingingCommand); }
    void dial(const std::string&) override { move({Idle}, Dialling, OffHook); }
    bool answer() override { return move({Ringing, Dialling}, Connected, OffHook); }
    bool hold() override { return move({Dialling, Connected}, Held, Hold); }
    bool resume() override { return move({Held}, Connected, Resume); }
    bool end() override { return move({Ringing, Dialling, Connected, Held}, Idle, OnHook); }
    void mute(bool muted) override {
        const std::lock_guard lock(m_mutex);
        if (std::exchange(m_isMuted, muted) != muted) report(muted ? Mute : Unmute);
    }

    /// Prints what the library sent, then does what Zoom would do.
    void receive(const std::string& text) {
        std::istringstream words(text);
        int command = 0;
        std::string device;
        if (!std::getline(words >> command, device)) return say(text);
        const auto asked = [&](const char* what) { say("the product " + (what + device)); };
        // clang-format off
        switch (command) {
        case OnHook:  asked("goes on hook");     end();                               break;
        case OffHook: asked("goes off hook");    move({Ringing}, Connected, OffHook); break;
        case Mute:    asked("mutes");            mute(true);                          break;
        case Unmute:  asked("unmutes");          mute(false);                         break;
        case Hold:    asked("holds the call");   hold();                              break;
        case Resume:  asked("resumes the call"); resume();                            break;
        default:      say("the product sends the unknown command " + text);
        }
        // clang-format on
    }

private:
    enum State { Idle, Ringing, Dialling, Connected, Held };
    enum Command { OnHook = 1, OffHook = 2, Mute = 3, Unmute = 4, RingingCommand = 5, Hold = 7, Resume = 8 };

    bool move(std::initializer_list<State> from, State to, Command command) {
        const std::lock_guard lock(m_mutex);
        if (std::ranges::count(from, m_state) == 0) return false;
        m_state = to;
        report(command);
        return true;
    }

    static void report(Command command) {
        if (!ZoomLink::send(ZoomLink::kLibraryPort, std::to_string(command)))
            say("the product is not attached");
    }

    std::mutex m_mutex;
    State m_state = Idle;
    bool m_isMuted = false;
};

} // namespace

int main(int count, char** arguments) {
    runUnderName("zoom.us", arguments);
    if (count > 1) {
        std::cerr << kUsage;
        return 1;
    }
    VirtualZoom zoom;
    const auto port = Platform::MessagePort::create(
        ZoomLink::kProgramPort, [&](std::string_view text) { zoom.receive(std::string(text)); });
    if (!port) {
        std::cerr << "cannot listen; does another virtual-zoom run?\n";
        return 1;
    }
    zoom.play();
    return 0;
}
