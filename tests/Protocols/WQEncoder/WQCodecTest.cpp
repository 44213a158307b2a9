#include "Protocols/WQEncoder/WQIdTables.h"
#include "Protocols/WQEncoder/WQPacket.h"
#include "tools/virtual-headset/WqWire.h"

#include <gtest/gtest.h>
#include <memory>
#include <random>
#include <set>
#include <string>
#include <vector>

using VirtualWq::Bytes;
using VirtualWq::fromHex;

namespace {

wq_deque streamOf(const std::string& hex) {
    const Bytes bytes = fromHex(hex);
    return {bytes.begin(), bytes.end()};
}

wq_deque written(const wq_serializable& object) {
    wq_deque stream;
    object.serialize(stream);
    return stream;
}

WQPacket packetOf(const std::string& hex) {
    wq_deque stream = streamOf(hex);
    WQPacket packet;
    EXPECT_EQ(packet.deserialize(stream), WQPacket::kRead) << hex;
    return packet;
}

std::shared_ptr<WQAddress> address(const std::string& hex) {
    return std::make_shared<WQType1Address>(fromHex(hex));
}

template <typename T>
void expectCoding(const T& value, const std::string& hex) {
    SCOPED_TRACE(hex);
    wq_deque stream = streamOf(hex);
    EXPECT_EQ(written(*pWQ(value)), stream);
    EXPECT_EQ(pWQ(value)->getLength(), static_cast<int>(stream.size()));

    WQElement<T> element;
    wq_deque cut(stream.begin(), stream.end() - 1);
    EXPECT_EQ(element.deserialize(cut), WQPacket::kUnreadable);
    EXPECT_EQ(element.value, T{});
    EXPECT_EQ(element.deserialize(stream), WQPacket::kRead);
    EXPECT_EQ(element.value, value);
    EXPECT_TRUE(stream.empty());
}

} // namespace

TEST(WQElement, EveryTypeHasItsBytes) {
    expectCoding(true, "01");
    expectCoding<int8_t>(-3, "FD");
    expectCoding<uint8_t>(200, "C8");
    expectCoding<int16_t>(-2, "FF FE");
    expectCoding<uint16_t>(0x8001, "80 01");
    expectCoding<int32_t>(-258, "FF FF FE FE");
    expectCoding<uint32_t>(258, "00 00 01 02");
    expectCoding<int64_t>(-2, "FF FF FF FF FF FF FF FE");
    expectCoding<uint64_t>(1, "00 00 00 00 00 00 00 01");
    expectCoding(Bytes{1, 0xF0}, "00 02 01 F0");
    expectCoding(std::vector<uint16_t>{0x9234}, "00 01 92 34");
    expectCoding(std::string("a\xE9"), "00 02 00 61 FF E9");
}

TEST(WQElement, ACharacterThatNeedsTwoBytesIsLeftOut) {
    wq_deque stream = streamOf("00 06 00 61 21 22 00 E9 FF 61 D8 3C 00 62");
    WQElement<std::string> element;
    EXPECT_EQ(element.deserialize(stream), WQPacket::kRead);
    EXPECT_EQ(element.value, "a\xE9"
                             "b");
    EXPECT_TRUE(stream.empty());
}

TEST(WQElement, AnotherTypeIsNotConverted) {
    EXPECT_EQ(WQConvert::getUint16Value(pWQUInt8(5)), 0);
    EXPECT_EQ(WQConvert::find<uint16_t>(nullptr), nullptr);
    EXPECT_EQ(makeWQElement(0), nullptr);
    EXPECT_EQ(makeWQElement(12), nullptr);
}

TEST(WQAddress, RoutesAreComparedByNibble) {
    EXPECT_TRUE(address("00 00 00 00")->contains(address("2F 31 00 00").get()));
    EXPECT_TRUE(address("20 00 00 00")->contains(address("23 10 00 00").get()));
    EXPECT_FALSE(address("21 00 00 00")->contains(address("20 00 00 00").get()));
    EXPECT_FALSE(address("21 00 00 00")->contains(address("22 10 00 00").get()));
    EXPECT_EQ(address("21 00 00 00")->hash(), 8912930U);
    EXPECT_TRUE(WQAddress::ignorableAddress(fromHex("23 10 00 00")));
    EXPECT_FALSE(WQAddress::ignorableAddress(fromHex("23 10 00")));
    EXPECT_FALSE(WQAddress::ignorableAddress(fromHex("23 00 00 00")));
}

TEST(WQAddress, APortExtendsTheRoute) {
    // clang-format off
    const std::pair<const char*, const char*> cases[] = {
        {"00 00 00 00", "30 00 00 00"},
        {"20 00 00 00", "23 00 00 00"},
        {"21 00 00 00", "21 30 00 00"},
        {"05 00 00 00", "53 00 00 00"},
        {"02 10 00 00", "21 30 00 00"},
        {"FF FF FF FF", nullptr},
        {"00 10 00 00", nullptr},
        {"21 04 00 00", nullptr},
        {"",            nullptr},
    };
    // clang-format on
    for (const auto& [parent, child] : cases) {
        Bytes out;
        ASSERT_EQ(WQAddress::adjustAddressWithPort(fromHex(parent), 3, out), child != nullptr) << parent;
        if (child) {
            EXPECT_EQ(out, fromHex(child));
        }
    }
}

TEST(WQAddress, OneWithoutBytesSurvivesEverything) {
    const WQPacket packet = packetOf("20 05 77 03 00 50 01");
    EXPECT_TRUE(WQConvert::getBoolValue(packet.getPayloadElement(1)));
    const auto adjusted = WQAddress::adjustAddress(packet.getAddress());
    EXPECT_TRUE(adjusted->isEqual(packet.getAddress().get()));
    EXPECT_FALSE(address("00 00 00 00")->contains(adjusted.get()));
    EXPECT_EQ(adjusted->hash(), 1U);
    EXPECT_EQ(written(WQPacket(adjusted)), streamOf("10 04 00 00 00 00"));
}

TEST(WQPacket, TheHeaderCountsAddressAndPayload) {
    WQPacket packet(address("21 00 00 00"), WQ_PERFORM_COMMAND, 0x0F02);
    EXPECT_EQ(written(packet), streamOf("10 06 21 00 00 05 0F 02"));
    EXPECT_EQ(packet.WQStringForDebugging(), "H_>D: Perform command. ID = 3842");
    packet.addPayloadElement(pWQBArray(Bytes(0x300)));
    const wq_deque bytes = written(packet);
    EXPECT_EQ(Bytes(bytes.begin(), bytes.begin() + 2), fromHex("13 08"));
}

TEST(WQPacket, TheTypesAndTheIdChooseTheElements) {
    // clang-format off
    const std::pair<const char*, int> cases[] = {
        {"10 07 00 00 00 03 0F 28 02",                            2},
        {"10 06 00 00 00 03 77 77",                               1},
        {"10 08 00 00 00 06 0F 1A 01 02",                         3},
        {"10 07 20 00 00 07 00 16 01",                            2},
        {"10 06 00 00 00 08 01 03",                               2},
        {"10 0E 00 00 00 09 00 01 0F 02 00 00 00 00 00 00",       4},
        {"10 0C 00 00 00 0A 0A 1C 01 05 01 00 3C 00",             6},
        {"10 10 00 00 00 0A 0E 22 00 01 02 01 00 01 00 35 00 00", 6},
        {"10 04 00 00 00 0C",                                     0},
        {"30 10 00 00 00 05 40 06 00 00 00 07 00 00 00 00 00 01", 4},
    };
    // clang-format on
    for (const auto& [hex, count] : cases) {
        const WQPacket packet = packetOf(std::string(hex) + " 00 00 00");
        EXPECT_EQ(packet.getElementCount(), count) << hex;
        EXPECT_EQ(written(packet), streamOf(hex));
        EXPECT_EQ(packet.getPayloadElement(count), nullptr);
        EXPECT_EQ(packet.getPayloadElement(-1), nullptr);
    }
}

TEST(WQPacket, WhatTheDeviceDidNotSendIsMissing) {
    // clang-format off
    const std::pair<const char*, int> cases[] = {
        {"10 06 00 00 00 03 0F 16 00 00 00",                1}, // only the id, then padding
        {"10 07 00 00 00 03 0F 16",                         1}, // shorter than its header says
        {"10 0A 00 00 00 0A 0A 1C 01 05 01 00 00 00",       4}, // a bool would fit where the uint16 is cut
        {"10 08 00 00 00 0A 0E 22 00 05 00 00 00 00 00 00", 2}, // the padding is no record
        {"10 00 00 00 00 03 0F 16 01",                      0},
    };
    // clang-format on
    for (const auto& [hex, count] : cases)
        EXPECT_EQ(packetOf(hex).getElementCount(), count) << hex;
}

TEST(WQPacket, CallRecordsEndWithTheStream) {
    EXPECT_EQ(packetOf("10 11 00 00 00 03 0E 22 FF FF 02 01 00 00 00 00 03 01 00").getElementCount(), 6);
}

TEST(WQPacket, WhatIsNoPacketIsRefused) {
    for (const char* hex : {"", "10 02", "40 02 00 00", "20 01 00"}) {
        wq_deque stream = streamOf(hex);
        EXPECT_EQ(WQPacket().deserialize(stream), WQPacket::kUnreadable) << hex;
    }
}

TEST(WQPacket, EveryLayoutCopesWithCutAndRandomBytes) {
    // clang-format off
    const struct {
        const char* header;
        std::span<const WQElementSchema> rows;
    } tables[] = {
        {"1F FF 00 00 00 03", WQsettings_out},
        {"1F FF 00 00 00 06", WQcommands_out},
        {"1F FF 00 00 00 04", WQexceptions_out},
        {"1F FF 00 00 00 0A", WQevents_out},
        {"3F FF 00 00 00 01", WQFileTransfer_in},
    };
    // clang-format on
    std::mt19937 random(1);
    for (const auto& [header, rows] : tables) {
        for (const WQElementSchema& row : rows) {
            wq_deque bytes = streamOf(header);
            pWQUInt16(row.id)->serialize(bytes);
            for (; bytes.size() < 30; bytes.push_back(random() % 2 ? 0 : random())) {
                wq_deque stream = bytes;
                WQPacket packet;
                ASSERT_EQ(packet.deserialize(stream), WQPacket::kRead);
                ASSERT_EQ(packet.getId(), row.id);
                ASSERT_LE(packet.getLength(), static_cast<int>(bytes.size()));
            }
        }
    }
}

TEST(WQIdTables, TheKnownIdsAndTheLayoutsAgree) {
    const auto withoutLayout = [](std::span<const uint16_t> known, std::span<const WQElementSchema> rows) {
        std::set<uint16_t> ids(known.begin(), known.end());
        for (const WQElementSchema& row : rows)
            EXPECT_EQ(ids.erase(row.id), 1U) << std::hex << row.id;
        return ids;
    };
    EXPECT_EQ(withoutLayout(WQsettings_in, WQsettings_out), std::set{kWQHeadsetCallStatus});
    EXPECT_EQ(withoutLayout(WQevents_in, WQevents_out), std::set{kWQHeadsetCallStatus});
    EXPECT_EQ(withoutLayout(WQcommands_in, WQcommands_out),
              (std::set<uint16_t>{0x0814, 0x0A4C, 0x0E24, 0x0E26}));
    // No id is known twice.
    EXPECT_EQ(WQsettings_in.size(), WQsettings_out.size() + 1);
    EXPECT_EQ(WQcommands_in.size(), WQcommands_out.size() + 4);
    EXPECT_EQ(WQevents_in.size(), WQevents_out.size() + 1);
}
