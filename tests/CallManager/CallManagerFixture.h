#pragma once

#include "Api/Calls/CallID.h"
#include "Api/Calls/Contact.h"
#include "Api/Calls/ICallManagerCallback.h"
#include "Api/Calls/ICallManagerState.h"
#include "Api/Calls/IUserPreference.h"
#include "Api/Sessions/ICallCommand.h"
#include "Api/Sessions/ICallEvents.h"
#include "CallManager/CallManager.h"
#include "CallManager/Sessions/Session.h"
#include "DeviceManager/Manager/NotificationManager.h"
#include "Portico/Clock.h"
#include "tests/CallManager/FakeDevices.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/FakeSessionManager.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <ranges>
#include <set>
#include <stdexcept>
#include <string>
#include <vector>

/// Call-state events as they came; may be read while more arrive.
class EventRecord {
public:
    void add(const CallStateEventArgs& args) {
        const std::lock_guard lock(m_mutex);
        m_events.push_back(args);
        m_changed.notify_all();
    }
    std::vector<CallStateEventArgs> events() const {
        const std::lock_guard lock(m_mutex);
        return m_events;
    }
    std::vector<eCallState> states() const {
        std::vector<eCallState> states;
        for (const CallStateEventArgs& event : events())
            states.push_back(event.callState);
        return states;
    }
    int count(eCallState state) const { return static_cast<int>(std::ranges::count(states(), state)); }
    /// The newest event of this state.
    CallStateEventArgs last(eCallState state) const {
        for (const std::vector<CallStateEventArgs> all = events();
             const auto& event : all | std::views::reverse)
            if (event.callState == state) return event;
        throw std::runtime_error("no event " + CallState2String(state));
    }
    /// Waits up to kWaitLimit until the state came `times` times.
    bool waitFor(eCallState state, int times = 1) {
        std::unique_lock lock(m_mutex);
        return m_changed.wait_for(lock, kWaitLimit, [&] {
            return std::ranges::count(m_events, state, &CallStateEventArgs::callState) >= times;
        });
    }
    void forget() {
        const std::lock_guard lock(m_mutex);
        m_events.clear();
    }

private:
    mutable std::mutex m_mutex;
    std::condition_variable m_changed;
    std::vector<CallStateEventArgs> m_events;
};

inline std::string option(const CallStateEventArgs& args, const std::string& key) {
    for (int index = 0; index < args.optionCount; ++index)
        if (args.options[index].key == key) return args.options[index].value;
    return "<none>";
}

/// Hears what every listener of the call manager hears.
class RecordingListener : public ICallManagerCallback, public EventRecord {
public:
    bool OnCallStateChanged(const CallStateEventArgs& args) override {
        add(args);
        if (throwing) throw std::runtime_error("listener");
        return true;
    }
    bool OnDeviceStateChanged(const DeviceStateEventArgs& args) override {
        const std::lock_guard lock(m_mutex);
        m_deviceStates.emplace_back(args.state, args.devicePath);
        return true;
    }
    std::vector<std::pair<eDeviceState, std::wstring>> deviceStates() const {
        const std::lock_guard lock(m_mutex);
        return m_deviceStates;
    }

    std::atomic<bool> throwing = false;

private:
    mutable std::mutex m_mutex;
    std::vector<std::pair<eDeviceState, std::wstring>> m_deviceStates;
};

/// A softphone with its session; it hears what concerns its own calls and refuses what `refused` holds.
class Softphone : public ICallEvents, public EventRecord {
public:
    Softphone(const std::wstring& name, int32_t pluginId, ICallManager* manager)
        : session(name, pluginId, manager), m_manager(manager) {
        session.registerCallback(this);
    }
    ~Softphone() override { session.unregisterCallback(this); }

    bool OnCallStateChanged(const CallStateEventArgs& args) override {
        add(args);
        return !refused.contains(args.callState);
    }
    bool OnCallRequest(const CallRequestEventArgs& args) override {
        dialled = args.name;
        dialledPhone = args.phone;
        return true;
    }

    CMResult incoming(int32_t id, Corvex::Contact* contact = nullptr) {
        Corvex::CallID call(id);
        return m_manager->incomingCall(&session, &call, contact, RING_TONE_UNKNOWN, ToHeadset);
    }
    CMResult outgoing(int32_t id) {
        Corvex::CallID call(id);
        return m_manager->outgoingCall(&session, &call, nullptr, ToHeadset);
    }
    /// Any command that takes only the call, such as `&ICallManager::terminateCall`.
    CMResult report(CMResult (ICallManager::*command)(ISession*, ICall*), int32_t id) {
        Corvex::CallID call(id);
        return (m_manager->*command)(&session, &call);
    }

    Session session;
    std::set<eCallState> refused; ///< set it while no call changes
    std::wstring dialled, dialledPhone;

private:
    ICallManager* const m_manager;
};

/// A running call manager with fake headsets; its waits are shorter by the factor.
class CallManagerTest : public ::testing::Test {
protected:
    explicit CallManagerTest(int clockFactor = 50) : fast(std::in_place, clockFactor) {
        manager->registerCallback(&listener);
        manager->Init(nullptr);
    }
    ~CallManagerTest() override {
        if (manager) manager->Exit();
    }

    std::shared_ptr<FakeHeadset> plug(const std::wstring& path, int32_t productId = 0x0C10,
                                      std::set<FeatureType> features = {}) {
        auto headset = std::make_shared<FakeHeadset>(path, productId);
        headset->features = std::move(features);
        const int before = listener.count(DEVICE_ADDED);
        devices.plug(headset);
        if (manager->GetDeviceFromPath(path)) waitForArrivals(before + 1);
        return headset;
    }
    void plugAgain(const std::shared_ptr<FakeHeadset>& headset) {
        const int before = listener.count(DEVICE_ADDED);
        devices.plug(headset);
        waitForArrivals(before + 1);
    }
    void switchCallControlOn(int devicesThere) {
        const int before = listener.count(DEVICE_ADDED);
        ASSERT_EQ(manager->setCallControl(true), CM_RESULT_SUCCESS);
        waitForArrivals(before + devicesThere);
    }
    /// The call manager goes on with an arrived device half a second later.
    void waitForArrivals(int count) {
        ASSERT_TRUE(listener.waitFor(DEVICE_ADDED, count));
        manager->IsIdle(); // takes the lock that the handler holds to its end
    }
    /// (active calls, calls) of the snapshot.
    std::pair<int, int> calls() {
        ICallManagerState* const state = manager->getState();
        ICallInfoGroup* group = nullptr;
        state->getCalls(&group);
        int active = 0;
        for (uint32_t index = 0; index < group->numCalls(); ++index)
            active += group->getCall(index)->isActive();
        const std::pair<int, int> result(active, static_cast<int>(group->numCalls()));
        state->Release();
        return result;
    }

    std::optional<Platform::FasterClock> fast; ///< `reset` makes it a usual clock
    FakeDeviceManager devices;
    NotificationManager updates;
    FakeSessionManager sessions;
    RecordingListener listener;
    Corvex::CallManager* manager = new Corvex::CallManager(&devices, &sessions, &updates);
};
