#include "DeviceManager/Model/DeviceModules.h"

#include "Utility/Installation/TesselFrameworkUtil.h"
#include "tests/Support/DevicesFile.h"
#include "tests/Support/TemporaryHome.h"

#include <gtest/gtest.h>

#include <dlfcn.h>

#include <filesystem>
#include <fstream>
#include <memory>
#include <stdexcept>
#include <string>

namespace fs = std::filesystem;

namespace {

const fs::path kModules = fs::read_symlink("/proc/self/exe").parent_path();
const fs::path kModule = kModules / "TestModule.so";

bool isMapped(const fs::path& path) {
    void* const handle = dlopen(path.c_str(), RTLD_LAZY | RTLD_NOLOAD);
    if (handle) dlclose(handle);
    return handle;
}

std::string loadingError(const fs::path& path) {
    try {
        SOS<SOL_Device>().Load(path);
        return {};
    } catch (const std::runtime_error& error) {
        return error.what();
    }
}

TEST(SOLTest, LoadsOnlyCompleteModules) {
    const fs::path incomplete = kModules / "TestModuleWithoutSetLogger.so";
    EXPECT_EQ(loadingError(incomplete),
              "SetLogger symbol missing from shared library: " + incomplete.string());
    EXPECT_FALSE(isMapped(incomplete));
    EXPECT_EQ(loadingError("/no/such/module.so"), "Failed to load shared library: /no/such/module.so");
}

TEST(SOLTest, ASymbolOfADependencyIsNoEntryPoint) {
    EXPECT_THROW(SOL(kModules / "TestModule.so", {"getpid"}), std::runtime_error);
}

TEST(SOLTest, UnloadsWhenTheModuleAgrees) {
    SOS<SOL_Device> store;
    EXPECT_EQ(store.Unload(kModule), 0);
    const std::shared_ptr<SOL_Device> module = store.Load(kModule);
    EXPECT_EQ(store.Load(kModule), module);
    auto* const device = reinterpret_cast<IDevice*>(&store);
    EXPECT_EQ(static_cast<void*>(module->GetHostCommand(device, L"Known")), device);
    EXPECT_EQ(module->GetHostCommand(device, L"Other"), nullptr);
    EXPECT_EQ(module->SetLogger(nullptr), 2);

    module->GetDeviceEvents(device, L"busy");
    EXPECT_EQ(store.Unload(kModule), -1);
    EXPECT_EQ(store.UnloadAll(), 1);
    EXPECT_EQ(module->SetLogger(nullptr), 2);

    module->GetDeviceEvents(device, L"idle");
    EXPECT_EQ(store.UnloadAll(), 0);
    EXPECT_FALSE(isMapped(kModule));
    EXPECT_EQ(module->GetHostCommand(device, L"Known"), nullptr);
    EXPECT_EQ(module->SetLogger(nullptr), -1);
    EXPECT_NE(store.Load(kModule), module);
}

TEST(SOLTest, ModuleWithLiveObjectsOutlivesItsStore) {
    const auto use = [](const wchar_t* state) {
        SOS<SOL_Device>().Load(kModule)->GetDeviceEvents(nullptr, state);
    };
    use(L"idle");
    EXPECT_FALSE(isMapped(kModule));
    use(L"busy");
    EXPECT_TRUE(isMapped(kModule));
}

TEST(SOLTest, FindsTheModuleOfAProduct) {
    const TemporaryHome home;
    const fs::path bundle = home.path() / "Corvex Atrium";
    const fs::path plugins = bundle / "Contents/DevicePlugins";
    const fs::path resources = bundle / "Contents/Frameworks/Tesselkit.framework/Resources";
    fs::create_directories(plugins);
    fs::create_directories(resources);
    fs::copy(kModule, plugins / "Family.so");
    const Corvex::InstalledProgram installed(bundle);

    const fs::path before = fs::current_path();
    fs::current_path(home.path());
    std::ofstream("Elsewhere.so") << "not for the framework";
    EXPECT_EQ(get_dll_name("Elsewhere.dll"), "");
    fs::current_path(before);
    EXPECT_EQ(get_dll_name(home.path() / "Elsewhere.dll"), (home.path() / "Elsewhere.so").string());
    EXPECT_EQ(get_dll_name("Family.dll"), (plugins / "Family.so").string());

    DevicesFile({{"1", "module", "Family.dll"}, {"2", "none", ""}, {"3", "missing", "Missing.dll"}})
        .write(resources / "CorvexDevices.xml");
    SOS<SOL_Device> store;
    const std::shared_ptr<SOL_Device> module = store.Load(plugins / "Family.so");
    module->GetDeviceEvents(nullptr, L"busy");
    EXPECT_EQ(UnloadDeviceModule(store, 1), DM_RESULT_FAIL);
    module->GetDeviceEvents(nullptr, L"idle");
    for (const int product : {1, 2, 3})
        EXPECT_EQ(UnloadDeviceModule(store, product), DM_RESULT_SUCCESS);
    EXPECT_EQ(UnloadDeviceModule(store, 4), DM_RESULT_NOT_FOUND);

    char version[8] = "before";
    EXPECT_EQ(GetDeviceModuleVersion(4, sizeof version, version), DM_RESULT_NOT_FOUND);
    EXPECT_STREQ(version, "before");
    EXPECT_EQ(GetDeviceModuleVersion(2, sizeof version, version), DM_RESULT_SUCCESS);
    EXPECT_STREQ(version, "0");
    EXPECT_EQ(GetDeviceModuleVersion(1, 4, version), DM_RESULT_SUCCESS);
    EXPECT_STREQ(version, "12.");
}

} // namespace
