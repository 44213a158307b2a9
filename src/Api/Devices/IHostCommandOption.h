#pragma once

#include "Api/Devices/DMResult.h"

#include <cstdint>

enum CommandOption : int32_t {
    /// Setting it starts a search for connected devices, which arrive as connect events. Getting it returns
    /// their number.
    COMMAND_OPTION_CONNECTED_DEVICES = 1,
    COMMAND_OPTION_REMOVE_CONNECTED_DEVICES = 2, ///< can only be set
    /// It can only be read, and is 1 while the device has not answered.
    COMMAND_OPTION_BUSY = 3,
    /// It can only be read, and is 1 for a base whose headset is switched off. Such a base still answers for
    /// the headset's battery, with what it heard last.
    COMMAND_OPTION_LACKS_HEADSET = 4,
};

/// Options for the devices that are connected behind the attached one. The unnamed arguments are not used.
class IHostCommandOption {
public:
    virtual DMResult setOption(CommandOption option, int value) = 0;
    virtual DMResult getOption(CommandOption option, int* value, short, short*) = 0;

protected:
    virtual ~IHostCommandOption() = default;
};
