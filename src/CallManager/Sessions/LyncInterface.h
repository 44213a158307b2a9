#pragma once

#include <string>

class ISessionManager;
class ISessionManagerInt;
struct SharedLibrary;

/// An optional library of the framework's resource folder that connects Lync. Not for use by several threads.
class LyncInterface {
public:
    /// Finds the library in the folder, starts it and logs the outcome. Does nothing when it is loaded
    /// already.
    void load(const std::string& folder, ISessionManager* sessionManager,
              ISessionManagerInt* sessionManagerInt);
    /// `keepLibrary` leaves its code in memory.
    void exit(bool keepLibrary);

private:
    SharedLibrary* m_library = nullptr;
};
