#include "Base/VersionComparator.h"
#include "Firmware/Handlers/WatchDogTimer.h"
#include "Firmware/Manager/DFUDevice.h"
#include "Firmware/Manager/DFUHandlerFactory.h"
#include "Firmware/Manager/DFURulesFile.h"
#include "Utility/Files/ArchiveUtils.h"
#include "Utility/Installation/PathUtils.h"
#include "tests/Support/DevicesFile.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/FirmwareUpdates.h"

#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <dlfcn.h>
#include <filesystem>
#include <fstream>
#include <optional>
#include <stdexcept>
#include <string>
#include <tuple>
#include <vector>

namespace {

namespace fs = std::filesystem;

TEST(RulesFileTest, DecodesEveryKeyAndCopiesTheMaps) {
    const TemporaryHome home;
    const UpdateArchive content{{{"a.bin", "A"}, {"map.xml", "<map/>"}, {"rules.json", R"({
        "setId": true, "shouldReplug": "no", "CSRVersion": "1F", "components": [
            null,
            {"type": "bt", "transport": "wqftp", "pid": "0xAC28", "filename": "a.bin", "languageId": "0x1A",
             "headsetId": "12", "DFUFileType": "Full", "CSRReverseCrc32": "FFFFFFFE", "shouldReplug": 1},
            {"type": "BT"},
            {"type": "tm4c", "pid": "ac28", "languageId": "1A", "CSRVersion": "5", "shouldReplug": []}],
        "pstoremap": {"any": {"version": "7", "filename": "map.xml"}}})"}}};
    const std::string archive = content.write();
    DFURulesFile rules;
    ASSERT_TRUE(decodeRulesFile(archive, unpackRulesFile(archive, home.path()), home.path(), rules));

    EXPECT_EQ(rules.setId, "true");
    EXPECT_TRUE(rules.shouldReplug);
    using testing::FieldsAre;
    EXPECT_THAT(rules.components,
                testing::ElementsAre(
                    FieldsAre(DFU_FILE_HEADSET_OTA, (home.path() / "a.bin").string(), 0xAC28, 12, true, "",
                              "", 26, 0, 0x1FU, 0xFFFFFFFEU, "bt"),
                    FieldsAre(DFU_FILE_BASE, "", 0xAC28, 0, false, "", "", 1, 1, 0x1FU, 0U, "tm4c")));
    EXPECT_TRUE(unpackPstoreMaps(archive, home.path(), rules));
    EXPECT_EQ(Corvex::ArchiveUtils::getFileContents(recoveryFile("psmap_ac28_0007.xml")), "<map/>");
}

TEST(RulesFileTest, ATextThatIsNestedTooDeeplyIsRefused) {
    const TemporaryHome home;
    const fs::path rulesPath = home.path() / kRulesFileName;
    std::ofstream(rulesPath) << R"({"components": )" << std::string(1500, '[');
    DFURulesFile rules;
    EXPECT_FALSE(decodeRulesFile("", rulesPath, home.path(), rules));
}

TEST(DFUParamTest, ALanguageThatIsNoNumberIsAbsent) {
    // clang-format off
    const std::pair<const wchar_t*, std::optional<int32_t>> cases[] = {
        {L"0x409",      1033},
        {L"1031",       1031},
        {L"0407",       263},
        {L"German",     {}},
        {L"",           {}},
        {L"4294967296", {}},
    };
    // clang-format on
    for (const auto& [text, id] : cases)
        EXPECT_EQ(DFUParam::languageId(std::vector{DFUParam::make(DFUParam::kLanguageId, text)}), id) << text;
}

TEST(VersionComparatorTest, ComparesHexadecimalParts) {
    // clang-format off
    const std::tuple<const char*, const char*, bool, int> cases[] = {
        {"1.2",      "1.2.0", false, 0},
        {"1.2.3",    "1.2",   true,  0},
        {"1.2.3",    "1.2",   false, 1},
        {"1_2",      "1,,2",  false, 0},
        {"1.9",      "1.A",   false, -1},
        {"0x1f",     "1e",    false, 1},
        {"2",        "v1",    false, -1},
        {"",         "",      false, 0},
        {"80000000", "1",     false, -1},
    };
    // clang-format on
    for (const auto& [first, second, commonOnly, result] : cases)
        EXPECT_EQ(VersionComparator::compare(first, second, commonOnly), result) << first << " " << second;
}

TEST(PrerequisitesTest, TheProductMustBeThereExactlyOnce) {
    const ManagedDevices devices(50);
    const auto comesTo = [](PID_T pid, bool recovery, DFUStartStatus status) {
        return eventually([&] { return DFUHelper::DFUDevice::CheckDevicePrereq(pid, recovery) == status; });
    };
    EXPECT_TRUE(comesTo(0x0ABC, false, DFU_START_NO_DEVICES));
    VirtualDevice::Description description = VirtualDevice::standard();
    VirtualDevice one(description);
    one.plug();
    EXPECT_TRUE(comesTo(0x0ABC, false, DFU_START_OK));
    EXPECT_TRUE(comesTo(0x0ABC, true, DFU_START_NO_SUCH_DEVICE));
    EXPECT_TRUE(comesTo(0xACFF, false, DFU_START_NO_SUCH_DEVICE));

    description.locationId += 0x00100000;
    VirtualDevice another(description);
    another.plug();
    EXPECT_TRUE(comesTo(0x0ABC, false, DFU_START_MORE_THAN_ONE_DEVICE));

    description.locationId += 0x00100000;
    description.productId = 0xAC29;
    VirtualDevice base(description);
    base.plug();
    EXPECT_TRUE(comesTo(0xACFF, false, DFU_START_OK));
    EXPECT_EQ(DFUHelper::DFUDevice::GetDevPath(0xACFF), base.path());
}

TEST(WatchDogTimerTest, CallsBackOnceAndNotBeforeTheTimeOutSinceTheLastActivity) {
    using namespace std::chrono_literals;
    const Platform::FasterClock clock(200);
    std::atomic<int> calls = 0;
    WatchDogTimer dog(1000);
    dog.Start([&] { ++calls; }, 180'000);
    Platform::sleepFor(20s);
    const Platform::TimePoint postponed = Platform::now();
    dog.Postpone();
    const bool wasInTime = calls == 0;
    ASSERT_TRUE(eventually([&] { return calls != 0; }));
    EXPECT_TRUE(!wasInTime || Platform::now() - postponed > 180s);
    Platform::sleepFor(10s);
    EXPECT_EQ(calls, 1);
}

TEST(HandlerFactoryTest, ALibraryIsLoadedOnceAndStaysWhileAHandlerLives) {
    const ManagedDevices devices;
    std::string entries = DevicesFile({}, {"AD03", "AD04"}).text();
    for (size_t at; (at = entries.find(">usb<")) != std::string::npos;)
        entries.replace(at, 5, ">x.dll<");
    std::ofstream(fs::path(Corvex::PathUtils::getInstalledDevicesFileName())) << entries;
    const fs::path folder = Corvex::PathUtils::getDevicePluginDirectory();
    fs::create_directories(folder);
    fs::copy_file(TEST_HANDLER_LIBRARY, folder / "x.so");
    fs::copy_file(TEST_MODULE, folder / "base"); // it has no GetDfuHandler
    const auto isLoaded = [&] {
        void* const library = dlopen((folder / "x.so").c_str(), RTLD_NOW | RTLD_NOLOAD);
        return library && dlclose(library) == 0;
    };

    DFUHandlerFactory factory(folder, devices.manager);
    int builtIn = 0;
    const auto count = [&](auto...) -> IFWUpdate* { return ++builtIn, nullptr; };
    factory.RegisterStaticHandler({0xAD03, 0xAD04}, {DFU_FILE_USB, DFU_FILE_BASE, DFU_FILE_PIC}, count);
    EXPECT_EQ(factory.RegisterStaticHandler(0xAD03, DFU_FILE_USB, count), -1);
    const auto create = [&](PID_T pid, DFUFileType type) {
        DFUFileDescriptor component;
        component.pid = pid;
        component.type = type;
        return CreateFWUP(factory, component, L"");
    };

    char version[6] = {};
    EXPECT_EQ(factory.GetDFUHandlerVersion(0xAD03, DFU_FILE_USB, sizeof version, version), 0);
    EXPECT_STREQ(version, "5.6.7");
    EXPECT_EQ(factory.GetDFUHandlerVersion(0xAD03, DFU_FILE_TUNING, sizeof version, version), -1);
    EXPECT_FALSE(isLoaded());

    auto first = create(0xAD03, DFU_FILE_USB);
    auto second = create(0xAD03, DFU_FILE_USB);
    ASSERT_TRUE(first && second);
    first.reset();
    EXPECT_EQ(factory.UnloadDFUHandler(0xAD03, DFU_FILE_USB), -1);
    second.reset();
    EXPECT_EQ(factory.UnloadDFUHandler(0xAD03, DFU_FILE_USB), 0);
    EXPECT_FALSE(isLoaded());

    first = makeSettingsHandler(0xAD03, *devices.manager);
    EXPECT_TRUE(first && isLoaded());
    first.reset();
    EXPECT_FALSE(isLoaded());

    EXPECT_THROW(create(0xAD03, DFU_FILE_BASE), std::runtime_error);
    EXPECT_EQ(builtIn, 0);
    create(0xAD04, DFU_FILE_USB); // the library has no handler for it
    create(0xAD03, DFU_FILE_PIC); // its library does not exist
    EXPECT_EQ(builtIn, 2);
}

} // namespace
