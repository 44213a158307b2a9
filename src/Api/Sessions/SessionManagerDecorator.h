#pragma once

#include <cstdint>

class ISessionManager;
class ISessionManagerInt;

/// The session manager as the configuration sees it. It is copied by value and owns nothing. Without a
/// session manager it counts no calls.
struct SessionManagerDecorator {
    ISessionManager* sessionManager = nullptr;
    ISessionManagerInt* sessionManagerInt = nullptr;

    uint32_t NumOfActiveCalls() const;
    bool HasActiveCalls() const { return NumOfActiveCalls() != 0; }
};
