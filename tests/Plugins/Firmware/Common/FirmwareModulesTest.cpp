#include "Api/Firmware/IFWUpdate.h"
#include "Base/TypeConverter.h"
#include "DeviceManager/HID/InstalledDevices.h"
#include "DeviceManager/Model/SOL.h"
#include "Portico/FileInfo.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/ManagedDevices.h"
#include "tests/Support/VirtualWqDevice.h"

#include <gmock/gmock.h>

#include <dlfcn.h>

#include <filesystem>
#include <memory>
#include <set>
#include <string>

namespace {

using Handler = std::unique_ptr<IFWUpdate, IDisposableDeleter>;

struct Module {
    const char* name;
    uint16_t product; ///< one that it serves
    bool hasOwnCounter;
    bool tellsVersion;
};

// clang-format off
constexpr Module kModules[] = {
    {"Alder",   0x0106, true,  true},
    {"Heather", 0x0154, true,  false},
    {"Juniper", 0x0130, true,  false},
    {"Birch",   0xAF0A, false, true},
    {"Hazel",   0x0C16, false, true},
    {"Zephra",  0x0141, true,  true},
    {"Cedar",   0x0127, true,  false},
    {"Linden",  0x02FA, false, false},
};
// clang-format on

void PrintTo(const Module& module, std::ostream* out) {
    *out << module.name;
}

std::filesystem::path pathOf(const std::string& file) {
    return std::filesystem::path(HEATHER).parent_path() / file;
}

Handler handlerOf(const SOL_DFU& library, const ManagedDevices& devices, uint16_t product) {
    const AdditionalFWParams params{.pid = product};
    return Handler(library.GetDfuHandler(devices.manager, devices.manager, L"", L"", &params));
}

class FirmwareModuleTest : public testing::TestWithParam<Module> {
protected:
    ManagedDevices devices;
    const std::filesystem::path path = pathOf(GetParam().name + std::string(".so"));
    SOL_DFU library{path};
};

TEST_P(FirmwareModuleTest, UnloadsOnlyAfterItsLastHandler) {
    Handler first = handlerOf(library, devices, GetParam().product);
    Handler second = handlerOf(library, devices, GetParam().product);
    ASSERT_TRUE(first && second);
    EXPECT_EQ(library.SetLogger(LogWriter_Proxy), 0);
    first.reset();
    EXPECT_EQ(library.unload(), -1);
    second.reset();
    EXPECT_EQ(library.unload(), 0);
    EXPECT_EQ(dlopen(path.c_str(), RTLD_NOW | RTLD_NOLOAD), nullptr);
}

TEST_P(FirmwareModuleTest, CountsAnAttachedDeviceUnlessItHasItsOwnCounter) {
    VirtualWqDevice unit;
    unit.plug();
    IDevice* found = nullptr;
    ASSERT_TRUE(
        eventually([&] { return devices.manager->getDevice(kCorvexVendorId, &found) == DM_RESULT_SUCCESS; }));
    const OwnedDevice device(found);
    EXPECT_EQ(library.unload() == 0, GetParam().hasOwnCounter);
}

TEST_P(FirmwareModuleTest, TellsItsVersion) {
    EXPECT_EQ(Corvex::FileInfo::getFileVersion(path, ""), Corvex::FileInfo::getFileVersion(TESSELKIT, ""));
    void* const handle = dlopen(path.c_str(), RTLD_NOW);
    Dl_info origin{};
    const bool hasOwnEntry =
        dladdr(dlsym(handle, "CVX_GetDllVersion"), &origin) != 0 && path == origin.dli_fname;
    EXPECT_EQ(hasOwnEntry, GetParam().tellsVersion);
    dlclose(handle);
}

INSTANTIATE_TEST_SUITE_P(All, FirmwareModuleTest, testing::ValuesIn(kModules),
                         [](const auto& info) { return info.param.name; });

TEST(ZephraModuleTest, GivesNoHandlerForAProductOfNoFamily) {
    const ManagedDevices devices;
    const SOL_DFU library(pathOf("Zephra.so"));
    for (const uint16_t product : {uint16_t{0x012F}, uint16_t{0x0131}, uint16_t{0x0136}})
        EXPECT_FALSE(handlerOf(library, devices, product)) << product;
}

TEST(ShippedFirmwareModulesTest, EveryNamedLibraryGivesAHandlerForItsProduct) {
    const ManagedDevices devices;
    InstalledDevices installed;
    ASSERT_EQ(GetInstalledDevices(installed), DM_RESULT_SUCCESS);
    ASSERT_FALSE(installed.dfu.empty());
    SOS<SOL_DFU> libraries;
    std::set<uint16_t> products;
    for (const auto& entry : installed.dfu) {
        const auto product = ConvertTo<uint16_t>::From(entry->ProductID, base::hex);
        EXPECT_TRUE(products.insert(product).second) << "twice: " << entry->ProductID;
        for (const std::wstring& name :
             {entry->USBDFUHandler, entry->LanguageDFUHandler, entry->TuningDFUHandler,
              entry->HSOTADFUHandler, entry->LanguageOTADFUHandler})
            if (!name.empty()) {
                const auto library = libraries.Load(pathOf(utf8(name)).string());
                EXPECT_TRUE(handlerOf(*library, devices, product)) << name << " for " << entry->ProductID;
            }
    }
}

} // namespace
