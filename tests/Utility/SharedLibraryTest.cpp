#include "Utility/Installation/SharedLibrary.h"

#include "Api/Devices/IDisposable.h"
#include "Api/Sessions/TesselUtils.h"
#include "Base/DLLwrap.h"
#include "Base/Trace.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/TemporaryHome.h"

#include <gmock/gmock.h>

#include <dlfcn.h>

#include <fstream>
#include <string>
#include <vector>

namespace fs = std::filesystem;

namespace {

TEST(SharedLibrary, MapsOnlyTheExactExtension) {
    // clang-format off
    const std::pair<const char*, const char*> cases[] = {
        {"Plugins/abc.dll", "Plugins/abc.so"},
        {"abc.DLL",         "abc.DLL"},
        {"abc.so",          "abc.so"},
        {"abc",             "abc"},
        {"",                ""},
    };
    // clang-format on
    for (const auto& [path, mangled] : cases)
        EXPECT_EQ(MangleSharedLibraryFileName(path), mangled);
}

/// The messages in a log file, without their time and origin.
std::vector<std::string> messagesIn(const fs::path& file) {
    std::vector<std::string> messages;
    std::ifstream log(file);
    for (std::string line; std::getline(log, line);)
        messages.push_back(line.substr(line.rfind(" - ") + 3));
    return messages;
}

template <typename Function>
Function* functionOf(SharedLibrary* library, const char* name) {
    return reinterpret_cast<Function*>(GetFunction(library, name));
}

TEST(SharedLibrary, LoadsAModuleThatLogsThroughItsHostAndCountsItsOwnObjects) {
    const TemporaryHome home;
    fs::copy_file(fs::read_symlink("/proc/self/exe").parent_path() / "TracedModule.so", home.path() / "x.so");
    SharedLibrary* const library = LoadSharedLibrary(home.path() / "x.dll", RTLD_NOW);
    ASSERT_TRUE(library);
    EXPECT_EQ(GetFunction(library, "NoSuchFunction"), nullptr);

    LogWriter_init(nullptr, home.path().c_str(), "Host", nullptr, true);
    {
        const LogCapture host; // of the host's own lines: they do not go where the module's go
        functionOf<void(LogFunction)>(library, "SetLogger")(&LogWriter_Proxy);
        EXPECT_TRUE(functionOf<bool()>(library, "Run")());
        LOG_INFO("from the host");
        EXPECT_THAT(host.messages(), testing::ElementsAre("from the host"));
    }
    LogWriter_stop();
    EXPECT_THAT(
        messagesIn(home.path() / "Host.log"),
        testing::ElementsAre("entry", "entry", "from the module", "exit on exception", "exit on exception"));

    // The host exports a counter of the same name.
    const auto canUnload = functionOf<bool()>(library, "CanUnload");
    IDisposable* const object = functionOf<IDisposable*()>(library, "Create")();
    EXPECT_FALSE(canUnload());
    EXPECT_EQ(DLLwrap_GetRefCnt(), 0);
    object->Release();
    EXPECT_TRUE(canUnload());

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
