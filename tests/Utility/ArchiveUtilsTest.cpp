#include "Utility/Files/ArchiveUtils.h"

#include "Platform/ChildProcess.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/TemporaryHome.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <csignal>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <sys/resource.h>
#include <sys/stat.h>
#include <zip.h>
#include <zlib.h>

namespace fs = std::filesystem;
using Corvex::ArchiveUtils;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

namespace {

using Entries = std::vector<std::pair<std::string, std::string>>;

std::string contents(const fs::path& file) {
    std::ostringstream text;
    text << std::ifstream(file, std::ios::binary).rdbuf();
    return text.str();
}

/// Replaces every `from` in the file.
void patch(const fs::path& file, const std::string& from, const std::string& to) {
    std::string bytes = contents(file);
    size_t position = bytes.find(from);
    ASSERT_NE(position, std::string::npos);
    for (; position != std::string::npos; position = bytes.find(from, position + to.size()))
        bytes.replace(position, from.size(), to);
    std::ofstream(file, std::ios::binary) << bytes;
}

std::string littleEndian(uint32_t number) {
    return std::string(reinterpret_cast<const char*>(&number), 4);
}

class ArchiveUtilsTest : public testing::Test {
protected:
    ArchiveUtilsTest() {
        fs::create_directories(out);
        fs::create_directories(home.path() / "outside");
    }

    /// Stored without compression, so that a test can find and damage the data.
    void writeArchive(const Entries& entries, int method = ZIP_CM_STORE) {
        zip_t* const file = zip_open(archive.c_str(), ZIP_CREATE | ZIP_TRUNCATE, nullptr);
        for (const auto& [name, data] : entries) {
            const zip_int64_t index =
                zip_file_add(file, name.c_str(), zip_source_buffer(file, data.data(), data.size(), 0), 0);
            zip_set_file_compression(file, index, method, 0);
        }
        ASSERT_EQ(zip_close(file), 0);
    }

    bool extract(const std::string& name, const std::string& password = "") {
        return ArchiveUtils::getUnzippedFile(name, archive, out, extracted, password);
    }

    TemporaryHome home;
    const std::string archive = home.path() / "a.zip";
    const fs::path out = home.path() / "out";
    std::string extracted;
};

TEST_F(ArchiveUtilsTest, ExtractsByExactNameAndNeverOutsideTheDestination) {
    writeArchive({{"rules.json", "{}"},
                  {"d/", ""},
                  {"d/x.bin", "x"},
                  {"../evil", "e"},
                  {"/tmp/evil-absolute", "e"},
                  {"link/evil", "e"},
                  {"file-link", "e"},
                  {"d/../../evil", "e"}});
    std::vector<std::string> names{"before"};
    ASSERT_TRUE(ArchiveUtils::getFilesInArchive(names, archive));
    EXPECT_THAT(names, ElementsAre("rules.json", "d/x.bin", "../evil", "/tmp/evil-absolute", "link/evil",
                                   "file-link", "d/../../evil"));

    EXPECT_TRUE(extract("rules.json"));
    EXPECT_EQ(extracted, out / "rules.json");
    EXPECT_EQ(contents(extracted), "{}");
    EXPECT_FALSE(extract("Rules.json"));
    EXPECT_FALSE(extract("d/x.bin")) << "folders are not created";
    fs::create_directory(out / "d");
    EXPECT_TRUE(extract("d/x.bin"));

    fs::create_directory_symlink(home.path() / "outside", out / "link");
    fs::create_symlink(home.path() / "outside/file", out / "file-link");
    for (const char* const name : {"../evil", "/tmp/evil-absolute", "link/evil", "file-link", "d/../../evil"})
        EXPECT_FALSE(extract(name)) << name;
    EXPECT_FALSE(fs::exists(home.path() / "evil"));
    EXPECT_FALSE(fs::exists("/tmp/evil-absolute"));
    EXPECT_TRUE(fs::is_empty(home.path() / "outside"));

    std::vector<std::string> files{"before"};
    EXPECT_FALSE(ArchiveUtils::unzipFilesFromArchive(archive, files, out, ""));
    EXPECT_THAT(files, IsEmpty());
}

TEST_F(ArchiveUtilsTest, LeavesNoFileOfADamagedEntry) {
    const std::string data(50000, 'r');
    const auto expectNoFile = [&](const char* fault) {
        EXPECT_FALSE(extract("rules.json")) << fault;
        EXPECT_TRUE(fs::is_empty(out)) << fault;
    };

    writeArchive({{"rules.json", data + "!"}});
    patch(archive, "r!", "s!");
    expectNoFile("flipped byte");

    // Both headers promise more than the data holds.
    writeArchive({{"rules.json", data}}, ZIP_CM_DEFLATE);
    patch(archive, littleEndian(50000), littleEndian(90000));
    expectNoFile("short entry");

    writeArchive({{"rules.json", data}});
    const rlimit unlimited{RLIM_INFINITY, RLIM_INFINITY}, small{20000, RLIM_INFINITY};
    signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    expectNoFile("full disk");
    setrlimit(RLIMIT_FSIZE, &unlimited);
    EXPECT_TRUE(extract("rules.json"));
}

TEST_F(ArchiveUtilsTest, RefusesWhatIsNoArchive) {
    std::ofstream(archive) << "no archive";
    for (const std::string& path : {archive, archive + ".missing"}) {
        std::vector<std::string> names{"before"};
        EXPECT_FALSE(ArchiveUtils::getFilesInArchive(names, path));
        EXPECT_THAT(names, IsEmpty());
        EXPECT_FALSE(ArchiveUtils::getUnzippedFile("x", path, out, extracted, ""));
    }
}

TEST_F(ArchiveUtilsTest, ADamagedDirectoryDoesNotPassForAShorterOne) {
    writeArchive({{"one", "1"}, {"two", "2"}, {"three", "3"}});
    const std::string sound = contents(archive), signature = "PK\1\2";
    const size_t second = sound.find(signature, sound.find(signature) + 1);
    const size_t third = sound.find(signature, second + 1);
    ASSERT_NE(third, std::string::npos);

    for (size_t bit = 0; bit < (third - second) * 8; ++bit) {
        std::string damaged = sound;
        damaged[second + bit / 8] ^= static_cast<char>(1 << bit % 8);
        std::ofstream(archive, std::ios::binary) << damaged;
        std::vector<std::string> names, files;
        const bool isListed = ArchiveUtils::getFilesInArchive(names, archive);
        EXPECT_EQ(names.size(), isListed ? 3u : 0u) << "bit " << bit;
        if (bit / 8 >= signature.size()) continue;
        EXPECT_FALSE(isListed) << "bit " << bit;
        EXPECT_FALSE(ArchiveUtils::unzipFilesFromArchive(archive, files, out, "")) << "bit " << bit;
    }
}

TEST_F(ArchiveUtilsTest, WritesAnArchiveWhateverTheFiles) {
    std::ofstream(out / "same") << "first";
    std::ofstream(home.path() / "same") << "second";
    std::ofstream(out / "empty").close();
    EXPECT_TRUE(ArchiveUtils::zipFiles({out / "same", home.path() / "same", out / "empty"}, archive));
    std::vector<std::string> files;
    ASSERT_TRUE(ArchiveUtils::unzipFilesFromArchive(archive, files, home.path() / "outside", ""));
    ASSERT_EQ(files.size(), 2u);
    EXPECT_EQ(contents(files[0]), "first");
    EXPECT_EQ(contents(files[1]), "");

    EXPECT_TRUE(ArchiveUtils::zipFiles({}, archive));
    EXPECT_EQ(contents(archive), "PK\5\6" + std::string(18, '\0'));
    EXPECT_TRUE(ArchiveUtils::zipFiles({out / "same"}, out / "missing/a.zip"));
}

TEST_F(ArchiveUtilsTest, ReadsProtectedArchivesIntoANewFolder) {
    std::ofstream(home.path() / "one") << "first";
    const std::string packed(30000, '2');
    std::ofstream(home.path() / "two") << packed;
    const auto zip = Platform::ChildProcess::start(
        "zip", {"-q", "-j", "-P", "secret", archive, home.path() / "one", home.path() / "two"});
    ASSERT_TRUE(zip && zip->wait());
    ASSERT_EQ(zip->exitCode(), 0);

    std::vector<std::string> files{"kept"};
    ASSERT_TRUE(ArchiveUtils::unzipFilesFromArchive(archive, files, "", "secret"));
    ASSERT_EQ(files.size(), 3u);
    EXPECT_EQ(files[0], "kept");
    EXPECT_EQ(contents(files[1]), "first");
    EXPECT_EQ(contents(files[2]), packed);
    EXPECT_FALSE(ArchiveUtils::unzipFilesFromArchive(archive, files, out, "wrong"));
    EXPECT_THAT(files, IsEmpty());
    EXPECT_TRUE(fs::is_empty(out));
}

TEST_F(ArchiveUtilsTest, WritesFlatArchivesWithLocalDates) {
    setenv("TZ", "EST5", true);
    tzset();
    const fs::path first = out / "first.log";
    std::string data;
    for (int i = 0; i < 20000; ++i)
        data += std::to_string(i);
    std::ofstream(first) << data;
    tm date{.tm_sec = 8,
            .tm_min = 30,
            .tm_hour = 22,
            .tm_mday = 31,
            .tm_mon = 11,
            .tm_year = 120,
            .tm_isdst = -1};
    const timespec times[2] = {{mktime(&date), 0}, {mktime(&date), 0}};
    utimensat(AT_FDCWD, first.c_str(), times, 0);

    const LogCapture log;
    const std::string missing = home.path() / "missing";
    std::string withBackslashes = first;
    std::ranges::replace(withBackslashes, '/', '\\');
    EXPECT_TRUE(ArchiveUtils::zipFiles({withBackslashes, missing, home.path() / "outside"}, archive));
    EXPECT_EQ(log.count("File does not exist: " + missing), 1);

    std::vector<std::string> names;
    ASSERT_TRUE(ArchiveUtils::getFilesInArchive(names, archive));
    EXPECT_THAT(names, ElementsAre("first.log"));
    const uint32_t dosDate = (2020 - 1980) << 25 | 12 << 21 | 31 << 16 | 22 << 11 | 30 << 5 | 8 / 2;
    EXPECT_NE(contents(archive).find(littleEndian(dosDate)), std::string::npos);
    fs::remove(first);
    ASSERT_TRUE(extract("first.log"));
    EXPECT_EQ(contents(extracted), data);
}

TEST_F(ArchiveUtilsTest, ListsAndReadsFilesWithoutThrowing) {
    std::ofstream(out / "file") << std::string("a\0b\n", 4);
    fs::create_directory(out / "folder");
    fs::create_directory_symlink(out / "folder", out / "folder-link");
    fs::create_symlink("nowhere", out / "dangling");
    EXPECT_THAT(ArchiveUtils::getFilesInDirectory(out), UnorderedElementsAre(out / "file", out / "dangling"));
    EXPECT_EQ(ArchiveUtils::getFileContents(out / "file"), std::string("a\0b\n", 4));

    const LogCapture log;
    EXPECT_THAT(ArchiveUtils::getFilesInDirectory(out / "file"), IsEmpty());
    EXPECT_EQ(log.count("Destion path does not exist or is not a directory: " + (out / "file").string()), 1);
    EXPECT_EQ(ArchiveUtils::getFileContents(out / "none"), "");
    EXPECT_EQ(log.count("Error opening file: " + (out / "none").string()), 1);
    EXPECT_EQ(ArchiveUtils::getFileContents(out), "");
}

TEST(ArchiveUtils, CompressesCompleteStreams) {
    EXPECT_EQ(ArchiveUtils::compress_string_gzip("").size(), 20u);
    EXPECT_EQ(ArchiveUtils::compress_string_deflate("").size(), 8u);

    std::string text;
    for (uint32_t i = 0; text.size() < 300000; ++i)
        text += static_cast<char>(i * i * 2654435761u >> 24);
    for (const auto& [compress, windowBits] : {std::pair(&ArchiveUtils::compress_string_gzip, 31),
                                               std::pair(&ArchiveUtils::compress_string_deflate, 15)}) {
        std::string packed = compress(text);
        std::string unpacked(text.size() + 1, '\0');
        z_stream stream{};
        stream.next_in = reinterpret_cast<Bytef*>(packed.data());
        stream.avail_in = static_cast<uInt>(packed.size());
        stream.next_out = reinterpret_cast<Bytef*>(unpacked.data());
        stream.avail_out = static_cast<uInt>(unpacked.size());
        ASSERT_EQ(inflateInit2(&stream, windowBits), Z_OK);
        EXPECT_EQ(inflate(&stream, Z_FINISH), Z_STREAM_END);
        unpacked.resize(stream.total_out);
        inflateEnd(&stream);
        EXPECT_TRUE(unpacked == text);
    }
}

} // namespace
