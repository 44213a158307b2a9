#pragma once

#include <cstdint>
#include <string>

namespace Corvex {

/// Small services of the operating system. May be called from any thread.
class System {
public:
    /// Keeps the display awake while firmware is written. Returns 0, or -1 when the system refuses. Calls are
    /// not counted: one EnableSleep ends any number of them.
    static int32_t ProhibitSleep();
    static void EnableSleep();

    /// Opens a web, mail or telephone link in the user's program for it. Returns 1 when that was done,
    /// otherwise 0.
    static int32_t openBrowser(const std::wstring& url);

    static std::wstring getUserName();
    static std::string getHostName();

    // Always returns an empty text on this platform.
    static std::string GetErrorMessage(int64_t code);
    /// Does nothing and returns false.
    static bool FindSerialPort(std::wstring& port, const std::wstring& device);
    /// Does nothing and returns 0.
    static int32_t RestartSystem();
};

} // namespace Corvex
