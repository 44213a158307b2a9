#pragma once

#include "Portico/Clock.h"

#include <memory>
#include <mutex>
#include <string>
#include <sys/types.h>
#include <vector>

namespace Platform {

/// A program that this process started, by an argument vector and without a shell. May be used from any
/// thread.
class ChildProcess {
public:
    /// `program` is looked for in PATH when it has no "/"; `arguments` are those behind the program's name.
    /// Its standard output and standard error go to new files when paths are given for them. Returns null
    /// when the program cannot be started, or when such a file exists already.
    static std::unique_ptr<ChildProcess> start(const std::string& program,
                                               const std::vector<std::string>& arguments,
                                               const std::string& outputPath = {},
                                               const std::string& errorPath = {});

    /// Leaves a running child alone.
    ~ChildProcess();
    ChildProcess(const ChildProcess&) = delete;
    ChildProcess& operator=(const ChildProcess&) = delete;

    pid_t pid() const { return m_pid; }
    bool isRunning();
    /// These wait for the child's end, without limit or for `atMost`. They return true when it has ended.
    bool wait();
    bool wait(Duration atMost);
    /// Returns the exit code, or the number of the signal that ended the child. Returns 0 while it runs.
    int exitCode();

private:
    explicit ChildProcess(pid_t pid) : m_pid(pid) {}
    bool hasEnded();

    const pid_t m_pid;
    std::mutex m_mutex;
    bool m_ended = false;
    int m_exitCode = 0;
};

} // namespace Platform
