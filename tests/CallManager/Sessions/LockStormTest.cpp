// labels: threads
// Whoever calls whom at the same time: nobody ever waits for good.
#include "Api/Calls/CallID.h"
#include "CallManager/Sessions/SessionManager.h"

#include "Api/Calls/Contact.h"
#include "Api/Calls/IUserPreference.h"
#include "DeviceManager/Manager/NotificationManager.h"
#include "Portico/Clock.h"
#include "tests/CallManager/FakeDevices.h"
#include "tests/CallManager/Sessions/PluginModules.h"
#include "tests/Support/SessionClient.h"
#include "tests/Support/TemporaryHome.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <thread>
#include <vector>

using namespace std::chrono_literals;

namespace {

/// Asks back from inside every event.
class Curious : public ISessionManagerEvents, public ISessionManagerEventsExt {
public:
    explicit Curious(SessionManager& manager) : m_manager(manager) {
        m_manager.registerCallback(this);
        m_manager.regCbPluginEvents(this);
    }
    ~Curious() override {
        m_manager.unregisterCallback(this);
        m_manager.unregCbPluginEvents(this);
    }
    bool OnCallStateChanged(const CallStateEventArgs&) override { return ask(); }
    bool OnDeviceStateChanged(const DeviceStateEventArgs&) override { return ask(); }
    void onPluginStateChanged(const PluginEventArgs&) override { ask(); }
    void onCallControlChanged(const bool&) override { ask(); }
    void onThirdPartyAppRegisterStatusChanged(const ThirdPartyAppPluginEventArgs&) override { ask(); }

private:
    bool ask() {
        PluginMetadata metadata;
        m_manager.GetPluginProperties(9001, metadata);
        m_manager.GetThirdPartyApps();
        return m_manager.isAnyCallActive();
    }
    SessionManager& m_manager;
};

TEST(LockStorm, EverybodyKeepsAdvancing) {
    const TemporaryHome home;
    const Platform::FasterClock fast(50);
    PluginModules::Module& module = PluginModules::instance().add(TEST_PLUGINS, home.path() / "storm.so");
    module.entries.emplace_back(9001);
    module.entries.emplace_back(9002);
    FakeDeviceManager devices;
    NotificationManager updates;
    SessionManager manager(&devices, &updates);
    manager.SetPluginPaths({home.path().wstring()});
    ASSERT_EQ(manager.setOption(SM_OPTION_PLUGINS, 1), SM_RESULT_SUCCESS);

    {
        const Curious curious(manager);
        const SessionClient zoom(manager, L"Zoom", 4300);
        IUserPreference* preference = nullptr;
        manager.getUserPreference(&preference);
        preference->setDefaultSoftphone(4300);
        const auto display = std::make_shared<FakeHeadset>(L"display", 0x0C10);
        display->features = {FEATURE_TYPE_DISPLAY_DEVICE};

        const std::vector<std::function<void()>> actors = {
            [&] {
                PluginMetadata metadata;
                manager.isAnyCallActive();
                manager.GetPluginProperties(9001, metadata);
            },
            [&] {
                const SessionClient dialler(manager, L"Dialler");
                Corvex::CallID call(1);
                dialler.commands->incomingCall(&call, nullptr, RING_TONE_UNKNOWN, ToHeadset);
            },
            [&] {
                Corvex::Contact contact;
                zoom.commands->makeCall(&contact);
                manager.MakeCall(4300, &contact);
            },
            [&] {
                devices.plug(display);
                std::this_thread::sleep_for(5ms);
                devices.unplug(display);
            },
            [&] {
                manager.UnloadPlugin(9002);
                manager.LoadPlugin(9002);
            },
            [&] {
                manager.setPluginStatus(9001, PLUGIN_STATE_ACTIVE);
                manager.setPluginStatus(9001, PLUGIN_STATE_INACTIVE);
            },
            [&] {
                updates.firmwareUpdateStarting();
                updates.firmwareUpdateEnded();
                std::this_thread::sleep_for(100ms);
            },
        };
        std::atomic<bool> ending = false;
        std::vector<std::atomic<int>> rounds(actors.size());
        std::vector<std::thread> threads;
        for (size_t index = 0; index < actors.size(); ++index)
            threads.emplace_back([&, index] {
                while (!ending) {
                    actors[index]();
                    ++rounds[index];
                    // Whoever frees a lock and takes it again at once can keep the others out for seconds.
                    std::this_thread::sleep_for(1ms);
                }
            });
        for (int period = 0; period < 12; ++period) {
            const std::vector<int> before(rounds.begin(), rounds.end());
            std::this_thread::sleep_for(5s);
            for (size_t index = 0; index < actors.size(); ++index)
                EXPECT_GT(rounds[index], before[index]) << "actor " << index;
        }
        ending = true;
        for (std::thread& thread : threads)
            thread.join();
        EXPECT_GT(zoom.dialled, 0);
    }
    manager.Exit();
    EXPECT_EQ(module.open, 0);
}

} // namespace
