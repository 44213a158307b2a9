#include "Utility/Installation/PathUtils.h"

#include "Base/TypeConverter.h"
#include "Utility/Installation/TesselFrameworkUtil.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/Namespaces.h"
#include "tests/Support/TemporaryHome.h"

#include <gtest/gtest.h>

#include <sys/stat.h>

#include <fstream>
#include <tuple>

namespace fs = std::filesystem;
using Corvex::PathUtils;

namespace {

std::string narrow(const std::wstring& text) {
    return Converter::ConvertToUTF8String(text);
}

template <typename Text>
Text written(int (*get)(Text&)) {
    Text text;
    EXPECT_EQ(get(text), 0);
    return text;
}

void writeFile(const fs::path& path, const std::string& text = "") {
    fs::create_directories(path.parent_path());
    std::ofstream(path) << text;
}

unsigned rights(const fs::path& path) {
    return static_cast<unsigned>(fs::status(path).permissions());
}

/// A program installed in a folder whose name is not plain English.
class PathUtilsTest : public testing::Test {
protected:
    PathUtilsTest() {
        writeFile(bundle / "Contents/Info.txt", "CFBundleVersion=3.25.1.7\nCFBundleName=Corvex Atrium\n");
    }

    TemporaryHome home;
    const fs::path bundle = home.path() / "Müller/Corvex Atrium";
    const fs::path contents = bundle / "Contents";
    const fs::path resources = contents / "Frameworks/Tesselkit.framework/Resources";
    const fs::path userData = home.path() / "Library/Application Support/Corvex/Corvex Atrium";
    const Corvex::InstalledProgram installed{bundle};
};

TEST_F(PathUtilsTest, KnowsTheInstalledProgram) {
    // clang-format off
    const std::pair<std::string, fs::path> cases[] = {
        {written(&PathUtils::getCommonAppDataDirectory),         resources},
        {narrow(PathUtils::getInstalledDevicesFileName()),       resources / "CorvexDevices.xml"},
        {narrow(PathUtils::getDefaultConfigFilePath()),          resources / "Tessel.config"},
        {written(&PathUtils::getTesselPropFileDirectory),        resources / ""},
        {narrow(written(&PathUtils::getTesselInstallDirectory)), bundle.parent_path()},
        {written(&PathUtils::getTesselHostPath),                 bundle},
        {written(&PathUtils::getTesselLanguagesDirectory),       contents / "Resources"},
        {narrow(PathUtils::getSoftphonePluginDirectory()),       contents / "SoftphonePlugins"},
        {narrow(PathUtils::getDevicePluginDirectory()),          contents / "DevicePlugins"},
        {narrow(PathUtils::getCsrHidDfuLibraryPath()),           contents / "DevicePlugins/CsrHidDfu.so"},
    };
    // clang-format on
    for (const auto& [actual, expected] : cases)
        EXPECT_EQ(actual, expected.string());

    std::wstring dllDirectory = L"before";
    EXPECT_EQ(PathUtils::getTesselDllDirectory(dllDirectory), 0);
    EXPECT_EQ(dllDirectory, L"before");

    // Only a regular file counts as shipped with the framework.
    writeFile(resources / "both.pem");
    fs::create_directories(resources / "folder");
    EXPECT_EQ(narrow(PathUtils::getPathForResourceWithName("both.pem")), resources / "both.pem");
    EXPECT_EQ(narrow(PathUtils::getPathForResourceWithName("folder")), contents / "Resources/folder");
}

TEST_F(PathUtilsTest, KnowsTheUsersFilesAndCreatesOnlyTheirRoot) {
    const fs::path maker = userData / "Corvex";
    const std::pair<std::string, fs::path> cases[] = {
        {written(&PathUtils::getUserAppDataDirectory), userData},
        {narrow(PathUtils::getUserConfigFilePath()), maker / "TesselUser.config"},
        {narrow(PathUtils::getCurrentVersionFilepath()), maker / "currentversion"},
        {narrow(PathUtils::getNotificationsScheduleFilePath()), maker / "NotificationsSchedule.json"},
        {narrow(PathUtils::getDeviceConfigPath()), maker},
        {narrow(PathUtils::getPluginDirectory()), maker},
        {narrow(PathUtils::getThemesDirectory()), maker / "Tesselkit/Soundscape"},
        {narrow(PathUtils::getThemesConfigFilePath()), maker / "Tesselkit/Soundscape/soundscaping.config"},
        {written(&PathUtils::getPstorePath), maker / "FWUpgrade/"},
    };
    for (const auto& [actual, expected] : cases)
        EXPECT_EQ(actual, expected.string());
    EXPECT_TRUE(fs::is_directory(userData));
    EXPECT_FALSE(fs::exists(maker));
}

TEST_F(PathUtilsTest, AnswersNothingWithoutAUserDataFolder) {
    setenv("HOME", "/dev/null", true);
    std::string text = "before";
    EXPECT_EQ(PathUtils::getUserAppDataDirectory(text), 1);
    EXPECT_EQ(PathUtils::getPstorePath(text), 1);
    EXPECT_FALSE(PathUtils::getArchivePathforScheduledUpdate(text));
    EXPECT_FALSE(PathUtils::getUniqueTemporaryFolder(text));
    EXPECT_EQ(text, "before");
    EXPECT_EQ(PathUtils::getUserConfigFilePath(), L"");
    EXPECT_EQ(PathUtils::getThemesConfigFilePath(), L"");
    EXPECT_FALSE(PathUtils::deleteCorvexTemporaryFolder());
    std::string error;
    EXPECT_EQ(Corvex::getAppTemporaryFolderUrl(&error), "");
    EXPECT_EQ(error, "can not get app directory");
}

TEST_F(PathUtilsTest, LogsAMissingDefaultConfiguration) {
    const LogCapture log;
    PathUtils::copyDefaultConfigIfMissing();
    EXPECT_EQ(log.count("Default config is missing!"), 1);
    writeFile(resources / "Tessel.config");
    PathUtils::copyDefaultConfigIfMissing();
    EXPECT_EQ(log.count("Default config is missing!"), 1);
}

TEST_F(PathUtilsTest, MakesPrivateTemporaryFolders) {
    std::string first, second, system, file;
    ASSERT_TRUE(PathUtils::getUniqueTemporaryFolder(first));
    ASSERT_TRUE(PathUtils::getUniqueTemporaryFolder(second));
    ASSERT_TRUE(PathUtils::getTemporaryPath(system));
    ASSERT_TRUE(PathUtils::getTemporaryFile(file));
    EXPECT_NE(first, second);
    EXPECT_EQ(fs::path(first).parent_path(), userData / "temporary");
    EXPECT_EQ(fs::path(system).parent_path(), home.path() / "tmp");
    EXPECT_EQ(fs::path(file).parent_path(), home.path() / "tmp");
    EXPECT_EQ(fs::path(file).extension(), ".tmp");
    EXPECT_FALSE(fs::exists(file));
    for (const std::string& folder : {first, system})
        EXPECT_EQ(rights(folder), 0700u);

    writeFile(fs::path(first) / "deep/file");
    EXPECT_TRUE(PathUtils::deleteCorvexTemporaryFolder());
    EXPECT_FALSE(fs::exists(userData / "temporary"));
}

TEST(TesselFrameworkUtil, FindsFrameworkAndProgramAboveTheirFiles) {
    struct Case {
        const char *library, *program;
        const wchar_t *framework, *current;
        const char* name;
    };
    const Case cases[] = {
        {"/a/B/Contents/Frameworks/Tesselkit.framework/lib/Tesselkit.so", "/a/B/Contents/MacOS/Corvex Atrium",
         L"/a/B/Contents/Frameworks/Tesselkit.framework", L"/a/B/Contents", "Corvex Atrium"},
        {"/s/TesselkitSDKLite.framework/Tesselkit.so", "/usr/bin/phone", L"/s/TesselkitSDKLite.framework",
         L"/s/TesselkitSDKLite.framework", "phone"},
        {"/usr/bin/tool", "/usr/bin/tool", L"", L"/usr/bin", "tool"},
    };
    for (const Case& c : cases) {
        const Corvex::TesselFrameworkUtil locations(c.library, c.program);
        EXPECT_EQ(locations.getTesselFrameworkPath(), c.framework);
        EXPECT_EQ(locations.getCurrentPath(), c.current);
        EXPECT_EQ(locations.programName(), c.name);
    }
    // This test lies in no bundle; it must not read what happens to be in the current folder.
    EXPECT_EQ(PathUtils::getDefaultConfigFilePath(), L"/Resources/Tessel.config");
}

TEST(PathUtils, NamesPstoreMaps) {
    // clang-format off
    const std::tuple<uint32_t, uint32_t, const char*> cases[] = {
        {0x1234,  12,     "psmap_1234_0012.xml"},
        {0xab,    7,      "psmap_00ab_0007.xml"},
        {0x12345, 123456, "psmap_12345_123456.xml"},
    };
    // clang-format on
    for (const auto& [first, second, expected] : cases) {
        std::string name;
        EXPECT_EQ(PathUtils::getPstoreFilename(first, second, name), 0);
        EXPECT_EQ(name, expected);
    }
}

TEST(PathUtils, ReadsTheIdsOfADevicePath) {
    // clang-format off
    const std::tuple<const wchar_t*, bool, uint16_t, uint16_t> cases[] = {
        {L"HID_Device:vid_047f_pid_c01e_lid_1a2b_pu_00_pup_00", true,  0x047F, 0xC01E},
        {L"VID_047F_PID_C01E",                                  false, 0,      0},
        {L"vid_12345_pid_1",                                    true,  0x2345, 1},
        {L"vid_1_pid_vid_2_pid_3",                              true,  2,      3},
        {L"vid_047f_pid_",                                      false, 0,      0},
        {L"",                                                   false, 0,      0},
    };
    // clang-format on
    for (const auto& [path, found, vid, pid] : cases) {
        uint16_t foundVid = 9, foundPid = 9;
        EXPECT_EQ(Corvex::get_vid_pid_from_device_path(path, foundVid, foundPid), found) << narrow(path);
        EXPECT_EQ(foundVid, vid) << narrow(path);
        EXPECT_EQ(foundPid, pid) << narrow(path);
    }
}

TEST(PathUtils, TakesPathsApart) {
    // clang-format off
    const std::pair<const char*, const char*> names[] = {
        {"/a/b.txt", "b.txt"},
        {"b.txt",    "b.txt"},
        {"/a/b/",    "."},
        {"/",        "/"},
        {"",         ""},
    };
    // clang-format on
    for (const auto& [path, name] : names)
        EXPECT_EQ(PathUtils::getPathFilename(path), name) << path;

    char buffer[1024];
    EXPECT_EQ(PathUtils::getPathFilename(buffer, "/a/" + std::string(1500, 'x')), 0);
    EXPECT_EQ(buffer, std::string(1023, 'x'));

    EXPECT_TRUE(PathUtils::isNetworkSharePath("\\\\server\\share"));
    EXPECT_TRUE(PathUtils::isNetworkSharePath("smb://server/share"));
    EXPECT_FALSE(PathUtils::isNetworkSharePath("/Volumes/share"));
    EXPECT_EQ(PathUtils::getShortPath("/a b/ü%#.zip"), "/a%20b/%C3%BC%25%23.zip");

    const TemporaryHome home;
    writeFile(home.path() / "five", "12345");
    EXPECT_EQ(PathUtils::getFileSize(home.path() / "five"), 5u);
    EXPECT_EQ(PathUtils::getFileSize(home.path()), 0u);
    EXPECT_EQ(PathUtils::getFileSize(home.path() / "missing"), 0u);
}

/// In mounts of its own, where it can lay out /tmp and the list of users.
TEST(PathUtils, TrustsNoSharedFolderAndNoOtherUsersUpdates) {
    if (!enterOwnNamespace(CLONE_NEWNS) || !mountOwnTmp()) GTEST_SKIP() << "needs the right to mount";
    const TemporaryHome home;

    unsetenv("TMPDIR");
    const fs::path shared = "/tmp/Corvex-" + std::to_string(geteuid());
    fs::create_directory_symlink(home.path(), shared);
    std::string path;
    ASSERT_TRUE(PathUtils::getTemporaryPath(path));
    EXPECT_EQ(fs::path(path).parent_path(),
              home.path() / "Library/Application Support/Corvex/Utility.Tests/temporary");
    fs::remove(shared);
    ASSERT_TRUE(PathUtils::getTemporaryPath(path));
    EXPECT_EQ(fs::path(path).parent_path(), shared);
    EXPECT_EQ(rights(shared), 0700u);

    std::ofstream("/tmp/passwd") << "bob:x:1002:1002::/tmp/bob:/bin/sh\n";
    ASSERT_EQ(mount("/tmp/passwd", "/etc/passwd", nullptr, MS_BIND, nullptr), 0);
    writeFile("/tmp/bob/Library/Application Support/Corvex/Corvex Atrium/Corvex/ScheduledUpdates.json");
    const fs::path own = home.path() / "Library/Application Support/Corvex/Utility.Tests/Corvex";
    EXPECT_EQ(PathUtils::getScheduledUpdatesJsonFilePath(), own / "ScheduledUpdates.json");
    EXPECT_EQ(PathUtils::getUpdatesStatusJsonFilePath(), own / "UpdatesStatus.json");
    EXPECT_EQ(PathUtils::getReconnectRequiredFilePath(), own / "ReconnectRequired");
}

} // namespace
