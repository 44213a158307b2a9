#include "Portico/Clock.h"
#include "Protocols/CxAudioHidLib/CxAudioHidDevFactory.h"
#include "Protocols/CxAudioHidLib/Flash/FlashFacets.h"
#include "Protocols/CxAudioHidLib/Flash/UpgradePlan.h"
#include "tests/Support/TemporaryHome.h"
#include "tests/Support/Usb/SimulatedFlashChip.h"
#include "tests/Support/Usb/SimulatedPatchChip.h"

#include <gmock/gmock.h>

#include <cstring>
#include <fstream>
#include <memory>
#include <string>
#include <vector>

namespace {

using namespace CxAudio;
using testing::ElementsAre;
using testing::IsEmpty;
using Chip = SimulatedFlashChip;
using Bytes = Chip::Bytes;
using Words = std::vector<uint32_t>;

constexpr size_t kBlock = FlashImage::kBlock;
constexpr uint32_t kWriteAndVerify = PatchOption::kWrite | PatchOption::kVerify;
constexpr uint16_t kOpen = 0x00C, kWrite = 0x00E, kErase = 0x00F;

FlashImage sample(uint8_t seed = 1) {
    return FlashImage::sample(seed);
}

/// Its header 1 spans both partitions, like header 0.
FlashImage withEqualHeaders(uint8_t seed) {
    return sample(seed).put(kBlock + 0x2C, 2, 2);
}

class FlashChipTest : public testing::Test {
protected:
    ~FlashChipTest() override { CxAudioHidDevDisconnect(); }

    /// Leaves the object with the library's own reference.
    void connect() {
        device = CxAudioHidDevConnectByConnection(chip->connectDirectly(), nullptr);
        ASSERT_TRUE(device);
        device->Release();
        device->SetPatchCallbackRoutine(&progress, [](void* list, uint32_t bytes, const _MEMOP_FEEDBACK*) {
            static_cast<Words*>(list)->push_back(bytes);
            return 0;
        });
        progress.clear();
        chip->commands.clear();
    }

    std::string file(const std::string& name, const std::string& content) const {
        const auto path = home.path() / ".hidden" / name;
        create_directories(path.parent_path());
        std::ofstream(path) << content;
        return path;
    }

    /// Every update has a connection of its own.
    Status update(const FlashImage& image, uint32_t options = kWriteAndVerify) {
        connect();
        return device->EepromPatch(options, file("a.hid.SFS", image.text()).c_str(), &feedback);
    }

    sfs_upgrade_info_s planFor(const FlashImage& image) {
        connect();
        sfs_info_s summary;
        sfs_flash_info_s flash;
        sfs_upgrade_info_s plan{};
        EXPECT_EQ(HandleImageFile(file("plan.sfs", image.text()).c_str(), &summary), Status::Ok);
        EXPECT_EQ(queryFacet<ICxAudioHidDevSpimem>(*device)->SpimemInfo(&flash), Status::Ok);
        EXPECT_EQ(GenerateUpgradeInfo(kWriteAndVerify, &summary, &flash, &plan), Status::Ok);
        return plan;
    }

    std::string letters(std::initializer_list<size_t> blocks = {0, 1}) const {
        std::string text;
        for (const size_t block : blocks)
            text += chip->flash.letter(block);
        return text;
    }

    std::string text(Status (ICxAudioHidDev::*read)(char*, uint32_t)) const {
        char buffer[64] = {};
        EXPECT_EQ((device->*read)(buffer, sizeof buffer), Status::Ok);
        return buffer;
    }

    bool isLeftSafe() const { return chip->isProtected && chip->bufferSize == 0; }

    const TemporaryHome home;
    const Platform::FasterClock clock{100};
    std::shared_ptr<Chip> chip = std::make_shared<Chip>();
    ICxAudioHidDev* device = nullptr;
    Words progress;
    _MEMOP_FEEDBACK feedback;
};

TEST_F(FlashChipTest, TellsWhatItIsAndResets) {
    chip->replyDelay = 11;
    connect();
    EXPECT_EQ(text(&ICxAudioHidDev::DeviceGetFirmwareVersionString), "5.1.2.3");
    EXPECT_EQ(text(&ICxAudioHidDev::DeviceGetRomVersionString), "2.0.0.0");
    EXPECT_EQ(text(&ICxAudioHidDev::DeviceGetPatchVersionString), "00-00-00");
    EXPECT_EQ(text(&ICxAudioHidDev::DeviceGetChipCodeString), "CX208xx");
    chip->version[0] = 2;
    EXPECT_EQ(text(&ICxAudioHidDev::DeviceGetChipVersionString), "B0");
    uint32_t code = 0;
    EXPECT_EQ(device->DeviceGetChipCode(&code), Status::Ok);
    EXPECT_EQ(code, 20823u);
    EXPECT_EQ(device->EepromGetSize(), 0x400000u);
    EXPECT_EQ(device->DeviceReset(), Status::Ok);
    EXPECT_EQ(chip->commands.back().id, 0x0AF);

    chip->flashId = 0x123456;
    chip->flash.put(6, 300, 2);
    connect();
    EXPECT_EQ(device->EepromGetSize(), 300 * kBlock);

    // clang-format off
    chip->forcedCounts = {
        {kOpen, -1},
        {0x106, -1},
        {0x1AF, -1},
    };
    // clang-format on
    connect();
    EXPECT_FALSE(queryFacet<ICxAudioHidDevSpimem>(*device));
    EXPECT_TRUE(queryFacet<ICxAudioHidDevI2C>(*device));
    EXPECT_EQ(device->DeviceReset(), Status::NotImplemented);
}

TEST_F(FlashChipTest, TakesNoBadReplyForAnAnswer) {
    connect();
    _HID_DEV_VERSION version;
    uint8_t bytes[8];
    chip->forcedCounts[0x103] = 3;
    EXPECT_EQ(device->DeviceGetFirmwareVersion(&version), Status::DeviceReadError);
    for (const int16_t words : {0, 3, 14}) {
        chip->forcedCounts = {{0x10D, words}};
        EXPECT_EQ(device->EepromRead(0, 8, bytes, 8, nullptr), Status::DeviceReadError) << words;
    }
    chip->longestInput = 61;
    EXPECT_EQ(device->DeviceGetFirmwareVersion(&version), Status::DeviceReadError);
    chip->longestInput = 62;
    chip->replyDelay = 1000;
    EXPECT_EQ(device->DeviceGetFirmwareVersion(&version), Status::DeviceReadError);
    chip->replyDelay = 999;
    EXPECT_EQ(device->DeviceGetFirmwareVersion(&version), Status::Ok);

    chip->replyDelay = 0;
    CxAudioHidDevDisconnect();
    EXPECT_EQ(chip->bufferSize, 0u);
}

TEST_F(FlashChipTest, NegotiatesItsBufferAndChecksAnEraseThatIsSaidToHaveFailed) {
    connect();
    const auto flash = queryFacet<ICxAudioHidDevSpimem>(*device);
    chip->largestBuffer = 0;
    for (auto [size, step] : {std::pair{3u, 0u}, {10u, 4u}}) {
        EXPECT_EQ(flash->SpimemOpen(&size, step), Status::CommandFailed);
        EXPECT_EQ(size, 0u);
    }
    EXPECT_THAT(chip->wordsOf(kOpen, 2), ElementsAre(3, 2, 1, 10, 6, 2));

    chip->largestBuffer = 2048;
    chip->forcedCounts[kErase] = -62;
    ASSERT_EQ(flash->SpimemProtect(true), Status::Ok);
    EXPECT_EQ(flash->SpimemEraseBlock(3), Status::CommandFailed);
    ASSERT_EQ(flash->SpimemProtect(false), Status::Ok);
    EXPECT_EQ(flash->SpimemEraseBlock(3), Status::Ok);
}

TEST_F(FlashChipTest, WritesThePartitionsInTurn) {
    const sfs_upgrade_info_s plan = planFor(sample());
    EXPECT_EQ(plan.type, 9u);
    EXPECT_THAT(plan.action, ElementsAre(0x410, 0x210, 0x110, 0x310, 0x400, 0, 0, 0));
    EXPECT_EQ(plan.totalBlocks, 8);

    ASSERT_EQ(update(sample()), Status::Ok);
    EXPECT_EQ(progress.back(), 8 * kBlock);
    EXPECT_THAT(chip->wordsOf(kOpen, 2), ElementsAre(64, 0, 64, 0, 4096, 3072, 2048, 0));
    EXPECT_EQ(letters(), "@E");
    EXPECT_EQ(chip->flash.blocks(512, 3), sample().blocks(2, 3));
    EXPECT_EQ(chip->flash.blocks(2, 4), sample(0).blocks(2, 4));
    EXPECT_TRUE(isLeftSafe());

    const FlashImage reno = sample(2).put(0x1C, FlashImage::kPartitioned, 4).put(0x20, 0, 4);
    ASSERT_EQ(update(reno), Status::Ok);
    EXPECT_EQ(letters(), "EA");
    EXPECT_EQ(chip->runningFirmware(), FlashImage::firmware(2));
}

TEST_F(FlashChipTest, TakesTheSecondPartitionsPlaceFromAFullImage) {
    FlashImage full = sample().erase(5).record(512, 'M', 1).record(513, 'K', 509).record(1023, 'O', 1);
    ASSERT_EQ(update(full.record(1022, 'F', 1, 9)), Status::Ok);
    EXPECT_EQ(chip->runningFirmware(), FlashImage::firmware(1));
    EXPECT_EQ(letters({0, 1, 1022}), "@E-");
}

TEST_F(FlashChipTest, RewritesBothPartitionsWhenTheirSizeChanges) {
    const FlashImage smaller =
        sample().put(0x2E, 801, 2).put(kBlock + 0x2C, 402, 2).put(kBlock + 0x2E, 801, 2);
    const sfs_upgrade_info_s plan = planFor(smaller);
    EXPECT_EQ(plan.type, 10u);
    EXPECT_THAT(plan.action, ElementsAre(0x410, 0x210, 0x110, 0x310, 0x400, 0x200, 0x100, 0x300));
    ASSERT_EQ(update(smaller), Status::Ok);
    EXPECT_EQ(progress.back(), plan.totalBlocks * kBlock);
    EXPECT_EQ(chip->flash.blocks(0, 5), smaller.blocks(0, 5));
    EXPECT_EQ(letters({402, 403, 404, 802}), "MFKO");

    chip = std::make_shared<Chip>();
    ASSERT_EQ(update(withEqualHeaders(1)), Status::Ok);
    EXPECT_EQ(planFor(withEqualHeaders(2)).type, 10u);
}

/// No chip describes its flash so, but a caller of the planner may.
TEST_F(FlashChipTest, AFlashWithOnePartitionIsPlannedInPlace) {
    connect();
    sfs_flash_info_s flash;
    ASSERT_EQ(queryFacet<ICxAudioHidDevSpimem>(*device)->SpimemInfo(&flash), Status::Ok);
    flash.base.n_partitions = 1;
    // clang-format off
    const struct { uint32_t type; FlashImage image; uint16_t end; } rows[] = {
        {2, FlashImage::sample(1, FlashImage::kUnpartitioned).record(4, 'K', 1), 2050},
        {5, sample().erase(1).put(0x2E, 511, 2),                                 512},
        {8, sample(),                                                            1022},
    };
    // clang-format on
    for (const auto& [type, image, end] : rows) {
        SCOPED_TRACE(type);
        sfs_info_s summary;
        sfs_upgrade_info_s plan{};
        ASSERT_EQ(HandleImageFile(file("plan.sfs", image.text()).c_str(), &summary), Status::Ok);
        ASSERT_EQ(GenerateUpgradeInfo(kWriteAndVerify, &summary, &flash, &plan), Status::Ok);
        EXPECT_EQ(plan.type, type);
        EXPECT_THAT(plan.action, ElementsAre(0x400, 0x200, 0x100, 0x300, 0, 0, 0, 0));
        EXPECT_EQ(plan.totalBlocks, 12);
        EXPECT_EQ(plan.copies[1].destination[0].start, end);
    }
}

TEST_F(FlashChipTest, RefusesABadImageBeforeItWritesAnything) {
    const auto sized = [](size_t size) {
        FlashImage image = sample();
        image.bytes.resize(size);
        return image;
    };
    // clang-format off
    const struct { const char* name; FlashImage image; uint32_t status; } rows[] = {
        {"empty",                  sized(0),                                                  31},
        {"4,097 bytes",            sized(4097),                                               31},
        {"one block",              sized(4096),                                               27},
        {"beyond the flash",       sample().put(0x2E, 1023, 2),                               31},
        {"no header 0",            sample().erase(0),                                         49},
        {"too old",                FlashImage::sample(1, 0x000100FF),                         49},
        {"a region of size 0",     sample().record(3, 'F', 0),                                49},
        {"a freed region",         sample().record(3, '@', 1),                                49},
        {"one partition",          sample().erase(1),                                         50},
        {"no encapsulation",       sample().erase(2),                                         50},
        {"no padding",             sample().erase(4),                                         50},
        {"padding first",          sample().record(2, 'H', 1).record(3, 'K', 1).record(4, 'M', 1), 50},
        {"partitions overlap",     sample().put(0x2E, 5, 2),                                  50},
        {"new size, no end",       sample().put(0x2E, 801, 2).erase(5),                       50},
        {"new size, stored files", sample().put(0x2E, 801, 2).record(6, 'F', 1),              50},
    };
    // clang-format on
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        EXPECT_EQ(numberOf(update(row.image)), row.status);
        EXPECT_THAT(chip->wordsOf(kErase, 1), IsEmpty());
        EXPECT_THAT(chip->wordsOf(kWrite, 1), IsEmpty());
        EXPECT_TRUE(isLeftSafe());
    }
}

TEST_F(FlashChipTest, RefusesFilesThatWouldReachIntoTheRunningPartition) {
    ASSERT_EQ(update(sample()), Status::Ok);
    const FlashImage oversized = sample(2).erase(4).erase(5).record(512, 'K', 1);
    EXPECT_EQ(update(oversized), Status::InvalidUpgradeType);
    FlashImage shifted = sample(2).put(0x2C, 4, 2).put(0x2E, 1023, 2).erase(2).erase(3);
    shifted.record(4, 'M', 1).record(5, 'F', 507, 7).record(512, 'K', 1);
    EXPECT_EQ(update(shifted), Status::InvalidUpgradeType);
    EXPECT_EQ(chip->runningFirmware(), FlashImage::firmware(1));
}

TEST_F(FlashChipTest, ABlockThatDiffersFailsAWriteAndIsCountedInACheck) {
    chip->badCell = 513 * kBlock + 100;
    EXPECT_EQ(update(sample()), Status::PatchVerificationFailed);
    EXPECT_EQ(letters(), "E@");
    EXPECT_TRUE(isLeftSafe());

    EXPECT_EQ(update(sample(0).put(3 * kBlock + 100, 0, 2), PatchOption::kVerify), Status::Ok);
    EXPECT_EQ(feedback.BytesFailed, 1u);
    EXPECT_EQ(feedback.Verified, 1u);
    EXPECT_THAT(chip->wordsOf(kErase, 1), IsEmpty());
}

TEST_F(FlashChipTest, ANewHeaderThatIsDamagedFailsTheWriteAndIsNotStartedFrom) {
    ASSERT_EQ(update(sample(1)), Status::Ok);
    progress.clear();
    // Only the last write of header 0, after all blocks have compared, spoils the place of the firmware.
    chip->afterReport = [&](size_t) {
        if (progress.size() == 8) chip->badCell = 0x2C;
    };
    EXPECT_EQ(update(sample(2)), Status::SpiValidateFailure);
    EXPECT_EQ(chip->runningFirmware(), FlashImage::firmware(1));
    chip->afterReport = {};
    chip->badCell.reset();
    EXPECT_EQ(update(sample(2)), Status::Ok);
    EXPECT_EQ(chip->runningFirmware(), FlashImage::firmware(2));
}

TEST_F(FlashChipTest, StartsWithAWholeFirmwareAtEveryMomentOfAnUpdate) {
    for (const uint8_t seed : {1, 2}) {
        const Bytes before = chip->runningFirmware(), after = FlashImage::firmware(seed);
        size_t broken = 0;
        chip->afterReport = [&](size_t) {
            const Bytes now = chip->runningFirmware();
            broken += now != before && now != after;
        };
        ASSERT_EQ(update(sample(seed)), Status::Ok);
        EXPECT_EQ(broken, 0u);
        EXPECT_EQ(chip->runningFirmware(), after);
    }
}

TEST_F(FlashChipTest, FinishesAnUpdateThatWasCutAnywhere) {
    const std::string path = file("cut.sfs", sample().text());
    for (size_t cut = 1, failures = 0;; cut += 89, ++failures) {
        SCOPED_TRACE(cut);
        chip = std::make_shared<Chip>();
        connect();
        const size_t last = chip->reportCount + cut;
        chip->onReport = [=](size_t number, bool) {
            return number < last ? Chip::Reply::Done : Chip::Reply::Stall;
        };
        const bool isDone = device->EepromPatch(kWriteAndVerify, path.c_str(), nullptr) == Status::Ok;
        chip->onReport = {};
        ASSERT_EQ(isDone ? Status::Ok : update(sample()), Status::Ok);
        ASSERT_EQ(chip->runningFirmware(), FlashImage::firmware(1));
        if (isDone) {
            EXPECT_GT(failures, 20u);
            return;
        }
    }
}

TEST_F(FlashChipTest, AFlashWithoutPartitionsTakesOneWholeUpdate) {
    const FlashImage image = FlashImage::sample(1, FlashImage::kUnpartitioned).record(4, 'K', 1);
    chip = std::make_shared<Chip>(FlashImage::kUnpartitioned);
    EXPECT_THAT(planFor(image).action, ElementsAre(0x400, 0x220, 0x120, 0x300, 0, 0, 0, 0));
    EXPECT_EQ(update(FlashImage(image).erase(5)), Status::InvalidUpgradeType);
    ASSERT_EQ(update(image), Status::Ok);
    EXPECT_EQ(progress.back(), 12 * kBlock);
    EXPECT_EQ(chip->runningFirmware(), FlashImage::firmware(1));
    EXPECT_EQ(update(image), Status::SpiInvalidateFailure);

    chip = std::make_shared<Chip>(FlashImage::kUnpartitioned);
    chip->onReport = [](size_t number, bool) {
        return number < 800 ? Chip::Reply::Done : Chip::Reply::Stall;
    };
    EXPECT_NE(update(image), Status::Ok);
    chip->onReport = {};
    EXPECT_EQ(update(image), Status::CorruptedFileSystem);
}

TEST_F(FlashChipTest, HandsAHidFileToTheFirmware) {
    // clang-format off
    const struct {
        size_t size, sent;
        Words progress;
        Status status;
    } rows[] = {
        {20,  0,   {},        Status::FileReadError},
        {136, 104, {52, 104}, Status::Ok},
        {82,  48,  {50},      Status::Ok},
    };
    // clang-format on
    const Bytes bytes = FlashImage::firmware(1);
    for (const auto& row : rows) {
        connect();
        const std::string path = file("a.hid", {bytes.begin(), bytes.begin() + row.size});
        EXPECT_EQ(device->EepromPatch(kWriteAndVerify, path.c_str(), nullptr), row.status);
        EXPECT_THAT(chip->wordsOf(0x0C8, 4), ElementsAre(0x14131211));
        EXPECT_EQ(progress, row.progress);
        EXPECT_EQ(chip->receivedFirmware, Bytes(&bytes[32], &bytes[32 + row.sent]));
    }
}

TEST_F(FlashChipTest, WritesASerialNumberAndReadsItBack) {
    const Bytes bytes = FlashImage::firmware(1);
    for (const uint32_t length : {1, 42, 43, 60, 74}) {
        connect();
        ASSERT_EQ(device->EepromWriteSerialNumber(bytes.data(), length, nullptr), Status::Ok);
        EXPECT_EQ(chip->wordsOf(0x03A, 1), length > 42 ? (Words{0, 8}) : Words{0});
        Bytes read(length);
        EXPECT_EQ(device->EepromReadSerialNumber(read.data(), length), Status::Ok);
        EXPECT_EQ(read, Bytes(&bytes[0], &bytes[length]));
    }
    connect();
    EXPECT_EQ(device->EepromWriteSerialNumber(bytes.data(), 75, nullptr), Status::SerialTooLong);
    EXPECT_TRUE(chip->commands.empty());
}

TEST_F(FlashChipTest, FindsAndPatchesTheSecondChip) {
    const std::string path = file("second.ptc", SimulatedPatchChip::samplePatch(1));
    connect();
    EXPECT_EQ(device->Cx2070xEepromPatch(kWriteAndVerify, path.c_str(), &feedback), Status::DeviceNotFound);

    Bytes& eeprom = chip->second.emplace().eeprom;
    std::memcpy(&eeprom[32], "\x00\x04", 2);
    std::memcpy(&eeprom[0x400], "abc", 4);
    std::memcpy(&eeprom[0x54 + 46], "Desk set 1.0", 13);
    EXPECT_EQ(device->Cx2070xEepromPatch(kWriteAndVerify, path.c_str(), &feedback), Status::Ok);
    EXPECT_EQ(Bytes(&eeprom[0x200], &eeprom[0x228]), SimulatedPatchChip::sampleBytes(1));
    EXPECT_FALSE(progress.empty());
    EXPECT_EQ(text(&ICxAudioHidDev::DeviceGetFirmwareVersionString), "5.2.0.0");
    EXPECT_EQ(text(&ICxAudioHidDev::DeviceGetDescriptionString), "abc.ptc");
    EXPECT_EQ(text(&ICxAudioHidDev::DeviceGetProductString), "Desk set");
}

TEST_F(FlashChipTest, FindsFilesAndRoomForNewOnes) {
    constexpr uint32_t kArea = ICxAudioHidDevSfs::kFileArea;
    chip->flash.record(4, '@', 5).record(9, '@', 3).record(12, 'K', 10).record(1021, 'O', 1);
    connect();
    const auto files = queryFacet<ICxAudioHidDevSfs>(*device);
    uint32_t handle = 9, written = 9;
    EXPECT_EQ(files->SfsFileOpen(kArea, 8, &handle), Status::FileNotFound);
    EXPECT_EQ(files->SfsFileOpen(3, 7, &handle), Status::InvalidFileLocation);
    ASSERT_EQ(files->SfsFileOpen(kArea, 7, &handle), Status::Ok);
    EXPECT_EQ(files->SfsFileOpen(kArea, 7, &handle), Status::FileAlreadyOpen);
    EXPECT_EQ(files->SfsFileWrite(handle, "word", 4, &written), Status::BeyondFile);
    EXPECT_EQ(files->SfsFileClose(handle), Status::Ok);
    EXPECT_EQ(files->SfsFileClose(handle), Status::InvalidFileIndex);

    EXPECT_EQ(files->SfsFileCreate(kArea, 20, 3, &handle), Status::Ok);
    EXPECT_EQ(letters({4, 9, 12}), "@NK");
    EXPECT_EQ(files->SfsFileCreate(kArea, 21, 10, &handle), Status::FileSystemFull);
    EXPECT_EQ(files->SfsFileCreate(kArea, 21, 6, &handle), Status::Ok);
    EXPECT_EQ(letters({4, 12, 18}), "@NK");
    EXPECT_EQ(chip->flash.number(18 * kBlock + 4, 2), 4u);
    EXPECT_EQ(files->SfsFileCreate(ICxAudioHidDevSfs::kStorageArea, 22, 3, &handle), Status::FileSystemFull);
    EXPECT_EQ(files->SfsFileCreate(ICxAudioHidDevSfs::kStorageArea, 22, 2, &handle), Status::Ok);
    EXPECT_EQ(letters({1021, 1023}), "NO");
    EXPECT_TRUE(chip->isProtected);

    chip->flash.record(4, '@', 0);
    EXPECT_EQ(files->SfsFileOpen(kArea, 8, &handle), Status::CorruptedFileSystem);
}

} // namespace
