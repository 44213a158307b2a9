#include "tests/Support/StandIn.h"

#include "tests/Support/Eventually.h"

#include <csignal>
#include <spawn.h>
#include <stdexcept>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>
#include <utility>

StandIn::StandIn(const std::string& program, std::vector<std::string> arguments) {
    // A socket, because writing to it raises no signal when the program is gone.
    int ends[2];
    if (!m_output || socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
        throw std::runtime_error("no input or output for " + program);
    m_input = ends[0];
    arguments.insert(arguments.begin(), program);
    std::vector<char*> words;
    for (std::string& argument : arguments)
        words.push_back(argument.data());
    words.push_back(nullptr);

    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_adddup2(&files, ends[1], STDIN_FILENO);
    posix_spawn_file_actions_adddup2(&files, fileno(m_output), STDOUT_FILENO);
    const int error = posix_spawn(&m_pid, program.c_str(), &files, nullptr, words.data(), environ);
    posix_spawn_file_actions_destroy(&files);
    close(ends[1]);
    if (error != 0) throw std::runtime_error("cannot start " + program);
}

StandIn::~StandIn() {
    kill();
    close(m_input);
    std::fclose(m_output);
}

void StandIn::type(const std::string& command) {
    const std::string line = command + "\n";
    send(m_input, line.data(), line.size(), MSG_NOSIGNAL);
}

std::string StandIn::output() const {
    std::string text;
    char block[4096];
    for (ssize_t size; (size = pread(fileno(m_output), block, sizeof block, text.size())) > 0;)
        text.append(block, size);
    return text;
}

int StandIn::count(const std::string& text) const {
    const std::string all = output();
    int found = 0;
    for (size_t at = all.find(text); at != std::string::npos; at = all.find(text, at + text.size()))
        ++found;
    return found;
}

bool StandIn::says(const std::string& text, int times) const {
    return eventually([&] { return count(text) >= times; });
}

int StandIn::quit() {
    shutdown(m_input, SHUT_WR);
    int status = -1;
    if (m_pid != 0) waitpid(std::exchange(m_pid, 0), &status, 0);
    return status;
}

void StandIn::kill() {
    if (m_pid != 0) ::kill(m_pid, SIGKILL);
    quit();
}
