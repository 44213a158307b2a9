#pragma once

#include <string>

class ISessionManager;
class ISessionManagerInt;
struct SharedLibrary;

/// An optional library of the framework's resource folder that connects Lync. Not for use by several threads.
class LyncInterface {
public:
    /// Finds and starts it; the log tells what came of it. Does nothing while it is loaded.
    void load(const std::string& folder, ISessionManager* sessionManager,
              ISessionManagerInt* sessionManagerInt);
    /// `keepLibrary` leaves its code in memory.
    void exit(bool keepLibrary);

private:
    SharedLibrary* m_library = nullptr;
};
