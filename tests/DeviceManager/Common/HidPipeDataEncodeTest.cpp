#include "DeviceManager/Common/HidPipe/HidPipeDataEncode.h"
#include "tests/Support/AttachedDevice.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>

namespace {

using Bytes = std::vector<uint8_t>;

struct Call : IDisplayDeviceCall {
    Call(uint8_t callId, const wchar_t* caller, const wchar_t* friendly)
        : id(callId), name(caller), friendlyName(friendly) {}
    void Release() override {}
    DM_GUID getSessionId() const override {
        DM_GUID session;
        std::iota(std::begin(session.bytes), std::end(session.bytes), uint8_t{0xA0});
        return session;
    }
    int32_t getCallId() const override { return id << 8; }
    DDCallState getCallState() const override { return DD_CALL_STATE_RINGING; }
    DDSoftphoneID getSoftphoneID() const override { return 9; }
    const wchar_t* getCallerId() const override { return name; }
    const wchar_t* getFriendlyName() const override { return friendlyName; }
    DMResult setSessionId(DM_GUID) override { return DM_RESULT_SUCCESS; }
    DMResult setCallId(int32_t) override { return DM_RESULT_SUCCESS; }
    DMResult setCallState(DDCallState) override { return DM_RESULT_SUCCESS; }
    DMResult setSoftphoneID(DDSoftphoneID) override { return DM_RESULT_SUCCESS; }
    DMResult setCallerId(const wchar_t*) override { return DM_RESULT_SUCCESS; }
    DMResult setFriendlyName(const wchar_t*) override { return DM_RESULT_SUCCESS; }

    const uint8_t id;
    const wchar_t* const name;
    const wchar_t* const friendlyName;
};

/// A display device with 64-byte reports of id 5.
class HidPipeDataEncodeTest : public testing::Test {
protected:
    /// The messages that reached the device, put together: number, then payload.
    std::vector<Bytes> messages() {
        std::vector<Bytes> all;
        size_t left = 0;
        for (const auto& written : phone.unit.written()) {
            const Bytes& report = written.report;
            EXPECT_EQ(report.size(), 64u);
            const bool first = report[3] != 16;
            if (first) {
                all.push_back({report[3]});
                left = report[5] | report[6] << 8;
                EXPECT_EQ(report[7] | report[8] << 8, static_cast<int>(std::min(left, size_t{55})));
                sequence = 0;
            }
            EXPECT_EQ(report[2], ++sequence);
            const size_t start = first ? 9 : 4, part = std::min(left, 64 - start);
            all.back().insert(all.back().end(), report.begin() + start, report.begin() + start + part);
            EXPECT_TRUE(
                std::all_of(report.begin() + start + part, report.end(), [](uint8_t byte) { return !byte; }));
            left -= part;
        }
        phone.unit.forget();
        return all;
    }

    uint8_t sequence = 0;
    AttachedDevice<> phone{VirtualDevice::standard()};
    HidPipeDataEncode encoder{&phone.command(), 64, 5};
};

Bytes text(uint8_t message, Bytes start, const std::string& characters) {
    start.insert(start.begin(), message);
    for (const char character : characters)
        start.insert(start.end(), {static_cast<uint8_t>(character), 0});
    return start;
}

TEST_F(HidPipeDataEncodeTest, WritesShortMessages) {
    EXPECT_EQ(encoder.SetPresence(3, 1), DM_RESULT_SUCCESS);
    encoder.SetDefaultSoftphone(12);
    encoder.SetDateTime({2024, 3, 5, 9, 7, 2});
    encoder.SetDateTimeFormat(77);
    encoder.SetSoftphoneName(4, L"");
    encoder.SetSoftphoneName(4, L"A\x1F600"
                                L"B");
    // clang-format off
    const std::vector<Bytes> expected{
        {8, 3, 1},
        {13, 12},
        text(7, {}, "20240305090702"),
        text(12, {}, "M/d/yyyy h:mm tt"),
        {14, 4},
        {14, 4, 'A', 0, 0xFD, 0xFF, 'B', 0}, // the replacement character
    };
    // clang-format on
    EXPECT_EQ(messages(), expected);
}

TEST_F(HidPipeDataEncodeTest, SplitsLongMessages) {
    for (const size_t size : {55, 56, 15296}) {
        Bytes data(size);
        std::iota(data.begin(), data.end(), uint8_t{1});
        EXPECT_EQ(encoder.SetDfuData(data.data(), data.size()), DM_RESULT_SUCCESS);
        const size_t reports = phone.unit.written().size();
        EXPECT_EQ(reports, size == 55 ? 1u : size == 56 ? 2u : 256u);
        data.insert(data.begin(), 17);
        EXPECT_EQ(messages(), std::vector<Bytes>{data});
    }
}

TEST_F(HidPipeDataEncodeTest, WritesCallsThenTheirNames) {
    Call bob(1, L"Bob", L"B"), ann(2, L"Ann", L"");
    IDisplayDeviceCall* calls[] = {&bob, &ann};
    EXPECT_EQ(encoder.SetMultiCallState(2, calls), DM_RESULT_SUCCESS);
    const auto callId = [](uint8_t id) {
        Bytes bytes(16);
        std::iota(bytes.begin(), bytes.end(), uint8_t{0xA0});
        bytes.insert(bytes.end(), {0, id, 0, 0});
        return bytes;
    };
    Bytes states{9, 2};
    for (const uint8_t id : {1, 2}) {
        const Bytes bytes = callId(id);
        states.push_back(2);
        states.insert(states.end(), bytes.begin(), bytes.end());
        states.push_back(9);
    }
    const std::vector<Bytes> expected{states, text(10, callId(1), "Bob"), text(10, callId(2), "Ann"),
                                      text(11, callId(1), "B"), text(11, callId(2), "")};
    EXPECT_EQ(messages(), expected);

    EXPECT_EQ(encoder.SetMultiCallState(0, nullptr), DM_RESULT_SUCCESS);
    EXPECT_EQ(messages(), (std::vector<Bytes>{Bytes({9, 0})}));

    phone.unit.answerWith(HidSocketDevice::OutputReport, HidSocketDevice::Failed);
    EXPECT_NE(encoder.SetMultiCallState(2, calls), DM_RESULT_SUCCESS);
    for (const Bytes& message : messages())
        EXPECT_EQ(message[0], 9); // tried again, but no name
}

TEST_F(HidPipeDataEncodeTest, RefusesWhatTheReportsCannotCarry) {
    const Bytes data(65536);
    EXPECT_EQ(encoder.SetDfuData(data.data(), data.size()), DM_RESULT_ILLEGAL_ARGUMENT);
    HidPipeDataEncode narrow(&phone.command(), 9, 5);
    EXPECT_EQ(narrow.SetPresence(1, 1), DM_RESULT_FAIL);
    EXPECT_TRUE(phone.unit.written().empty());
    HidPipeDataEncode blind(nullptr, 64, 5);
    EXPECT_EQ(blind.SetPresence(1, 1), DM_RESULT_NOT_SUPPORTED);
}

} // namespace
