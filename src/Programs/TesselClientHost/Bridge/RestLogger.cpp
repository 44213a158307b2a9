#include "Programs/TesselClientHost/Bridge/RestLogger.h"

#include "Base/UriTools.h"
#include "Programs/TesselClientHost/Bridge/CCustomHandler.h"

#include <sstream>
#include <string_view>

namespace ClientHost {
namespace {

/// Removes the last `separator` and what follows it from `text`, and returns what followed.
std::string cutLast(std::string& text, char separator) {
    const size_t place = text.rfind(separator);
    if (place == std::string::npos) return {};
    std::string last = text.substr(place + 1);
    text.resize(place);
    return last;
}

/// A frame is printed as "    at function (script:line:column)" or as "    at script:line:column". Any other
/// line gives an empty text.
std::string describeFrame(std::string frame) {
    constexpr std::string_view kStart = "    at ";
    if (!frame.starts_with(kStart)) return {};
    frame.erase(0, kStart.size());
    std::string function;
    if (const size_t open = frame.find(" ("); open != std::string::npos && frame.ends_with(')')) {
        function = frame.substr(0, open);
        frame = frame.substr(open + 2, frame.size() - open - 3);
    }
    const std::string column = cutLast(frame, ':');
    const std::string line = cutLast(frame, ':');
    if (line.empty()) return {};
    return " SCRIPT: " + frame + " FN: " + function + " LINE: " + line + " COLUMN: " + column + "\n";
}

} // namespace

void RestLogger::Log(const std::string& message, const std::string& filename, const std::string& line,
                     const std::string& severity) {
    using Corvex::UriTools;
    const std::string form =
        "message=" + UriTools::UriEncode(message) + "&filename=" + UriTools::UriEncode(filename) +
        "&linenumber=" + UriTools::UriEncode(line) + "&severity=" + UriTools::UriEncode(severity);
    CRestHandler(getTesselRestAPI).ProcessRequest({"/tesselapi/tessel/log", {form}});
}

std::string PageError::text() const {
    std::string lines = " JS EXCEPTION: " + message + " at " + script + " line " + std::to_string(line) +
                        " pos " + std::to_string(column) + "\n JS STACK TRACE \n";
    std::istringstream frames(stack);
    for (std::string frame; std::getline(frames, frame);)
        lines += describeFrame(frame);
    return lines;
}

} // namespace ClientHost
