// The installer of a new version, with stub programs that write down how they were called.
#include "Utility/Installation/InstallerLaunch.h"

#include "Base/Crypto.h"
#include "Utility/Installation/TesselFrameworkUtil.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/TemporaryHome.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <vector>

namespace {

namespace fs = std::filesystem;
using Corvex::SystemUtils::startInstallAndExitWithDMG;

class InstallerLaunchTest : public ::testing::Test {
protected:
    InstallerLaunchTest() {
        fs::create_directories(resources);
        std::ofstream(image) << "disk image";
        program("attach",
                R"(mkdir -p "$4/Corvex Software" && touch "$4/Corvex Software/Corvex Software.pkg")");
        program("install", "");
        std::ofstream(resources / "Tessel.prop")
            << "attachProgram=" << (home.path() / "attach").string()
            << "\ninstallerProgram=" << (home.path() / "install").string()
            << "\nsilentInstallerProgram=" << (home.path() / "install").string() << "\n";
    }

    /// Writes each of its arguments on a line of its own.
    void program(const std::string& name, const std::string& work) const {
        const fs::path file = home.path() / name;
        std::ofstream(file) << "#!/bin/sh\nprintf '%s\\n' \"$@\" > '" << file.string() << ".log'\n"
                            << work << "\n";
        fs::permissions(file, fs::perms::owner_all);
    }
    std::vector<std::string> argumentsOf(const std::string& name) const {
        std::vector<std::string> lines;
        std::ifstream file(home.path() / (name + ".log"));
        for (std::string line; std::getline(file, line);)
            lines.push_back(line);
        return lines;
    }
    int start(bool interactive) const {
        return startInstallAndExitWithDMG(image, interactive, Crypto::sha512("disk image", 10));
    }

    const TemporaryHome home;
    const fs::path bundle = home.path() / "Corvex Atrium";
    const fs::path resources = bundle / "Contents/Frameworks/Tesselkit.framework/Resources";
    const Corvex::InstalledProgram installed{bundle};
    const fs::path image = home.path() / "new; $(reboot) \"version\".dmg";
};

TEST_F(InstallerLaunchTest, HandsPathsOverAsTheyAre) {
    EXPECT_EQ(start(true), 0);
    const std::vector<std::string> attach = argumentsOf("attach");
    ASSERT_EQ(attach.size(), 5u);
    EXPECT_EQ(attach[1], image);
    const std::string package = attach[3] + "/Corvex Software/Corvex Software.pkg";
    EXPECT_EQ(argumentsOf("install"), std::vector<std::string>{package});

    EXPECT_EQ(start(false), 0);
    const std::string secondPackage = argumentsOf("attach").at(3) + "/Corvex Software/Corvex Software.pkg";
    EXPECT_EQ(argumentsOf("install"), (std::vector<std::string>{"-package", secondPackage, "-target", "/"}));
}

TEST_F(InstallerLaunchTest, FailuresAreToldApart) {
    const auto expect = [&](bool interactive, const std::string& reason) {
        const LogCapture log(LogLevelError);
        EXPECT_EQ(start(interactive), -1);
        EXPECT_EQ(log.count("Atrium update error: " + reason), 1) << reason;
    };
    program("install", "exit 1");
    expect(true, "Can't open 'Corvex Software.pkg'");
    expect(false, "Can't launch silent update with applescript");
    program("install", "");
    program("attach", "");
    fs::remove(home.path() / "install.log");
    expect(false, "Can't launch silent update with applescript");
    EXPECT_FALSE(fs::exists(home.path() / "install.log")) << "there is no package";
    program("attach", "exit 1");
    expect(true, "dmg attach error");
    fs::remove(resources / "Tessel.prop");
    expect(true, "dmg attach error");
}

TEST_F(InstallerLaunchTest, OpensOnlyWhatWasChecked) {
    std::ofstream(image, std::ios::app) << "?";
    EXPECT_EQ(start(true), -1);
    EXPECT_EQ(startInstallAndExitWithDMG(image, true, ""), -1);
    EXPECT_EQ(startInstallAndExitWithDMG(home.path() / "missing", true, ""), -1);
    EXPECT_FALSE(fs::exists(home.path() / "attach.log"));
}

} // namespace
