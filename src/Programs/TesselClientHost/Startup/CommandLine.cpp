#include "Programs/TesselClientHost/Startup/CommandLine.h"

#include "Base/TypeConverter.h"
#include "Utility/Computer/SystemInfo.h"

#include <string_view>

namespace ClientHost {

CommandLine::CommandLine(int argc, const char* const* argv) {
    for (int index = 1; index < argc; ++index) {
        std::string_view argument = argv[index];
        if (!argument.starts_with('-')) continue;
        argument.remove_prefix(argument.starts_with("--") ? 2 : 1);
        const size_t equals = argument.find('=');
        m_switches[std::string(argument.substr(0, equals))] =
            equals == std::string_view::npos ? "" : argument.substr(equals + 1);
    }
}

std::string CommandLine::GetSwitchValue(const std::string& name) const {
    return HasSwitch(name) ? m_switches.at(name) : std::string();
}

std::string CommandLine::language() const {
    return HasSwitch("language") ? GetSwitchValue("language") : utf8(Corvex::SystemInfo::getLocale());
}

bool CommandLine::isUnattended() const {
    return HasSwitch("archive") || HasSwitch("scheduled") || HasSwitch("installevent") ||
           HasSwitch("exitonfinish");
}

} // namespace ClientHost
