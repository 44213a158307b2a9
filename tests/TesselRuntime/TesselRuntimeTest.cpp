// labels: threads
// The framework starts and stops as a host program has it.
#include "Api/TesselRuntime.h"

#include "Api/Configuration/IConfigurationManager.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceCache.h"
#include "Api/Devices/IDeviceManager.h"
#include "Api/Devices/INotificationManager.h"
#include "Api/Sessions/ISessionManagerInt.h"
#include "Portico/Clock.h"
#include "Utility/Installation/TesselFrameworkUtil.h"
#include "tests/CallManager/Sessions/PluginModules.h"
#include "tests/Support/TemporaryHome.h"
#include "tests/Support/VirtualDevice.h"

#include <gtest/gtest.h>

#include <pthread.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

using namespace std::chrono_literals;

namespace {

/// What the accessors hand out; null for what they refuse.
struct Accessible {
    ISessionManager* sessions = nullptr;
    ISessionManagerInt* sessionsInt = nullptr;
    IConfigurationManager* configuration = nullptr;
    INotificationManagerInt* notifications = nullptr;
    IDeviceCache* devices = nullptr;
    bool consistent; ///< the results say the same

    Accessible()
        : consistent(getSessionManager(&sessions) ==
                         (sessions ? SM_RESULT_SUCCESS : SM_RESULT_NO_SESSION_MANAGER) &&
                     getSessionManagerInt(&sessionsInt) ==
                         (sessionsInt ? SM_RESULT_SUCCESS : SM_RESULT_NO_SESSION_MANAGER) &&
                     getConfigManager(&configuration) == (configuration ? 0 : -1) &&
                     getNotificationManager(&notifications) == (notifications ? 0 : -1) &&
                     getDeviceCache(&devices) == (devices ? 0 : -1)) {}
    /// One letter for each that there is.
    std::string names() const {
        std::string names;
        if (sessions && sessionsInt) names += 'S';
        if (configuration) names += 'C';
        if (notifications) names += 'N';
        if (devices) names += 'D';
        return consistent ? names : "inconsistent";
    }
};

/// Uses the accessors when a device comes or goes, as the battery watcher does.
class DeviceListener : public ISessionManagerIntDevEvents {
public:
    void onDeviceAdded(const wchar_t*) override { use(); }
    void onDeviceRemoved(const wchar_t*) override { use(); }
    std::atomic<int> events = 0;

private:
    void use() {
        std::this_thread::sleep_for(5ms); // so that shut-downs begin meanwhile
        EXPECT_NE(Accessible().names(), "inconsistent");
        ++events;
    }
};

class TesselRuntimeTest : public ::testing::Test {
protected:
    TesselRuntimeTest() {
        namespace fs = std::filesystem;
        fs::create_directories(resources);
        fs::copy_file(fs::path(__FILE__).parent_path() / "../../Resources/CorvexDevices.xml",
                      resources / "CorvexDevices.xml");
        configure("XQ");
    }
    ~TesselRuntimeTest() override { ShutDownTesselRuntime(); }

    void configure(const std::string& clientMode) {
        std::ofstream(resources / "Tessel.config")
            << R"({"clientMode": ")" << clientMode << R"(", "tenantId": "t"})";
    }

    const TemporaryHome home{TemporaryHome::Tmp::Own};
    const std::filesystem::path bundle = home.path() / "Corvex Atrium";
    const std::filesystem::path resources = bundle / "Contents/Frameworks/Tesselkit.framework/Resources";
    const Corvex::InstalledProgram program{bundle};
    const Platform::FasterClock fast{20};
    const VirtualBus bus;
};

TEST_F(TesselRuntimeTest, ARoleDecidesWhatThereIs) {
    EXPECT_EQ(InitTesselRuntime(), 0);
    EXPECT_EQ(Accessible().names(), "S") << "no role was chosen";
    InitTesselSupportModules();
    EXPECT_EQ(Accessible().names(), "S");
    ShutDownTesselRuntime();
    EXPECT_EQ(Accessible().names(), "");

    InitTesselUpdateModules();
    EXPECT_EQ(Accessible().names(), "D");
    ShutDownTesselRuntime();

    SetMetricsRunningMode();
    EXPECT_EQ(InitTesselRuntime(), 0);
    InitTesselSupportModules();
    EXPECT_EQ(Accessible().names(), "SCN");
    ShutDownTesselRuntime();

    SetAtriumRunningMode();
    EXPECT_EQ(InitTesselRuntime(), 0);
    const Accessible first;
    EXPECT_EQ(InitTesselRuntime(), 0) << "it runs already";
    InitTesselUpdateModules();
    InitTesselSupportModules();
    const Accessible all;
    EXPECT_EQ(all.names(), "SCND");
    EXPECT_EQ(all.sessions, first.sessions);
    InitTesselSupportModules();
    EXPECT_EQ(Accessible().devices, all.devices) << "a repeated call makes no second ones";
    ShutDownTesselRuntime();
    ShutDownTesselRuntime();

    configure("DFU");
    EXPECT_EQ(InitTesselRuntime(), 0);
    InitTesselSupportModules();
    EXPECT_EQ(Accessible().names(), "CND");
    ISessionManager* cleared = all.sessions;
    ISessionManagerInt* untouched = all.sessionsInt;
    EXPECT_EQ(getSessionManager(&cleared), SM_RESULT_NO_SESSION_MANAGER);
    EXPECT_EQ(getSessionManagerInt(&untouched), SM_RESULT_NO_SESSION_MANAGER);
    EXPECT_EQ(cleared, nullptr);
    EXPECT_EQ(untouched, all.sessionsInt);
    EXPECT_EQ(getSessionManager(nullptr), SM_RESULT_INVALID_ARGUMENT);
    EXPECT_EQ(getSessionManagerInt(nullptr), SM_RESULT_INVALID_ARGUMENT);
    EXPECT_EQ(getConfigManager(nullptr), -1);
}

TEST_F(TesselRuntimeTest, AFailedStartLeavesNothing) {
    SetAtriumRunningMode();
    pthread_attr_t before, huge;
    ASSERT_EQ(pthread_getattr_default_np(&before), 0);
    ASSERT_EQ(pthread_getattr_default_np(&huge), 0);
    pthread_attr_setstacksize(&huge, size_t(1) << 50); // no thread can start
    ASSERT_EQ(pthread_setattr_default_np(&huge), 0);
    EXPECT_EQ(InitTesselRuntime(), -1);
    InitTesselSupportModules();
    EXPECT_EQ(Accessible().names(), "");
    pthread_setattr_default_np(&before);
    EXPECT_EQ(InitTesselRuntime(), 0);
    EXPECT_EQ(Accessible().names(), "SCN");
}

TEST_F(TesselRuntimeTest, SoundscapingRunsWhenTheFilesSaySo) {
    PluginModules::Module& module =
        PluginModules::instance().add(TEST_PLUGINS, home.path() / "soundscaping.so");
    module.entries.emplace_back(4200);
    SetAtriumRunningMode();
    InitTesselRuntime();
    InitTesselSupportModules();
    const Accessible runtime;
    runtime.sessionsInt->SetPluginPaths({home.path().wstring()});
    runtime.sessions->setOption(SM_OPTION_PLUGINS, 1);
    EXPECT_FALSE(module.entries[0].runs());

    UserPreferenceConfig preferences = runtime.configuration->GetUserPreferences();
    for (const bool enabled : {true, false}) {
        preferences.enableSoundscaping.value = enabled;
        EXPECT_TRUE(runtime.configuration->SetUserPreferences(preferences, true));
        EXPECT_EQ(module.entries[0].runs(), enabled);
    }
}

/// Somebody also keeps a device object beyond the end.
TEST_F(TesselRuntimeTest, QuitsWhileDevicesComeAndGo) {
    SetAtriumRunningMode();
    DeviceListener listener;
    std::atomic<bool> ending = false;
    std::vector<std::thread> users;
    for (uint32_t place = 1; place <= 10; ++place)
        users.emplace_back([&, place] {
            VirtualDevice::Description description = VirtualDevice::standard();
            description.productId = 0x0C10;
            description.locationId = place;
            VirtualDevice headset(description);
            while (!ending) {
                try {
                    headset.plug();
                } catch (const std::exception&) {
                    continue; // the framework does not run
                }
                std::this_thread::sleep_for(200ms);
                headset.unplug();
            }
        });
    int kept = 0;
    for (int round = 0; round < 50; ++round) {
        ASSERT_EQ(InitTesselRuntime(), 0);
        InitTesselSupportModules();
        const Accessible runtime;
        ASSERT_EQ(runtime.names(), "SCND");
        runtime.sessionsInt->regCbDevEvents(&listener);
        std::this_thread::sleep_for(round * 37 % 300 * 1ms);
        IDeviceManager* manager = nullptr;
        IDevice* device = nullptr;
        ASSERT_EQ(getDeviceManager(&manager), DM_RESULT_SUCCESS);
        manager->getDevice(0x047F, &device);
        const OwnedDevice keptDevice(device);
        kept += device != nullptr;

        const auto start = std::chrono::steady_clock::now();
        ShutDownTesselRuntime();
        EXPECT_LT(std::chrono::steady_clock::now() - start, 10s) << round;
        EXPECT_EQ(Accessible().names(), "");
    }
    ending = true;
    for (std::thread& user : users)
        user.join();
    EXPECT_GT(listener.events, 10);
    EXPECT_GT(kept, 10);
}

} // namespace
