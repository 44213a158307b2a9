#pragma once

#include "Api/Devices/IDeviceEvents.h"
#include "Api/Devices/NullDevice.h"
#include "Api/Settings/DeviceSettingDefs.h"
#include "DeviceManager/Families/Selvane/UnsupportedDeviceSettings.h"
#include "DeviceManager/FirstGeneration/BaseHostCommand.h"
#include "tests/Support/FakeConnectedDevice.h"
#include "tests/Support/UnsupportedConnectedDeviceSettings.h"

#include <algorithm>
#include <cstdio>
#include <functional>
#include <map>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

/// Test helpers: a second-generation device and a child without any transport. Both store what they are
/// given.

/// What such a device holds and has been sent. For one thread.
struct SettingsStore {
    using Codes = std::vector<uint16_t>;

    /// By the operation's name without "get" and "set", followed by its fixed argument.
    std::map<std::string, int64_t> values;
    std::map<std::string, DMResult> readResults; ///< of the reads that do not succeed
    std::string throwsAt;                        ///< the read of this operation throws
    uint32_t languages = 2;
    std::vector<std::string> sent; ///< "AnswerOnDon=1", or "locks" and their codes

    Codes locks;
    int unansweredQuestions = 0; ///< so many questions for the locks get no answer
    int refusedQuestions = 0;    ///< so many cannot be sent
    std::function<DMResult(const Codes&)> onLocks = [](const Codes&) { return DM_RESULT_SUCCESS; };
    std::function<void(const BaseEventArgs&)> fire;

    template <typename Value>
    DMResult get(const std::string& name, Value& value) {
        if (name == throwsAt) throw std::runtime_error("broken");
        value = static_cast<Value>(values.contains(name) ? values[name] : 0);
        return readResults.contains(name) ? readResults[name] : DM_RESULT_SUCCESS;
    }
    DMResult get(const std::string&, AALReportingThreshold& value) {
        get("gain", value.gain);
        return get("duration", value.duration);
    }
    DMResult set(const std::string& name, int64_t value) {
        values[name] = value;
        sent.push_back(name + "=" + std::to_string(value));
        return DM_RESULT_SUCCESS;
    }
    DMResult set(const std::string&, AALReportingThreshold value) {
        set("gain", value.gain);
        return set("duration", value.duration);
    }

    void answerLocks() {
        BaseEventArgs args{.type = BASE_EVENT_TYPE_FEATURE_LOCK};
        std::ranges::copy(locks, args.featureLock);
        fire(args);
    }
    DMResult askLocks() {
        if (refusedQuestions-- > 0) return DM_RESULT_FAIL;
        if (unansweredQuestions-- <= 0) answerLocks();
        return DM_RESULT_SUCCESS;
    }
    DMResult setLocks(const uint8_t* bytes, int length) {
        Codes codes;
        std::string line = "locks";
        for (int i = 0; i < length; i += 2) {
            codes.push_back(static_cast<uint16_t>(bytes[i] | bytes[i + 1] << 8));
            char code[8];
            std::snprintf(code, sizeof code, " %04X", codes.back());
            line += code;
        }
        sent.push_back(line);
        const DMResult result = onLocks(codes);
        if (result == DM_RESULT_SUCCESS) locks = codes;
        return result;
    }
};

// clang-format off
#define STORED(Name, Value) \
    DMResult get##Name(Value& value) GETTER override { return m_store.get(#Name, value); } \
    DMResult set##Name(Value value) override { return m_store.set(#Name, value); }
#define STORED_BY(Name, Key, Value) \
    DMResult get##Name(Key key, Value& value) GETTER override { return m_store.get(#Name + std::to_string(key), value); } \
    DMResult set##Name(Key key, Value value) override { return m_store.set(#Name + std::to_string(key), value); }

#define STORED_BY_BOTH \
    STORED(VOIPRingVolume, VolumeLevel) STORED(MobileRingVolume, VolumeLevel) STORED(MuteToneVolume, VolumeLevel) \
    STORED(VOIPRing, eDeviceRingTone) STORED(MobileRing, eDeviceRingTone) STORED(ActiveCallRing, ActiveCallRing) \
    STORED(AutoTransfer, SensorControl) STORED(LockHookswitch, SensorControl) STORED(AutoPause, SensorControl) \
    STORED(VoicePrompt, SensorControl) STORED(AnswerOnDon, bool) STORED(DeskrestEnabled, bool) STORED(DialTone, bool) \
    STORED(PSTNBandwidth, AudioBandwidth) STORED(VOIPBandwidth, AudioBandwidth) STORED(MobileBandwidth, AudioBandwidth) \
    STORED(AudioLimit, AudioLimit) STORED(G616Enabled, bool) STORED(TWAPeriod, TWAPeriod) STORED(A2DPEnabled, bool) \
    STORED(AnswerIgnoreVoiceCommand, bool) STORED(WearingSensorEnabled, bool) STORED(MuteOffVoicePrompt, bool) \
    STORED(MutePromptInterval, uint16_t) STORED(AutoMuteCall, bool) STORED(MuteAlert, MuteAlertValues) \
    STORED(CallerNameAnnouncement, bool) STORED(Language, uint16_t) STORED(SCOTone, bool) STORED(MuteTone, MuteTone) \
    STORED(VolumeTone, VolumeTone) STORED(ExtendedRangeModeEnabled, bool) STORED(TWAReportingPeriod, uint32_t) \
    STORED(ConversationDynamicsPeriod, uint16_t) STORED(AALReportingThreshold, AALReportingThreshold) \
    STORED(ActiveCallAudioOnDoff, ActiveCallAudio) STORED(SidetoneVolume, SidetoneVolume) STORED(ANCTimeout, AncTimeout) \
    STORED(VibrateOnRing, bool) STORED(VibrateOnCharge, bool) \
    STORED(RingtoneModeVoip, bool) STORED(RingtoneModeMobile, bool) \
    \
    \
    \
    STORED(MuteToneBehavior, MuteToneBehaviorType) \
    \
    \
    \
    STORED(CallOnHold, bool) \
    STORED(AudioPersistenceMode, bool) \
    STORED_BY(AcousticsReporting, AcousticsReportType, bool) \
    STORED_BY(LinkQualityEnable, SerNumDevType, bool) STORED_BY(LinkQualityPeriod, SerNumDevType, uint16_t) \
    DMResult getSupportedLanguages(uint16_t*, uint32_t& count) GETTER override { return count = m_store.languages, DM_RESULT_SUCCESS; } \
    DMResult getData(CustomData kind) override { return kind == CUSTOM_DATA_FEATURE_LOCK ? m_store.askLocks() : DM_RESULT_SUCCESS; } \
    DMResult setData(CustomData, const uint8_t* data, int length) override { return m_store.setLocks(data, length); }

class StoringCommand : public BaseHostCommand, public UnsupportedDeviceSettings {
public:
    explicit StoringCommand(SettingsStore& store) : BaseHostCommand(nullptr), m_store(store) {}
    ~StoringCommand() override = default;

    DMResult registerCommand(RegistrationType type) override { registrations.push_back(type); return DM_RESULT_SUCCESS; }
    bool isSupported(FeatureType feature) const override { return feature == FEATURE_TYPE_HID2 && isSecondGeneration; }
    bool isConstant(uint16_t usage) const override { return usage == constantUsage; }

#define GETTER const
    STORED_BY_BOTH
#define PLAIN_SETTING(id, ID, name, group, Type, code, usage, Operation) STORED(Operation, Type)
#include "Api/Settings/DeviceSettingList.inc"
    STORED(PSTNRingVolume, VolumeLevel) STORED(PSTNRing, eDeviceRingTone) STORED(PSTNToneControl, ToneLevel)
    STORED(VOIPToneControl, ToneLevel) STORED(AudioSensing, bool) STORED(PhoneLine, LineType) STORED(ToneVolume, VolumeLevel)
    STORED(BTAutoConnectEnabled, bool) STORED(ACLPollingEnabled, bool) STORED(BTInterfaceEnabled, bool)
    STORED(BTVoiceCommandEnabled, bool) STORED(OTAEnabled, bool) STORED(PowerMode, PowerLevel) STORED(AntiStartleEnabled, bool)
    STORED(VolumeControlOrientation, VolumeControlOrientation) STORED(HTopSelector, HTopSelectorType)
    STORED(MuteReminder, MuteReminder) STORED(VoiceMuteReminder, VoiceMuteReminder) STORED(MuteReminderInterval, uint16_t)
    STORED(OLIFeature, bool) STORED(MuteToneType, MuteTone) STORED(MultiBandExpander, MBEX) STORED(DECTDensity, DECTDensity)
    STORED(NoiseBlock, bool) STORED(PairingMode, bool) STORED(BaseRingerVolume, RingerVolume)
#undef GETTER

    std::vector<RegistrationType> registrations;
    bool isSecondGeneration = true;
    uint16_t constantUsage = 0;

private:
    SettingsStore& m_store;
};

class StoringChildSettings : public UnsupportedConnectedDeviceSettings {
public:
    explicit StoringChildSettings(SettingsStore& store) : m_store(store) {}

#define GETTER
    STORED_BY_BOTH
#define PLAIN_SETTING(id, ID, name, group, Type, code, usage, Operation) STORED(Operation, Type)
#include "Api/Settings/DeviceSettingList.inc"
    STORED(OLIEnable, bool)
#undef GETTER

private:
    SettingsStore& m_store;
};
// clang-format on

constexpr PID_T kStoringProduct = 0x0ABD;

/// It stays with its test: `Release` does nothing.
class StoringDevice : public NullDevice {
public:
    explicit StoringDevice(SettingsStore& store) : command(store), m_events(store) {}

    void Release() override {}
    int32_t getProductID() override { return kStoringProduct; }
    bool isAttached() override { return m_isAttached; }
    bool attach() override { return m_isAttached = true; }
    bool detach() override { return std::exchange(m_isAttached, false); }
    DMResult getHostCommand(IHostCommand** out) override { return *out = &command, commandResult; }
    DMResult getDeviceEvents(IDeviceEvents** out) override { return *out = &m_events, DM_RESULT_SUCCESS; }

    StoringCommand command;
    DMResult commandResult = DM_RESULT_SUCCESS;

private:
    struct Events : IDeviceEvents, IBaseEvents {
        explicit Events(SettingsStore& store) : store(store) {}
        IDeviceEventsQuery* getQuery() override { return nullptr; }
        DMResult regCbDeviceEvents(IDeviceEventsCallback*) override { return DM_RESULT_FAIL; }
        DMResult unregCbDeviceEvents(IDeviceEventsCallback*) override { return DM_RESULT_FAIL; }
        DMResult setInputReport(const uint8_t*, int32_t) override { return DM_RESULT_FAIL; }
        DMResult regCbBaseEvents(IBaseEventsCallback* callback) override {
            store.fire = [callback](const BaseEventArgs& args) { callback->onBaseEventReceived(args); };
            return DM_RESULT_SUCCESS;
        }
        DMResult unregCbBaseEvents(IBaseEventsCallback*) override { return DM_RESULT_SUCCESS; }
        SettingsStore& store;
    } m_events;
    bool m_isAttached = false;
};

class StoringChild : public FakeConnectedDevice {
public:
    explicit StoringChild(SettingsStore& store) : FakeConnectedDevice({nullptr, "a"}), m_settings(store) {
        store.fire = [this](const BaseEventArgs& args) {
            getConnectedDeviceEvents().fire(&IConnectedDeviceCallback::onBaseEventReceived, args);
        };
    }

    int32_t getProductID() override { return kStoringProduct; }
    DMResult getDeviceSettings(IConnectedDeviceSettings** out) override {
        return *out = &m_settings, DM_RESULT_SUCCESS;
    }

private:
    StoringChildSettings m_settings;
};
