#include "Api/Settings/FeatureLockConversion.h"

#include <cstring>

namespace {

enum Direction { Neither = 0, Read = 1, Write = 2, Both = Read | Write };

// clang-format off
/// The codes of the second generation are those under which the settings themselves are written.
constexpr struct {
    uint16_t code;
    NDevSettingId id;
    Direction direction;
} kCodes[] = {
#define SETTING(id, ID, name, group, Type, code, ...) {code, SETTING_##ID, code ? Both : Neither},
#include "Api/Settings/DeviceSettingList.inc"
    {0x040A, SETTING_MUTE_ALERT_MODE,        Write},
    {0x0F02, SETTING_RING_TONE_PSTN,         Read},
    {0x0F02, SETTING_RING_TONE_VOIP,         Read},
    {0x0F02, SETTING_RING_TONE_MOBILE,       Read},
    {0x0F04, SETTING_AUDIO_BANDWIDTH_PSTN,   Read},
    {0x0F04, SETTING_AUDIO_BANDWIDTH_VOIP,   Read},
    {0x0F04, SETTING_AUDIO_BANDWIDTH_MOBILE, Read},
    {0x0F06, SETTING_RING_TONE_VOLUME_PSTN,  Read},
    {0x0F06, SETTING_RING_TONE_VOLUME_VOIP,  Read},
    {0x0F06, SETTING_RING_TONE_VOLUME_MOBILE, Read},
};

constexpr struct {
    NDevSettingId id;
    int bit;
} kMaskBits[] = {
    {SETTING_RING_TONE_PSTN,             8},
    {SETTING_RING_TONE_VOIP,             9},
    {SETTING_TONE_CONTROL_PSTN,         12},
    {SETTING_TONE_CONTROL_VOIP,         13},
    {SETTING_DESKREST,                   0},
    {SETTING_DEFAULT_LINE_TYPE,          1},
    {SETTING_MUTE_TONE_VOLUME,          11},
    {SETTING_SYSTEM_TONE_VOLUME,        10},
    {SETTING_AUTO_CONNECT_TO_MOBILE,    22},
    {SETTING_STOP_AUTO_CONNECT_ON_DOCK, 23},
    {SETTING_BLUETOOTH_ENABLED,         21},
    {SETTING_MOBILE_VOICE_COMMANDS,     24},
    {SETTING_OTA_SUBSCRIPTION,           2},
    {SETTING_POWER_LEVEL,                3},
    {SETTING_AUDIO_BANDWIDTH_PSTN,       4},
    {SETTING_AUDIO_BANDWIDTH_VOIP,       5},
    {SETTING_AUDIO_BANDWIDTH_MOBILE,    20},
    {SETTING_TWA,                       17},
    {SETTING_ANTI_STARTLE,              16},
    {SETTING_G616,                      18},
    {SETTING_TWA_PERIOD,                19},
    {SETTING_A2DP,                      25},
};
// clang-format on

} // namespace

std::set<unsigned int> hid2_feature_lock_data_to_settings(const FeatureLock* entries, int count) {
    std::set<unsigned int> ids;
    for (int i = 0; i < count; ++i)
        for (const auto& row : kCodes)
            if (row.code == entries[i] && (row.direction & Read)) ids.insert(row.id);
    return ids;
}

bool hid2_feature_lock_settings_to_data(const std::set<unsigned int>& ids, unsigned char* data, int& length) {
    const int room = length / 2; // in codes
    int converted = 0;
    std::set<uint16_t> codes;
    for (const unsigned int id : ids) {
        if (converted >= room) return false;
        for (const auto& row : kCodes) {
            if (static_cast<unsigned int>(row.id) != id || !(row.direction & Write)) continue;
            codes.insert(row.code);
            ++converted;
        }
    }
    length = 0;
    for (const uint16_t code : codes) {
        std::memcpy(data + length, &code, sizeof code);
        length += sizeof code;
    }
    return true;
}

std::set<unsigned int> hid2_locked_along_with(const std::set<unsigned int>& ids) {
    std::set<unsigned int> others;
    for (const auto& sent : kCodes) {
        if (!(sent.direction & Write) || !ids.contains(sent.id)) continue;
        for (const auto& row : kCodes)
            if (row.code == sent.code && (row.direction & Read) && !ids.contains(row.id))
                others.insert(row.id);
    }
    return others;
}

unsigned int to_feature_mask(NDevSettingId id) {
    for (const auto& row : kMaskBits)
        if (row.id == id) return 1u << row.bit;
    return 0;
}
