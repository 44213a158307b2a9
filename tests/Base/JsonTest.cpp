#include "Base/JsonDeSerializer.h"
#include "Base/JsonSerializer.h"

#include "tests/Support/LogCapture.h"

#include <gtest/gtest.h>

#include <fstream>
#include <string>
#include <vector>

namespace {

struct Item {
    std::string name;
    int size = 0;

    static Item deserialize(JsonDeSerializer& reader) {
        Item item;
        reader.getValue("name", item.name);
        reader.getValue("size", item.size);
        return item;
    }
    static void serialize(JsonSerializer& writer, const Item& item) {
        writer.setValue("size", item.size);
        writer.setValue("name", item.name);
    }
    bool operator==(const Item&) const = default;
};

struct ItemSizeOnly {
    static void deserialize(JsonDeSerializer& reader, Item& item) { reader.getValue("size", item.size); }
};

/// The member "k" of {"k":<json>}, read as a T.
template <typename T>
T read(const std::string& json) {
    JsonDeSerializer reader("{\"k\":" + json + "}");
    T value{};
    reader.getValue("k", value);
    return value;
}

std::vector<std::string> texts(const std::string& json) {
    std::vector<std::string> items{"before"};
    JsonDeSerializer(json).getArray("k", items);
    return items;
}

} // namespace

TEST(JsonDeSerializer, TakesOnlyTheKindOfTheType) {
    const LogCapture log;
    EXPECT_EQ(read<int>("-7"), -7);
    EXPECT_EQ(read<unsigned int>("3000000000"), 3000000000u);
    EXPECT_EQ(read<long long>("3000000000"), 3000000000);
    EXPECT_EQ(read<long long>("true"), 1);
    EXPECT_EQ(read<unsigned long long>("18446744073709551615"), 18446744073709551615u);
    EXPECT_EQ(read<float>("5"), 5.0f);
    EXPECT_EQ(read<double>("5.0"), 5.0);
    EXPECT_EQ(read<bool>("true"), true);
    EXPECT_EQ(read<std::string>("\"\xC3\xBC\""), "\xC3\xBC");
    EXPECT_EQ(log.messages().size(), 0u);

    EXPECT_EQ(read<int>("3000000000"), 0);
    EXPECT_EQ(read<int>("5.0"), 0);
    EXPECT_EQ(read<int>("null"), 0);
    EXPECT_EQ(read<unsigned int>("5"), 0u);
    EXPECT_EQ(read<double>("5"), 0.0);
    EXPECT_EQ(read<bool>("1"), false);
    EXPECT_EQ(read<std::string>("true"), "");
    // The right kind, but too large or too small for the type.
    EXPECT_EQ(read<int>("-3000000000"), 0);
    EXPECT_EQ(read<long long>("18446744073709551615"), 0);
    EXPECT_EQ(read<unsigned long long>("-1"), 0u);
    const std::vector<std::string> lines = log.messages();
    EXPECT_EQ(lines.size(), 10u);
    EXPECT_EQ(lines.front(), "\"k\" is not member of json message or of wrong type");
}

TEST(JsonDeSerializer, ReadsRecords) {
    const LogCapture log;
    JsonDeSerializer reader(R"({"item":{"name":"a","size":1}, "null":null, "array":[{"size":1}], // comment
                                "items":[{"name":"b"}, null, 7]})");
    Item item{"old", 9};
    reader.getValue<ItemSizeOnly>("item", item);
    EXPECT_EQ(item, (Item{"old", 1}));
    reader.getValue<ItemSizeOnly>("missing", item);
    EXPECT_EQ(item, (Item{"old", 1}));
    reader.getValue("item", item);
    EXPECT_EQ(item, (Item{"a", 1}));
    EXPECT_EQ(log.messages(),
              (std::vector<std::string>{"expected \"missing\" to be complex json object type"}));
    reader.getValue("null", item);
    EXPECT_EQ(item, Item());
    EXPECT_EQ(log.messages().size(), 3u); // one for each of the record's keys
    item = {"old", 9};
    reader.getValue("array", item);
    EXPECT_EQ(item, Item());

    std::vector<Item> items(2);
    reader.getArray("items", items);
    ASSERT_EQ(items.size(), 5u);
    EXPECT_EQ(items[2], (Item{"b", 0}));
    EXPECT_EQ(items[3], Item());
    EXPECT_EQ(items[4], Item());
    reader.getArray("null", items);
    reader.getArray("item", items);
    EXPECT_EQ(items.size(), 5u);
    EXPECT_EQ(log.messages().back(), "expected \"item\" to be json array (of  object type");

    EXPECT_TRUE(reader.isMember("null"));
    EXPECT_FALSE(reader.isMember("name"));
    EXPECT_EQ(reader.getMemberNames(), (std::vector<std::string>{"array", "item", "items", "null"}));
}

TEST(JsonDeSerializer, ConvertsTheItemsOfPlainArrays) {
    const LogCapture log;
    EXPECT_EQ(texts(R"({"k":["a", null, true, {}]})"),
              (std::vector<std::string>{"before", "a", "", "true", ""}));
    EXPECT_EQ(log.messages().size(), 0u);
    EXPECT_EQ(texts(R"({"k":"a"})"), std::vector<std::string>{"before"});
    EXPECT_EQ(log.messages().back(), "expected \"k\" to be json array (of integral types) object type");
}

TEST(JsonDeSerializer, ReadsBrokenDocumentsAsFarAsTheyAreSound) {
    for (const std::string& document :
         {std::string(), std::string("not json"), std::string("[1]"), std::string("5"),
          std::string(5000, '['), "{\"a\":" + std::string(5000, '[')}) {
        JsonDeSerializer reader(document);
        int value = 9;
        reader.getValue("a", value);
        EXPECT_EQ(value, 0);
        EXPECT_FALSE(reader.isMember("a"));
        EXPECT_TRUE(reader.getMemberNames().empty());
    }
    int value = 0;
    JsonDeSerializer(R"({"a":1,"b":)").getValue("a", value);
    EXPECT_EQ(value, 1);
    std::ifstream folder("/");
    EXPECT_FALSE(JsonDeSerializer(folder).isSound());
}

TEST(JsonSerializer, WritesOneLineWithSortedKeys) {
    EXPECT_EQ(JsonSerializer().serialize(), "{}\n");
    JsonSerializer writer;
    writer.setValue("b", 1);
    writer.setValue("b", -3);
    writer.setValue("a", 3000000000u);
    writer.setValue("f", 0.1f);
    writer.setValue("g", 0.1);
    writer.setValue("h", 5.0);
    writer.setValue("t", "\xC3\xBC\n\"");
    writer.setValue("r", Item{"x", 2});
    writer.setArray("s", std::vector<std::string>{"1", "2"});
    writer.setArray("u", std::vector<Item>());
    writer.setStringMap("v", {});
    writer.setVectorMap("w", {{"k", {"1"}}});
    writer.setMapMap("x", {{"k", {{"d", 1.5}, {"i", 1}, {"o", true}, {"s", std::string("t")}}}});
    EXPECT_EQ(writer.serialize(),
              "{\"a\":3000000000,\"b\":-3,\"f\":0.1000000014901161,\"g\":0.1,\"h\":5.0,"
              "\"r\":{\"name\":\"x\",\"size\":2},\"s\":[\"1\",\"2\"],\"t\":\"\xC3\xBC\\n\\\"\","
              "\"u\":[],\"v\":{},\"w\":{\"k\":[\"1\"]},"
              "\"x\":{\"k\":{\"d\":{},\"i\":1,\"o\":true,\"s\":\"t\"}}}\n");

    writer.setRootArray(std::vector<Item>());
    EXPECT_EQ(writer.serialize(), "[]\n");
    writer.setRootArray(std::vector<Item>{{"a", 1}, {"b", 2}});
    EXPECT_EQ(writer.serialize(), "[{\"name\":\"a\",\"size\":1},{\"name\":\"b\",\"size\":2}]\n");
}

TEST(JsonSerializer, StateFilesComeBackAsTheyWere) {
    const std::string path = testing::TempDir() + "JsonTest.json";
    const std::vector<Item> written{{"\xC3\xBC", 1}, {"", 2}};
    JsonSerializer writer;
    writer.setArray("items", written);
    {
        std::ofstream file(path);
        writer.serializeToFile(file);
    }
    std::ifstream file(path);
    std::string text(std::istreambuf_iterator<char>(file), {});
    EXPECT_TRUE(text.starts_with("{\n\t\"items\" : "));
    EXPECT_TRUE(text.ends_with("}\n"));
    file.seekg(0);
    std::vector<Item> read;
    JsonDeSerializer(file).getArray("items", read);
    EXPECT_EQ(read, written);
}
