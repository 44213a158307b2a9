#pragma once

#include "Platform/ChildProcess.h"
#include "Platform/PulseSession.h"

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

/// Test helper: a PulseAudio server of the test's own, which its program and the programs it starts use.
/// `modules` are lines for the server: "module-null-sink sink_name=first". It needs a TemporaryHome. Where
/// PulseAudio is not installed, the test's program ends as skipped.
class SoundServer {
public:
    explicit SoundServer(const std::vector<std::string>& modules);
    ~SoundServer();
    SoundServer(const SoundServer&) = delete;
    SoundServer& operator=(const SoundServer&) = delete;

    /// Plugs a device in, by a line as above; the number unplugs it.
    static uint32_t load(const std::string& module);
    static void unload(uint32_t number);

private:
    /// Ends the test's program in the way in which GoogleTest ends one with skipped tests.
    [[noreturn]] static void skipProgram();

    static bool accepts(const std::string& path);

    std::unique_ptr<Platform::ChildProcess> m_process;
};
