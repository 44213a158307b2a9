#pragma once

#include "Api/Devices/DMResult.h"

/// The mobile phone that is paired with the device.
class IATDCommand {
public:
    virtual DMResult AnswerMobileCall() = 0;
    virtual DMResult EndMobileCall() = 0;
    virtual DMResult Redial() = 0;
    virtual DMResult MakeMobileCall(const wchar_t* number, int length) = 0;
    /// Only sends the request. The answer comes as a mobile presence event.
    virtual DMResult GetMobileCallStatus() = 0;
    /// Returns the caller id that the phone reported last, or an empty text. The text lives as long as the
    /// host command.
    virtual const wchar_t* getCallerId() const = 0;
    virtual DMResult MuteMobileCall(bool mute) = 0;

protected:
    virtual ~IATDCommand() = default;
};
