#include "Utility/Files/Serializer.h"

#include "tests/Support/TemporaryHome.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>

namespace {

struct Note {
    std::wstring text;
    bool isBroken = false;

    template <typename Archive>
    void serialize(Archive& archive, unsigned) {
        Corvex::serializeText(archive, "text", text);
        if (isBroken) throw std::runtime_error("no more of it");
    }
};

TEST(Serializer, KeepsTheFileWhenAWriteFails) {
    const TemporaryHome home;
    const std::wstring path = Converter::ConvertUTF8ToWString(std::getenv("HOME")) + L"/new folder/note.xml";
    const Corvex::Serializer<Note> file(path);
    ASSERT_TRUE(file.Serialize({L"first"}));
    EXPECT_FALSE(file.Serialize({L"second", true}));
    Note read;
    ASSERT_TRUE(file.Deserialize(read));
    EXPECT_EQ(read.text, L"first");
}

TEST(Serializer, TakesAPathOfLettersOrOfWidenedBytes) {
    const TemporaryHome home;
    const std::string path = home.path() / "jürgen/note.xml";
    for (const std::wstring& wide :
         {Converter::ConvertUTF8ToWString(path), Converter::ConvertToWString(path)}) {
        EXPECT_TRUE(Corvex::Serializer<Note>(wide).Serialize({L"text"}));
        EXPECT_TRUE(std::filesystem::remove(path));
    }
}

TEST(Serializer, ReadsWhatACutFileStillHolds) {
    const TemporaryHome home;
    const std::filesystem::path path = home.path() / "note.xml";
    const Corvex::Serializer<Note> file(path.wstring());
    ASSERT_TRUE(file.Serialize({L"text"}));
    std::string text;
    std::getline(std::ifstream(path), text, '\0');
    const size_t endOfNote = text.find("</XMLRoot>") + std::strlen("</XMLRoot>");
    for (size_t size = text.size(); size > 0; --size) {
        std::filesystem::resize_file(path, size);
        Note read;
        EXPECT_EQ(file.Deserialize(read), size >= endOfNote) << size;
    }
}

} // namespace
