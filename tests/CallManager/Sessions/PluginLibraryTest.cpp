// The functions that a plug-in library exports, made from its table.
#define TESSEL_MODULE_VERSION "1.2.3.4"
#include "Api/Sessions/PluginLibrary.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

template <int>
class Phone : public IPlugin {
public:
    Phone() { ++alive; }
    virtual ~Phone() { --alive; }
    int32_t init(ISessionManager*, ISessionManagerInt*) override { return 0; }
    int32_t exit() override { return 0; }
    int32_t getPluginName(wchar_t*, int32_t) override { return 0; }
    static inline int alive = 0;
};

// clang-format off
constexpr PluginEntry kPlugins[] = {
    {1, L"One", L"PhoneOne", PluginType::Softphone, L"one", {.initOnLoad = true, .canBeDefault = true}, pluginObject<Phone<1>>},
    {2, L"Two", L"PhoneTwo", PluginType::Service,   L"two", {.active = true},                           pluginObject<Phone<2>>, L"2"},
};
// clang-format on

} // namespace

TESSEL_PLUGIN_LIBRARY(kPlugins)
TESSEL_PLUGIN_RELEASE(kPlugins)

TEST(PluginLibrary, DescribesItsPlugins) {
    ASSERT_EQ(getPluginCount(), 2);
    const PluginProperties one = getPluginProperties(0), two = getPluginProperties(1);
    EXPECT_EQ(one.id, 1);
    EXPECT_STREQ(one.name, L"One");
    EXPECT_STREQ(one.className, L"PhoneOne");
    EXPECT_STREQ(one.type, L"Softphone");
    EXPECT_STREQ(one.code, L"3");
    EXPECT_STREQ(one.executable, L"one");
    const auto flags = [](const PluginProperties& plugin) {
        return std::vector<int>(&plugin.initOnLoad, &plugin.canEscalateToVoice + 1);
    };
    EXPECT_EQ(flags(one), std::vector({1, 0, 1, 0}));
    EXPECT_EQ(flags(two), std::vector({0, 1, 0, 0}));
    EXPECT_STREQ(two.code, L"2");
    EXPECT_EQ(getPluginProperties(2).id, 0);
}

TEST(PluginLibrary, HasOneObjectOfEachClass) {
    EXPECT_EQ(releasePlugin(), 0);
    IPlugin *first = nullptr, *again = nullptr, *unknown = nullptr;
    EXPECT_EQ(getPlugin(L"PhoneOne", &first), 0);
    getPlugin(L"PhoneOne", &again);
    EXPECT_EQ(getPlugin(L"phoneone", &unknown), 0);
    EXPECT_TRUE(first);
    EXPECT_EQ(first, again);
    EXPECT_FALSE(unknown);
    EXPECT_EQ(Phone<1>::alive, 1);
    EXPECT_EQ(Phone<2>::alive, 0);
    releasePlugin();
    EXPECT_EQ(releasePlugin(), 0);
    EXPECT_EQ(Phone<1>::alive, 0);
    getPlugin(L"PhoneOne", &first);
    EXPECT_EQ(Phone<1>::alive, 1);
    releasePlugin();
}
