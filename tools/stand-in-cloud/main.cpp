#include "tools/common/Console.h"
#include "tools/stand-in-cloud/StandInCloud.h"

#include <charconv>
#include <cstring>
#include <filesystem>
#include <iostream>

namespace {

constexpr unsigned short kUsualPort = 8480;
constexpr const char* kUsage = R"(Usage: stand-in-cloud FOLDER [PORT]

Plays the maker's cloud at http://127.0.0.1:PORT (8480 unless given, 0 for a free one), for the tenant "demo" with the
token "demo-token". It offers the updates that FOLDER holds; docs/cloud.md tells how.
)";

bool readPort(const char* text, unsigned short& port) {
    const auto [end, error] = std::from_chars(text, text + std::strlen(text), port);
    return error == std::errc() && *end == '\0';
}

} // namespace

int main(int count, char** arguments) try {
    StandInCloud::Options options{.port = kUsualPort, .say = Console::say};
    if (count < 2 || count > 3 || !std::filesystem::is_directory(arguments[1]) ||
        (count == 3 && !readPort(arguments[2], options.port))) {
        std::cerr << kUsage;
        return 1;
    }
    options.folder = arguments[1];
    StandInCloud cloud(options);
    Console::say("the cloud listens at " + cloud.url());
    Console::takeCommands({
        Console::plain("expire", "refuses the access tokens given so far",
                       [&] { cloud.expireAccessTokens(); }),
        Console::plain("fail", "answers every request with an error",
                       [&] { cloud.setFault("", {.status = 500}); }),
        Console::plain("hang", "answers no request",
                       [&] { cloud.setFault("", {.delay = StandInCloud::kNever}); }),
        Console::plain("recover", "answers as usual again", [&] { cloud.clearFaults(); }),
    });
    return 0;
} catch (const std::exception& error) {
    std::cerr << "the cloud cannot start: " << error.what() << "\n";
    return 1;
}
