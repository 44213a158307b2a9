// labels: threads
#include "tests/Support/VirtualWqDevice.h"

#include "Platform/HidBus.h"
#include "tests/Support/Eventually.h"

#include <gtest/gtest.h>

#include <deque>
#include <stdexcept>

using namespace VirtualWq;
using namespace std::chrono_literals;
using Platform::HidBus;

namespace {

/// Talks to the device in bare reports, so that nothing of the product's codec takes part.
class Host {
public:
    explicit Host(Model model) : unit(std::move(model)) {
        unit.plug();
        if (!eventually([&] { return !m_bus.devices().empty(); })) throw std::runtime_error("no device");
        m_device = m_bus.open(m_bus.devices().at(0));
        m_device->setInputCallback([this](const Bytes& report) {
            const std::lock_guard lock(m_mutex);
            m_reports.push_back(report);
        });
    }

    void write(Bytes report) {
        report.resize(64);
        EXPECT_EQ(m_device->setOutputReport(report.data(), report.size()), 0);
    }
    void ask(const std::string& packet) { write(fromHex("08 01 01 " + packet)); }

    Bytes nextReport() {
        Bytes report;
        (void)eventually([&] {
            const std::lock_guard lock(m_mutex);
            if (m_reports.empty()) return false;
            report = m_reports.front();
            m_reports.pop_front();
            return true;
        });
        return report;
    }

    /// Reports of other ids are skipped.
    std::string nextPacket() {
        Bytes packet;
        for (Bytes report = nextReport(); !report.empty(); report = nextReport()) {
            if (report[0] != 8) continue;
            packet.insert(packet.end(), report.begin() + 3, report.end());
            if (report[1] == report[2]) break;
        }
        packet.resize(2 + (numberAt(packet, 0, 2) & 0xFFF));
        return toHex(packet);
    }

    std::string exchange(const std::string& packet) {
        ask(packet);
        return nextPacket();
    }

private:
    const VirtualBus m_socket;
    std::mutex m_mutex;
    std::deque<Bytes> m_reports;
    HidBus m_bus{"Test_Hid", {{0x047F, VirtualWqDevice::kProductId}}, [](auto, const auto&) {}};
    decltype(m_bus.open(m_bus.devices().at(0))) m_device;

public:
    VirtualWqDevice unit;
};

constexpr const char* kReadRing = "10 06 00 00 00 02 0F 16";

Model oneSetting() {
    return Model::bare({.settings = {{0x0F16, {1}}}, .commands = {0x0F02}});
}

TEST(VirtualWqDevice, OpensReadsWritesAndRefuses) {
    Host host(oneSetting());
    EXPECT_EQ(host.exchange("10 07 00 00 00 01 01 02 00"), "10 06 00 00 00 08 01 03");
    EXPECT_EQ(host.nextPacket(), "10 10 00 00 00 09 00 01 0F 02 00 01 0F 16 00 00 00 00");
    EXPECT_EQ(host.exchange(kReadRing), "10 07 00 00 00 03 0F 16 01");
    EXPECT_EQ(host.exchange("10 08 00 00 00 05 0F 02 01 01"), "10 06 00 00 00 06 0F 02");
    EXPECT_EQ(host.exchange("10 06 00 00 00 02 0F 17"), "10 06 00 00 00 04 0F 17");
    EXPECT_EQ(host.exchange("30 0A 00 00 00 01 00 02 00 00 00 07"), "30 08 00 00 00 01 40 02 00 01");

    // A request with a fragment missing is dropped, and one in two fragments is joined.
    host.unit.forget();
    host.write(fromHex("08 01 03 10 80 00 00 00 05 0F 02"));
    host.write(fromHex("08 03 03"));
    host.write(fromHex("08 01 02 10 3C 00 00 00 05 0F 02"));
    host.write(fromHex("08 02 02 AB"));
    EXPECT_EQ(host.nextPacket(), "10 06 00 00 00 06 0F 02");
    ASSERT_EQ(host.unit.requests().size(), 1U);
    EXPECT_EQ(host.unit.requests()[0].payload.back(), 0xAB);
}

TEST(VirtualWqDevice, SpoilsItsAnswersOnDemand) {
    Host host(oneSetting());
    WqResponder& wq = host.unit.wq();
    wq.addFault({.effect = Fault::Refuse, .id = 0x0F16, .times = 1});
    wq.addFault({.effect = Fault::Silent, .times = 1});
    wq.addFault({.effect = Fault::Hold, .times = 1});
    EXPECT_EQ(host.exchange(kReadRing), "10 06 00 00 00 04 0F 16");
    host.ask(kReadRing);
    host.ask(kReadRing);
    wq.setValue(0x0F16, {2});
    EXPECT_EQ(host.exchange(kReadRing), "10 07 00 00 00 03 0F 16 02");
    wq.release();
    EXPECT_EQ(host.nextPacket(), "10 07 00 00 00 03 0F 16 01");

    host.unit.answerLate(100ms, {.type = Metadata});
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(host.exchange("10 07 00 00 00 01 01 02 00"), "10 06 00 00 00 08 01 03");
    EXPECT_TRUE(host.nextPacket().starts_with("10 10 00 00 00 09"));
    EXPECT_GE(std::chrono::steady_clock::now() - start, 100ms);

    host.unit.answer("30", {"30 0A 00 00 00 01 80 01 00 00 00 07"});
    EXPECT_EQ(host.exchange("30 06 00 00 00 01 00 01"), "30 0A 00 00 00 01 80 01 00 00 00 07");
}

TEST(VirtualWqDevice, TheBaseKeepsItsSettingsUntilTheDefaultsAreRestored) {
    Host host(Model::base());
    EXPECT_EQ(host.exchange("10 08 00 00 00 05 0F 02 01 02"), "10 06 00 00 00 06 0F 02");
    EXPECT_EQ(host.nextPacket(), "10 08 00 00 00 0A 0F 02 01 02");
    EXPECT_TRUE(host.unit.says("the product sets the ring tone of the base to 2 for line 1"));
    EXPECT_EQ(host.exchange("10 08 00 00 00 05 0F 02 03 02"), "10 06 00 00 00 07 0F 02");
    EXPECT_EQ(host.exchange("10 0A 00 00 00 05 0F 12 00 01 0F 16"), "10 06 00 00 00 06 0F 12");
    EXPECT_EQ(host.exchange("10 06 00 00 00 02 0F 02"), "10 0B 00 00 00 03 0F 02 00 03 00 02 02");
    EXPECT_EQ(host.exchange("10 06 00 00 00 05 0F 13"), "10 06 00 00 00 06 0F 13");
    EXPECT_EQ(host.exchange("10 06 00 00 00 02 0F 02"), "10 0B 00 00 00 03 0F 02 00 03 00 01 02");
    EXPECT_EQ(host.exchange("10 06 00 00 00 02 0F 12"), "10 0A 00 00 00 03 0F 12 00 01 0F 16");
    EXPECT_EQ(host.exchange("10 0E 00 00 00 05 03 01 00 06 0C 00 01 00 01 00"),
              "10 16 00 00 00 06 03 01 00 0E 0C 00 01 00 00 00 00 00 0C 00 00 00 08 00");
}

TEST(VirtualWqDevice, HeadsetAndPhoneComeAndGoBehindTheBase) {
    Host host(Model::base());
    EXPECT_EQ(host.exchange("10 06 00 00 00 02 0C 00"), "10 0D 00 00 00 03 0C 00 00 01 02 00 01 02 00");
    EXPECT_EQ(host.exchange("10 07 20 00 00 01 01 02 00"), "10 06 20 00 00 08 01 03");
    EXPECT_EQ(host.nextPacket().substr(6, 11), "20 00 00 09");
    EXPECT_EQ(host.nextPacket(), "10 07 20 00 00 0A 0C 00 03");
    EXPECT_EQ(host.exchange("10 06 23 00 00 05 0E 04"),
              "10 14 20 00 00 0A 0E 22 00 02 02 00 00 00 00 00 03 01 00 00 00 00");
    EXPECT_EQ(host.nextPacket(), "10 06 23 00 00 06 0E 04");

    // clang-format off
    const std::pair<const char*, const char*> kEvents[] = {
        {"don",          "10 07 20 00 00 0A 02 00 01"},
        {"far",          "10 09 20 00 00 0A 08 06 02 55 00"},
        {"battery 2",    "10 0C 20 00 00 0A 0A 1C 02 05 00 00 F0 01"},
        {"dock",         "10 0C 20 00 00 0A 0A 1C 02 05 01 00 F0 01"},
        {"phone ring 5", "10 16 20 00 00 0A 0E 22 00 02 02 00 00 00 00 00 03 02 00 01 00 35 00 00"},
        {"headset off",  "10 07 00 00 00 0A 0C 02 02"},
    };
    // clang-format on
    for (const auto& [command, event] : kEvents) {
        host.unit.type(command);
        EXPECT_EQ(host.nextPacket(), event) << command;
    }
    host.unit.type("doff");
    host.ask("10 06 23 00 00 02 0A 00");
    EXPECT_EQ(host.exchange("10 06 00 00 00 02 0C 00"), "10 0B 00 00 00 03 0C 00 00 00 00 00 00");
}

TEST(VirtualWqDevice, TheSpeakerphoneRingsAndSendsKeysAndNames) {
    Host host(Model::display());
    host.write({SecondGenerationPort::OutputButtons, 0x01});
    host.write({SecondGenerationPort::OutputValues, 0, 0, 2, 0});
    EXPECT_TRUE(host.unit.says("it rings"));
    EXPECT_EQ(host.unit.outputs(0xB5), std::vector<uint16_t>{2});
    EXPECT_EQ(toHex(host.nextReport()), "01 00 04");
    host.unit.type("key +");
    EXPECT_EQ(toHex(host.nextReport()), "01 11 14");
    EXPECT_EQ(toHex(host.nextReport()), "01 00 04");
    host.unit.type("pick Äb");
    EXPECT_TRUE(toHex(host.nextReport()).starts_with("07 FF 01 0F 01 05 00 05 00 02 C4 00 62 00 00"));
    for (const char* nonsense : {"key", "key x", "key 12", "battery 5", "talk now", "headset off"})
        EXPECT_THROW(host.unit.type(nonsense), std::invalid_argument) << nonsense;
}

} // namespace
