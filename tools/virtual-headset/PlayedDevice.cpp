#include "tools/virtual-headset/PlayedDevice.h"

#include <algorithm>
#include <sstream>

namespace {

bool isPlaceholder(const std::string& word) {
    return std::all_of(word.begin(), word.end(), [](char letter) { return letter >= 'A' && letter <= 'Z'; });
}

bool tryCommand(const PlayedDevice::Command& command, const std::string& line) {
    std::istringstream form(command.form);
    std::istringstream words(line);
    std::string word;
    for (std::string expected; form >> expected;) {
        if (isPlaceholder(expected)) return std::getline(words >> std::ws, word) && command.run(word);
        if (!(words >> word) || word != expected) return false;
    }
    return !(words >> word) && command.run({});
}

} // namespace

PlayedDevice::Command PlayedDevice::plain(std::string form, std::string help, std::function<void()> action) {
    return {std::move(form), std::move(help), [action = std::move(action)](const std::string&) {
                action();
                return true;
            }};
}

PlayedDevice::Command PlayedDevice::battery(std::function<void(uint8_t)> charge) {
    return {"battery N", "0 empty, 1 low, 2 medium, 3 high, 4 full",
            [charge = std::move(charge)](const std::string& argument) {
                int level = -1;
                if (!(std::istringstream(argument) >> level) || level < 0 || level > 4) return false;
                charge(static_cast<uint8_t>(level));
                return true;
            }};
}

bool obey(const std::vector<PlayedDevice::Command>& commands, const std::string& line) {
    return std::any_of(commands.begin(), commands.end(),
                       [&](const PlayedDevice::Command& command) { return tryCommand(command, line); });
}
