#include "Platform/ChildProcess.h"
#include "Utility/Files/ArchiveUtils.h"
#include "tests/Support/TemporaryHome.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <string>

namespace {

using testing::HasSubstr;

/// The tool reads the tables from the sources, so it must know their form.
TEST(ShowProduct, FindsWhatTheSourcesSayAboutAProduct) {
    const TemporaryHome home;
    const std::string tool = std::filesystem::path(__FILE__).parent_path() / "../../tools/show-product";
    // clang-format off
    const struct { const char *id, *sets, *update, *loader; } products[] = {
        {"0106", "kBluetoothHeadsets (src/Api/Devices/ProductIds.h)", "USBDFUHandler: Alder.so",          "kCsrBootloader"},
        {"AD03", "kTavikUsbDfu (src/Api/Devices/FirmwareProducts.h)", "DFU_FILE_USB: Tavik, built in",    "kTavikBootloader"},
        {"C02F", "kConexant",                                         "DFU_FILE_USB: ConexantDFU, built", "its own id"},
        {"0130", "kOTADfu",                                           "HSOTADFUHandler: Juniper.so",      "kHidCsrBootloader"},
    };
    // clang-format on
    for (const auto& [id, sets, update, loader] : products) {
        const std::string output = home.path() / id;
        const auto child = Platform::ChildProcess::start(tool, {id}, output);
        ASSERT_TRUE(child && child->wait());
        const std::string text = Corvex::ArchiveUtils::getFileContents(output);
        EXPECT_THAT(text, testing::AllOf(HasSubstr(sets), HasSubstr(update), HasSubstr(loader)));
    }
}

} // namespace
