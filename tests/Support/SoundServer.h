#pragma once

#include "Platform/ChildProcess.h"
#include "Platform/PulseSession.h"

#include <csignal>
#include <filesystem>
#include <sys/socket.h>
#include <sys/un.h>
#include <thread>

/// Test helper: a PulseAudio server of the test's own, which its program and the programs it starts use.
/// `modules` are lines for the server: "module-null-sink sink_name=first". It needs a TemporaryHome. Where
/// PulseAudio is not installed, the test's program ends as skipped.
class SoundServer {
public:
    explicit SoundServer(const std::vector<std::string>& modules) {
        const std::string socket = std::string(getenv("HOME")) + "/pulse";
        std::vector<std::string> arguments{"-n", "--exit-idle-time=-1", "--use-pid-file=no",
                                           "--disable-shm=yes", "--log-level=error"};
        for (const std::string& module : modules)
            arguments.push_back("--load=" + module);
        arguments.push_back("--load=module-native-protocol-unix auth-anonymous=1 socket=" + socket);
        m_process = Platform::ChildProcess::start("pulseaudio", arguments);
        if (!m_process) skipProgram();
        setenv("PULSE_SERVER", ("unix:" + socket).c_str(), true);
        for (int i = 0; i < 1000 && !accepts(socket); ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    ~SoundServer() {
        if (!m_process) return;
        kill(m_process->pid(), SIGTERM);
        m_process->wait();
    }
    SoundServer(const SoundServer&) = delete;
    SoundServer& operator=(const SoundServer&) = delete;

    /// Plugs a device in, by a line as above; the number unplugs it.
    static uint32_t load(const std::string& module) {
        const size_t nameEnd = std::min(module.find(' '), module.size());
        Platform::PulseSession session;
        uint32_t number = PA_INVALID_INDEX;
        session.wait(pa_context_load_module(
            session.context(), module.substr(0, nameEnd).c_str(), module.substr(nameEnd).c_str(),
            [](pa_context*, uint32_t index, void* context) { *static_cast<uint32_t*>(context) = index; },
            &number));
        return number;
    }
    static void unload(uint32_t number) {
        Platform::PulseSession session;
        session.wait(pa_context_unload_module(session.context(), number, nullptr, nullptr));
    }

private:
    /// Ends the test's program in the way in which GoogleTest ends one with skipped tests.
    [[noreturn]] static void skipProgram() {
        const bool hasFailed = testing::UnitTest::GetInstance()->Failed();
        std::printf("\n%spulseaudio is not installed\n", hasFailed ? "" : "[  SKIPPED ] ");
        std::fflush(stdout);
        _exit(hasFailed ? 1 : 0);
    }

    static bool accepts(const std::string& path) {
        sockaddr_un address{.sun_family = AF_UNIX};
        path.copy(address.sun_path, sizeof address.sun_path - 1);
        const int client = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
        const bool accepted =
            connect(client, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
        close(client);
        return accepted;
    }

    std::unique_ptr<Platform::ChildProcess> m_process;
};
