#include "Platform/ChildProcess.h"
#include "Utility/Files/ArchiveUtils.h"
#include "tests/Plugins/Firmware/Alder/ModuleFixture.h"
#include "tests/Support/Eventually.h"

#include <gmock/gmock.h>

#include <chrono>
#include <csignal>
#include <filesystem>
#include <string>
#include <tuple>

namespace {

namespace fs = std::filesystem;

struct Cut {
    const char* name;
    const char* step;
    long occurrence;
};

// clang-format off
constexpr Cut kCuts[] = {
    {"Switch",        "switch",   1},
    {"KeyRead",       "read 2c",  1},
    {"Detach",        "detach",   1},
    {"FirstBlock",    "block",    1},
    {"MiddleBlock",   "block",    2},
    {"LastBlock",     "block",    4},
    {"FirstRestart",  "reset",    2},
    {"KeyWrite",      "write 2c", 1},
    {"SecondRestart", "reset",    3},
};
// clang-format on

/// With the flag the product is killed at the cut, without it the module is unplugged.
class InterruptedModuleUpdateTest : public testing::TestWithParam<std::tuple<Cut, bool>> {
protected:
    /// Runs the product in a child process, and returns its exit code.
    int run(const Cut* cut, bool kills = false) {
        const fs::path file = home.path() / (cut ? "first" : "second");
        const auto product = Platform::ChildProcess::start(UPDATE_DRIVER, {"106", archive, "20"}, file);
        module->onStep = [&](const std::string& step) {
            if (!cut || step != cut->step || module.count(step) != cut->occurrence) return;
            if (kills) ::kill(product->pid(), SIGKILL);
            module->unplug();
        };
        module->powerOn();
        EXPECT_TRUE(eventually([&] { return module->joinHidBus(); }));
        if (!product->wait(std::chrono::minutes(2))) ::kill(product->pid(), SIGKILL);
        product->wait();
        module->onStep = nullptr;
        module->unplug();
        output = Corvex::ArchiveUtils::getFileContents(file);
        return product->exitCode();
    }

    const TemporaryHome home;
    const Corvex::InstalledProgram program{fs::path(ALDER).parent_path().parent_path().parent_path()};
    PluggedModule module;
    const VirtualBus bus;
    const std::string archive = moduleArchive().write();
    std::string output;
};

TEST_P(InterruptedModuleUpdateTest, TheNextRunFinishesWithTheUsersKeys) {
    const auto& [cut, kills] = GetParam();
    EXPECT_EQ(run(&cut, kills), kills ? SIGKILL : 1) << output;
    const bool isInDfuMode = !module->isFlashComplete;
    const bool hasImage = module.flash() == moduleImage() && !isInDfuMode;
    const long blocks = module.count("block");

    EXPECT_EQ(run(nullptr), 0) << output;
    EXPECT_EQ(output.starts_with("recovering"), isInDfuMode);
    EXPECT_EQ(module.flash(), moduleImage());
    EXPECT_EQ(module.keys(), userKeys());
    EXPECT_EQ(module.count("block"), hasImage ? blocks : blocks + 4);
    EXPECT_THAT(keyBackups(), testing::IsEmpty());
}

INSTANTIATE_TEST_SUITE_P(Alder, InterruptedModuleUpdateTest,
                         testing::Combine(testing::ValuesIn(kCuts), testing::Bool()), [](const auto& info) {
                             return std::get<0>(info.param).name +
                                    std::string(std::get<1>(info.param) ? "_Killed" : "_Unplugged");
                         });

} // namespace
