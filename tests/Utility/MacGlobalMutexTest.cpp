#include "Utility/Processes/MacGlobalMutex.h"

#include "tests/Support/Namespaces.h"
#include "tests/Support/TemporaryHome.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <string>

namespace fs = std::filesystem;

/// In mounts of its own, where it can lay out /tmp.
TEST(SingleInstance, NobodyElseCanSwitchTheGuardOff) {
    if (!enterOwnNamespace(CLONE_NEWNS) || !mountOwnTmp()) GTEST_SKIP() << "needs the right to mount";
    const TemporaryHome home;
    unsetenv("XDG_RUNTIME_DIR");
    unsetenv("TMPDIR");
    const fs::path shared = "/tmp/Corvex-" + std::to_string(geteuid());
    fs::create_directory(shared);
    fs::permissions(shared, fs::perms::all); // as another user would have made it

    auto first = Corvex::takeSingleInstanceGuard();
    ASSERT_NE(first, nullptr);
    EXPECT_EQ(Corvex::takeSingleInstanceGuard(), nullptr);
    setenv("XDG_RUNTIME_DIR", (home.path() / "run").c_str(), true);
    EXPECT_EQ(Corvex::takeSingleInstanceGuard(), nullptr) << "only one of them has the variable";
    first.reset();
    EXPECT_NE(Corvex::takeSingleInstanceGuard(), nullptr);
}
