#include "CallManager/SoftphoneMute.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <functional>
#include <map>
#include <optional>
#include <random>
#include <sstream>
#include <string>
#include <utility>

using namespace std::chrono_literals;

namespace {

Platform::TimePoint at(int milliseconds) {
    return Platform::TimePoint{1h + std::chrono::milliseconds(milliseconds)};
}

/// The steps are times in milliseconds, each with what happens then: the headset is muted or opened, "M" or
/// "O", or the softphone says "m" or "o". The result has what the softphone is told, and what it says, with a
/// "!" when that is a wish.
struct Row {
    const char* name;
    const char* steps;
    const char* result;
};

// clang-format off
constexpr Row kRows[] = {
    {"clicks",                                "0m 300o",                               "m!o!"},
    {"a late answer, then a click",           "0M 900m 1900o",                         "Mmo!"},
    {"an answer that the user overtook",      "0M 300O 900m 1100o",                    "MOmo"},
    {"a click after an opening",              "0M 50m 2000O 2300m 2400o 2500m",        "MmOmom!"},
    {"one thing at a time, once it answers",  "0M 500m 2000O 2300M 2600O 2700o 3000m", "MmOom!"},
    {"no answer at all",                      "0M 2000O 2300m",                        "MOm!"},
    {"a call that begins open",               "0M 20o 40m",                            "Mom"},
};
// clang-format on

TEST(SoftphoneMute, TellsWishesFromLateAnswers) {
    for (const Row& row : kRows) {
        Corvex::SoftphoneMute softphone;
        std::istringstream steps(row.steps);
        std::string result;
        int time = 0;
        for (char what = 0; steps >> time >> what;) {
            if (softphone.answerIsDue() && *softphone.answerIsDue() <= at(time)) softphone.giveUpAnswer();
            const bool muted = what == 'M' || what == 'm';
            if (what == 'm' || what == 'o') {
                result += softphone.isWish(muted, at(time)) ? std::string{what, '!'} : std::string{what};
            } else if (softphone.mustBeTold(muted)) {
                softphone.told(muted, false, at(time));
                result += what;
            }
        }
        EXPECT_EQ(result, row.result) << row.name;
    }
}

TEST(SoftphoneMute, IsAsBeforeWhenItWasMutedAndOpenedDuringHold) {
    Corvex::SoftphoneMute softphone;
    softphone.told(true, true, at(0));
    EXPECT_EQ(softphone.shows, std::nullopt);
    softphone.told(false, true, at(2000));
    EXPECT_EQ(softphone.shows, false);
}

enum class Answers { Always, WhenChanged, Never };

/// A user with a mute key and a softphone, both for one microphone. Time is counted in milliseconds.
class Conversation {
public:
    Conversation(unsigned seed, int slowness, Answers answers)
        : m_random(seed), m_answers(answers), m_wayThere(pick(5, slowness)), m_wayBack(pick(5, slowness)) {}

    void run() {
        int time = 1000;
        bool usedKey = true;
        for (int actions = 0; actions < 8; ++actions) {
            const bool usesKey = pick(0, 1) == 0;
            // The hand needs a moment from the headset to the mouse.
            time += (usesKey == usedKey ? 150 : 1000) + pick(0, 1) * pick(0, 4000);
            usedKey = usesKey;
            m_steps.emplace(time, [this, usesKey] { usesKey ? pressKey() : click(); });
        }
        while (!m_steps.empty()) {
            const auto next = m_steps.begin();
            m_now = next->first;
            const std::function<void()> step = std::move(next->second);
            m_steps.erase(next);
            step();
        }
    }

    bool headsetIsMuted = false;
    bool softphoneIsMuted = false;
    bool userHasMuted = false;

private:
    int pick(int from, int to) { return std::uniform_int_distribution(from, to)(m_random); }

    void pressKey() {
        userHasMuted = headsetIsMuted = !headsetIsMuted;
        keepInStep();
    }
    void click() {
        userHasMuted = softphoneIsMuted = !softphoneIsMuted;
        say();
    }
    void say() {
        m_lastHeard = std::max(m_lastHeard, m_now + m_wayBack + pick(0, 100));
        m_steps.emplace(m_lastHeard, [this, muted = softphoneIsMuted] {
            if (m_mute.isWish(muted, at(m_now))) headsetIsMuted = muted;
            keepInStep();
        });
    }
    void keepInStep() {
        if (!m_mute.mustBeTold(headsetIsMuted)) return;
        m_mute.told(headsetIsMuted, false, at(m_now));
        m_lastTold = std::max(m_lastTold, m_now + m_wayThere + pick(0, 100));
        m_steps.emplace(m_lastTold, [this, muted = headsetIsMuted] {
            const bool changes = std::exchange(softphoneIsMuted, muted) != muted;
            if (m_answers == Answers::Always || (m_answers == Answers::WhenChanged && changes)) say();
        });
        m_steps.emplace(m_now + 1500, [this] {
            if (!m_mute.answerIsDue() || at(m_now) < *m_mute.answerIsDue()) return;
            if (m_mute.giveUpAnswer()) headsetIsMuted = true;
            keepInStep();
        });
    }

    std::mt19937 m_random;
    const Answers m_answers;
    const int m_wayThere, m_wayBack;
    Corvex::SoftphoneMute m_mute;
    std::multimap<int, std::function<void()>> m_steps;
    int m_now = 0, m_lastTold = 0, m_lastHeard = 0;
};

/// However late the softphone is, both agree in the end, and after a mute the microphone is never open. An
/// opening may have to be repeated when the softphone is slow, or when it answers nothing.
TEST(SoftphoneMute, AgreesWithTheHeadsetInRandomSequences) {
    constexpr unsigned kSequences = 300;
    for (const int slowness : {50, 600})
        for (const Answers answers : {Answers::Always, Answers::WhenChanged, Answers::Never}) {
            unsigned lostOpenings = 0;
            for (unsigned seed = 0; seed < kSequences; ++seed) {
                Conversation talk(seed, slowness, answers);
                talk.run();
                EXPECT_EQ(talk.headsetIsMuted, talk.softphoneIsMuted) << seed;
                EXPECT_TRUE(talk.headsetIsMuted || !talk.userHasMuted) << seed;
                if (talk.headsetIsMuted && !talk.userHasMuted) ++lostOpenings;
            }
            EXPECT_LE(lostOpenings, answers == Answers::Never ? kSequences / 10 : kSequences / 100)
                << slowness << " ms";
        }
}

} // namespace
