#pragma once

#include "Api/Devices/EventRecords.h"

#include <cstdint>
#include <string>
#include <vector>

/// The records of the wireless DECT family's own events. They are valid during the event's call only; a
/// listener may copy them. Text and byte getters fill the caller's buffer as far as both reach and write no
/// terminator: zero the buffer first.

/// The numbers up to 8 are those of `BaseButton`.
enum VessaBaseEventType : int32_t {
    VESSA_BASE_EVENT_NONE = 0,
    VESSA_BASE_EVENT_PSTN_TALK = 1,
    VESSA_BASE_EVENT_VOIP_TALK = 2,
    VESSA_BASE_EVENT_SUBSCRIBE = 3,
    VESSA_BASE_EVENT_PSTN_TALK_HELD = 4,
    VESSA_BASE_EVENT_VOIP_TALK_HELD = 5,
    VESSA_BASE_EVENT_SUBSCRIBE_HELD = 6,
    VESSA_BASE_EVENT_PSTN_TALK_AND_SUBSCRIBE_HELD = 7,
    VESSA_BASE_EVENT_PSTN_TALK_AND_VOIP_TALK_HELD = 8,
    VESSA_BASE_EVENT_PSTN_INCOMING_CALL = 9,
    VESSA_BASE_EVENT_PSTN_INCOMING_CALL_ENDED = 10,
    VESSA_BASE_EVENT_PSTN_LINK_ESTABLISHED = 11,
    VESSA_BASE_EVENT_VOIP_LINK_ESTABLISHED = 12,
    VESSA_BASE_EVENT_PSTN_LINK_DOWN = 13,
    VESSA_BASE_EVENT_VOIP_LINK_DOWN = 14,
    VESSA_BASE_EVENT_RF_LINK_WIDE_BAND = 16,
    VESSA_BASE_EVENT_RF_LINK_NARROW_BAND = 17,
    VESSA_BASE_EVENT_FEATURE_LOCK = 18,
    VESSA_BASE_EVENT_PASSWORD = 19,
    VESSA_BASE_EVENT_DECT_MODE_ON = 20,
    VESSA_BASE_EVENT_DECT_MODE_OFF = 21,
    VESSA_BASE_EVENT_REPORT_5 = 22,         ///< the device sent input report 5
    VESSA_BASE_EVENT_REPORT_3_DATA_20 = 23, ///< input report 3 with 0x20 in its second byte
};

class VessaBaseEventArgs {
public:
    VessaBaseEventArgs() = default;
    explicit VessaBaseEventArgs(VessaBaseEventType type, FeatureLock featureLock = 0, uint32_t count = 0)
        : m_type(type), m_featureLock(featureLock), m_count(count) {}
    /// Keeps the report and, from its fourth byte on, the password; it is empty when the device has none.
    VessaBaseEventArgs(VessaBaseEventType type, const uint8_t* report, int32_t length);

    VessaBaseEventType get_VessaBaseEvent() const { return m_type; }
    FeatureLock get_FeatureLock() const { return m_featureLock; }
    uint32_t get_Count() const { return m_count; }
    void get_Password(uint8_t* buffer, int32_t size) const;
    void get_Report(uint8_t* buffer, int32_t size) const;

private:
    VessaBaseEventType m_type = VESSA_BASE_EVENT_NONE;
    std::vector<uint8_t> m_report;
    std::vector<uint8_t> m_password;
    FeatureLock m_featureLock = 0;
    uint32_t m_count = 0;
};

struct CallMuteEventArgs {
    int32_t state = 0; ///< bits of `MuteState`
};

enum LinkState : int32_t {
    LINK_STATE_UP = 1,
    LINK_STATE_DOWN = 2,
};

enum PSTNLineState : int32_t {
    PSTN_LINE_STATE_IDLE = 1,
    PSTN_LINE_STATE_RINGING = 2,
};

/// The device's answer to a request for its state.
class DeviceConfigEventArgs {
public:
    DeviceConfigEventArgs() = default;
    DeviceConfigEventArgs(const std::wstring& baseVersion, const std::wstring& headsetVersion,
                          const std::wstring& processorVersion, BatteryLevel batteryLevel, int32_t muteState,
                          HeadsetState dockState, HeadsetState rangeState, int32_t headsetCount,
                          AudioBandwidth audioBandwidth, LinkState audioState, LinkState voipState,
                          LinkState pstnState, PSTNLineState lineState, bool dectMode);

    void get_BaseVersion(wchar_t* buffer, int32_t size) const;
    void get_HeadsetVersion(wchar_t* buffer, int32_t size) const;
    void get_ProcessorVersion(wchar_t* buffer, int32_t size) const;
    BatteryLevel get_BatteryLevel() const { return m_batteryLevel; }
    int32_t get_MuteState() const { return m_muteState; } ///< as in `CallMuteEventArgs`
    HeadsetState get_DockState() const { return m_dockState; }
    HeadsetState get_RangeState() const { return m_rangeState; }
    int32_t get_HeadsetCount() const { return m_headsetCount; } ///< the headsets in a conference
    AudioBandwidth get_AudioBandwidth() const { return m_audioBandwidth; }
    LinkState get_AudioState() const { return m_audioState; }
    LinkState get_VOIPState() const { return m_voipState; }
    LinkState get_PSTNState() const { return m_pstnState; }
    PSTNLineState get_LineState() const { return m_lineState; }
    bool get_DECTMode() const { return m_dectMode; }

private:
    std::wstring m_baseVersion;
    std::wstring m_headsetVersion;
    std::wstring m_processorVersion;
    BatteryLevel m_batteryLevel{};
    int32_t m_muteState = 0;
    HeadsetState m_dockState{};
    HeadsetState m_rangeState{};
    int32_t m_headsetCount = 0;
    AudioBandwidth m_audioBandwidth{};
    LinkState m_audioState{};
    LinkState m_voipState{};
    LinkState m_pstnState{};
    PSTNLineState m_lineState{};
    bool m_dectMode = false;
};

/// The device's answer to a request for its versions.
class DeviceVersionEventArgs {
public:
    DeviceVersionEventArgs() = default;
    DeviceVersionEventArgs(const std::wstring& baseVersion, const std::wstring& headsetVersion,
                           const std::wstring& processorVersion, HeadsetType headsetType);

    HeadsetType get_HeadsetType() const { return m_headsetType; }
    void get_BaseVersion(wchar_t* buffer, int32_t size) const;
    void get_HeadsetVersion(wchar_t* buffer, int32_t size) const;
    void get_ProcessorVersion(wchar_t* buffer, int32_t size) const;

private:
    HeadsetType m_headsetType{};
    std::wstring m_baseVersion;
    std::wstring m_headsetVersion;
    std::wstring m_processorVersion;
};
