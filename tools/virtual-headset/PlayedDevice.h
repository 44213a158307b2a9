#pragma once

#include "tools/common/Console.h"
#include "tools/virtual-headset/Temper.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

/// Takes one sentence about what the product has asked of a device. It runs on any thread.
using Say = std::function<void(const std::string&)>;

/// What the command line gives to a device of any kind.
struct PlayOptions {
    std::string socketPath;
    uint16_t productId = 0;
    Say say;
    uint16_t headsetProductId = 0; ///< of the headset behind a base; 0 keeps its own
    bool hasSpreadButtons = false; ///< gives each button a report of its own; see `SpreadButtons`
    std::shared_ptr<Temper> temper = {};
};

/// A device that a person drives by typing commands. `Kinds.cpp` lists the kinds.
class PlayedDevice {
public:
    using Command = Console::Command;

    virtual ~PlayedDevice() = default;

    /// Throws when the product does not run. A device that is plugged in is unplugged first.
    virtual void plug() = 0;
    virtual void unplug() = 0;
    /// The commands beside `plug`, `unplug`, `help` and `quit`. They are valid while the device lives.
    virtual std::vector<Command> commands() = 0;

    /// A command without an argument.
    static constexpr auto plain = &Console::plain;
    /// The command "battery N", which takes the levels 0 (empty) to 4 (full).
    static Command battery(std::function<void(uint8_t level)> charge);
};
