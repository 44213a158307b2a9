#include "Utility/SharedLibrary.h"

#include "Utility/TesselUtils.h"
#include "Utility/Trace.h"
#include "tests/LogCapture.h"
#include "tests/TemporaryHome.h"

#include <dlfcn.h>

namespace fs = std::filesystem;

namespace {

TEST(SharedLibrary, MapsOnlyTheExactExtension) {
    const std::pair<const char*, const char*> cases[] = {
        {"Plugins/abc.dll", "Plugins/abc.so"},
        {"abc.DLL",         "abc.DLL"       },
        {"abc.so",          "abc.so"        },
        {"abc",             "abc"           },
        {"",                ""              }
    };
    for (const auto& [path, mangled] : cases)
        EXPECT_EQ(MangleSharedLibraryFileName(path), mangled);
}

TEST(SharedLibrary, LoadsAModuleThatLogsThroughItsHost) {
    const TemporaryHome home;
    fs::copy_file(fs::read_symlink("/proc/self/exe").parent_path() / "TracedModule.so", home.path() / "x.so");
    SharedLibrary* const library = LoadSharedLibrary(home.path() / "x.dll", RTLD_NOW);
    ASSERT_TRUE(library);
    EXPECT_EQ(GetFunction(library, "NoSuchFunction"), nullptr);
    const auto setLogger = reinterpret_cast<void (*)(LogFunction)>(GetFunction(library, "SetLogger"));
    const auto run = reinterpret_cast<bool (*)()>(GetFunction(library, "Run"));
    ASSERT_TRUE(setLogger && run);

    // The host keeps its own lines apart from what it hands to modules.
    static std::vector<std::string> fromModule;
    const LogCapture host;
    setLogger(
        [](LogLevel, const char* message, const char*, const char*) { fromModule.emplace_back(message); });
    EXPECT_TRUE(run());
    LOG_INFO("from the host");
    EXPECT_THAT(fromModule, testing::ElementsAre("entry", "entry", "from the module", "exit on exception",
                                                 "exit on exception"));
    EXPECT_THAT(host.messages(), testing::ElementsAre("from the host"));
    EXPECT_EQ(FreeSharedLibrary(library), 0);
    EXPECT_EQ(dlopen((home.path() / "x.so").c_str(), RTLD_NOW | RTLD_NOLOAD), nullptr) << "it stays loaded";
}

TEST(SharedLibrary, LogsWhatCannotBeOpened) {
    const LogCapture log;
    EXPECT_EQ(LoadSharedLibrary("/no/such \"x\" & y.dll", RTLD_NOW), nullptr);
    ASSERT_EQ(log.lines().size(), 1u);
    const LogCapture::Line line = log.lines().front();
    EXPECT_EQ(line.level, LogLevelError);
    EXPECT_TRUE(line.message.starts_with("open library \"/no/such &\"x&\" && y.so\" dlopen error: /no/such"));
    EXPECT_TRUE(line.message.ends_with("\n"));
    EXPECT_EQ(line.origin, "LoadSharedLibraryRaw");
    EXPECT_EQ(line.component, "<>");
}

TEST(TesselUtils, SupportsTheDefaultSoftphonesOfThisPlatform) {
    std::vector<int32_t> supported;
    for (int32_t id = -1; id < 5000; ++id)
        if (TesselUtils::isPluginSupported(id)) supported.push_back(id);
    EXPECT_THAT(supported, testing::ElementsAre(0, 1000, 2200, 2500, 3100, 3600, 4100));
}

} // namespace
