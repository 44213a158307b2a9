#include "Protocols/WQEncoder/WQIdTables.h"

#include "Api/Devices/DeviceEnums.h"

#include <algorithm>
#include <array>
#include <type_traits>
#include <vector>

namespace {

/// Makes one row for each id, all with the same layout.
template <size_t Count>
constexpr auto rows(std::initializer_list<WQTypeCode> layout, const uint16_t (&ids)[Count]) {
    std::array<WQElementSchema, Count> made{};
    for (size_t i = 0; i < Count; ++i) {
        made[i].id = ids[i];
        for (const WQTypeCode type : layout)
            made[i].types[made[i].count++] = type;
    }
    return made;
}

template <size_t... Counts>
constexpr auto table(const std::array<WQElementSchema, Counts>&... groups) {
    std::array<WQElementSchema, (Counts + ...)> all{};
    auto next = all.begin();
    ((next = std::copy(groups.begin(), groups.end(), next)), ...);
    return all;
}

/// Returns the ids that have a layout, and then the others.
template <size_t Count, size_t Others>
constexpr auto idsOf(const std::array<WQElementSchema, Count>& layouts, const uint16_t (&others)[Others]) {
    std::array<uint16_t, Count + Others> ids{};
    const auto rest = std::ranges::transform(layouts, ids.begin(), &WQElementSchema::id).out;
    std::ranges::copy(others, rest);
    return ids;
}

// clang-format off
constexpr WQTypeCode Bool = WQ_BOOL, U8 = WQ_UINT8, I16 = WQ_INT16, U16 = WQ_UINT16, I32 = WQ_INT32, U32 = WQ_UINT32,
                     I64 = WQ_INT64, Bytes = WQ_BYTE_ARRAY, Words = WQ_UINT16_ARRAY, Text = WQ_TEXT;

/// How the value of a plain setting travels.
template <typename Value>
constexpr WQTypeCode kTypeOf = std::is_same_v<Value, bool> ? Bool : std::is_enum_v<Value> ? U8 : U16;

constexpr std::array kPlainSettings{
#define PLAIN_SETTING(id, ID, name, group, Type, code, ...) WQElementSchema{code, 1, {kTypeOf<Type>}},
#include "Api/Settings/DeviceSettingList.inc"
};
constexpr std::array kPlainCommands{
#define PLAIN_SETTING(id, ID, name, group, Type, code, ...) WQElementSchema{code},
#include "Api/Settings/DeviceSettingList.inc"
};

constexpr auto kEventLayouts = table(
    rows({},      {0x0A0F, 0x0A3A}),
    rows({Bool},  {0x0050, 0x0200, 0x0204, 0x0208, 0x020C, 0x0210, 0x0216, 0x0218, 0x0407, 0x0408,
                   0x0411, 0x0A08, 0x0A0C, 0x0A24, 0x0A2E, 0x0A32, 0x0E03, 0x0E05, 0x0E09, 0x0F0A,
                   0x0F0C, 0x0F34, 0x0F3B, 0x0F3C, 0x0F54, 0x0F55, 0x1000, 0x1007, 0x100A, 0x100F}),
    rows({U8},    {0x0051, 0x021B, 0x0400, 0x0401, 0x0403, 0x0404, 0x0405, 0x0409, 0x040B, 0x040C,
                   0x0410, 0x0802, 0x0804, 0x0815, 0x0816, 0x0A28, 0x0C00, 0x0C02, 0x0F08, 0x0F0E,
                   0x0F10, 0x0F2E, 0x0F3A}),
    rows({I16},   {0x0052, 0x0E1A, 0x1008, 0x100B}),
    rows({U16},   {0x0A20, 0x0F52, 0x0F53, 0x1100}),
    rows({I32},   {0x0053}),
    rows({I64},   {0x0054}),
    rows({Bytes}, {0x0057, 0x0301, 0x0803, 0x0A1E, 0x100D}),
    rows({Words}, {0x0056, 0x0F12}),
    rows({Text},  {0x0055, 0x0A12, 0x0A16}),
    rows({I64, Bytes},                                          {0x0004}),
    rows({Bool, Bool},                                          {0x0060}),
    rows({Text, Text},                                          {0x0061}),
    rows({U8, U8},                                              {0x040A, 0x0F02, 0x0F04, 0x0F06}),
    rows({U8, Bool, Bool, Bool, Bool, Bool, Bool, U8, U8, I16}, {0x0800}),
    rows({U8, U8, U8},                                          {0x0806}),
    rows({Bool, U8},                                            {0x0808}),
    rows({U16, U16, U32},                                       {0x0A07, 0x0A09}),
    rows({U8, U8, Bool, U16, Bool},                             {0x0A1C}),
    rows({U8, Text},                                            {0x0E00}),
    rows({U8, U8, U8, U8},                                      {0x0E1E}),
    rows({I16, U16, U16, U32, I16, I16},                        {0x0F05}),
    rows({U32, U32, I16, I16, I16},                             {0x0F0B}),
    rows({U16, U16, U16, U16, I16, I16, I16, I16, I16, I16,
          I16, I16, I16, I16, I16, I16, I16, I16, I16},         {0x0F11}),
    rows({I16, I16, I16, I16, I16},                             {0x0F30}),
    rows({I16, Words},                                          {0x0F32}),
    rows({U8, U16, I16, U16, Bytes},                            {0x0F50, 0x0F51}),
    rows({U16, Bytes},                                          {0x1102, 0xFF1A}),
    rows({U16, U16, U8, Bytes},                                 {0x1104}),
    rows({U16, U16, U16},                                       {0xFF0A}));

constexpr auto kSettingLayouts = table(
    kPlainSettings,
    rows({},      {0x0100, 0x0F50, 0x0F51}),
    rows({Bool},  {0x0050, 0x0202, 0x0206, 0x020A, 0x020E, 0x0212, 0x0214, 0x021A, 0x0407, 0x0408,
                   0x040D, 0x040E, 0x0428, 0x042A, 0x0808, 0x0818, 0x0A0A, 0x0A0E, 0x0A21, 0x0A26,
                   0x0A30, 0x0A34, 0x0E03, 0x0E05, 0x0E09, 0x0F01, 0x0F07, 0x0F0A, 0x0F0C, 0x0F0D,
                   0x0F1C, 0x0F1E, 0x0F20, 0x0F22, 0x0F24, 0x0F26, 0x0F2C, 0x0F3B, 0x0F3C, 0x0F54,
                   0x0F55}),
    rows({U8},    {0x0051, 0x021B, 0x0401, 0x0402, 0x0403, 0x0405, 0x0406, 0x0409, 0x040B, 0x040C,
                   0x040F, 0x0410, 0x0804, 0x0815, 0x0F08, 0x0F0E, 0x0F10, 0x0F15, 0x0F16, 0x0F17,
                   0x0F18, 0x0F19, 0x0F1B, 0x0F1D, 0x0F1F, 0x0F21, 0x0F28, 0x0F2A, 0x0F2E, 0x0F3A}),
    rows({I16},   {0x0052}),
    rows({U16},   {0x0A02, 0x0A11, 0x0A13, 0x0A22, 0x0E1A, 0x0E24, 0x0F0F, 0x0F52, 0x0F53, 0x1100}),
    rows({I32},   {0x0053}),
    rows({U32},   {0x0F09}),
    rows({I64},   {0x0054}),
    rows({Bytes}, {0x0057, 0x0A01, 0x0A03, 0x0A0F, 0x0A15, 0x0A17, 0x0A19, 0x0A1E, 0x0A38, 0x0F00,
                   0x0F02, 0x0F04, 0x0F06, 0x0F1A, 0x1009, 0x1202}),
    rows({Words}, {0x0056, 0x0E1B, 0x0E20, 0x0F12, 0x0F14, 0x0F40, 0x0F42, 0x1001, 0x1003, 0x1005,
                   0x1106}),
    rows({Text},  {0x0055, 0x0A00, 0x0A10, 0x0A14, 0x0A18, 0x0A36}),
    rows({Bool, Bool},                                          {0x0060}),
    rows({Text, Text},                                          {0x0061}),
    rows({U8, U8},                                              {0x040A}),
    rows({U8, U8, U8},                                          {0x0800}),
    rows({U8, Bool, Bool, Bool, Bool, Bool, Bool, U8, U8, I16}, {0x0806}),
    rows({U8, U16},                                             {0x0814}),
    rows({U16, U16},                                            {0x0A04, 0x0A23}),
    rows({U16, U16, U32},                                       {0x0A07, 0x0A09, 0x0A0B}),
    rows({U8, U8, Bool, U16, Bool},                             {0x0A1A}),
    rows({U16, U16, U16, U16},                                  {0x0A1D, 0x0E1C}),
    rows({U8, U16, U16},                                        {0x0A1F, 0x0A27}),
    rows({Bytes, Bytes, U8},                                    {0x0C00}),
    rows({Bytes, Bytes},                                        {0x0C04}),
    rows({U8, Text},                                            {0x0E02}),
    rows({U8, U8, U8, U8},                                      {0x0E1E}),
    rows({I16, U16},                                            {0x0F03}),
    rows({U16, Bytes},                                          {0x1006, 0x1102, 0xFF10}),
    rows({U16, U16, U8, Bytes},                                 {0x1104}),
    rows({U16, U16, U16},                                       {0xFF0A}));

constexpr auto kCommandLayouts = table(
    kPlainCommands,
    rows({},       {0x0001, 0x0050, 0x0051, 0x0052, 0x0053, 0x0054, 0x0055, 0x0056, 0x0057, 0x0060,
                    0x0061, 0x0100, 0x0101, 0x0102, 0x0103, 0x0104, 0x0105, 0x0204, 0x0208, 0x020C,
                    0x0210, 0x0216, 0x0218, 0x021B, 0x0400, 0x0401, 0x0403, 0x0404, 0x0405, 0x0407,
                    0x0408, 0x0409, 0x040A, 0x040B, 0x040C, 0x040D, 0x040E, 0x040F, 0x0410, 0x0428,
                    0x042A, 0x0800, 0x0804, 0x0808, 0x0A01, 0x0A03, 0x0A07, 0x0A08, 0x0A09, 0x0A0B,
                    0x0A0C, 0x0A0F, 0x0A12, 0x0A13, 0x0A15, 0x0A16, 0x0A17, 0x0A19, 0x0A1D, 0x0A1E,
                    0x0A20, 0x0A21, 0x0A23, 0x0A24, 0x0A2E, 0x0A32, 0x0A3A, 0x0E03, 0x0E04, 0x0E05,
                    0x0E06, 0x0E08, 0x0E09, 0x0E0A, 0x0E0C, 0x0E0E, 0x0E1A, 0x0E1C, 0x0F01, 0x0F02,
                    0x0F03, 0x0F04, 0x0F06, 0x0F07, 0x0F08, 0x0F09, 0x0F0A, 0x0F0C, 0x0F0D, 0x0F0E,
                    0x0F0F, 0x0F10, 0x0F12, 0x0F13, 0x0F15, 0x0F16, 0x0F17, 0x0F18, 0x0F19, 0x0F1B,
                    0x0F1D, 0x0F1F, 0x0F21, 0x0F2E, 0x0F30, 0x0F32, 0x0F34, 0x0F3A, 0x0F3B, 0x0F3C,
                    0x0F42, 0x0F44, 0x0F50, 0x0F51, 0x0F52, 0x0F53, 0x0F54, 0x0F55, 0x1000, 0x1002,
                    0x1004, 0x1007, 0x100A, 0x100C, 0x1018, 0x1100, 0x1102, 0x1104, 0x1241, 0xFF00,
                    0xFF0A}),
    rows({Bool},   {0x0F1C, 0x0F1E, 0x0F20, 0x0F22, 0x0F24, 0x0F26, 0x0F2C, 0x100E}),
    rows({U8},     {0x0F28, 0x0F2A}),
    rows({Bytes},  {0x0301, 0x0803, 0x1010}),
    rows({U8, U8}, {0x0F1A}));

constexpr auto kExceptionLayouts = table(
    rows({},         {0x0010, 0x0012, 0x001A, 0x001C, 0x0100, 0x0A1E, 0x0A20, 0x0A38, 0x0F12}),
    rows({U8},       {0x0016}),
    rows({U16},      {0x0014, 0x0018}),
    rows({I64},      {0x0808}),
    rows({Bytes},    {0xFF91, 0xFF92}),
    rows({Words},    {0xFF90}),
    rows({I64, I64}, {0x0806}));

constexpr auto kFileTransferLayouts = table(
    rows({U16},           {0x4000, 0x4001, 0x4002, 0x4003, 0x4004}),
    rows({U32},           {0x8000, 0x8001, 0x8002, 0x8003, 0x8004, 0x800A, 0x800B, 0x800C}),
    rows({U32, U16},      {0x4005}),
    rows({U32, U32, U16}, {0x4006, 0x4009}),
    rows({U32, U32},      {0x8005, 0x8006, 0x8007}));

constexpr auto kSettingIds = idsOf(kSettingLayouts, {kWQHeadsetCallStatus});
constexpr auto kCommandIds = idsOf(kCommandLayouts, {0x0814, 0x0A4C, 0x0E24, 0x0E26});
constexpr auto kEventIds = idsOf(kEventLayouts, {kWQHeadsetCallStatus});
// clang-format on

} // namespace

constinit const std::span<const WQElementSchema> WQevents_out = kEventLayouts;
constinit const std::span<const WQElementSchema> WQsettings_out = kSettingLayouts;
constinit const std::span<const WQElementSchema> WQcommands_out = kCommandLayouts;
constinit const std::span<const WQElementSchema> WQexceptions_out = kExceptionLayouts;
constinit const std::span<const WQElementSchema> WQFileTransfer_in = kFileTransferLayouts;
constinit const std::span<const uint16_t> WQsettings_in = kSettingIds;
constinit const std::span<const uint16_t> WQcommands_in = kCommandIds;
constinit const std::span<const uint16_t> WQevents_in = kEventIds;

std::vector<WQElementPtr> getPayloadFromSchema(int id, const WQElementSchema* rows, int rowCount) {
    const std::span<const WQElementSchema> all(rows, std::max(rowCount, 0));
    const auto row = std::ranges::find(all, id, &WQElementSchema::id);
    std::vector<WQElementPtr> elements;
    if (row == all.end()) return elements;
    for (const uint32_t type : std::span(row->types, static_cast<uint8_t>(row->count)))
        elements.push_back(makeWQElement(static_cast<int>(type)));
    return elements;
}
