#include "tools/virtual-headset/Kinds.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <iomanip>
#include <iostream>
#include <mutex>
#include <sstream>
#include <thread>

namespace {

constexpr const char* kUsage = R"(Usage: virtual-headset [--kind KIND] [--product ID] [--check]

Plays a device for the product, without hardware. Both need the environment variable TESSEL_HID_SOCKET to name the
same socket. --product takes another product id, in hexadecimal. --check only tells whether the arguments are right.
The kinds, of which the first is the default:

)";

void say(const std::string& sentence) {
    static std::mutex mutex;
    const std::lock_guard lock(mutex);
    std::cout << sentence << std::endl;
}

std::string helpLine(const std::string& subject, const std::string& text) {
    std::ostringstream line;
    line << std::left << std::setw(19) << subject << ' ' << text << '\n';
    return line.str();
}

/// The kind that the arguments name, or null when they make no sense. Fills in the product id.
const Kind* parse(const std::vector<std::string>& arguments, PlayOptions& options) {
    if (arguments.size() % 2 != 0) return nullptr;
    auto kind = kinds().begin();
    for (size_t i = 0; i < arguments.size(); i += 2) {
        const std::string& value = arguments[i + 1];
        if (arguments[i] == "--kind") {
            kind = std::ranges::find_if(kinds(), [&](const Kind& each) { return value == each.name; });
            if (kind == kinds().end()) return nullptr;
        } else if (arguments[i] == "--product") {
            options.productId = static_cast<uint16_t>(std::strtoul(value.c_str(), nullptr, 16));
            if (options.productId == 0) return nullptr;
        } else {
            return nullptr;
        }
    }
    if (options.productId == 0) options.productId = kind->productId;
    return &*kind;
}

/// The product may still be starting.
void waitAndPlug(PlayedDevice& device) {
    using namespace std::chrono_literals;
    for (bool isFirst = true;; isFirst = false) {
        try {
            device.plug();
            return;
        } catch (const std::exception& error) {
            if (isFirst) say(std::string(error.what()) + "; waiting for the product");
        }
        std::this_thread::sleep_for(200ms);
    }
}

void play(PlayedDevice& device) {
    bool isOver = false;
    std::vector<PlayedDevice::Command> commands = device.commands();
    commands.push_back(PlayedDevice::plain("unplug", "pull the plug", [&] { device.unplug(); }));
    commands.push_back(PlayedDevice::plain("plug", "put it in again", [&] { waitAndPlug(device); }));
    commands.push_back(PlayedDevice::plain("help", "list the commands", [&] {
        std::string list;
        for (const PlayedDevice::Command& command : commands)
            list += helpLine(command.form, command.help);
        say(list);
    }));
    commands.push_back(PlayedDevice::plain("quit", "unplug and end", [&] { isOver = true; }));

    waitAndPlug(device);
    say("help lists the commands");
    for (std::string line; !isOver && std::getline(std::cin, line);)
        if (line.find_first_not_of(" \t") != std::string::npos && !obey(commands, line))
            say("unknown: " + line + "; help lists the commands");
    device.unplug();
}

} // namespace

int main(int count, char** arguments) {
    const char* const socket = std::getenv("TESSEL_HID_SOCKET");
    PlayOptions options{socket ? socket : "", 0, say};
    std::vector<std::string> words(arguments + 1, arguments + count);
    const bool onlyChecks = std::erase(words, "--check") != 0;
    const Kind* const kind = parse(words, options);
    if (kind && onlyChecks) return 0;
    if (!socket || !kind) {
        std::cerr << kUsage;
        for (const Kind& each : kinds())
            std::cerr << helpLine(each.name, each.description);
        return 1;
    }
    play(*kind->make(options));
    return 0;
}
