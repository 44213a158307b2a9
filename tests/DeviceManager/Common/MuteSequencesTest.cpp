// labels: threads
// Random keys and wishes on played headsets of several kinds. After each quiet moment the headset, its two
// objects and their listeners agree.

#include "Base/SerialQueue.h"
#include "DeviceManager/SecondGeneration/Events/BaseDeviceEvents2.h"
#include "DeviceManager/SecondGeneration/Events/BaseDeviceListener2.h"
#include "DeviceManager/SecondGeneration/HostCommand/BaseHostCommand2.h"
#include "Portico/StoppedClock.h"
#include "tests/Support/AttachedDevice.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <mutex>
#include <optional>
#include <random>
#include <string>
#include <thread>

namespace {

using namespace std::chrono_literals;
using B = DescriptorBuilder;

constexpr uint8_t kInput = 1, kOutput = 2, kState = 6, kMuteCommand = 7; // report ids
constexpr uint8_t kKey = 0x01, kChanged = 0x02, kTalk = 0x04;            // bits of the input report
constexpr uint8_t kMuteBit = 0x08;                                       // of the output report
constexpr uint8_t kMutedState = 0x01, kLinkState = 0x02;                 // of the feature report

struct Kind {
    const char* name;
    enum Output { Level, Change, Value, ChangedValue } output; ///< how it takes the computer's command
    enum Echo { AtOnce, Late, Never } echo;                    ///< when it reports what the computer has set
    /// What its input reports tell, apart from the key: a change, whose state can be read, with the key or in
    /// the next report, the state itself, or nothing more.
    enum Tells { Changes, ChangesNext, State, KeyOnly } tells;

    bool isSecondGeneration() const { return output == Value || output == ChangedValue; }
    bool hasFeature() const { return tells == Changes || tells == ChangesNext; }
};

// clang-format off
constexpr Kind kKinds[] = {
    {"level, at once",            Kind::Level,        Kind::AtOnce, Kind::Changes},
    {"level, late",               Kind::Level,        Kind::Late,   Kind::Changes},
    {"level, never",              Kind::Level,        Kind::Never,  Kind::Changes},
    {"level, never, spread",      Kind::Level,        Kind::Never,  Kind::ChangesNext},
    {"change, at once",           Kind::Change,       Kind::AtOnce, Kind::Changes},
    {"change, never",             Kind::Change,       Kind::Never,  Kind::Changes},
    {"level, state, late",        Kind::Level,        Kind::Late,   Kind::State},
    {"change, state, at once",    Kind::Change,       Kind::AtOnce, Kind::State},
    {"change, key only",          Kind::Change,       Kind::Never,  Kind::KeyOnly},
    {"second generation, late",   Kind::Value,        Kind::Late,   Kind::Changes},
    {"second generation",         Kind::Value,        Kind::Never,  Kind::Changes},
    {"second generation, change", Kind::ChangedValue, Kind::Never,  Kind::Changes},
};
// clang-format on

uint16_t pageOf(const Kind& kind) {
    return kind.isSecondGeneration() ? 0xFFA2 : 0xFFA0;
}

VirtualDevice::Description describe(const Kind& kind) {
    B builder(pageOf(kind), 3);
    if (kind.hasFeature())
        builder.buttons(B::Input, kInput, {0xB5, 0x9C, 0xB7}).buttons(B::Feature, kState, {0xB5, 0xA1});
    else
        builder.buttons(B::Input, kInput, {0xB5, uint8_t(kind.tells == Kind::State ? 0xAB : 0xB6), 0xB7});
    if (kind.isSecondGeneration())
        builder.buttons(B::Output, kOutput, {0x9E}).value(B::Output, kMuteCommand, 0xB5, 8);
    else
        builder.buttons(B::Output, kOutput, {0x8D, 0x8F, 0xF2, 0xB5, 0x9E});
    VirtualDevice::Description description = VirtualDevice::standard();
    description.descriptor = builder.build();
    return description;
}

/// The headset behind a virtual device.
class Headset {
public:
    Headset(const Kind& kind, VirtualDevice& unit) : m_kind(kind), m_unit(unit) {
        unit.setFeature({kState, 0});
        unit.whenWritten = [this](const VirtualDevice::Report& report) { written(report); };
        unit.whenRead = [this](const VirtualDevice::Report&) { requested(Read); };
    }

    void startMuted() { set(true); }
    bool isMuted() const { return m_muted; }
    /// As a base does while another phone has the line: until the next call, the computer changes nothing.
    void ignoreCommands(bool ignores) { m_ignores = ignores; }
    void pressKey() {
        set(!m_muted);
        tell(kKey);
    }
    void pressTalk() {
        const std::lock_guard lock(m_tellMutex);
        const uint8_t state = m_kind.tells == Kind::State && m_muted;
        m_unit.send({kInput, uint8_t(state | kTalk)});
        m_unit.send({kInput, state});
    }
    enum Moment { Never, Read, Write };
    /// The user presses the key just after the headset has answered the next read, or just before it takes
    /// the next report. From now on it needs 50 ms for each request.
    void pressKeyAtNext(Moment moment) { m_keyDue = moment, m_isSlow = true; }
    void stop() { m_echoes.stop(); } ///< call it while the virtual device still exists

private:
    void requested(Moment moment) {
        Moment due = moment;
        if (m_keyDue.compare_exchange_strong(due, Never)) pressKey();
        if (m_isSlow) std::this_thread::sleep_for(50ms);
    }

    void written(const VirtualDevice::Report& report) {
        requested(Write);
        const uint8_t data = report.at(1);
        std::optional<bool> command;
        if (m_kind.isSecondGeneration()) {
            if (report[0] != kMuteCommand) return;
            const bool isNew = std::exchange(m_lastValue, data) != data || m_kind.output == Kind::Value;
            if (isNew && data != 0) command = data == 2;
        } else if (report[0] == kOutput) {
            const bool bit = (data & kMuteBit) != 0;
            if (std::exchange(m_lastBit, bit) != bit || m_kind.output == Kind::Level) command = bit;
        } else if (report[0] == kState) {
            m_link = (data & kLinkState) != 0;
            command = (data & kMutedState) != 0;
        }
        if (!command || m_ignores || !set(*command) || m_kind.echo == Kind::Never) return;
        m_echoes.post([this] {
            if (m_kind.echo == Kind::Late) Platform::sleepFor(500ms);
            tell(0);
        });
    }

    bool set(bool mute) {
        const bool hasChanged = m_muted.exchange(mute) != mute;
        m_unit.setFeature({kState, uint8_t((mute ? kMutedState : 0) | (m_link ? kLinkState : 0))});
        return hasChanged;
    }

    void tell(uint8_t key) {
        const std::lock_guard lock(m_tellMutex);
        if (m_kind.tells == Kind::State) return m_unit.send({kInput, m_muted});
        m_unit.send({kInput, uint8_t(m_kind.tells == Kind::Changes ? key | kChanged : key)});
        m_unit.send({kInput, 0});
        if (m_kind.tells != Kind::ChangesNext) return;
        m_unit.send({kInput, kChanged});
        m_unit.send({kInput, 0});
    }

    const Kind& m_kind;
    VirtualDevice& m_unit;
    std::atomic<bool> m_muted = false;
    std::atomic<bool> m_link = false;
    std::atomic<bool> m_isSlow = false;
    std::atomic<bool> m_ignores = false;
    std::atomic<Moment> m_keyDue = Never;
    bool m_lastBit = false;
    uint8_t m_lastValue = 0;
    std::mutex m_tellMutex;
    Platform::SerialQueue m_echoes{"Echoes"};
};

/// One object of the device, as a softphone or the window uses it.
class Side final : IDeviceListenerCallback {
public:
    explicit Side(IDevice& device) {
        device.getDeviceListener(&m_listener);
        m_listener->registerCallback(this);
    }
    ~Side() override { m_listener->unregisterCallback(this); }

    void wish(bool mute) { EXPECT_EQ(m_listener->setMute(mute), DM_RESULT_SUCCESS); }
    bool knows(bool muted) const {
        bool known = !muted;
        m_listener->getMute(known);
        return known == muted && m_heard == muted;
    }

    std::atomic<int> talks = 0; ///< presses of the talk button that it has heard of

private:
    void onHeadsetStateChanged(const DeviceListenerEventArgs& args) override {
        if (args.headsetStateChange == HS_STATE_CHANGE_MUTE_ON) m_heard = true;
        if (args.headsetStateChange == HS_STATE_CHANGE_MUTE_OFF) m_heard = false;
    }
    void onHeadsetButtonPressed(const DeviceListenerEventArgs& args) override {
        if (args.headsetButton == HEADSET_BUTTON_TALK) ++talks;
    }
    void onBaseButtonPressed(const DeviceListenerEventArgs&) override {}
    void onBaseStateChanged(const DeviceListenerEventArgs&) override {}
    void onATDStateChanged(const DeviceListenerEventArgs&) override {}

    IDeviceListener* m_listener = nullptr;
    std::atomic<bool> m_heard = false;
};

template <typename Command, typename Events, typename Listener>
void play(const Kind& kind, unsigned seed) {
    std::optional<Headset> headset;
    AttachedDevice<Command, Events, Listener> attached(
        describe(kind), [&](VirtualDevice& unit) { headset.emplace(kind, unit); }, pageOf(kind));
    const std::shared_ptr<void> end(nullptr, [&](void*) { headset->stop(); });
    const auto other = attached.openAgain();
    Side sides[] = {Side(*attached.device), Side(*other)};
    std::mt19937 random(seed);
    std::string steps;
    std::optional<bool> isMuted = false; // what the last press or wish made it, if that is certain
    int talks = 0;
    bool ignores = false;
    const auto ignore = [&](bool on) {
        headset->ignoreCommands(ignores = on);
        steps += on ? "it ignores commands; " : "it follows commands; ";
    };
    const auto allAgree = [&] {
        const bool muted = isMuted.value_or(headset->isMuted());
        return headset->isMuted() == muted && sides[0].knows(muted) && sides[1].knows(muted);
    };
    for (int round = 0; round < 10; ++round) {
        for (unsigned step = 0, count = 1 + random() % 4; step < count; ++step) {
            const unsigned choice = random() % 9;
            if (choice < 3) {
                headset->pressKey();
                isMuted = headset->isMuted();
                steps += *isMuted ? "key mutes; " : "key opens; ";
                headset->pressTalk(); // both have heard of the key when they hear of this
                ++talks;
                ASSERT_TRUE(eventually([&] { return sides[0].talks == talks && sides[1].talks == talks; }));
                ASSERT_TRUE(eventually(allAgree)) << steps;
            } else if (choice < 6) {
                const bool mute = random() % 2;
                steps += mute ? "wish to mute; " : "wish to open; ";
                sides[choice % 2].wish(mute);
                isMuted = mute || !ignores ? std::optional(mute) : std::nullopt;
            } else if (choice == 8) {
                if (kind.hasFeature()) ignore(!ignores);
            } else if (choice == 6) {
                steps += "ring; ";
                attached.command().setRing(random() % 2);
            } else {
                steps += "link; ";
                attached.command().setAudioState(random() % 2 ? AUDIO_STATE_MONOON : AUDIO_STATE_MONOOFF);
            }
            if (random() % 2) Platform::sleepFor(300ms);
        }
        if (ignores) ignore(false);
        Platform::sleepFor(2500ms);
        steps += "quiet; ";
        ASSERT_TRUE(eventually(allAgree))
            << "the headset is " << (headset->isMuted() ? "muted" : "open") << " after: " << steps;
    }
}

class MuteSequences : public testing::TestWithParam<Kind> {};

TEST_P(MuteSequences, EndInAgreement) {
    const Platform::FasterClock fast(20);
    const Kind& kind = GetParam();
    const char* const number = std::getenv("SEED");
    const unsigned seed = number ? std::atoi(number) : 2;
    if (kind.isSecondGeneration())
        play<BaseHostCommand2, BaseDeviceEvents2, BaseDeviceListener2>(kind, seed);
    else
        play<BaseHostCommand, BaseDeviceEvents, BaseDeviceListener>(kind, seed);
}

TEST_P(MuteSequences, TheFirstReportLeavesTheHeadsetMuted) {
    const Kind& kind = GetParam();
    if (kind.output != Kind::Level || !kind.hasFeature()) return;
    std::optional<Headset> headset;
    AttachedDevice<> attached(describe(kind), [&](VirtualDevice& unit) {
        headset.emplace(kind, unit);
        headset->startMuted();
    });
    const std::shared_ptr<void> end(nullptr, [&](void*) { headset->stop(); });
    const Side side(*attached.device);
    attached.command().registerCommand(REGISTRATION_EXSIGNCM);
    EXPECT_TRUE(headset->isMuted());
    EXPECT_TRUE(eventually([&] { return side.knows(true); }));
}

TEST_P(MuteSequences, AsksAgainForAStateThatWasRefused) {
    const Platform::FasterClock fast(20);
    const Kind& kind = GetParam();
    if (kind.isSecondGeneration() || !kind.hasFeature()) return;
    std::optional<Headset> headset;
    AttachedDevice<> attached(describe(kind), [&](VirtualDevice& unit) { headset.emplace(kind, unit); });
    const std::shared_ptr<void> end(nullptr, [&](void*) { headset->stop(); });
    const Side side(*attached.device);
    const auto agreeOn = [&](bool muted) {
        return eventually([&] { return headset->isMuted() == muted && side.knows(muted); });
    };
    attached.listener().setMute(true);
    ASSERT_TRUE(agreeOn(true));
    Platform::sleepFor(2s);
    attached.unit.spoil(HidSocketDevice::GetFeature, kState, HidSocketDevice::Failed);
    headset->pressKey();
    EXPECT_TRUE(agreeOn(false));
}

/// What the product writes for a call that is answered while the user mutes.
struct Answer {
    const char* name;
    Headset::Moment keyPress;
    bool stopsRing, opensLink;
};

constexpr Answer kAnswers[] = {
    {"the ring ends", Headset::Write, true, false},
    {"the link opens", Headset::Write, false, true},
    {"the link opens, and its state has been read", Headset::Read, false, true},
    {"the ring ends and the link opens", Headset::Write, true, true},
};

class MuteWhileAnswering : public testing::TestWithParam<std::tuple<Kind, Answer>> {};

TEST_P(MuteWhileAnswering, LeavesTheUsersMute) {
    const auto& [kind, answer] = GetParam();
    if (kind.isSecondGeneration()) return; // its mute is a report of its own
    if (!kind.hasFeature() && answer.opensLink) return;
    std::optional<Headset> headset;
    AttachedDevice<> attached(describe(kind), [&](VirtualDevice& unit) { headset.emplace(kind, unit); });
    const std::shared_ptr<void> end(nullptr, [&](void*) { headset->stop(); });
    const auto other = attached.openAgain();
    const Side sides[] = {Side(*attached.device), Side(*other)};
    bool muted = true;
    attached.listener().getMute(muted);
    ASSERT_FALSE(muted);
    const auto allMuted = [&] { return headset->isMuted() && sides[0].knows(true) && sides[1].knows(true); };
    {
        // The new state may follow the press in a report of its own, within a second.
        const Platform::StoppedClock withinASecond;
        attached.command().setRing(true);
        headset->pressKeyAtNext(answer.keyPress);
        if (answer.stopsRing) attached.command().setRing(false);
        if (answer.opensLink) attached.command().setAudioState(AUDIO_STATE_MONOON);
        // A write that the headset did not answer in time is repeated only after the second, so afterwards.
        static_cast<void>(eventually(allMuted));
    }
    const Platform::FasterClock fast(5);
    Platform::sleepFor(1500ms); // late echoes and the second between two commands
    EXPECT_TRUE(eventually(allMuted)) << "the headset is " << (headset->isMuted() ? "muted" : "open");
}

INSTANTIATE_TEST_SUITE_P(Kinds, MuteSequences, testing::ValuesIn(kKinds));
INSTANTIATE_TEST_SUITE_P(Kinds, MuteWhileAnswering,
                         testing::Combine(testing::ValuesIn(kKinds), testing::ValuesIn(kAnswers)));

} // namespace
