#pragma once

#include <cstdio>
#include <string>
#include <sys/types.h>
#include <vector>

/// Test helper: one of the programs of tools/, driven as a person drives it at a terminal. It inherits the
/// environment, and does not outlive this object.
class StandIn {
public:
    /// Throws when the program cannot be started.
    explicit StandIn(const std::string& program, std::vector<std::string> arguments = {});
    ~StandIn();
    StandIn(const StandIn&) = delete;
    StandIn& operator=(const StandIn&) = delete;

    void type(const std::string& command);
    /// All that it has printed, and how often that holds the text.
    std::string output() const;
    int count(const std::string& text) const;
    /// Waits until it has printed the text so often.
    [[nodiscard]] bool says(const std::string& text, int times = 1) const;

    /// Ends its input and waits for its end. Returns the status as `waitpid` tells it: 0 is a clean end.
    int quit();
    /// Ends it as a crash does.
    void kill();

private:
    std::FILE* const m_output = std::tmpfile();
    int m_input = -1;
    pid_t m_pid = 0;
};
