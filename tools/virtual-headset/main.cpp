#include "tools/virtual-headset/Kinds.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <iostream>
#include <iterator>
#include <memory>
#include <string>
#include <thread>
#include <vector>

using Console::helpLine;
using Console::say;

namespace {

constexpr const char* kUsage =
    R"(Usage: virtual-headset [--kind KIND] [--product ID] [--headset ID] [--buttons spread] [--check]

Plays a device for the product, without hardware. Both need the environment variable TESSEL_HID_SOCKET to name the
same socket. --product takes another product id, in hexadecimal, and --headset one for the headset behind a base.
With --buttons spread each button and each light has a report of its own. --check only tells whether the arguments are
right. The kinds, of which the first is the default:

)";

/// The kind that the arguments name, or null when they make no sense. Fills in the product id.
const Kind* parse(const std::vector<std::string>& arguments, PlayOptions& options) {
    if (arguments.size() % 2 != 0) return nullptr;
    auto kind = kinds().begin();
    for (size_t i = 0; i < arguments.size(); i += 2) {
        const std::string& value = arguments[i + 1];
        if (arguments[i] == "--kind") {
            kind = std::ranges::find_if(kinds(), [&](const Kind& each) { return value == each.name; });
            if (kind == kinds().end()) return nullptr;
        } else if (arguments[i] == "--product" || arguments[i] == "--headset") {
            uint16_t& id = arguments[i] == "--product" ? options.productId : options.headsetProductId;
            id = static_cast<uint16_t>(std::strtoul(value.c_str(), nullptr, 16));
            if (id == 0) return nullptr;
        } else if (arguments[i] == "--buttons" && value == "spread") {
            options.hasSpreadButtons = true;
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

/// Any kind can have a bad moment.
std::vector<PlayedDevice::Command> badMoments(Temper& temper) {
    const auto beBusy = [&temper](const std::string& seconds) {
        const int time = std::atoi(seconds.c_str());
        temper.beBusyFor(std::chrono::seconds(time));
        return time > 0;
    };
    return {
        {"busy N", "answer nothing for N seconds", beBusy},
        PlayedDevice::plain("refuse", "refuse the next request", [&temper] { temper.refuseOnce(); }),
        PlayedDevice::plain("garble", "answer the next feature read with nonsense",
                            [&temper] { temper.garbleOnce(); }),
    };
}

void play(PlayedDevice& device, Temper& temper) {
    std::vector<PlayedDevice::Command> commands = device.commands();
    std::ranges::move(badMoments(temper), std::back_inserter(commands));
    commands.push_back(PlayedDevice::plain("unplug", "pull the plug", [&] { device.unplug(); }));
    commands.push_back(PlayedDevice::plain("plug", "put it in again", [&] { waitAndPlug(device); }));
    waitAndPlug(device);
    Console::takeCommands(std::move(commands));
    device.unplug();
}

} // namespace

int main(int count, char** arguments) {
    const char* const socket = std::getenv("TESSEL_HID_SOCKET");
    PlayOptions options{socket ? socket : "", 0, say};
    options.temper = std::make_shared<Temper>();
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
    play(*kind->make(options), *options.temper);
    return 0;
}
