#include "CallManager/SoftphoneMute.h"

#include <gtest/gtest.h>

#include <chrono>
#include <sstream>
#include <string>

using namespace std::chrono_literals;

namespace {

/// The steps are times in milliseconds, each with what happens then: the softphone is told "M" or "O", for
/// muted and open, or says "m" or "o". The result has each word that it says, with a "!" when that is a wish.
struct Row {
    const char* name;
    const char* steps;
    const char* result;
};

// clang-format off
constexpr Row kRows[] = {
    {"a click",                                  "0m 300o",                       "m!o!"},
    {"a late confirmation",                      "0M 900m 1900o",                 "mo!"},
    {"a click after the confirmation",           "0M 50m 300o",                   "mo!"},
    {"a confirmation that the user overtook",    "0M 300O 500m 800o 900m",        "mom!"},
    {"an opening that the user overtook",        "0O 300M 500o 800m 900o",        "omo!"},
    {"three presses and a slow softphone",       "0M 300O 600M 1000m 1300o 1600m 1700o", "momo!"},
    {"a softphone that confirms nothing",        "0M 300O 2000m 2300o",           "m!o!"},
    {"a click before it does what it was told",  "0O 100o 300m 400o",             "om!o"},
    {"a call that begins open",                  "0M 20o 40o 1600o",              "ooo!"},
};
// clang-format on

TEST(SoftphoneMute, TellsWishesFromLateConfirmations) {
    for (const Row& row : kRows) {
        Corvex::SoftphoneMute softphone;
        std::istringstream steps(row.steps);
        std::string result;
        int time = 0;
        for (char what = 0; steps >> time >> what;) {
            const Platform::TimePoint now{1h + std::chrono::milliseconds(time)};
            if (what == 'M' || what == 'O')
                softphone.told(what == 'M', now);
            else
                result += softphone.isWish(what == 'm', now) ? std::string{what, '!'} : std::string{what};
        }
        EXPECT_EQ(result, row.result) << row.name;
    }
}

/// It may still do what it was told before its user clicked.
TEST(SoftphoneMute, IsToldAgainWhatItMayUndo) {
    const Platform::TimePoint now{1h};
    Corvex::SoftphoneMute softphone;
    softphone.told(true, now);
    softphone.isWish(false, now + 300ms);
    EXPECT_FALSE(softphone.knows(false, now + 400ms));
    EXPECT_TRUE(softphone.knows(false, now + 2s));
}

} // namespace
