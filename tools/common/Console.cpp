#include "tools/common/Console.h"

#include <algorithm>
#include <iomanip>
#include <iostream>
#include <mutex>
#include <sstream>

namespace Console {
namespace {

bool isPlaceholder(const std::string& word) {
    return std::all_of(word.begin(), word.end(), [](char letter) { return letter >= 'A' && letter <= 'Z'; });
}

bool tryCommand(const Command& command, const std::string& line) {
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

Command plain(std::string form, std::string help, std::function<void()> action) {
    return {std::move(form), std::move(help), [action = std::move(action)](const std::string&) {
                action();
                return true;
            }};
}

bool obey(const std::vector<Command>& commands, const std::string& line) {
    return std::any_of(commands.begin(), commands.end(),
                       [&](const Command& command) { return tryCommand(command, line); });
}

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

void takeCommands(std::vector<Command> commands) {
    bool isOver = false;
    commands.push_back(plain("help", "list the commands", [&] {
        std::string list;
        for (const Command& command : commands)
            list += helpLine(command.form, command.help);
        say(list);
    }));
    commands.push_back(plain("quit", "end the program", [&] { isOver = true; }));

    say("help lists the commands");
    for (std::string line; !isOver && std::getline(std::cin, line);)
        if (line.find_first_not_of(" \t") != std::string::npos && !obey(commands, line))
            say("unknown: " + line + "; help lists the commands");
}

} // namespace Console
