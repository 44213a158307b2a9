#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

/// Takes one sentence about what the product has asked of a device. It runs on any thread.
using Say = std::function<void(const std::string&)>;

/// What the command line gives to a device of any kind.
struct PlayOptions {
    std::string socketPath;
    uint16_t productId = 0;
    Say say;
};

/// A device that a person drives by typing commands. `Kinds.cpp` lists the kinds.
class PlayedDevice {
public:
    struct Command {
        /// The words to type, such as "headset on". A last word in capitals, as in "battery N", stands for
        /// the rest of the line.
        std::string form;
        std::string help;
        /// Gets the rest of the line, and returns false when that makes no sense.
        std::function<bool(const std::string& argument)> run;
    };

    virtual ~PlayedDevice() = default;

    /// Throws when the product does not run. A device that is plugged in is unplugged first.
    virtual void plug() = 0;
    virtual void unplug() = 0;
    /// The commands beside `plug`, `unplug`, `help` and `quit`. They are valid while the device lives.
    virtual std::vector<Command> commands() = 0;

    /// A command without an argument.
    static Command plain(std::string form, std::string help, std::function<void()> action);
    /// The command "battery N", which takes the levels 0 (empty) to 4 (full).
    static Command battery(std::function<void(uint8_t level)> charge);
};

/// Runs the command that `line` names. Returns false when there is none, or when it refuses its argument.
bool obey(const std::vector<PlayedDevice::Command>& commands, const std::string& line);
