#pragma once

#include <cstdint>

class ISessionManager;
class ISessionManagerInt;

/// The session manager as the configuration sees it. A value; owns nothing. Without a session manager there
/// are no calls.
struct SessionManagerDecorator {
    ISessionManager* sessionManager = nullptr;
    ISessionManagerInt* sessionManagerInt = nullptr;

    uint32_t NumOfActiveCalls() const;
    bool HasActiveCalls() const { return NumOfActiveCalls() != 0; }
};
