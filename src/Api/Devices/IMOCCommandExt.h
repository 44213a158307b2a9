#pragma once

#include "Api/Devices/DMResult.h"

/// Further flags of `IMOCCommand`.
class IMOCCommandExt {
public:
    virtual bool isLyncRunning() const = 0;
    virtual bool getMOCHold() const = 0;
    virtual DMResult setMOCHold(bool on) = 0;
    virtual bool getISONull() const = 0;
    virtual bool getISOData() const = 0;
    virtual bool getISORumble() const = 0;

protected:
    virtual ~IMOCCommandExt() = default;
};
