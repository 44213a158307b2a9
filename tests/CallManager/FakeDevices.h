#pragma once

#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceExt.h"
#include "Api/Devices/IDeviceListener.h"
#include "Api/Devices/IDeviceManager.h"
#include "Api/Devices/IHostCommand.h"
#include "DeviceManager/FirstGeneration/BaseHostCommand.h"
#include "tests/Support/Eventually.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <vector>

/// Test helper: headsets and a device manager without any transport, for tests of what calls do with devices.
///
/// A FakeHeadset is the thing on the desk: it records what it is told ("ring 1", "inCall 0", "audio on" …),
/// has buttons to press, and outlives the device objects that the FakeDeviceManager makes of it. Every change
/// of its mute is told once, whoever made it.
class FakeHeadset {
public:
    explicit FakeHeadset(const std::wstring& path, int32_t productId = 0x0C10)
        : path(path), productId(productId) {}

    const std::wstring path;
    const int32_t productId;
    std::set<FeatureType> features;         ///< set them before plugging
    std::wstring serialNumber = L"1";       ///< set it before plugging
    std::wstring callLogEntry = L"5551234"; ///< the chosen one
    std::function<void()> onSignOn;         ///< runs before each sign-on is answered; may be empty
    std::function<void()> onLinkAsked;      ///< runs before an answer about its link arrives; may be empty
    std::function<DMResult()> onMixerAsked; ///< the same for its audio mixer; returns whether it answers
    std::atomic<DMResult> signOnResult = DM_RESULT_SUCCESS;
    std::atomic<DMResult> linkResult = DM_RESULT_SUCCESS; ///< A refused audio link or line stays as it is.
    std::atomic<int> objects = 0;                         ///< device objects alive

    // What the device would answer.
    std::atomic<bool> audioOn = false;
    std::atomic<bool> muted = false; ///< to change it as the user does, call `mute`
    std::atomic<bool> ignoresMute = false;
    std::atomic<bool> hasLostMute = false;
    std::atomic<bool> canBeMuted = true; ///< by the computer
    std::atomic<bool> deskrest = true;
    std::atomic<int32_t> audioMixer = 0x3F;
    std::atomic<LineType> defaultLine = LINE_TYPE_VOIP;
    std::atomic<AudioLocation> audioLocation = AUDIO_LOCATION_HEADSET; ///< of the mobile phone's call
    std::array<std::atomic<bool>, 3> lineActive{};                     ///< by LineType
    std::array<std::atomic<bool>, 3> lineHeld{};

    // What it shows.
    std::atomic<bool> rings = false;
    std::atomic<bool> showsCall = false;
    std::atomic<bool> tellsLines = false; ///< whether it reports each change of its computer's line

    bool isOpen() const {
        return features.contains(FEATURE_TYPE_HID2) ? lineActive[LINE_TYPE_VOIP] : audioOn;
    }
    /// Whether the computer's line is all the audio link that it has.
    bool hasOneLink() const {
        return productId == 0xAC20 ||
               (features.contains(FEATURE_TYPE_HID2) && !features.contains(FEATURE_TYPE_CORDED));
    }
    void mute(bool on) {
        if (muted.exchange(on) != on) change(on ? HS_STATE_CHANGE_MUTE_ON : HS_STATE_CHANGE_MUTE_OFF);
    }
    void setLine(LineType line, bool active) {
        if (line == LINE_TYPE_VOIP && hasOneLink()) audioOn = active;
        if (lineActive[line].exchange(active) == active || !tellsLines || line != LINE_TYPE_VOIP) return;
        change(active ? BASE_STATE_CHANGE_VOIP_LINK_ESTABLISHED : BASE_STATE_CHANGE_VOIP_LINK_DOWN);
    }
    void setHold(LineType line, bool held) {
        if (lineHeld[line].exchange(held) != held && tellsLines)
            change(BASE_STATE_CHANGE_INTERFACE_STATE_CHANGED);
    }
    /// Pulled out, it forgets everything.
    void reset() {
        for (std::atomic<bool>* const state : {&audioOn, &muted, &rings, &showsCall})
            *state = false;
        for (const LineType line : {LINE_TYPE_PSTN, LINE_TYPE_VOIP, LINE_TYPE_MOBILE})
            lineActive[line] = lineHeld[line] = false;
        forget();
    }

    void press(HeadsetButton button) {
        DeviceListenerEventArgs args = event(DL_EVENT_HEADSET_BUTTON);
        args.headsetButton = button;
        fire(&IDeviceListenerCallback::onHeadsetButtonPressed, args);
    }
    void press(BaseButton button, uint32_t key = 0) {
        DeviceListenerEventArgs args = event(DL_EVENT_BASE_BUTTON);
        args.baseButton = button;
        args.dialedKey = key;
        fire(&IDeviceListenerCallback::onBaseButtonPressed, args);
    }
    void change(HeadsetStateChange change) {
        DeviceListenerEventArgs args = event(DL_EVENT_HEADSET_STATE);
        args.headsetStateChange = change;
        fire(&IDeviceListenerCallback::onHeadsetStateChanged, args);
    }
    void change(BaseStateChange change) {
        DeviceListenerEventArgs args = event(DL_EVENT_BASE_STATE);
        args.baseStateChange = change;
        fire(&IDeviceListenerCallback::onBaseStateChanged, args);
    }
    void change(ATDStateChange change) {
        DeviceListenerEventArgs args = event(DL_EVENT_ATD_STATE);
        args.atdStateChange = change;
        fire(&IDeviceListenerCallback::onATDStateChanged, args);
    }

    void record(const std::string& command) {
        const std::lock_guard lock(m_mutex);
        m_commands.push_back(command);
        m_changed.notify_all();
    }
    std::vector<std::string> commands() const {
        const std::lock_guard lock(m_mutex);
        return m_commands;
    }
    int count(const std::string& command) const {
        return static_cast<int>(std::ranges::count(commands(), command));
    }
    void forget() {
        const std::lock_guard lock(m_mutex);
        m_commands.clear();
    }
    /// Waits up to kWaitLimit.
    bool waitFor(const std::string& command) {
        std::unique_lock lock(m_mutex);
        return m_changed.wait_for(lock, kWaitLimit,
                                  [&] { return std::ranges::count(m_commands, command) > 0; });
    }

    void subscribe(IDeviceListenerCallback* callback) {
        const std::lock_guard lock(m_mutex);
        m_callbacks.push_back(callback);
    }
    void unsubscribe(IDeviceListenerCallback* callback) {
        const std::lock_guard firing(m_firing); // as the real ones, it waits for a running call
        const std::lock_guard lock(m_mutex);
        std::erase(m_callbacks, callback);
    }

private:
    DeviceListenerEventArgs event(DeviceListenerEventType type) const {
        DeviceListenerEventArgs args;
        args.eventType = type;
        args.devicePath[path.copy(args.devicePath, std::size(args.devicePath) - 1)] = L'\0';
        return args;
    }
    void fire(void (IDeviceListenerCallback::*operation)(const DeviceListenerEventArgs&),
              const DeviceListenerEventArgs& args) {
        const std::lock_guard firing(m_firing);
        std::vector<IDeviceListenerCallback*> callbacks;
        {
            const std::lock_guard lock(m_mutex);
            callbacks = m_callbacks;
        }
        for (IDeviceListenerCallback* callback : callbacks)
            (callback->*operation)(args);
    }

    std::mutex m_firing;
    mutable std::mutex m_mutex;
    std::condition_variable m_changed;
    std::vector<std::string> m_commands;
    std::vector<IDeviceListenerCallback*> m_callbacks;
};

class FakeListener : public IDeviceListener {
public:
    explicit FakeListener(FakeHeadset& headset) : m_headset(headset) {}

    IDeviceListenerQuery* getQuery() override { return nullptr; }
    DMResult ring(bool on) override { return m_headset.rings = on, record("ring ", on); }
    DMResult getAudioState(AudioState& state) const override {
        return state = m_headset.audioOn ? AUDIO_STATE_MONOON : AUDIO_STATE_MONOOFF, DM_RESULT_SUCCESS;
    }
    DMResult setAudioState(AudioState state) override {
        m_lastAudioCommand = {state, m_lastAudioCommand.load().number + 1};
        if (const DMResult refused = m_headset.linkResult) return refused;
        m_headset.audioOn = state == AUDIO_STATE_MONOON;
        if (m_headset.hasOneLink()) m_headset.setLine(LINE_TYPE_VOIP, m_headset.audioOn);
        return record("audio ", m_headset.audioOn);
    }
    DMResult getMute(bool& mute) const override { return mute = m_headset.muted, DM_RESULT_SUCCESS; }
    DMResult setMute(bool mute) override {
        if (!m_headset.canBeMuted) return DM_RESULT_NOT_SUPPORTED;
        return m_headset.mute(mute), record("mute ", mute);
    }
    DMResult refreshMute() override { return DM_RESULT_SUCCESS; }
    bool ignoresMute() const override { return m_headset.ignoresMute; }
    bool hasLostMute() const override { return m_headset.hasLostMute; }
    AudioCommand lastAudioCommand() const override { return m_lastAudioCommand; }
    DMResult getDeskrest(bool& on) const override { return on = m_headset.deskrest, DM_RESULT_SUCCESS; }
    DMResult setDeskrest(bool on) override { return m_headset.deskrest = on, DM_RESULT_SUCCESS; }
    DMResult getAudioMixerState(int32_t& state) const override {
        const DMResult result = m_headset.onMixerAsked ? m_headset.onMixerAsked() : DM_RESULT_SUCCESS;
        if (result == DM_RESULT_SUCCESS) state = m_headset.audioMixer;
        return result;
    }
    DMResult setAudioMixerState(int32_t state) override {
        return m_headset.audioMixer = state, record("mixer " + std::to_string(state));
    }
    DMResult getDefaultLine(LineType& line) const override {
        return line = m_headset.defaultLine, DM_RESULT_SUCCESS;
    }
    DMResult setDefaultLine(LineType line) override {
        return m_headset.defaultLine = line, DM_RESULT_SUCCESS;
    }
    DMResult inCall(bool active) override { return m_headset.showsCall = active, record("inCall ", active); }
    DMResult setActiveLink(LineType line, bool active) override {
        if (const DMResult refused = m_headset.linkResult) return refused;
        m_headset.setLine(line, active);
        return record("link" + std::to_string(line) + " ", active);
    }
    DMResult isLineActive(LineType line, bool& active) const override {
        return active = m_headset.lineActive[line], DM_RESULT_SUCCESS;
    }
    DMResult hold(LineType line, bool on) override {
        m_headset.setHold(line, on);
        return record("hold" + std::to_string(line) + " ", on);
    }
    DMResult getHoldState(LineType line, bool& on) override {
        return on = m_headset.lineHeld[line], DM_RESULT_SUCCESS;
    }
    DMResult getAudioLinkState(AudioLinkState& state) const override {
        const bool isHeld = m_headset.hasOneLink() && m_headset.lineHeld[LINE_TYPE_VOIP];
        state = m_headset.audioOn && !isHeld ? AUDIO_LINK_STATE_ESTABLISHED : AUDIO_LINK_STATE_IDLE;
        if (m_headset.onLinkAsked) m_headset.onLinkAsked();
        return DM_RESULT_SUCCESS;
    }
    DMResult getAudioLocation(AudioLocation& location) const override {
        return location = m_headset.audioLocation, DM_RESULT_SUCCESS;
    }
    DMResult registerCallback(IDeviceListenerCallback* callback) override {
        return m_headset.subscribe(callback), DM_RESULT_SUCCESS;
    }
    DMResult unregisterCallback(IDeviceListenerCallback* callback) override {
        return m_headset.unsubscribe(callback), DM_RESULT_SUCCESS;
    }
    DMResult setInterfaceMixing(LineType first, LineType second, bool on) override {
        return record("mix" + std::to_string(first) + std::to_string(second) + " ", on);
    }

protected:
    DMResult record(const std::string& command) { return m_headset.record(command), DM_RESULT_SUCCESS; }
    DMResult record(const std::string& command, bool on) { return record(command + (on ? "1" : "0")); }

    FakeHeadset& m_headset;

private:
    std::atomic<AudioCommand> m_lastAudioCommand{};
};

/// Of headsets with FEATURE_TYPE_DISPLAY_DEVICE.
class FakeDisplayListener : public FakeListener, public IDisplayDeviceListener {
public:
    using FakeListener::FakeListener;

    DMResult setLocale(uint32_t) override { return DM_RESULT_SUCCESS; }
    DMResult setPresence(DDSoftphoneID softphone, DDPresence presence) override {
        return record("presence " + std::to_string(softphone) + " " + std::to_string(presence));
    }
    DMResult setDefaultSoftphone(DDSoftphoneID softphone) override {
        return record("default softphone " + std::to_string(softphone));
    }
    DMResult setDateTime(const DM_DateTime&) override { return record("date and time"); }
    DMResult setDateTimeFormat(uint32_t) override { return DM_RESULT_SUCCESS; }
    DMResult setSoftphoneName(DDSoftphoneID softphone, const wchar_t*) override {
        return record("name " + std::to_string(softphone));
    }
    /// "calls 4 2": the states of the calls shown, in their order.
    DMResult setMultiCallState(int32_t count, IDisplayDeviceCall** calls) override {
        std::string text = "calls";
        for (int32_t index = 0; index < count; ++index)
            text += " " + std::to_string(calls[index]->getCallState());
        return record(text);
    }
    DDSoftphoneID getSoftphoneID() override { return 14; }
    const wchar_t* getMakeCallName() override { return m_headset.callLogEntry.c_str(); }
};

class FakeHostCommand : public BaseHostCommand {
public:
    explicit FakeHostCommand(FakeHeadset& headset) : BaseHostCommand(nullptr), m_headset(headset) {}
    ~FakeHostCommand() override = default;

    DMResult setRing(bool) override { return DM_RESULT_SUCCESS; }
    DMResult getAudioState(AudioState& state) const override {
        return FakeListener(m_headset).getAudioState(state);
    }
    DMResult setAudioState(AudioState) override { return DM_RESULT_SUCCESS; }
    DMResult getMute(bool& muted) const override { return muted = m_headset.muted, DM_RESULT_SUCCESS; }
    DMResult registerCommand(RegistrationType type) override {
        if (type == REGISTRATION_EXSIGNCM && m_headset.onSignOn) m_headset.onSignOn();
        return m_headset.record("register " + std::to_string(type)), m_headset.signOnResult.load();
    }
    DMResult getVersion(VersionType, wchar_t*, uint32_t) const override { return DM_RESULT_NOT_SUPPORTED; }
    bool isSupported(FeatureType feature) const override { return m_headset.features.contains(feature); }
    DMResult setVOIPAudioToPSTNMix(bool on) override {
        return m_headset.record(std::string("greeting ") + (on ? "1" : "0")), DM_RESULT_SUCCESS;
    }

private:
    FakeHeadset& m_headset;
};

/// One device object of a headset, as a device manager hands it out.
class FakeDevice : public IDevice {
public:
    FakeDevice(std::shared_ptr<FakeHeadset> headset, IDeviceManager* manager)
        : m_headset(std::move(headset)), m_manager(manager), m_command(*m_headset) {
        if (m_headset->features.contains(FEATURE_TYPE_DISPLAY_DEVICE))
            m_listener = std::make_unique<FakeDisplayListener>(*m_headset);
        else
            m_listener = std::make_unique<FakeListener>(*m_headset);
        ++m_headset->objects;
    }
    ~FakeDevice() override { --m_headset->objects; }

    void Release() override { delete this; }
    int32_t getProductID() override { return m_headset->productId; }
    int32_t getVendorID() override { return kCorvexVendorId; }
    int32_t getVersionNumber() override { return 1; }
    DMResult getDevicePath(wchar_t* buffer, int length) override {
        return copy(m_headset->path, buffer, length);
    }
    DMResult getInternalName(wchar_t* buffer, int length) override { return copy(L"Fake", buffer, length); }
    DMResult getProductName(wchar_t* buffer, int length) override {
        return copy(L"Fake headset", buffer, length);
    }
    DMResult getManufacturerName(wchar_t* buffer, int length) override {
        return copy(L"Corvex", buffer, length);
    }
    DMResult getSerialNumber(wchar_t* buffer, int length) override {
        return copy(m_headset->serialNumber, buffer, length);
    }
    bool isAttached() override { return m_attached; }
    bool attach() override { return !m_attached.exchange(true); }
    bool detach() override { return m_attached.exchange(false); }
    bool isSupported(unsigned short) override { return false; }
    DMResult getDeviceAttributes(IDeviceAttributes**) override { return DM_RESULT_FAIL; }
    DMResult getHostCommand(IHostCommand** out) override { return *out = &m_command, DM_RESULT_SUCCESS; }
    DMResult getDeviceEvents(IDeviceEvents**) override { return DM_RESULT_FAIL; }
    DMResult getDeviceListener(IDeviceListener** out) override {
        return *out = m_listener.get(), DM_RESULT_SUCCESS;
    }
    DMResult setOption(DeviceOption, int) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getOption(DeviceOption, int*, short, short*) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult registerCallback(IDeviceCallback*) override { return DM_RESULT_SUCCESS; }
    DMResult unregisterCallback(IDeviceCallback*) override { return DM_RESULT_SUCCESS; }
    DMResult getDeviceType(unsigned int*, DeviceType*) override { return DM_RESULT_NOT_SUPPORTED; }
    IDeviceManager* getDeviceManager() override { return m_manager; }

private:
    static DMResult copy(const std::wstring& text, wchar_t* buffer, int length) {
        if (static_cast<int>(text.size()) >= length) return DM_RESULT_BUFFER_TOO_SMALL;
        buffer[text.copy(buffer, text.size())] = L'\0';
        return DM_RESULT_SUCCESS;
    }

    const std::shared_ptr<FakeHeadset> m_headset;
    IDeviceManager* const m_manager;
    std::unique_ptr<FakeListener> m_listener;
    FakeHostCommand m_command;
    std::atomic<bool> m_attached = false;
};

class FakeDeviceManager : public IDeviceManager {
public:
    /// Announces the headset to the listeners on this thread.
    void plug(const std::shared_ptr<FakeHeadset>& headset) {
        const std::vector<IDeviceManagerCallback*> listeners = change([&] { m_headsets.push_back(headset); });
        for (IDeviceManagerCallback* listener : listeners)
            listener->onDeviceAdded(new FakeDevice(headset, this), headset->path.c_str());
    }
    void unplug(const std::shared_ptr<FakeHeadset>& headset) {
        const std::vector<IDeviceManagerCallback*> listeners =
            change([&] { std::erase(m_headsets, headset); });
        for (IDeviceManagerCallback* listener : listeners)
            listener->onDeviceRemoved(headset->path.c_str());
    }
    bool has(const FakeHeadset& headset) {
        const std::lock_guard lock(m_mutex);
        return std::ranges::find(m_headsets, &headset, &std::shared_ptr<FakeHeadset>::get) !=
               m_headsets.end();
    }

    void Release() override {}
    DMResult getDevice(eVendorID, eProductID productId, IDevice** out) override {
        return find(out, [=](const FakeHeadset& headset) { return headset.productId == productId; });
    }
    DMResult getDevice(eVendorID, IDevice** out) override {
        return find(out, [](const FakeHeadset&) { return true; });
    }
    DMResult getDevice(const wchar_t* path, IDevice** out) override {
        if (!path) return DM_RESULT_ILLEGAL_ARGUMENT;
        return find(out, [=](const FakeHeadset& headset) { return headset.path == path; });
    }
    DMResult getDevices(IDeviceGroup** out) override {
        return *out = new Group(devices()), DM_RESULT_SUCCESS;
    }
    DMResult getHIDDevices(uint16_t, IDeviceGroup** out) override { return getDevices(out); }
    DMResult getDevices(eVendorID, IDeviceGroup** out) override { return getDevices(out); }
    DMResult getDevices(eVendorID, eProductID, IDeviceGroup** out) override { return getDevices(out); }
    DMResult setOption(DMOption, int32_t) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getOption(DMOption, int32_t*, int16_t, int16_t*) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult registerCallback(IDeviceManagerCallback* listener) override {
        change([&] { m_listeners.push_back(listener); });
        return DM_RESULT_SUCCESS;
    }
    DMResult unregisterCallback(IDeviceManagerCallback* listener) override {
        change([&] { std::erase(m_listeners, listener); });
        return DM_RESULT_SUCCESS;
    }
    DMResult registerCallback(IGenericDeviceCallback*) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult unregisterCallback(IGenericDeviceCallback*) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setDeviceFilterEnabled(bool) override { return DM_RESULT_SUCCESS; }
    bool getDeviceFilterEnabled() override { return true; }
    IDeviceBaseExt* getDeviceExtension(IDevice*, bool) override { return nullptr; }

private:
    class Group : public IDeviceGroup {
    public:
        explicit Group(std::deque<IDevice*> devices) : m_devices(std::move(devices)) {}
        void Release() override {
            for (IDevice* device : m_devices)
                device->Release();
            delete this;
        }
        IDevice* getDevice() override {
            if (m_devices.empty()) return nullptr;
            IDevice* const device = m_devices.front();
            m_devices.pop_front();
            return device;
        }
        int32_t numDevices() override { return static_cast<int32_t>(m_devices.size()); }

    private:
        std::deque<IDevice*> m_devices;
    };

    /// Answers the listeners as they are afterwards.
    std::vector<IDeviceManagerCallback*> change(const std::function<void()>& work) {
        const std::lock_guard lock(m_mutex);
        work();
        return m_listeners;
    }
    std::deque<IDevice*> devices() {
        const std::lock_guard lock(m_mutex);
        std::deque<IDevice*> devices;
        for (const auto& headset : m_headsets)
            devices.push_back(new FakeDevice(headset, this));
        return devices;
    }
    DMResult find(IDevice** out, const std::function<bool(const FakeHeadset&)>& matches) {
        const std::lock_guard lock(m_mutex);
        *out = nullptr;
        for (const auto& headset : m_headsets) {
            if (!matches(*headset)) continue;
            *out = new FakeDevice(headset, this);
            return DM_RESULT_SUCCESS;
        }
        return DM_RESULT_FAIL;
    }

    std::mutex m_mutex;
    std::vector<std::shared_ptr<FakeHeadset>> m_headsets;
    std::vector<IDeviceManagerCallback*> m_listeners;
};
