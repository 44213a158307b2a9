// labels: threads
// What the input reports of headsets that pair with a mobile phone become.

#include "DeviceManager/Families/Ostrel/OstrelEvent.h"
#include "DeviceManager/Families/Ostrel/OstrelCommand.h"
#include "tests/Support/FamilyTest.h"
#include "tests/Support/LogCapture.h"

#include <gtest/gtest.h>

#include <tuple>
#include <vector>

namespace {

using namespace Family;

constexpr char kLogStart[] = "void OstrelEvent::HandlePipeData(const uint8_t *, int32_t) ";

class OstrelEvents : public FamilyTest<OstrelCommand, OstrelEvent> {
protected:
    OstrelEvents() : FamilyTest(device(0x0417)) {}
};

TEST_F(OstrelEvents, usages) {
    // clang-format off
    const struct {
        uint8_t usage;
        const char* made;
        const char* broken;
    } cases[] = {
        {0x32, "presence 0 ''",        "presence 0 ''"},
        {0x42, "button 0",             ""},
        {0x80, "battery 2; state 9",   "battery 2; state 3"},
        {0x81, "state 5",              "state 5"},
        {0x82, "state 1",              "state 2; state 11"},
        {0x89, "presence 0 ''",        "presence 0 ''"},
        {0xA1, "audio 1",              "audio 2"},
        {0xA9, "state 8",              ""},
        {0xB1, "button 1",             ""},
        {0xB3, "button 3; flash 3",    ""},
        {0xB7, "talk 7; button 7",     ""},
        {0xBF, "button 15",            ""},
        {0xF9, "moc 1 128; sense 1 2", "moc 0 128; sense 0 2"},
    };
    // clang-format on
    unit.setFeature({0x80, 2});
    unit.setFeature({0x81, 2});
    for (const auto& one : cases) {
        EXPECT_EQ(receive(buttons({one.usage}, 2)), one.made) << std::hex << int{one.usage};
        EXPECT_EQ(receive(buttons({one.usage}, 2)), "");
        EXPECT_EQ(receive(buttons({})), one.broken) << std::hex << int{one.usage};
    }
    EXPECT_EQ(receive({0x0F, 5}), "state 7");
    EXPECT_EQ(receive({0x0F, 1}), "state 6");
    EXPECT_EQ(receive({0x0F}), "");
    EXPECT_EQ(receive({7, 0x17, 1}), "moc 1 2");
}

TEST_F(OstrelEvents, muteStateIsWhatTheDeviceTells) {
    command.registerCommand(REGISTRATION_EXSIGNCM); // takes part in the computer's sound
    mixer.known = true;
    unit.setFeature({0xB5, 1});
    EXPECT_EQ(receive(buttons({0xB5})), "mute 1; button 5");
    EXPECT_TRUE(mixer.muted);
    receive(buttons({}));
    unit.answerWith(HidSocketDevice::GetFeature, HidSocketDevice::Failed);
    EXPECT_EQ(receive(buttons({0xB5})), "") << "it does not tell";
    EXPECT_TRUE(mixer.muted);
    receive(buttons({}));
    unit.answerWith(HidSocketDevice::GetFeature, HidSocketDevice::Done);
    unit.setFeature({0xB5, 0});
    EXPECT_EQ(receive(buttons({0x9C})), "mute 0; button 5");
    EXPECT_FALSE(mixer.muted);
}

TEST_F(OstrelEvents, textAnswers) {
    const auto state = [&] { return recorder.headsetState; };
    EXPECT_EQ(receive(answer("ODP,01,1000,022,31005")), "state 11");
    EXPECT_EQ(std::tuple(state().batteryStatus, state().remainingTime, state().chargingStatus),
              std::tuple(4, 100, 6));
    EXPECT_EQ(receive(answer("odp,01,1000,006,Ostrel")), "state 10");
    EXPECT_STREQ(state().text, "Ostrel");
    EXPECT_EQ(state().name, unit.path());

    // clang-format off
    const std::pair<const char*, int> proximities[] = {
        {"ODP,01,1000,062,00", 2},
        {"ODP,01,1000,062,01", 1},
        {"ODP,01,1000,062,07", 0},
        {"ODP,01,1000,066,00", 3},
        {"ODP,01,1000,066,01", 4},
    };
    // clang-format on
    for (const auto& [text, proximity] : proximities) {
        EXPECT_EQ(receive(answer(text)), "state 13") << text;
        EXPECT_EQ(state().proximity, proximity) << text;
    }
    for (const char* const text :
         {"ODP,01,1000,022,310", "ODP,01,1100,031,4", "ODP,01,1100,010,1", "ODP,01,1000,006,", "ODP"})
        EXPECT_EQ(receive(answer(text)), "") << text;
    for (const std::string question : {"1000,006", "1000,022", "1100,031", "1000,062", "1000,066"})
        EXPECT_EQ(receive(answer("ODP,01," + question + ",Cmd not supported")), "") << question;
    EXPECT_STREQ(command.getCallerId(), L"");
}

TEST_F(OstrelEvents, callerIdStaysOutOfTheLog) {
    const LogCapture log;
    EXPECT_EQ(receive(answer("ODP,01,1100,031,4+4915112345")), "presence 4 '+4915112345'");
    EXPECT_STREQ(command.getCallerId(), L"+4915112345");
    EXPECT_EQ(receive(answer("ODP,01,1100,010,1")), "");
    Bytes password = answer("1,2,3,4,5,secret");
    password[1] = 0x11;
    EXPECT_EQ(receive(password), "base 2") << "commas do not make it a text";
    EXPECT_EQ(receive({0x10, 0x42}), "");

    std::vector<std::string> lines;
    for (const std::string& message : log.messages())
        if (message.starts_with(kLogStart)) lines.push_back(message.substr(sizeof(kLogStart) - 1));
    EXPECT_EQ(lines,
              (std::vector<std::string>{"ODP received: ODP,01,1100,031,", "ODP received: ODP,01,1100,010,1",
                                        " ODP report case not handled ", "OP case not handled "}));
}

TEST_F(OstrelEvents, codedAnswers) {
    Bytes report(64, 7);
    report[0] = 0x10;
    // clang-format off
    const std::pair<uint8_t, const char*> cases[] = {
        {0x11, "base 2"},
        {0x16, "base 1"},
        {0x50, "base 30"},
        {0x52, "state 12"},
        {0x99, ""},
    };
    // clang-format on
    for (const auto& [code, expected] : cases) {
        report[1] = code;
        EXPECT_EQ(receive(report), expected);
    }
}

TEST_F(OstrelEvents, aBrokenAnswerChangesNothing) {
    const LogCapture log;
    for (const char* const text : {"ODP,01,1000,062,0", "ODP,01,1000,022,3x005", "ODP,01,1000,022,3100 "}) {
        const Bytes report = answer(text);
        EXPECT_EQ(events.setInputReport(report.data(), 64), DM_RESULT_FAIL) << text;
    }
    EXPECT_EQ(recorder.log.take(), "");
    EXPECT_EQ(log.count("virtual DMResult OstrelEvent::setInputReport(const uint8_t *, int32_t) Exception: "
                        "not a number in the headset's answer"),
              3);
}

TEST_F(OstrelEvents, brokenReports) {
    std::vector<Bytes> valid;
    valid.push_back(buttons({0x80, 0x82, 0x89, 0xB5, 0xB7}, 1));
    valid.push_back(buttons({}));
    valid.push_back({0x0F, 2});
    valid.push_back({7, 0x17, 1});
    for (const char* const text : {"ODP,01,1000,022,31005", "ODP,01,1000,006,Ostrel", "ODP,01,1100,031,41234",
                                   "ODP,01,1000,062,01", "\x11", "\x16", "P", "R"})
        valid.push_back(answer(text));
    feedBrokenReports(events, valid);
    receive(buttons({}));
    EXPECT_EQ(receive(buttons({0xB7})), "talk 7; button 7");
}

} // namespace
