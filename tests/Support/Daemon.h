#pragma once

#include "Platform/ChildProcess.h"

#include <csignal>
#include <memory>
#include <string>
#include <vector>

/// Test helper: a server program that runs while this object lives.
class Daemon {
public:
    Daemon(const std::string& program, const std::vector<std::string>& arguments)
        : m_process(Platform::ChildProcess::start(program, arguments)) {}
    ~Daemon() {
        if (m_process && kill(m_process->pid(), SIGKILL) == 0) m_process->wait();
    }

private:
    const std::unique_ptr<Platform::ChildProcess> m_process;
};
