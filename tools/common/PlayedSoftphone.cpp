#include "tools/common/PlayedSoftphone.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <unistd.h>

void PlayedSoftphone::play(const std::vector<Console::Command>& more) {
    const auto onCall = [this](const char* form, const char* help, bool (PlayedSoftphone::*operation)()) {
        return Console::plain(form, help, [this, operation] {
            if (!(this->*operation)()) Console::say("there is no such call");
        });
    };
    const auto ringing = [this](const std::string& caller) {
        const size_t gap = caller.rfind(' '); // a name may have several words
        if (gap != std::string::npos) ring(caller.substr(0, gap), caller.substr(gap + 1));
        return gap != std::string::npos;
    };
    const auto dialling = [this](const std::string& number) {
        dial(number);
        return true;
    };
    // clang-format off
    std::vector<Console::Command> commands = {
        {"ring NAME NUMBER",     "let a call come in",    ringing},
        {"dial NUMBER",          "place a call",          dialling},
        onCall("answer",         "connect the call",      &PlayedSoftphone::answer),
        onCall("hold",           "put the call on hold",  &PlayedSoftphone::hold),
        onCall("resume",         "resume the held call",  &PlayedSoftphone::resume),
        Console::plain("mute",   "mute the microphone",   [this] { mute(true); }),
        Console::plain("unmute", "unmute the microphone", [this] { mute(false); }),
        onCall("end",            "end the call",          &PlayedSoftphone::end),
    };
    // clang-format on
    commands.insert(commands.end(), more.begin(), more.end());
    Console::takeCommands(std::move(commands));
}

void runUnderName(const char* name, char** arguments) {
    if (std::strcmp(arguments[0], name) == 0) return;
    arguments[0] = const_cast<char*>(name);
    execv(std::filesystem::read_symlink("/proc/self/exe").c_str(), arguments);
    std::perror("cannot start under the softphone's name");
    std::exit(1);
}
