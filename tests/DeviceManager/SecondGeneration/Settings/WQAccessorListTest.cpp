#include "DeviceManager/SecondGeneration/Settings/WQExchanges.h"
#include "Protocols/WQEncoder/WQIdTables.h"

#include <gtest/gtest.h>

#include <set>
#include <string>

using namespace WQAccessors;

namespace {

/// Collects the accessors that cannot work with the id tables as they are.
struct Walk {
    template <uint16_t kId, typename Coding>
    void check(Read<kId, Coding>*) {
        if (!WQSession::SettingExists(kId))
            unknownId.insert(name);
        else if (!fits(kId, typename Coding::Answer{}))
            otherLayout.insert(name);
    }
    template <uint16_t kId, typename Coding>
    void check(Write<kId, Coding>*) {
        if (!WQSession::CommandExists(kId)) unknownId.insert(name);
    }
    template <uint16_t kId>
    void check(ListsCommand<kId>*) {
        row<Write<kId, void>>(name);
    }
    template <uint16_t kOwnId, uint16_t kSharedId, LineType kLine>
    void check(ReadPerLine<kOwnId, kSharedId, kLine>*) {
        row<Read<kOwnId, Checked>>(name);
        row<Read<kSharedId, OfLine<kLine>>>(name);
    }
    template <uint16_t kOwnId, uint16_t kSharedId, LineType kLine>
    void check(WritePerLine<kOwnId, kSharedId, kLine>*) {
        row<Write<kOwnId, void>>(name);
        row<Write<kSharedId, void>>(name);
    }
    void check(Tuning*) { row<Write<Tuning::kId, void>>(name); }
    void check(Unsupported*) {}
    template <auto kValue>
    void check(UnsupportedWith<kValue>*) {}

    template <typename How>
    void row(std::string accessor) {
        name = std::move(accessor);
        check(static_cast<How*>(nullptr));
    }

    template <typename... Wire>
    static bool fits(uint16_t id, Layout<Wire...>) {
        const Elements answer = getPayloadFromSchema(id, WQsettings_out.data(), WQsettings_out.size());
        [[maybe_unused]] size_t index = 0;
        return answer.size() >= sizeof...(Wire) && (WQConvert::find<Wire>(answer[index++]) && ...);
    }

    std::string name;
    std::set<std::string> unknownId;
    std::set<std::string> otherLayout;
};

} // namespace

TEST(WQAccessorListTest, EveryRowHasAKnownIdAndCanReadItsAnswer) {
    Walk walk;
#define WQ_FILE_ACCESSOR(...)
#define WQ_ACCESSOR(name, CONST, plain, host, child, params, args, ...) walk.row<__VA_ARGS__>(#name);
#include "DeviceManager/SecondGeneration/Settings/WQAccessorList.inc"

    EXPECT_EQ(walk.unknownId, (std::set<std::string>{"getPowerChangePromptMode", "setPowerChangePromptMode",
                                                     "getCallOnHoldPromptMode", "setCallOnHoldPromptMode"}));
    EXPECT_EQ(walk.otherLayout, std::set<std::string>{"isPasswordProtected"});
}

TEST(WQAccessorListTest, AnAnswerThatLacksAnElementFailsAndLeavesTheOutputs) {
    WQPacket answer(nullptr, WQ_SETTING_SUCCESS, 0x0A23);
    answer.addPayloadElement(pWQUInt16(1));
    uint16_t major = 9, minor = 9;
    EXPECT_EQ((decode<As<uint16_t, uint16_t>>(answer, major, minor)), DM_RESULT_FAIL);
    EXPECT_EQ(major, 9);
}

TEST(WQAccessorListTest, ASerialNumberGoesIntoTheLogPrintableAndWithinItsLength) {
    const uint8_t bytes[] = {'A', '\n', 0xFE, 'B', 0, 'C'};
    EXPECT_EQ(printableBytes(bytes, 3), "A\\x0A\\xFE");
    EXPECT_EQ(printableBytes(bytes, 6), "A\\x0A\\xFEB");
}
