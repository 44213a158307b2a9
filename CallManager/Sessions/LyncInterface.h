#pragma once

#include "CallManager/Sessions/SMResult.h"

class ISessionManager;
class ISessionManagerInt;
struct SharedLibrary;

/// An optional library of the framework's resource folder that connects Lync. Not for use by several threads.
class LyncInterface {
public:
    /// 1 when there is none, 6 when it refuses to start. Does nothing while it is loaded.
    SMResult load(ISessionManager* sessionManager, ISessionManagerInt* sessionManagerInt);
    /// `keepLibrary` leaves its code in memory.
    void exit(bool keepLibrary);

private:
    SharedLibrary* m_library = nullptr;
};
