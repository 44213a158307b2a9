#include "Utility/Files/PropertyFile.h"

#include "tests/Support/TemporaryHome.h"

#include <gmock/gmock.h>

#include <fstream>

using Corvex::PropertyFile;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

namespace {

class PropertyFileTest : public testing::Test {
protected:
    PropertyFile written(const std::string& text) const {
        std::ofstream(path, std::ios::binary) << text;
        return PropertyFile(path);
    }

    const TemporaryHome home;
    const std::string path = home.path() / "Tessel.prop";
};

TEST_F(PropertyFileTest, ReadsBooleansAndLists) {
    const PropertyFile file = written("localdfu=true\nsupportedDevices=0xAB,C052,,zz,1FFFFFFFF\nlist=1A, 2B");
    EXPECT_TRUE(file.read("localdfu", false));
    EXPECT_THAT(file.read("supportedDevices", std::vector<int32_t>{7}), ElementsAre(7, 171, 49234, 0, -1));
    EXPECT_THAT(file.read("list", std::vector<int32_t>()), ElementsAre(26));
    EXPECT_THAT(file.read("missing", std::vector<int32_t>{7}), ElementsAre(7));
    EXPECT_TRUE(file.read("missing", true));
    for (const char* const value : {"True", "1", "yes", "", " "})
        EXPECT_FALSE(written(std::string("localdfu=") + value).read("localdfu", true)) << value;
}

TEST_F(PropertyFileTest, TrimsNothingAndSkipsMalformedLines) {
    const PropertyFile file =
        written("localdfu = true\na=b # note\n# x=1\n;y=1\n\n;;\nn=1\nn=\nm=1=2\r\nlast=1\r\n");
    EXPECT_THAT(file.properties(), UnorderedElementsAre("localdfu ", "a", "n", "last"));
    EXPECT_FALSE(file.read("localdfu", false));
    std::string text = "before";
    EXPECT_EQ(file.parse("localdfu", text), -1);
    EXPECT_EQ(text, "before");
    // The result tells whether anything is left behind the word.
    EXPECT_EQ(file.parse("a", text), 0);
    EXPECT_EQ(text, "b");
    EXPECT_EQ(file.parse("localdfu ", text), -1);
    EXPECT_EQ(text, "true");
    EXPECT_EQ(file.parse("n", text), -1);
    EXPECT_EQ(text, "");
    EXPECT_THAT(PropertyFile(path + ".missing").properties(), IsEmpty());
}

} // namespace
