#pragma once

#include <cstdint>

/// The id of a call, as softphones hand it to their call commands. Nobody keeps such an object beyond the
/// call that it was handed to.
class ICall {
public:
    virtual int32_t getID() = 0;
    virtual void setID(int32_t id) = 0;
    virtual int32_t getConferenceID() = 0;
    virtual void setConferenceID(int32_t id) = 0;
    virtual bool getInConference() = 0;
    virtual void setInConference(bool inConference) = 0;
    virtual ~ICall() = default;
};
