#pragma once

#include <functional>
#include <string>
#include <vector>

/// The terminal of a program that plays a device or a softphone: short commands in, sentences out.
namespace Console {

struct Command {
    /// The words to type, such as "headset on". The first word in capitals, as in "battery N", stands for the
    /// rest of the line.
    std::string form;
    std::string help;
    /// Gets the rest of the line, and returns false when that makes no sense.
    std::function<bool(const std::string& argument)> run;
};

/// A command without an argument.
Command plain(std::string form, std::string help, std::function<void()> action);
/// Runs the command that `line` names. Returns false when there is none, or when it refuses its argument.
bool obey(const std::vector<Command>& commands, const std::string& line);
/// Adds `help` and `quit`, and obeys the standard input until `quit` or its end.
void takeCommands(std::vector<Command> commands);

/// Prints one line at once. Any thread may call it.
void say(const std::string& sentence);
/// One line of a list in two columns.
std::string helpLine(const std::string& subject, const std::string& text);

} // namespace Console
