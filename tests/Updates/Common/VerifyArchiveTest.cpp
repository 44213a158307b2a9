#include "Updates/Common/VerifyArchive.h"

#include "tests/Support/FirmwareUpdates.h"

#include <gmock/gmock.h>

#include <cstdlib>
#include <filesystem>

namespace {

TEST(VerifyArchive, TakesWhatSha512sumWrites) {
    const TemporaryHome home;
    std::filesystem::current_path(home.path());
    ASSERT_EQ(std::system("mkdir fw && echo {} >rules.json && seq 99999 >'fw/A 1.bin' && "
                          "(sha512sum ./rules.json; sha512sum -b fw/*) >signature.sha512 && "
                          "zip -qr a.zip fw rules.json signature.sha512"),
              0);
    Corvex::ArchiveDigests digests;
    EXPECT_TRUE(Corvex::VerifyArchive("a.zip", {"fw/a 1.BIN"}, &digests));
    EXPECT_THAT(digests, testing::ElementsAre(testing::Pair("fw/A 1.bin", testing::SizeIs(128)),
                                              testing::Key("rules.json")));
    EXPECT_FALSE(Corvex::VerifyArchive("a.zip", {"other.bin"}));
    EXPECT_FALSE(Corvex::VerifyArchive("rules.json"));
}

TEST(VerifyArchive, RefusesEveryKindOfDamage) {
    const TemporaryHome home;
    using Files = std::map<std::string, std::string>;
    const UpdateArchive sound =
        UpdateArchive{Files{{"a.bin", "a"}, {"b.bin", "b"}, {"rules.json", "{}"}}}.withCheckFile();
    ASSERT_TRUE(Corvex::VerifyArchive(sound.write(), {"a.bin"}));

    static constexpr size_t kLine = 128 + sizeof "  a.bin";
    // clang-format off
    const std::pair<const char*, void (*)(Files&)> damages[] = {
        {"no check file",           [](Files& files) { files.erase("signature.sha512"); }},
        {"a changed byte",          [](Files& files) { files["a.bin"] = "A"; }},
        {"in a file nobody names",  [](Files& files) { files["b.bin"] = "B"; }},
        {"a listed file is gone",   [](Files& files) { files.erase("b.bin"); }},
        {"a named file not listed", [](Files& files) { files["signature.sha512"].erase(0, kLine); }},
        {"the rules not listed",    [](Files& files) { files["signature.sha512"].erase(2 * kLine); }},
        {"an unlisted namesake",    [](Files& files) { files["A.BIN"] = "other"; }},
        {"a line of nonsense",      [](Files& files) { files["signature.sha512"] += "nonsense\n"; }},
    };
    // clang-format on
    for (const auto& [name, damage] : damages) {
        UpdateArchive archive = sound;
        damage(archive.files);
        EXPECT_FALSE(Corvex::VerifyArchive(archive.write(), {"a.bin"})) << name;
    }
}

} // namespace
