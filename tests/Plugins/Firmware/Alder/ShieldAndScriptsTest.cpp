#include "Plugins/Firmware/Alder/ModuleAccess.h"
#include "Protocols/UsbDfu/DriverShield.h"
#include "Protocols/UsbDfu/PrivilegedScriptRunner.h"
#include "tests/Config/InstalledConfiguration.h"
#include "tests/Plugins/Firmware/Alder/ModuleFixture.h"

#include <gmock/gmock.h>

#include <dlfcn.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <memory>
#include <string>
#include <tuple>
#include <vector>

namespace {

namespace fs = std::filesystem;

/// A shield of any version that takes two targets.
struct ShieldOfVersion : xj::DriverShieldConnection {
    ShieldOfVersion(uint16_t major, uint16_t minor) : record{major, minor, 1, 2} {}
    xj::IOReturn userClientGetInfo(xj::DriverShieldInfo& info) override {
        return info = record, xj::kIOReturnSuccess;
    }
    xj::IOReturn userClientOpen() override { return {}; }
    xj::IOReturn userClientClose() override { return {}; }
    xj::IOReturn userClientSetTargets(std::span<const xj::DriverShieldTarget>) override { return {}; }
    xj::IOReturn userClientCaptureDevice(bool, uint16_t, uint16_t, uint16_t, uint32_t) override { return {}; }

    xj::DriverShieldInfo record;
};

TEST(DriverShieldTest, OpensOnlyAShieldOfItsMajorVersion) {
    // clang-format off
    const std::tuple<uint16_t, uint16_t, std::string> cases[] = {
        {4, 5, "installed compatible "},
        {4, 2, "installed compatible older "},
        {5, 0, "installed newer "},
        {0, 0, ""},
    };
    // clang-format on
    for (const auto& row : cases) {
        xj::DriverShield shield([&] { return std::make_unique<ShieldOfVersion>(get<0>(row), get<1>(row)); });
        EXPECT_EQ(std::string(shield.isDriverInstalled() ? "installed " : "") +
                      (shield.isDriverCompatible() ? "compatible " : "") +
                      (shield.isDriverOlder() ? "older " : "") + (shield.isDriverNewer() ? "newer " : ""),
                  get<2>(row));
        EXPECT_EQ(shield.open(), get<0>(row) == 4);
        EXPECT_EQ(shield.setTargets(std::vector<xj::DriverShieldTarget>(2)), get<0>(row) == 4);
        EXPECT_FALSE(shield.setTargets(std::vector<xj::DriverShieldTarget>(3)));
    }
    EXPECT_FALSE(XJDriverShield::create([] { return nullptr; }));
}

TEST(DriverShieldTest, TheBuiltInShieldCapturesADeviceThatIsPresent) {
    const PluggedModule module;
    const uint32_t location = module->locationId();
    xj::DriverShield shield;
    EXPECT_FALSE(shield.captureDevice(kCorvexVendorId, kModuleId, 0x0123, location));
    ASSERT_TRUE(shield.open());
    EXPECT_TRUE(shield.captureDevice(kCorvexVendorId, kModuleId, 0x0123, location));
    module->unplug();
    EXPECT_FALSE(shield.canCaptureDevice(kCorvexVendorId, kModuleId, 0x0123, location));

    const auto test = reinterpret_cast<int (*)()>(dlsym(dlopen(DFU, RTLD_NOW), "dfu_framework_test"));
    ASSERT_TRUE(test);
    EXPECT_EQ(test(), 0);
}

/// The launcher is a script of the test's, which may not be run until `allowLauncher`.
class PrivilegedScriptRunnerTest : public testing::Test {
protected:
    void setLauncher(const std::string& commands) const {
        InstalledConfiguration::write(home / "launcher", "#!/bin/sh\n" + commands + "\n");
        InstalledConfiguration::write(installed.defaultFile.parent_path() / "Tessel.prop",
                                      "privilegedLauncher=" + (home / "launcher").string());
    }
    void allowLauncher() const { fs::permissions(home / "launcher", fs::perms::owner_all); }
    /// The launcher never runs the script, so any file of root's serves.
    void installScript(const char* name) const {
        fs::create_directories(resources);
        fs::create_symlink("/usr/bin/env", resources / name);
    }

    const InstalledConfiguration installed;
    const fs::path resources = Corvex::TesselFrameworkUtil::instance().resourcePath();
    const fs::path home = std::getenv("HOME");
};

TEST_F(PrivilegedScriptRunnerTest, TheInstallerRunsOnlyForAShieldThatDoesNotFit) {
    const fs::path arguments = home / "arguments";
    setLauncher("printf '%s|' \"$@\" >>\"$HOME/arguments\"");
    allowLauncher();
    installScript("com_veltrix_dfu_installer.sh");
    setenv("USER", "someone", 1);
    for (int round = 0; round < 2; ++round) {
        xj::DriverShield shield(
            [&] { return std::make_unique<ShieldOfVersion>(fs::exists(arguments) ? 4 : 3, 5); });
        install_kext(shield);
        EXPECT_TRUE(shield.clearTargets()) << "it is open";
    }
    EXPECT_EQ(InstalledConfiguration::read(arguments),
              "/bin/sh|/usr/bin/env|install|" + resources.parent_path().parent_path().string() + "|" +
                  resources.string() + "|someone|" + home.string() + "|");
}

TEST_F(PrivilegedScriptRunnerTest, StopsARunningScript) {
    setLauncher("exec sleep 600");
    allowLauncher();
    installScript("roots.sh");
    xj::PrivilegedScriptRunner runner("roots.sh");
    ASSERT_TRUE(runner.authorise() && runner.startScript());
    EXPECT_TRUE(runner.isRunning());
    runner.stopScript();
    EXPECT_FALSE(runner.isRunning());
}

TEST(PrivilegedScriptOutputTest, IsReadByWholeLines) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    ASSERT_EQ(write(ends[1], "one\ntwo\0cut", 11), 11);
    close(ends[1]);
    std::vector<std::string> lines;
    for (std::string line; xj::PrivilegedScriptRunner::readLine(line, ends[0], 600);)
        lines.push_back(line);
    close(ends[0]);
    EXPECT_THAT(lines, testing::ElementsAre("one", "two"));
}

TEST_F(PrivilegedScriptRunnerTest, HandsTheLauncherOnlyAScriptThatIsRootsAlone) {
    setLauncher("printf '%s|' \"$@\"");
    InstalledConfiguration::write(resources / "open.sh", "");
    fs::permissions(resources, fs::perms::all);
    installScript("roots.sh");

    xj::PrivilegedScriptRunner runner("roots.sh", "abc");
    EXPECT_EQ(runner.label(), "com.veltrix.id.script.abc");
    EXPECT_FALSE(runner.authorise());
    EXPECT_FALSE(runner.startScript());
    allowLauncher();
    ASSERT_TRUE(runner.authorise());
    runner.setRedirect((home / "output").c_str(), nullptr);
    ASSERT_TRUE(runner.startScript(
        {"a b", nullptr, "#$=HOME", "#$=UNSET", "#$?CFBundleName", "#$RESOURCE_PATH", "#$x"}));
    runner.wait();
    EXPECT_EQ(InstalledConfiguration::read(home / "output"),
              "/bin/sh|/usr/bin/env|a b|" + home.string() + "||Corvex Atrium|" + resources.string() + "||");
    EXPECT_FALSE(runner.startScript()) << "the output file exists";

    xj::PrivilegedScriptRunner open("open.sh");
    ASSERT_TRUE(open.authorise());
    EXPECT_FALSE(open.startScript());
}

} // namespace
