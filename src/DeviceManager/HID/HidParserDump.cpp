#include "DeviceManager/HID/HidParser.h"

#include <cstdio>
#include <iterator>
#include <string>

namespace {

constexpr const char* kTypeNames[] = {"Main", "Global", "Local", "reserved"};

struct TagName {
    uint8_t type;
    uint8_t tag;
    const char* name;
};

// clang-format off
constexpr TagName kTagNames[] = {
    {0, 8,  "INPUT"},
    {0, 9,  "OUTPUT"},
    {0, 10, "COLLECTION"},
    {0, 11, "FEATURE"},
    {0, 12, "END_COLLECTION"},
    {1, 0,  "USAGE_PAGE"},
    {1, 1,  "LOGICAL_MIN"},
    {1, 2,  "LOGICAL_MAX"},
    {1, 3,  "PHYSICAL_MIN"},
    {1, 4,  "PHYSICAL_MAX"},
    {1, 5,  "UNIT_EXPONENT"},
    {1, 6,  "UNIT"},
    {1, 7,  "REPORT_SIZE"},
    {1, 8,  "REPORT_ID"},
    {1, 9,  "REPORT_COUNT"},
    {1, 10, "USAGE_PUSH"},
    {1, 11, "USAGE_POP"},
    {2, 0,  "USAGE_ID"},
    {2, 1,  "USAGE_MIN"},
    {2, 2,  "USAGE_MAX"},
    {2, 3,  "DESIGNATOR_INDEX"},
    {2, 4,  "DESIGNATOR_MIN"},
    {2, 5,  "DESIGNATOR_MAX"},
    {2, 7,  "STRING_INDEX"},
    {2, 8,  "STRING_MIN"},
    {2, 9,  "STRING_MAX"},
    {2, 10, "DELIMINATOR"},
};

/// What a clear and a set flag of an input, output or feature item mean, lowest bit first.
constexpr const char* kFlagWords[][2] = {
    {"Data",            "Constant"},
    {"Array",           "Variable"},
    {"Absolute",        "Relative"},
    {"No Wrap",         "Wrap"},
    {"Linear",          "Non Linear"},
    {"Preferred State", "No Preferred State"},
    {"No Null",         "Null State"},
    {"Non Volatile",    "Volatile"},
    {"Bit Field",       "Buffered Bytes"},
};

constexpr const char* kCollectionTypes[] = {
    "physical", "application", "logical", "report", "named array", "usage switch", "usage modifier",
};
// clang-format on

const char* getTagName(const hid_item& item) {
    for (const TagName& name : kTagNames)
        if (name.type == item.type && name.tag == item.tag) return name.name;
    return "UNKOWN";
}

std::string describe(const hid_item& item) {
    std::string text = getTagName(item);
    if (item.type != 0) {
        char value[16];
        std::snprintf(value, sizeof(value), " 0x%x", item.value);
        text += value;
        if (item.type == 1 && item.tag == 0) {
            if (item.value == kVendorPage) text += " (Corvex)";
            if (item.value == 0x0B) text += " (Telephony)";
            if (item.value == 0x0C) text += " (Consumer)";
        }
    } else if (item.tag == hid_parser::Collection) {
        if (item.value < std::size(kCollectionTypes)) text = text + " " + kCollectionTypes[item.value];
    } else if (item.tag != hid_parser::EndCollection) {
        for (size_t bit = 0; bit < std::size(kFlagWords); ++bit)
            text = text + (bit == 0 ? " " : ", ") + kFlagWords[bit][item.value >> bit & 1];
    }
    return text;
}

} // namespace

void hid_parser::dump() const {
    std::puts("ALL ITEMS -------------------------------------------------");
    for (const hid_item& item : m_items) {
        std::printf("%s %s tag=%d size=%zu data=", kTypeNames[item.type], getTagName(item), item.tag,
                    item.data.size());
        for (const uint8_t byte : item.data)
            std::printf("%02x ", byte);
        std::printf("\n    %s\n", describe(item).c_str());
    }
}
