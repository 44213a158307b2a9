#pragma once

#include <map>
#include <string>

namespace ClientHost {

/// The program's switches. Each is written with one or two dashes, and its value follows an "=". Other
/// arguments are ignored.
class CommandLine {
public:
    CommandLine(int argc, const char* const* argv);

    bool HasSwitch(const std::string& name) const { return m_switches.contains(name); }
    /// Returns an empty text for a switch that is missing or has no value.
    std::string GetSwitchValue(const std::string& name) const;

    /// The language for the page: the switch "language", or else the user's locale, such as "en-US".
    std::string language() const;
    /// Whether nobody is expected to watch this run.
    bool isUnattended() const;

private:
    std::map<std::string, std::string> m_switches;
};

} // namespace ClientHost
