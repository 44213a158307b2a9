#pragma once

#include "Api/Devices/DMResult.h"

/// Call commands and call-state flags that the device and the computer's own phone program share.
/// The getters ask the device, and return false when it does not answer.
class IMOCCommand {
public:
    virtual DMResult Hook(bool offHook) = 0; ///< not for devices that handle their hook themselves
    virtual DMResult Flash() = 0;
    virtual DMResult SetHeadsetMute(bool mute) = 0;
    virtual bool getMOCHook() const = 0;
    virtual DMResult setMOCHook(bool on) = 0;
    virtual bool getMOCMute() const = 0;
    virtual DMResult setMOCMute(bool on) = 0;
    virtual bool getMOCRing() const = 0;
    virtual DMResult setMOCRing(bool on) = 0;
    virtual bool getMOCSpeaker() const = 0;
    virtual DMResult setMOCSpeaker(bool on) = 0;
    virtual bool getMOCOnLine() const = 0;
    virtual DMResult setMOCOnLine(bool on) = 0;
    virtual bool getMOCHookDropped() const = 0;
    virtual DMResult setMOCHookDropped(bool on) = 0;
    virtual bool getMOCHookPending() const = 0;
    virtual DMResult setMOCHookPending(bool on) = 0;
    virtual DMResult ForceHook(bool offHook) = 0;
    virtual DMResult SendDTMFKey(int key) = 0;
    virtual DMResult Reject() = 0;
    virtual DMResult CallRedial() = 0;

protected:
    virtual ~IMOCCommand() = default;
};
