#include "Utility/Computer/SystemInfo.h"

#include "Base/TypeConverter.h"
#include "Platform/Machine.h"
#include "Utility/Computer/CvxMacSystemInfo.h"
#include "Utility/Installation/TesselFrameworkUtil.h"
#include "Utility/Processes/SystemUtils.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/SoundServer.h"
#include "tests/Support/TemporaryHome.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <tuple>

namespace fs = std::filesystem;
using Corvex::SystemInfo;

namespace {

void writeFile(const fs::path& path, const std::string& text) {
    fs::create_directories(path.parent_path());
    std::ofstream(path) << text;
}

void setTimeZone(const char* zone) {
    setenv("TZ", zone, true);
}

TEST(SystemInfo, ShortensProcessorBrands) {
    // clang-format off
    const std::pair<const char*, const char*> cases[] = {
        {"Intel(R) Core(TM) i7-4770HQ CPU @ 2.20GHz",  "Intel Core i7"},
        {"Intel(R) Xeon(R) W-3245 CPU @ 3.20GHz",      "Intel Xeon W"},
        {"AMD Ryzen 7 PRO 5850U with Radeon Graphics", "AMD Ryzen PRO with Radeon Graphics"},
        {"",                                           ""},
    };
    // clang-format on
    for (const auto& [brand, expected] : cases)
        EXPECT_EQ(CvxMacSystemInfo::getParseBrandName(brand), expected);
}

TEST(SystemInfo, MapsTheUsersLocale) {
    struct Case {
        const char *lang, *language;
        const wchar_t* locale;
        uint32_t id;
    };
    // clang-format off
    const Case cases[] = {
        {"en_GB.UTF-8",      "",         L"en-GB", 0x0809},
        {"de_AT.UTF-8@euro", "",         L"de-DE", 0x0C07},
        {"pt_PT",            "",         L"pt-BR", 0x0816},
        {"zh_TW.UTF-8",      "",         L"zh-TW", 0x0404},
        {"zh_HK",            "",         L"zh-CN", 0x0C04},
        {"nb_NO.UTF-8",      "",         L"",      0x0414},
        {"C.UTF-8",          "de",       L"en-US", 0x0409},
        {"de_DE.UTF-8",      "fr_FR:en", L"fr-FR", 0x040C},
        {"xx_YY",            "",         L"",      0},
    };
    // clang-format on
    unsetenv("LC_ALL");
    unsetenv("LC_MESSAGES");
    for (const Case& c : cases) {
        setenv("LANG", c.lang, true);
        setenv("LANGUAGE", c.language, true);
        EXPECT_EQ(SystemInfo::getLocale(), c.locale) << c.lang;
        EXPECT_EQ(SystemInfo::getLocaleID(), c.id) << c.lang;
    }
    EXPECT_EQ(CvxMacSystemInfo::mapLocale("zh-Hant-TW-TW"), "zh-CN");
}

TEST(SystemInfo, WritesLocalTimesWithTheirOffset) {
    // clang-format off
    const std::tuple<const char*, int, const wchar_t*> cases[] = {
        {"UTC0",     0,    L"+0000"},
        {"XXX-1",    60,   L"+0100"},
        {"XXX5",     -300, L"-0500"},
        {"XXX-5:30", 330,  L"+0530"},
        {"XXX3:30",  -210, L"-0330"},
        {"XXX0:30",  -30,  L"-0030"},
    };
    // clang-format on
    for (const auto& [zone, bias, suffix] : cases) {
        setTimeZone(zone);
        EXPECT_EQ(SystemInfo::getCurrentTZBias(), bias);
        const std::wstring text = SystemInfo::getDateTimeTZ();
        ASSERT_EQ(text.size(), 28u);
        EXPECT_EQ(text.substr(23), suffix);

        tm date{};
        int milliseconds = -1;
        ASSERT_EQ(std::swscanf(text.c_str(), L"%4d-%2d-%2dT%2d:%2d:%2d.%3d", &date.tm_year, &date.tm_mon,
                               &date.tm_mday, &date.tm_hour, &date.tm_min, &date.tm_sec, &milliseconds),
                  7);
        date.tm_year -= 1900;
        date.tm_mon -= 1;
        EXPECT_NEAR(static_cast<double>(timegm(&date) - bias * 60),
                    static_cast<double>(SystemInfo::getCurrentTimestamp() / 1000), 5);
    }
    setTimeZone("Europe/Berlin");
    EXPECT_EQ(SystemInfo::getDisplayTimezone(), L"Europe/Berlin");
}

TEST(SystemInfo, ReadsTheMachinesFacts) {
    const TemporaryHome home;
    const fs::path& root = home.path();
    EXPECT_EQ(Platform::serialNumber(root), Platform::hostName());
    writeFile(root / "etc/machine-id", "0123456789abcdef\n");
    EXPECT_EQ(Platform::serialNumber(root), "0123456789abcdef");
    writeFile(root / "sys/class/dmi/id/product_serial", " \n");
    EXPECT_EQ(Platform::serialNumber(root), "0123456789abcdef");
    writeFile(root / "sys/class/dmi/id/product_serial", "C02XK0AAJG5H\n");
    EXPECT_EQ(Platform::serialNumber(root), "C02XK0AAJG5H");

    EXPECT_EQ(Platform::dnsDomain(root), "");
    writeFile(root / "etc/resolv.conf",
              "# search no\ndomain old.example\nsearch corvex.example more.example\n");
    EXPECT_EQ(Platform::dnsDomain(root), "corvex.example");
    writeFile(root / "proc/cpuinfo",
              "processor\t: 0\nmodel\t\t: 94\nmodel name\t: Intel(R) Core(TM) i7 CPU\n");
    EXPECT_EQ(Platform::processorBrand(root), "Intel(R) Core(TM) i7 CPU");
    writeFile(root / "proc/stat", "cpu  1 2 3\nbtime 1700000000\nprocesses 5\n");
    EXPECT_EQ(Platform::bootTime(root), 1700000000);

    int64_t boot = 0;
    EXPECT_TRUE(SystemInfo::getLastBootUpTime(boot));
    EXPECT_GT(boot, 1000000000000);
    EXPECT_LE(boot, SystemInfo::getCurrentTimestamp());
}

TEST(SystemInfo, TellsTheProgramsVersions) {
    const TemporaryHome home;
    const fs::path bundle = home.path() / "Corvex Atrium";
    const Corvex::InstalledProgram installed(bundle);
    std::string version;
    EXPECT_EQ(SystemInfo::getTesselVersion(version, "3.4"), 0);
    EXPECT_EQ(version, "3.4");
    EXPECT_EQ(SystemInfo::getTesselDisplayVersion(version, "none"), 0);
    EXPECT_EQ(version, "none");
    writeFile(bundle / "Contents/Info.txt", "CFBundleVersion=3.25.1.7\nCVXDisplayVersion=3.25 Beta\n");
    SystemInfo::getTesselVersion(version, "3.4");
    EXPECT_EQ(version, "3.25.1.7");
    SystemInfo::getTesselDisplayVersion(version, "none");
    EXPECT_EQ(version, "3.25 Beta");
}

TEST(SystemInfo, NamesTheSoundDevices) {
    const TemporaryHome home;
    std::wstring output, input, maker;
    {
        const SoundServer server(
            {"module-null-sink sink_name=first",
             "module-null-sink sink_name=card sink_properties=\"device.form_factor=internal "
             "device.vendor.name='Realtek Semiconductor' device.description='Lautsprecher für alle'\"",
             "module-null-source source_name=mic description=Microphone"});
        const auto pactl = Platform::ChildProcess::start(
            "sh", {"-c", "pactl set-default-sink card && pactl set-default-source mic"});
        ASSERT_TRUE(pactl->wait() && pactl->exitCode() == 0);
        EXPECT_TRUE(SystemInfo::getDefaultAudioDevices(output, input));
        EXPECT_EQ(output, L"Lautsprecher für alle");
        EXPECT_EQ(input, L"Microphone");
        EXPECT_NE(Corvex::getDefaultDevice(Corvex::AudioMixerOutput), 0u);
        EXPECT_TRUE(SystemInfo::getSoundCardInfo(maker));
        EXPECT_EQ(maker, L"Realtek Semiconductor");
    }
    {
        const SoundServer server({"module-null-sink sink_name=usb sink_properties=device.bus=usb",
                                  "module-null-sink sink_name=card sink_properties=\"device.bus=pci "
                                  "device.vendor.name='Advanced Micro Devices'\""});
        EXPECT_TRUE(SystemInfo::getSoundCardInfo(maker));
        EXPECT_EQ(maker, L"Advanced Micro Devices");
    }
    EXPECT_FALSE(SystemInfo::getDefaultAudioDevices(output, input));
    EXPECT_EQ(Corvex::getDefaultDevice(Corvex::AudioMixerInput), 0u);
    EXPECT_TRUE(SystemInfo::getSoundCardInfo(maker));
    EXPECT_EQ(maker, L"Apple Inc.");
}

TEST(SystemInfo, HashesSignedBytes) {
    // clang-format off
    const std::pair<const char*, uint32_t> cases[] = {
        {"",     0},
        {"abc",  3977453403},
        {"\xE9", 1083721983},
    };
    // clang-format on
    for (const auto& [bytes, hash] : cases)
        EXPECT_EQ(CvxMacSystemInfo::hash(bytes), hash);
}

TEST(SystemInfo, KeepsOneSystemIdAndDerivesClientIdsFromIt) {
    using namespace Corvex::SystemUtils;
    const TemporaryHome home;
    const LogCapture log;
    const auto systemId = [] {
        std::wstring id;
        SystemInfo::getSystemId(id);
        return id;
    };
    // Nothing is made up while ids are switched off, and client ids need one.
    ASSERT_TRUE(SetRegValueForKey(RegTypeUser, L"SystemEnabled", L"false"));
    EXPECT_EQ(systemId(), L"");
    std::wstring client = L"before";
    SystemInfo::getClientIdForUser(client, L"a", L"b", true);
    EXPECT_EQ(client, L"before");
    EXPECT_EQ(log.count("SystemId empty, skipping clientinstanceId generation"), 1);

    ASSERT_TRUE(RemoveRegValueForKey(RegTypeUser, L"SystemEnabled"));
    const std::wstring generated = systemId();
    EXPECT_EQ(generated, SystemInfo::generateNewSystemIDValue());
    EXPECT_NE(generated, L"0");
    ASSERT_TRUE(SetRegValueForKey(RegTypeUser, L"SystemEnabled", L"false"));
    EXPECT_EQ(systemId(), generated);
    ASSERT_TRUE(SetRegValueForKey(RegTypeUser, L"SystemId", L"c"));
    SystemInfo::getClientIdForUser(client, L"a", L"b", false);
    EXPECT_EQ(client, L"1053976129");
    std::wstring user, ofUser, ofCurrentUser;
    ASSERT_TRUE(SystemInfo::getCurrentUserId(user));
    SystemInfo::getClientIdForUser(ofUser, L"tenant", user, L"c", true);
    SystemInfo::getClientId(ofCurrentUser, L"tenant", true);
    EXPECT_EQ(ofCurrentUser, ofUser);

    // A store that cannot be written gives no id that would change with the next start.
    setenv("HOME", "/dev/null", true);
    EXPECT_EQ(systemId(), L"");
    EXPECT_EQ(log.count("Failed to set SystemId to Defaults"), 1);
}

} // namespace
