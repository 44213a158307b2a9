#include "tests/Support/SoundServer.h"

#include "Platform/PulseSession.h"
#include "tests/Support/Eventually.h"

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

SoundServer::SoundServer(const std::vector<std::string>& modules) {
    const std::string socket = std::string(getenv("HOME")) + "/pulse";
    // The server ends with its parent. Left behind by a case that aborts, it would keep the test runner
    // waiting.
    std::vector<std::string> arguments{"--pdeathsig", "KILL", "pulseaudio"};
    arguments.insert(arguments.end(), {"-n", "--exit-idle-time=-1", "--use-pid-file=no", "--disable-shm=yes",
                                       "--log-level=error"});
    for (const std::string& module : modules)
        arguments.push_back("--load=" + module);
    arguments.push_back("--load=module-native-protocol-unix auth-anonymous=1 socket=" + socket);
    m_process = Platform::ChildProcess::start("setpriv", arguments);
    if (!m_process) skipProgram();
    setenv("PULSE_SERVER", ("unix:" + socket).c_str(), true);
    constexpr int kNoSuchProgram = 127;
    const bool hasSettled = eventually([&] { return accepts(socket) || !m_process->isRunning(); });
    if (m_process->exitCode() == kNoSuchProgram) skipProgram();
    EXPECT_TRUE(hasSettled && m_process->isRunning()) << "the sound server does not start";
}

SoundServer::~SoundServer() {
    if (!m_process || !m_process->isRunning()) return;
    kill(m_process->pid(), SIGTERM);
    m_process->wait();
}

uint32_t SoundServer::load(const std::string& module) {
    const size_t nameEnd = std::min(module.find(' '), module.size());
    Platform::PulseSession session;
    uint32_t number = PA_INVALID_INDEX;
    session.wait(pa_context_load_module(
        session.context(), module.substr(0, nameEnd).c_str(), module.substr(nameEnd).c_str(),
        [](pa_context*, uint32_t index, void* context) { *static_cast<uint32_t*>(context) = index; },
        &number));
    return number;
}

void SoundServer::unload(uint32_t number) {
    Platform::PulseSession session;
    session.wait(pa_context_unload_module(session.context(), number, nullptr, nullptr));
}

void SoundServer::skipProgram() {
    const bool hasFailed = testing::UnitTest::GetInstance()->Failed();
    std::printf("\n%spulseaudio is not installed\n", hasFailed ? "" : "[  SKIPPED ] ");
    std::fflush(stdout);
    _exit(hasFailed ? 1 : 0);
}

bool SoundServer::accepts(const std::string& path) {
    sockaddr_un address{.sun_family = AF_UNIX};
    path.copy(address.sun_path, sizeof address.sun_path - 1);
    const int client = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const bool accepted = connect(client, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
    close(client);
    return accepted;
}
