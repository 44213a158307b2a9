#include "Firmware/Handlers/Dect/FwuApi.h"
#include "tests/Support/DectImages.h"
#include "tests/Support/TemporaryHome.h"
#include "tools/virtual-headset/WqWire.h"

#include <gmock/gmock.h>

#include <fstream>
#include <random>
#include <tuple>

namespace {

using namespace Dect;
using DectImages::pattern;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;
using VirtualWq::fromHex;

const std::string kOldBase = "EE FF C0 00 00 00 00 00 01 20 01 01 00 00 00 10 00 00 00 00 08 00";
const std::string kCurrentBase = "EE FF C0 00 00 00 00 00 01 24 12 31 23 59 00 10 00 00 00 00 08 00";
const std::string kStreamInfo =
    "85 4F " + VirtualWq::toHex(Bytes(16, DectDevice::kGuidByte)) + " 00 00 00 00";
const std::string kTwoBlocks = DectImages::firmware({{0x1000, pattern(0x100)}, {0x2000, pattern(0x1000)}});

class FwuApiTest : public testing::Test, FwuEvents {
protected:
    /// Switches a new engine on, and confirms that.
    void start(const std::string& image, unsigned reportSize = 0) {
        std::ofstream(home.path() / "image.fwu") << image;
        FwuApi::SetLogPathFile(home.path() / "log", 1);
        engine.emplace(static_cast<FwuEvents*>(this));
        engine->SetReportInfo(5, reportSize);
        engine->SetPath(home.path());
        engine->SetMode(true);
        receive("01 4F 00");
    }

    /// Goes on until transfer 1 is granted, and returns the answer.
    std::vector<std::string> grant() {
        receive("02 4F 01 00 " + kOldBase);
        return receive("05 4F 00 " + kOldBase);
    }

    /// Returns the mails or reports that the engine sends in return.
    std::vector<std::string> receive(const std::string& mail) {
        sent.clear();
        engine->RxMessage(fromHex(mail));
        return sent;
    }

    std::vector<std::string> expire(unsigned id) {
        sent.clear();
        engine->Timeout(id);
        return sent;
    }

    unsigned StartTimer(unsigned milliseconds) override { return duration = milliseconds, ++timer; }
    void StopTimer(unsigned) override {}
    void Status(unsigned, ApiFwuModeIdType, DeviceStatusType status) override { statuses.push_back(status); }
    void Progress(unsigned, ApiFwuModeIdType, DeviceProgressType kind, unsigned percent) override {
        progress.push_back(ProgressToString(kind) + (" " + std::to_string(percent)));
    }
    void TxMessage(ByteView mail) override { sent.push_back(VirtualWq::toHex({mail.begin(), mail.end()})); }
    void TxReport(ByteView report) override { TxMessage(report); }

    const TemporaryHome home;
    std::vector<std::string> sent, progress;
    std::vector<DeviceStatusType> statuses;
    unsigned timer = 0, duration = 0;
    std::optional<FwuApi> engine;
};

TEST(ReportFramingTest, AShortMailMayComeBetweenTheFragmentsOfAnother) {
    ReportFraming framing;
    EXPECT_EQ(framing.RxReport(fromHex("05 20 04 01 02 03")), std::nullopt);
    EXPECT_EQ(framing.RxReport(fromHex("05 20 02 0A 0B 00")), fromHex("0A 0B"));
    EXPECT_EQ(framing.RxReport(fromHex("05 80 04 00 00 00")), fromHex("01 02 03 04"));
    EXPECT_EQ(framing.RxReport(fromHex("05 80 04 00 00 00")), std::nullopt);
}

TEST(DectChecksumTest, KnownValues) {
    EXPECT_EQ(Crc16(Bytes{'a', 'b', 'c'}), 0x3C5F);
    EXPECT_EQ(Crc32x(fromHex("31 32 33 34 35 36 37 38 39")), 0x340BC6D9U);
}

TEST_F(FwuApiTest, OnlyASoundFileWithAnotherDateIsOffered) {
    std::string damaged = kTwoBlocks;
    damaged[3] ^= 1;
    // clang-format off
    const std::tuple<std::string, std::string, DeviceStatusType> cases[] = {
        {kTwoBlocks, kOldBase, DCS_UPDATE_PENDING},
        {kTwoBlocks, kCurrentBase, DCS_UP_TO_DATE},
        {damaged, kOldBase, DCS_NO_FILES_MATCHING},
        {kTwoBlocks.substr(0, 1000), kOldBase, DCS_NO_FILES_MATCHING},
        {DectImages::firmware({}, 77), kOldBase, DCS_NO_FILES_MATCHING},
    };
    // clang-format on
    for (const auto& [image, base, status] : cases) {
        statuses.clear();
        start(image);
        EXPECT_THAT(receive("02 4F 01 02 " + base), IsEmpty()) << "the base comes first";
        EXPECT_THAT(receive("02 4F 01 00 " + base),
                    ElementsAre(status == DCS_UPDATE_PENDING ? "03 4F 00 01" : "03 4F 00 FF"));
        if (status == DCS_NO_FILES_MATCHING) receive("0C 4F 00 01 00");
        EXPECT_THAT(statuses, ElementsAre(status));
    }
}

TEST_F(FwuApiTest, AnAuxiliaryPackageTakesOnlyAFileWithItsName) {
    const auto announce = [&](const std::string& mode, const std::string& name) {
        // The area with this mode, and the package's id and name.
        return receive("02 4F 01 02 " + std::string(kOldBase).replace(24, 2, mode) + " 07 00 03 " + name);
    };
    // clang-format off
    const std::tuple<const char*, const char*, bool> cases[] = {
        {"10", "23 41 42", true},  // without a package the name does not count
        {"21", "23 41 42", false}, // "#AB"
        {"21", "65 2E 66", true},  // "e.f"
        {"31", "65 2E 66", true},
    };
    // clang-format on
    for (const auto& [mode, name, isOffered] : cases) {
        SCOPED_TRACE(mode + std::string(" ") + name);
        start(kTwoBlocks);
        receive("02 4F 01 00 " + kCurrentBase);
        EXPECT_THAT(announce(mode, name), ElementsAre(isOffered ? "03 4F 02 01" : "03 4F 02 FF"));
        EXPECT_THAT(receive("05 4F 02 " + kOldBase),
                    ElementsAre(StartsWith(isOffered ? "06 4F 02 24 12 31" : "06 4F 02 20 01 01")));
    }

    // The base passes the image on to the device, and tells how far that is.
    receive("13 4F 02 01 00 00 00 01 00 00 00 04 00 00 00");
    receive("13 4F 02 01 00 00 00 02 00 00 80 04 00 00 00");
    EXPECT_THAT(progress, ElementsAre("DPS_CVX_FLASH 25", "DPS_CVX_VALIDATE 50"));
}

TEST_F(FwuApiTest, RequestsAreCutToTheBlocks) {
    start(kTwoBlocks);
    EXPECT_THAT(grant(), ElementsAre("06 4F 00 24 12 31 23 59 01 00 00 00 02 00 00 00 "
                                     "00 10 00 00 00 01 00 00 00 20 00 00 00 10 00 00"));
    const auto ask = [&](const char* range) { return receive("07 4F 00 01 00 00 00 " + std::string(range)); };
    EXPECT_THAT(ask("00 18 00 00 02 00 00 00"),
                ElementsAre("08 4F 00 01 00 00 00 00 20 00 00 02 00 00 00 00 07"));
    EXPECT_THAT(ask("FF 10 00 00 00 02 00 00"),
                ElementsAre("08 4F 00 01 00 00 00 FF 10 00 00 01 00 00 00 1C"));
    EXPECT_THAT(ask("00 30 00 00 02 00 00 00"), ElementsAre("08 4F 00 01 00 00 00 00 00 00 00 00 00 00 00"));
    EXPECT_THAT(ask("00 20 00 00 01 10 00 00"), IsEmpty());
    // Three checksums of 128 bytes are asked for, but a gap follows the second.
    EXPECT_THAT(receive("0D 4F 00 01 00 00 00 00 10 00 00 03 80 00 80 00 80 00"),
                ElementsAre(StartsWith("0E 4F 00 01 00 00 00 00 10 00 00 02 80 00")));
    receive("14 4F 00 01 00 00 00 00 20 00 00 FF 00 10");
    EXPECT_THAT(progress, ElementsAre("DPS_WRITING 5", "DPS_VERIFYING 5", "DPS_VERIFYING 100"));
}

TEST_F(FwuApiTest, AMailInReportsHasAtMost255BytesAndWaitsForAcknowledgements) {
    start(kTwoBlocks, 64);
    grant();
    EXPECT_THAT(receive("07 4F 00 01 00 00 00 00 20 00 00 00 10 00 00"),
                ElementsAre(StartsWith("05 20 FF 08 4F 00 01 00 00 00 00 20 00 00 F0 00 00 00")));
    engine->RxAck();
    ASSERT_EQ(sent.size(), 2U);
    EXPECT_THAT(sent.back(), StartsWith("05 80"));

    start(DectImages::firmware(std::vector<DectImages::Block>(30, {0x1000, {1}})), 64);
    EXPECT_THAT(grant(), ElementsAre(StartsWith("05 20 10 06 4F 00 20 01 01 00 00 00 00 00 00 00 00 00 00")));
}

TEST_F(FwuApiTest, ASilentBaseIsDisabledAndEnabledAgainButNotByAStaleTimer) {
    start(kTwoBlocks);
    EXPECT_EQ(duration, 150000U);
    EXPECT_THAT(expire(timer - 1), IsEmpty());
    EXPECT_THAT(expire(timer), ElementsAre("00 4F 00 07"));
    receive("01 4F 00");
    EXPECT_EQ(duration, 1000U);
    EXPECT_THAT(expire(timer), ElementsAre("00 4F 01 07", "80 4F 01"));
    EXPECT_EQ(duration, 10000U);
}

TEST_F(FwuApiTest, ABaseThatReportsItsProgressIsNotDisabled) {
    start(kTwoBlocks);
    grant();
    receive("0D 4F 00 01 00 00 00 00 10 00 00 01 00 01"); // it checks what it has
    receive("0D 4F 00 01 00 00 00 00 20 00 00 01 00 10");
    const unsigned waiting = timer;
    receive("16 4F 00 02 01 00 00 00 00 10 00 00"); // and then erases it
    EXPECT_THAT(expire(waiting), IsEmpty());
    EXPECT_THAT(expire(timer), ElementsAre("00 4F 00 07"));
}

TEST_F(FwuApiTest, ABaseThatIdlesBeforeItHasCheckedItsStreamIsNotUpToDate) {
    std::ofstream(home.path() / "image.fws") << DectImages::stream(pattern(150));
    start(kTwoBlocks);
    receive("81 4F 00 F8 00"); // chunks of 248 bytes
    receive(kStreamInfo);
    EXPECT_THAT(receive("84 4F 00"), ElementsAre(StartsWith("88 4F 00 00 00 00"))) << "the only chunk";
    receive("84 4F 00");
    EXPECT_THAT(statuses, ElementsAre(DCS_UPDATE_PENDING));
    receive("84 4F 04");
    receive("84 4F 00");
    EXPECT_THAT(statuses, ElementsAre(DCS_UPDATE_PENDING, DCS_UPDATE_IN_PROGRESS, DCS_UP_TO_DATE));
}

TEST_F(FwuApiTest, RandomAndCutMailsCrashNothing) {
    std::ofstream(home.path() / "image.fws") << DectImages::stream(pattern(300));
    start(kTwoBlocks, 16);
    // clang-format off
    const std::string mails[] = {
        "01 4F 00", "81 4F 00 FF FF", "02 4F 01 00 " + kOldBase, "05 4F 00 " + kOldBase, kStreamInfo, "84 4F 01", "89 4F 00",
        "07 4F 00 01 00 00 00 00 20 00 00 40 00 00 00", "09 4F 00 01 00 00 00 00 20 00 00 40 00 00 00",
        "14 4F 00 01 00 00 00 00 10 00 00 02 80 00 80 00", "16 4F 00 02 01 00 00 00 00 20 00 00", "0C 4F FF FF 11 12",
        "7F 04 00 00 01 00 00 00 73 00 00 00 01 00 00 00 02 00 00 00", "13 4F 00 01 00 00 00 01 00 00 80 02",
    };
    // clang-format on
    std::mt19937 random(7);
    grant();
    for (int round = 0; round < 3000; ++round) {
        Bytes mail = fromHex(mails[random() % std::size(mails)]);
        mail[random() % mail.size()] = static_cast<uint8_t>(random());
        if (random() % 2) mail.resize(random() % 60, static_cast<uint8_t>(random()));
        engine->RxMessage(mail);
        if (mail.size() > 1) mail[1] = random() % 2 ? 0x20 : 0x80;
        engine->RxReport(mail);
    }
    receive("01 40 00");
    receive("01 4F 00");
    EXPECT_THAT(grant(), ElementsAre(StartsWith("05 20 20 06 4F 00 24 12 31 23 59")));
}

} // namespace
