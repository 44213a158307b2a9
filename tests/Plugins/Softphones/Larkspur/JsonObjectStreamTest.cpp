#include "Plugins/Softphones/Larkspur/JsonObjectStream.h"

#include "tests/Support/LogCapture.h"

#include <gmock/gmock.h>

#include <vector>

using ::testing::ElementsAre;

namespace {

TEST(JsonObjectStream, CutsWhateverWayTheBytesCome) {
    const std::string first = R"({"a":{"b":"}{\"\\"},"c":[{}]})", second = "{}", third = "{\"\":\"\\\"}\"}";
    const std::string cutOff("{\"a\":\"{\0}", 9);
    const std::string text = "\n" + first + second + "\n}" + cutOff + third + "{\"unfinished\"";
    for (size_t piece = 1; piece <= text.size(); ++piece) {
        JsonObjectStream stream;
        std::vector<std::string> objects;
        const auto keep = [&](const std::string& object) { objects.push_back(object); };
        for (size_t from = 0; from < text.size(); from += piece)
            stream.add(std::string_view(text).substr(from, piece), keep);
        EXPECT_THAT(objects, ElementsAre(first, second, third)) << "pieces of " << piece;
        stream.clear();
        stream.add("}" + second, keep);
        EXPECT_EQ(objects.size(), 4u);
    }
}

TEST(JsonObjectStream, DropsWhatGrowsTooLong) {
    const LogCapture log;
    JsonObjectStream stream;
    std::vector<std::string> objects;
    const auto keep = [&](const std::string& object) { objects.push_back(object); };
    const std::string large = "{\"" + std::string(1 << 19, 'x') + "\"}";
    stream.add(large + "{\"" + std::string(3 << 19, 'x') + "\"}{}", keep);
    EXPECT_THAT(objects, ElementsAre(large, "{}"));
    EXPECT_EQ(log.count("A message is too long and was dropped"), 1);
}

} // namespace
