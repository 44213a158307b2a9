#include "tools/virtual-headset/Headset.h"

#include <chrono>
#include <cstdlib>
#include <iostream>
#include <mutex>
#include <sstream>
#include <string>
#include <thread>
#include <vector>

namespace {

constexpr uint16_t kDefaultProduct = 0x0C10;

constexpr const char* kUsage = R"(Usage: virtual-headset [--product ID]

Plays a headset for the product, without hardware. Both need the environment variable TESSEL_HID_SOCKET to name the
same socket. --product takes another product id, in hexadecimal.
)";

constexpr const char* kCommands = R"(talk        press the call button
mute        press the mute button
dock        put the headset into its stand
undock      take it out
battery N   0 empty, 1 low, 2 medium, 3 high, 4 full
unplug      pull the plug
plug        put it in again
help        list the commands
quit        unplug and end
)";

void say(const std::string& sentence) {
    static std::mutex mutex;
    const std::lock_guard lock(mutex);
    std::cout << sentence << std::endl;
}

/// The product may still be starting.
void waitAndPlug(Headset& headset) {
    using namespace std::chrono_literals;
    for (bool isFirst = true;; isFirst = false) {
        try {
            headset.plug();
            return;
        } catch (const std::exception& error) {
            if (isFirst) say(std::string(error.what()) + "; waiting for the product");
        }
        std::this_thread::sleep_for(200ms);
    }
}

void obey(Headset& headset, const std::string& line) {
    std::istringstream words(line);
    std::string command;
    words >> command;
    int level = -1;
    if (command == "talk")
        headset.talk();
    else if (command == "mute")
        headset.mute();
    else if (command == "dock")
        headset.dock(true);
    else if (command == "undock")
        headset.dock(false);
    else if (command == "battery" && words >> level && level >= 0 && level <= 4)
        headset.charge(static_cast<uint8_t>(level));
    else if (command == "unplug")
        headset.unplug();
    else if (command == "plug")
        waitAndPlug(headset);
    else if (command == "help")
        say(kCommands);
    else if (!command.empty())
        say("unknown: " + line + "; help lists the commands");
}

} // namespace

int main(int count, char** arguments) {
    uint16_t product = kDefaultProduct;
    const std::vector<std::string> options(arguments + 1, arguments + count);
    const char* const socket = std::getenv("TESSEL_HID_SOCKET");
    const bool hasProduct = options.size() == 2 && options[0] == "--product";
    if (hasProduct) product = static_cast<uint16_t>(std::strtoul(options[1].c_str(), nullptr, 16));
    if (!socket || product == 0 || (!options.empty() && !hasProduct)) {
        std::cerr << kUsage;
        return 1;
    }

    Headset headset(socket, product, say);
    waitAndPlug(headset);
    say("help lists the commands");
    for (std::string line; std::getline(std::cin, line) && line != "quit";)
        obey(headset, line);
    return 0;
}
