#pragma once

#include "Api/Devices/DMResult.h"

class IVOIPCall {
public:
    virtual DMResult setVOIPCallActive(bool active) = 0; ///< tells the device whether a softphone call is up

protected:
    virtual ~IVOIPCall() = default;
};
