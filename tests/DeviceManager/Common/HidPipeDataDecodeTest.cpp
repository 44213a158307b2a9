#include "DeviceManager/Common/HidPipe/HidPipeDataDecode.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

namespace {

using Bytes = std::vector<uint8_t>;

constexpr size_t kReportSize = 64;

struct Recorder : IMOCEventsExtCallback {
    void onMOCDisplayData(const MOCDisplayEventArgs& args) override { events.push_back(args); }
    std::vector<MOCDisplayEventArgs> events;
};

/// The reports of one message, as a device sends them.
std::vector<Bytes> reports(uint8_t message, const Bytes& payload, size_t total) {
    const auto low = static_cast<uint8_t>(total), high = static_cast<uint8_t>(total >> 8);
    Bytes report{5, 0xFF, 1, message, 1, low, high, low, high};
    std::vector<Bytes> all;
    for (size_t sent = 0; all.empty() || sent < payload.size();) {
        const size_t part = std::min(kReportSize - report.size(), payload.size() - sent);
        report.insert(report.end(), payload.begin() + sent, payload.begin() + sent + part);
        report.resize(kReportSize);
        all.push_back(report);
        sent += part;
        report = {5, 0xFF, static_cast<uint8_t>(all.size() + 1), 16};
    }
    return all;
}

Bytes callStates(uint8_t count, uint8_t records) {
    Bytes payload{count};
    for (uint8_t i = 0; i < records; ++i) {
        payload.push_back(4);
        payload.insert(payload.end(), 16, static_cast<uint8_t>(0xA0 + i));
        payload.insert(payload.end(), {i, 1, 0, 0, 3});
    }
    return payload;
}

Bytes name(const std::string& text) {
    Bytes payload(16, 0xAB);
    payload.insert(payload.end(), {7, 0, 0, 0x80});
    for (const char character : text)
        payload.insert(payload.end(), {static_cast<uint8_t>(character), 0});
    return payload;
}

class HidPipeDataDecodeTest : public testing::Test {
protected:
    HidPipeDataDecodeTest() { decoder.regCbMOCEventsExt(&recorder); }

    void send(const std::vector<Bytes>& all) {
        for (const Bytes& report : all)
            decoder.setHidPipeInputReport(report.data(), static_cast<int32_t>(report.size()));
    }
    void send(uint8_t message, const Bytes& payload) { send(reports(message, payload, payload.size())); }

    HidPipeDataDecode decoder;
    Recorder recorder;
};

TEST_F(HidPipeDataDecodeTest, ReadsCallStates) {
    send(9, callStates(2, 2));
    ASSERT_EQ(recorder.events.size(), 1u);
    const MOCDisplayEventArgs& args = recorder.events[0];
    EXPECT_EQ(args.type, MOC_DISPLAY_CALL_STATES);
    ASSERT_EQ(args.count, 2);
    EXPECT_EQ(args.calls[1].callState, DD_CALL_STATE_CONNECTED);
    EXPECT_EQ(args.calls[1].sessionId.bytes[15], 0xA1);
    EXPECT_EQ(args.calls[1].callId, 0x101);
    EXPECT_EQ(args.calls[1].softphoneId, 3);
}

TEST_F(HidPipeDataDecodeTest, JoinsReportsAndKeepsFourCalls) {
    const auto message = reports(9, callStates(6, 6), 133);
    ASSERT_EQ(message.size(), 3u);
    send({message[0], message[1]});
    EXPECT_TRUE(recorder.events.empty());
    send({message[2]});
    ASSERT_EQ(recorder.events.size(), 1u);
    EXPECT_EQ(recorder.events[0].count, 4);
    EXPECT_EQ(recorder.events[0].calls[3].sessionId.bytes[0], 0xA3);
    send({message[2]}); // after the end of the message
    EXPECT_EQ(recorder.events.size(), 1u);
}

TEST_F(HidPipeDataDecodeTest, DropsAMessageThatMissesAReport) {
    auto message = reports(9, callStates(6, 6), 133);
    message[2][2] = 4;
    send(message);
    message[2][2] = 3;
    send({message[2]}); // too late
    EXPECT_TRUE(recorder.events.empty());
    send(9, callStates(1, 1));
    EXPECT_EQ(recorder.events.size(), 1u);
}

TEST_F(HidPipeDataDecodeTest, ReadsNames) {
    send(10, name("Bob"));
    send(11, name(std::string(40, 'x')));
    send(11, name(std::string(200, 'y')));
    send(10, name(std::string(40, 'z'))); // caller names come in one report or not at all
    ASSERT_EQ(recorder.events.size(), 3u);
    EXPECT_EQ(recorder.events[0].type, MOC_DISPLAY_CALLER_NAME);
    EXPECT_EQ(recorder.events[0].calls[0].callId, static_cast<int32_t>(0x80000007));
    EXPECT_STREQ(recorder.events[0].calls[0].callerName, L"Bob");
    EXPECT_STREQ(recorder.events[0].calls[0].friendlyName, L"");
    EXPECT_EQ(recorder.events[1].type, MOC_DISPLAY_FRIENDLY_NAME);
    EXPECT_EQ(recorder.events[1].calls[0].friendlyName, std::wstring(40, L'x'));
    EXPECT_EQ(recorder.events[2].calls[0].friendlyName, std::wstring(127, L'y'));
}

TEST_F(HidPipeDataDecodeTest, ReadsNothingBeyondTheReport) {
    // clang-format off
    const Bytes few[] = {
        {5},
        {5, 0xFF, 1},
        {5, 0xFF, 1, 9},
        {5, 0xFF, 1, 11, 1, 9, 0, 9},
        {5, 0xFF, 2, 16},
    };
    // clang-format on
    for (const Bytes& report : few)
        send({Bytes(report)});
    EXPECT_TRUE(recorder.events.empty());

    // Lengths above the bytes received, and both sent numbers the same.
    send({{5, 0xFF, 1, 9, 1, 0xFF, 0xFF, 0xFF, 0xFF, 4}});
    send({{5, 0xFF, 1, 11, 1, 3, 0, 3, 0, 1, 2, 3}}); // no room for a call id
    EXPECT_TRUE(recorder.events.empty());

    send(9, callStates(200, 1)); // promises more calls than it has
    ASSERT_EQ(recorder.events.size(), 1u);
    EXPECT_EQ(recorder.events[0].count, 2); // the padding still holds one whole record
}

} // namespace
