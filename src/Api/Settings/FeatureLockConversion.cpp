#include "Api/Settings/FeatureLockConversion.h"

#include <cstring>

namespace {

enum Direction { Read = 1, Write = 2, Both = Read | Write };

// clang-format off
/// The codes of the second generation are those under which the settings themselves are read and written.
constexpr struct {
    uint16_t code;
    NDevSettingId id;
    Direction direction;
} kCodes[] = {
    {0x0204, SETTING_AUTO_ANSWER_ON_DON,              Both},
    {0x0208, SETTING_AUTO_PAUSE_MEDIA,                Both},
    {0x020C, SETTING_AUTO_TRANSFER_CALL,              Both},
    {0x0210, SETTING_AUTO_LOCK_CALL_BUTTON,           Both},
    {0x0216, SETTING_WEARING_STATE_SENSOR_ENABLED,    Both},
    {0x0218, SETTING_AUTO_MUTE_CALL,                  Both},
    {0x021B, SETTING_ACTIVE_CALL_AUDIO_ON_DOFF,       Both},
    {0x0400, SETTING_MUTE_TONE_VOLUME,                Both},
    {0x0401, SETTING_HTOP_CONFIGURATION,              Both},
    {0x0403, SETTING_VOLUME_LEVEL_TONE,               Both},
    {0x0404, SETTING_SECOND_INBOUND_CALL,             Both},
    {0x0405, SETTING_MUTE_EARCON,                     Both},
    {0x0407, SETTING_MUTE_OFF_VP,                     Both},
    {0x0408, SETTING_SCO_TONE,                        Both},
    {0x0409, SETTING_ENABLE_OLI,                      Both},
    {0x040A, SETTING_MUTE_ALERT,                      Both},
    {0x040A, SETTING_MUTE_ALERT_MODE,                 Write},
    {0x040B, SETTING_MUTE_TONE,                       Both},
    {0x040C, SETTING_ANSWERING_CALL_VP,               Both},
    {0x040D, SETTING_INCOMING_CALL_VIBRATION,         Both},
    {0x040E, SETTING_CHARGER_PLUGIN_VIBRATION,        Both},
    {0x040F, SETTING_ANC_TIMER_DURATION,              Both},
    {0x0410, SETTING_SIDE_TONE_LEVEL,                 Both},
    {0x0411, SETTING_NOTIFICATION_TONES_MODE,         Both},
    {0x0412, SETTING_BT_CONNECTION_INDICATOR,         Both},
    {0x0413, SETTING_ALL_CALL_ANNOUNCEMENT,           Both},
    {0x0417, SETTING_CALL_ANNOUNCEMENT,               Both},
    {0x0418, SETTING_VOLUME_CHANGE_PROMPT_MODE,       Both},
    {0x0419, SETTING_INDEPENDENT_VOLUME_CONTROL,      Both},
    {0x041A, SETTING_CONFIG_SMART_BUTTON,             Both},
    {0x041B, SETTING_BATTERY_LEVEL_PROMPT,            Both},
    {0x041C, SETTING_DAISY_CHAIN_AUDIO,               Both},
    {0x041D, SETTING_SPEAKER_TRACKING,                Both},
    {0x041E, SETTING_BLUETOOTH_PERMISSION_MODE,       Both},
    {0x041F, SETTING_CLEAR_TRUSTED_DEVICE_LIST,       Both},
    {0x0420, SETTING_MUTE_REMINDER_SPEAKER_PHONE,     Both},
    {0x0421, SETTING_SECURE_BLUETOOTH,                Both},
    {0x0422, SETTING_TX_AUDIO_LEVEL_METER,            Both},
    {0x0423, SETTING_MUTE_TONE_ENABLED,               Both},
    {0x0424, SETTING_STANDBY_DISCONNECT_BLUETOOTH,    Both},
    {0x0425, SETTING_AUTO_RECONNECT_DAISY_CHAIN,      Both},
    {0x0428, SETTING_AUDIO_PERSISTENCE_MODE,          Both},
    {0x042A, SETTING_CALL_ON_HOLD,                    Both},
    {0x0804, SETTING_CALLER_ID,                       Both},
    {0x080A, SETTING_SPEAKER_TRACKING_MODE,           Both},
    {0x080B, SETTING_BLUETOOTH_PERMISSIONS,           Both},
    {0x0A0C, SETTING_A2DP,                            Both},
    {0x0A20, SETTING_MUTE_REMINDER_FREQUENCY,         Both},
    {0x0A24, SETTING_ENABLE_PAIRING,                  Both},
    {0x0A2E, SETTING_SPOKEN_ANSWER_IGNORE,            Both},
    {0x0A32, SETTING_LYNC_DIAL_TONE,                  Both},
    {0x0A51, SETTING_RECONNECT_DISTANCE,              Both},
    {0x0E1A, SETTING_LANGUAGE,                        Both},
    {0x0F01, SETTING_ACOUSTIC_INCIDENT_REPORTING,     Both},
    {0x0F02, SETTING_RING_TONE_PSTN,                  Read},
    {0x0F02, SETTING_RING_TONE_VOIP,                  Read},
    {0x0F02, SETTING_RING_TONE_MOBILE,                Read},
    {0x0F04, SETTING_AUDIO_BANDWIDTH_PSTN,            Read},
    {0x0F04, SETTING_AUDIO_BANDWIDTH_VOIP,            Read},
    {0x0F04, SETTING_AUDIO_BANDWIDTH_MOBILE,          Read},
    {0x0F06, SETTING_RING_TONE_VOLUME_PSTN,           Read},
    {0x0F06, SETTING_RING_TONE_VOLUME_VOIP,           Read},
    {0x0F06, SETTING_RING_TONE_VOLUME_MOBILE,         Read},
    {0x0F08, SETTING_DEFAULT_LINE_TYPE,               Both},
    {0x0F0A, SETTING_ANTI_STARTLE,                    Both},
    {0x0F0C, SETTING_G616,                            Both},
    {0x0F0D, SETTING_CONVERSATION_DYNAMICS_REPORTING, Both},
    {0x0F0E, SETTING_TWA,                             Both},
    {0x0F10, SETTING_TWA_PERIOD,                      Both},
    {0x0F15, SETTING_RING_TONE_MOBILE,                Both},
    {0x0F16, SETTING_RING_TONE_VOIP,                  Both},
    {0x0F17, SETTING_RING_TONE_PSTN,                  Both},
    {0x0F18, SETTING_AUDIO_BANDWIDTH_MOBILE,          Both},
    {0x0F19, SETTING_AUDIO_BANDWIDTH_VOIP,            Both},
    {0x0F1A, SETTING_TONE_CONTROL_PSTN,               Both},
    {0x0F1A, SETTING_TONE_CONTROL_VOIP,               Both},
    {0x0F1B, SETTING_AUDIO_BANDWIDTH_PSTN,            Both},
    {0x0F1C, SETTING_AUDIO_SENSING,                   Both},
    {0x0F1D, SETTING_RING_TONE_VOLUME_MOBILE,         Both},
    {0x0F1E, SETTING_DESKREST,                        Both},
    {0x0F1F, SETTING_RING_TONE_VOLUME_VOIP,           Both},
    {0x0F20, SETTING_AUTO_CONNECT_TO_MOBILE,          Both},
    {0x0F21, SETTING_RING_TONE_VOLUME_PSTN,           Both},
    {0x0F22, SETTING_STOP_AUTO_CONNECT_ON_DOCK,       Both},
    {0x0F24, SETTING_BLUETOOTH_ENABLED,               Both},
    {0x0F26, SETTING_OTA_SUBSCRIPTION,                Both},
    {0x0F28, SETTING_SYSTEM_TONE_VOLUME,              Both},
    {0x0F2A, SETTING_POWER_LEVEL,                     Both},
    {0x0F2C, SETTING_MOBILE_VOICE_COMMANDS,           Both},
    {0x0F2E, SETTING_VOLUME_CONTROL_ORIENTATION,      Both},
    {0x0F3A, SETTING_EXTENDED_RANGE_MODE,             Both},
    {0x0F3B, SETTING_RINGTONE_MODE_VOIP,              Both},
    {0x0F3C, SETTING_RINGTONE_MODE_MOBILE,            Both},
    {0x0F45, SETTING_EQ,                              Both},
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
