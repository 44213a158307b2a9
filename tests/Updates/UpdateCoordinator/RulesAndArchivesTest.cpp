#include "Updates/UpdateCoordinator/UpdateCoordinatorUtils.h"

#include "Api/Updates/uiDFURulesFile.h"
#include "Updates/UpdateCoordinator/CommonJobExecution.h"
#include "Updates/UpdateCoordinator/JobFactory.h"
#include "Utility/Files/ArchiveUtils.h"
#include "Utility/Installation/PathUtils.h"
#include "tests/Support/FirmwareUpdates.h"

#include <gmock/gmock.h>

#include <array>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <map>
#include <string>
#include <sys/resource.h>
#include <vector>

namespace {

namespace fs = std::filesystem;
using namespace UpdateCoordinatorUtils;
using testing::ElementsAre;
using testing::Pair;
using Files = std::map<std::string, std::string>;

TEST(Rules, ValuesAreConvertedAndNeverRefused) {
    Rules::RulesFile<Rules::FWComponent> rules;
    ASSERT_TRUE(rules.Parse(R"({"version": true, "setId": 5, "type": "Firmware", "components": [
        {"order": 2.9, "fileType": "dfu", "fileName": "a", "files": [{"name": "b"}], "maxDuration": true},
        {"order": "1", "files": [{"type": "t", "name": "c"}, {"name": "d"}], "loadLibs": [{"name": "x"}],
         "maxDuration": 4294967296, "type": "usb", "headsetId": "7"},
        null]})"));
    EXPECT_THAT((std::array{rules.version, rules.setId, rules.type}), ElementsAre("true", "", "Firmware"));
    EXPECT_THAT(rules.fileNames(), ElementsAre("a", "c", "d"));
    ASSERT_EQ(rules.components.size(), 3u);
    const auto &first = rules.components[0], &second = rules.components[1];
    EXPECT_THAT((std::array{first.order, first.maxDuration, second.order, second.maxDuration}),
                ElementsAre(2, 1, 0, 0));
    EXPECT_THAT(second.loadLibs, ElementsAre(Pair("dll", "x")));
    EXPECT_EQ(second.type + second.headsetId, "usb7");

    Rules::RulesFile<Rules::PluginComponent> plugins;
    ASSERT_TRUE(plugins.Parse(R"({"components": [{"plugins": [{"id": 3, "pluginType": "softphone"}]}]})"));
    EXPECT_EQ(plugins.components.at(0).plugins.at(0).id, 3);
}

TEST(Rules, MalformedTextsFail) {
    for (const char* text :
         {"", "{", "[]", "7", R"({"components": [1]})", R"({"components": [{"files": ["a"]}]})",
          R"({"components": [{"fileName": "a"}]})", R"({"components": [{"fileType": "a"}]})"})
        EXPECT_FALSE(Rules::RulesFile<Rules::Component>().Parse(text)) << text;
    EXPECT_FALSE(Rules::RulesFileBase().Parse(std::string(100000, '[')));
}

TEST(Rules, AFileThatWouldFillTheMemoryIsNotRead) {
    FirmwareUpdates updates;
    UpdateArchive archive = UpdateArchive::of(0xAD03, {{"usb", "image"}});
    const auto readers = [&] {
        const std::string path = archive.write();
        uiDFURulesFile page;
        return std::array{!read_rules_text(path).empty(), uiDecodeRulesFile(path, page),
                          updates.request(0xAD03, path, {}).result != IUpdateRequester::NoRulesFile};
    };
    EXPECT_THAT(readers(), ElementsAre(true, true, true));
    archive.files["rules.json"].append(1 << 20, ' ');
    EXPECT_THAT(readers(), ElementsAre(false, false, false));
}

TEST(Rules, ProductIdsAreHexadecimal) {
    const std::pair<std::string, std::vector<int32_t>> cases[] = {
        {R"(["AF00", "0x00c0", 44800, " 1a2b zz", "-10", "FFFFFFFF", "g"])",
         {44800, 192, 0, 6699, -16, INT32_MAX, 0}},
        {R"("AF00")", {44800}},
        {"[]", {}},
        {"{}", {}},
    };
    for (const auto& [list, ids] : cases) {
        Rules::RulesFile<Rules::DFUComponent> rules;
        ASSERT_TRUE(rules.Parse(R"({"pidList": )" + list + "}"));
        EXPECT_EQ(rules.pidList, ids) << list;
    }
}

TEST(ArchiveCheck, SoftwareNeedsItsCheckFileAndNothingIsLeftBehind) {
    const TemporaryHome home;
    const UpdateArchive archive{
        Files{{"a.dmg", "installer"}, {"rules.json", R"({"type": "SOFTWARE", "components": [
                                          {"order": 2, "fileType": "dmg", "fileName": "A.DMG"}, {"order": 1}]})"}}};
    const auto job = JobFactory::CreateFWUpdateJob("a", {});
    const auto check = [&](const UpdateArchive& checked) {
        return CommonJobExecution<MajorUpdateJobTag>(*job).execute(checked.write(), ValidPrereq(),
                                                                   [](auto&) {});
    };
    EXPECT_EQ(check(archive).result, -1);
    EXPECT_EQ(job->executionInfo.get().failReason, UpdFailReason::BadMetadata);
    const auto sound = check(archive.withCheckFile());
    ASSERT_EQ(sound.result, 0);
    EXPECT_EQ(sound.rules.components.at(0).order, 1);
    EXPECT_TRUE(sound.digests.contains("a.dmg"));
    EXPECT_TRUE(fs::is_empty(Corvex::getAppTemporaryFolderUrl()));
}

TEST(UnzipReplaceTransact, ReplacesAllFilesOrNone) {
    const TemporaryHome home;
    const std::string archive = UpdateArchive{Files{{"a", "new a"}, {"b", "new b"}, {"c", "new c"}}}.write();
    const fs::path folder = home.path() / "destination";
    const auto content = [&] {
        Files files;
        for (const auto& entry : fs::directory_iterator(folder))
            if (entry.is_regular_file())
                files[entry.path().filename()] = Corvex::ArchiveUtils::getFileContents(entry.path());
        return files;
    };
    fs::create_directories(folder / "c/in the way");
    std::ofstream(folder / "a") << "old a";

    EXPECT_EQ(unzip_replace_transact({"a", "b", "a", "absent"}, archive, folder), UNZIP_FAILED);
    EXPECT_EQ(content(), (Files{{"a", "old a"}}));
    EXPECT_EQ(unzip_replace_transact({"a", "b", "c"}, archive, folder), REPLACE_FAILED);
    EXPECT_EQ(content(), (Files{{"a", "old a"}}));
    EXPECT_EQ(unzip_replace_transact({"a", "b"}, archive, folder), REPLACE_SUCCEEDED);
    EXPECT_EQ(content(), (Files{{"a", "new a"}, {"b", "new b"}}));
}

TEST(UnzipReplaceTransact, KeepsTheBackupOfAFileThatItCannotRestore) {
    const TemporaryHome home;
    UpdateArchive content;
    content.files["a"] = "new a";
    content.files["large"] = std::string(200000, 'x');
    const std::string archive = content.write();
    std::ofstream(home.path() / "a") << "old a";

    // The disk fills up at the second file, and takes no byte from then on.
    static rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    const rlimit before = limit;
    std::signal(SIGXFSZ, [](int) {
        limit.rlim_cur = 0;
        setrlimit(RLIMIT_FSIZE, &limit);
    });
    limit.rlim_cur = 100000;
    setrlimit(RLIMIT_FSIZE, &limit);
    const FileServicesResult result = unzip_replace_transact({"a", "large"}, archive, home.path());
    setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, SIG_DFL);

    EXPECT_EQ(result, UNZIP_FAILED);
    EXPECT_EQ(Corvex::ArchiveUtils::getFileContents(home.path() / "a.backup"), "old a");
}

} // namespace
