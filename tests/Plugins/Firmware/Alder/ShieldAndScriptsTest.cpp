#include "Protocols/UsbDfu/DriverShield.h"
#include "Protocols/UsbDfu/PrivilegedScriptRunner.h"
#include "tests/Config/InstalledConfiguration.h"
#include "tests/Plugins/Firmware/Alder/ModuleFixture.h"

#include <gmock/gmock.h>

#include <dlfcn.h>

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

TEST(PrivilegedScriptRunnerTest, HandsTheLauncherOnlyAScriptThatIsRootsAlone) {
    const InstalledConfiguration installed;
    const fs::path resources = Corvex::TesselFrameworkUtil::instance().resourcePath();
    const fs::path home = std::getenv("HOME");
    InstalledConfiguration::write(home / "launcher", "#!/bin/sh\nprintf '%s|' \"$@\"\n");
    InstalledConfiguration::write(installed.defaultFile.parent_path() / "Tessel.prop",
                                  "privilegedLauncher=" + (home / "launcher").string());
    InstalledConfiguration::write(resources / "open.sh", "");
    fs::permissions(resources, fs::perms::all);
    fs::create_symlink("/usr/bin/env", resources / "roots.sh");

    xj::PrivilegedScriptRunner runner("roots.sh", "abc");
    EXPECT_EQ(runner.label(), "com.veltrix.id.script.abc");
    EXPECT_FALSE(runner.authorise());
    EXPECT_FALSE(runner.startScript());
    fs::permissions(home / "launcher", fs::perms::owner_all);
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
