#include "Protocols/CxAudioHidLib/ChipTables.h"

#include <array>

namespace CxAudio {
namespace {

// clang-format off
constexpr MemoryTable CX20562MemoryInfo = {{
    // type, access, start, end, size, limit, out id, in id, word size, payload, out offset, in offset
    {0, 1, 0x0000, 0x1FFF, 0x2000, 0x1FFF, 8, 9, 1, 1, 4, 2},
    {1, 3, 0x0000, 0x1BFF, 0x1C00, 0x1FFF, 8, 9, 1, 1, 4, 2},
    {2, 1, 0x1C00, 0x7BFF, 0x6000, 0x1FFF, 8, 9, 1, 1, 4, 2},
    {3, 7, 0x0000, 0x27FF, 0x2800, 0x1FFF, 8, 9, 2, 2, 3, 1},
    {4, 5, 0x0000, 0x27FF, 0x2800, 0x1FFF, 8, 9, 2, 2, 3, 1},
    {5, 0, 0,      0,      0,      0,      0, 0, 1, 0, 0, 0},
}};

constexpr MemoryTable memoriesWithPayload(uint8_t payload) {
    return {{
        {0, 3, 0, 0x1FFFF, 0x20000, 0x1FFFF, 4, 5, 1, payload, 5, 1},
        {1, 3, 0, 0x027FF, 0x02800, 0x0FFFF, 4, 5, 1, 32,      5, 1},
        {2, 1, 0, 0x027FF, 0x02800, 0x0FFFF, 4, 5, 1, 32,      5, 1},
        {3, 7, 0, 0x027FF, 0x02800, 0x00FFF, 4, 5, 2, 2,       4, 1},
        {4, 5, 0, 0x027FF, 0x02800, 0x00FFF, 4, 5, 2, 2,       4, 1},
        {5, 3, 0, 0x01FFF, 0x02000, 0x1FFFF, 4, 5, 1, payload, 5, 1},
    }};
}
constexpr MemoryTable CX2070xMemoryInfo = memoriesWithPayload(32);
constexpr MemoryTable CX2077xMemoryInfo = memoriesWithPayload(1);

constexpr uint32_t no = kUnknown;

/// One row for each property and one column for each device type. The last column, the CX20805's, is all 0.
constexpr uint32_t AllHidDevProperties[PropCount][CXHID_DEVTYPE_LAST] = {
    /*  0 */ {no,     no,     no,     no,     no,     no,     0x14,   no},
    /*  1 */ {0x04,   0x20,   0x20,   0x20,   0x20,   0x20,   0x20,   0x20},
    /*  2 */ {0x22,   0x22,   0x22,   0x22,   0x22,   0x22,   0x22,   0x22},
    /*  3 */ {3,      3,      3,      3,      3,      3,      3,      3},
    /*  4 */ {0x25,   0x25,   0x25,   0x25,   0x25,   0x25,   0x25,   0x25},
    /*  5 */ {4,      4,      4,      4,      4,      4,      4,      4},
    /*  6 */ {0x32,   0x32,   0x32,   0x32,   0x32,   0x32,   0x32,   0x32},
    /*  7 */ {0x34,   0x34,   0x34,   0x34,   0x34,   0x34,   0x34,   0x34},
    /*  8 */ {0x36,   0x36,   0x36,   0x36,   0x36,   0x36,   0x36,   0x36},
    /*  9 */ {0x38,   0x38,   0x38,   0x38,   0x38,   0x38,   0x38,   0x38},
    /* 10 */ {no,     0x3A,   0x3A,   0x3A,   0x3A,   0x3A,   0x3A,   0x3A},
    /* 11 */ {no,     no,     0x3C,   no,     0x3C,   0x3C,   0x3C,   0x3C},
    /* 12 */ {no,     no,     0x3E,   no,     0x3E,   0x3E,   0x3E,   0x3E},
    /* 13 */ {no,     0x3E,   0x40,   0x40,   0x40,   0x40,   0x40,   0x40},
    /* 14 */ {no,     0x40,   0x42,   0x42,   0x42,   0x42,   0x42,   0x42},
    /* 15 */ {no,     0xCC,   0x12C,  0x12C,  0x12C,  0x12C,  0x12C,  0x12C},
    /* 16 */ {no,     0x10C,  0x16E,  0x16E,  0x16E,  0x18C,  0x18C,  0x18C},
    /* 17 */ {no,     0x298,  0x252,  0x96,   0x252,  0x2A9,  0x2A9,  0x2A9},
    /* 18 */ {0x3E,   0x3A4,  0x3C0,  0x204,  0x40E,  0x435,  0x435,  0x435},
    /* 19 */ {},
    /* 20 */ {no,     no,     no,     no,     no,     no,     0x171,  no},
    /* 21 */ {no,     no,     no,     no,     no,     no,     0x174,  no},
    /* 22 */ {no,     no,     no,     no,     no,     no,     0x176,  no},
    /* 23 */ {no,     no,     no,     no,     no,     no,     0x171,  no},
    /* 24 */ {no,     no,     no,     no,     no,     no,     0x174,  no},
    /* 25 */ {no,     no,     no,     no,     no,     no,     0x176,  no},
    /* 26 */ {no,     0x1293, 0x123B, 0x149B, 0x1283, 0x128B, 0x128B, 0x128B},
    /* 27 */ {0x166E, 0x1584, 0x155F, 0x1699, 0x1613, 0x1628, 0x148F, 0x14BD},
    /* 28 */ {no,     0x1001, 0x1001, 0x1001, 0x1001, 0x1001, 0x1001, 0x1001},
    /* 29 */ {0x4C,   0x4C,   0x4C,   0x4C,   0x4C,   0x4C,   0x4C,   0x4C},
    /* 30 */ {no,     0,      0,      0,      0,      0,      0,      0},
    /* 31 */ {no,     1,      1,      1,      1,      1,      1,      1},
    /* 32 */ {no,     2,      2,      2,      2,      2,      2,      2},
    /* 33 */ {no,     3,      3,      3,      3,      3,      3,      3},
    /* 34 */ {no,     4,      4,      4,      4,      4,      4,      4},
    /* 35 */ {no,     no,     5,      no,     5,      5,      5,      5},
    /* 36 */ {no,     no,     6,      no,     6,      6,      6,      6},
    /* 37 */ {no,     0x21,   0x21,   0x21,   0x21,   0x21,   0x21,   0x21},
    /* 38 */ {},
    /* 39 */ {},
    /* 40 */ {},
    /* 41 */ {1,      1,      1,      1,      1,      1,      1,      1},
    /* 42 */ {},
};
// clang-format on

} // namespace

// clang-format off
const std::array<_CXHID_AUDIO_DEVINFO, CXHID_DEVTYPE_LAST> DeviceInfo = {{
    // type, options, memories, the flags for write, type 3, EEPROM and OTP, usage, input and output length
    {CXHID_DEVTYPE_CX20562, 0x30, &CX20562MemoryInfo, 0x80, 0x40, 0x20, 0x00, kChipUsagePage, kChipUsage,  3,  6, "CAT_V033"},
    {CXHID_DEVTYPE_CX2070x, 0x01, &CX2070xMemoryInfo, 0x40, 0x80, 0x20, 0x00, kChipUsagePage, kChipUsage, 33, 37, "CHAN_"},
    {CXHID_DEVTYPE_CX2077x, 0x01, &CX2077xMemoryInfo, 0x40, 0x80, 0x20, 0x00, kChipUsagePage, kChipUsage, 33, 37, "CATP_"},
    {CXHID_DEVTYPE_CX2076x, 0x30, &CX20562MemoryInfo, 0x80, 0x40, 0x20, 0x00, kChipUsagePage, kChipUsage,  3,  6, "TIKI_"},
    {CXHID_DEVTYPE_CX2085x, 0x01, &CX2077xMemoryInfo, 0x40, 0x80, 0x20, 0x00, kChipUsagePage, kChipUsage, 33, 37, "SHERMAN_"},
    {CXHID_DEVTYPE_CX2089x, 0x01, &CX2077xMemoryInfo, 0x40, 0x80, 0x20, 0x00, kChipUsagePage, kChipUsage, 35, 39, "ANDRUS_"},
    {CXHID_DEVTYPE_CX2198x, 0x01, &CX2077xMemoryInfo, 0x40, 0x80, 0x20, 0x08, kChipUsagePage, kChipUsage, 35, 39, "FREEMAN_V03"},
    {CXHID_DEVTYPE_CX2098x, 0x01, &CX2077xMemoryInfo, 0x40, 0x80, 0x20, 0x08, kChipUsagePage, kChipUsage, 35, 39, "FREEMAN_"},
    {CXHID_DEVTYPE_CX20805, 0x00, nullptr,            0x00, 0x00, 0x00, 0x00, kChipUsagePage, kChipUsage, 62, 62, "CAPE"},
}};
// clang-format on

void _CXHID_AUDIO_DEVINFO::describe(_HID_DEV_INFO& record) const {
    record.UsagePage = UsagePage;
    record.Usage = Usage;
    record.InputReportLength = InputReportLength;
    record.OutputReportLength = OutputReportLength;
}

uint32_t GetDeviceProperty(DeviceType type, uint32_t index) {
    return isKnown(type) && index < PropCount ? AllHidDevProperties[index][type] : kUnknown;
}

} // namespace CxAudio
