#pragma once

#include "Platform/ChildProcess.h"

#include <memory>
#include <string>

/// Test helper: a session bus of the test's own, which its program and the programs it starts use. Make it
/// before threads.
class SessionBus {
public:
    explicit SessionBus(const std::string& socket);
    ~SessionBus();
    SessionBus(const SessionBus&) = delete;
    SessionBus& operator=(const SessionBus&) = delete;

private:
    const std::unique_ptr<Platform::ChildProcess> m_daemon;
};
