// The module as the framework loads it, from the softphone's socket to the headset and back. The softphone is
// a process of its name with a real socket; the waits are as long as the user's.
#include "Api/Calls/ICallManagerState.h"
#include "Api/Sessions/IPlugin.h"
#include "Api/Sessions/ISessionManagerInt.h"
#include "Api/TesselRuntime.h"
#include "Platform/ChildProcess.h"
#include "Utility/Installation/TesselFrameworkUtil.h"
#include "tests/CallManager/CallManagerFixture.h"
#include "tests/Plugins/Softphones/Larkspur/AvayaClient.h"
#include "tests/Support/CallHeadset.h"
#include "tests/Support/Eventually.h"

#include <gmock/gmock.h>

#include <chrono>
#include <csignal>
#include <dlfcn.h>
#include <filesystem>
#include <fstream>
#include <memory>
#include <string>

using namespace std::chrono_literals;
namespace fs = std::filesystem;
using ::testing::HasSubstr;

namespace {

TEST(LarkspurModule, DescribesTwoPlugins) {
    void* const module = dlopen(LARKSPUR, RTLD_NOW | RTLD_LOCAL);
    ASSERT_NE(module, nullptr) << dlerror();
    const auto properties = reinterpret_cast<PluginPropertiesFunction*>(dlsym(module, "getPluginProperties"));
    const auto getPlugin = reinterpret_cast<PluginFunction*>(dlsym(module, "getPlugin"));
    const auto releasePlugin = reinterpret_cast<PluginReleaseFunction*>(dlsym(module, "releasePlugin"));
    EXPECT_EQ(reinterpret_cast<PluginCountFunction*>(dlsym(module, "getPluginCount"))(), 2);
    EXPECT_EQ(releasePlugin(), 0);
    const struct {
        int32_t id;
        std::wstring name, className;
    } expected[] = {
        {3600, L"Avaya Equinox", L"CLarkspurPlugin"},
        {4500, L"Avaya IX Workplace", L"CAvayaIXWorkspacePlugin"},
    };
    for (int32_t index = 0; index < 2; ++index) {
        const PluginProperties plugin = properties(index);
        EXPECT_EQ(plugin.id, expected[index].id);
        EXPECT_EQ(plugin.name, expected[index].name);
        EXPECT_EQ(plugin.executable, expected[index].name);
        EXPECT_EQ(plugin.className, expected[index].className);
        EXPECT_STREQ(plugin.type, L"Softphone");
        EXPECT_STREQ(plugin.code, L"3");
        EXPECT_TRUE(plugin.initOnLoad && !plugin.active && plugin.canBeDefault && !plugin.canEscalateToVoice);

        IPlugin *first = nullptr, *second = nullptr;
        EXPECT_EQ(getPlugin(plugin.className, &first), 0);
        EXPECT_EQ(getPlugin(plugin.className, &second), 0);
        EXPECT_TRUE(first && first == second);
        wchar_t name[64] = {};
        EXPECT_EQ(first->getPluginName(name, 64), 0);
        EXPECT_EQ(name, expected[index].name);
    }
    IPlugin* none = nullptr;
    EXPECT_EQ(getPlugin(L"clarkspurplugin", &none), 0);
    EXPECT_EQ(none, nullptr);
    EXPECT_EQ(releasePlugin(), 0);
    EXPECT_EQ(releasePlugin(), 0);
    dlclose(module);
    EXPECT_EQ(dlopen(LARKSPUR, RTLD_NOW | RTLD_NOLOAD), nullptr) << "it cannot be unloaded";
}

/// The softphone: a process of its name, and the socket.
class Equinox {
public:
    explicit Equinox(const fs::path& folder) {
        const fs::path program = folder / "Avaya Equinox";
        fs::copy_file("/bin/sleep", program, fs::copy_options::skip_existing);
        m_process = Platform::ChildProcess::start(program, {"600"});
    }
    /// As a crash ends it.
    ~Equinox() {
        kill(m_process->pid(), SIGKILL);
        m_process->wait();
    }

    AvayaClient socket;

private:
    std::unique_ptr<Platform::ChildProcess> m_process;
};

class Listener : public ISessionManagerEvents, public EventRecord {
public:
    bool OnCallStateChanged(const CallStateEventArgs& args) override {
        add(args);
        return true;
    }
    bool OnDeviceStateChanged(const DeviceStateEventArgs&) override { return true; }
};

class AvayaCalls : public ::testing::Test {
protected:
    void SetUp() override {
        if (!account.isThere()) GTEST_SKIP() << "needs the right to mount";
        const fs::path resources = bundle / "Contents/Frameworks/Tesselkit.framework/Resources";
        fs::create_directories(resources);
        fs::copy_file(fs::path(__FILE__).parent_path() / "../../../../Resources/CorvexDevices.xml",
                      resources / "CorvexDevices.xml");
        std::ofstream(resources / "Tessel.config") << R"({"clientMode": "XQ"})";

        SetAtriumRunningMode();
        ASSERT_EQ(InitTesselRuntime(), 0);
        InitTesselSupportModules();
        ASSERT_EQ(getSessionManager(&sessions), SM_RESULT_SUCCESS);
        ASSERT_EQ(getSessionManagerInt(&sessionsInt), SM_RESULT_SUCCESS);
        sessions->registerCallback(&listener);
        ASSERT_EQ(sessionsInt->LoadLibfile(LARKSPUR), SM_RESULT_SUCCESS);
        headset.plug();
        ASSERT_TRUE(eventually([&] { return headset.has(CallHeadset::SignedOn); }));
    }
    ~AvayaCalls() override { ShutDownTesselRuntime(); }

    bool isActive() {
        bool active = false;
        return sessions->getActive(3600, active) == SM_RESULT_SUCCESS && active;
    }
    /// Answers the softphone's side of the registration.
    void registerWith(Equinox& softphone) {
        EXPECT_THAT(softphone.socket.waitForRequest("RegisterRequest"),
                    HasSubstr(R"("applicationId":"Corvex")"));
        softphone.socket.send(kRegisterResponse);
        ASSERT_TRUE(eventually([&] { return isActive(); }));
    }

    void ringAndAnswer(Equinox& softphone) {
        softphone.socket.send(updateOf("alerting"));
        ASSERT_TRUE(eventually([&] { return headset.has(CallHeadset::Ring); }));
        headset.talk();
        EXPECT_THAT(softphone.socket.waitForRequest("AcceptRequest"), HasSubstr(R"("callId":"7")"));
        EXPECT_EQ(sessionsInt->numOfCallsActive(), 1);
    }

    const AccountHome account;
    const fs::path bundle = account.path() / "Corvex Atrium";
    const Corvex::InstalledProgram program{bundle};
    const VirtualBus bus;
    ISessionManager* sessions = nullptr;
    ISessionManagerInt* sessionsInt = nullptr;
    Listener listener;
    CallHeadset headset{0x0C10};
};

TEST_F(AvayaCalls, AreAnsweredWithTheHeadset) {
    {
        Equinox softphone(account.path());
        registerWith(softphone);
        ringAndAnswer(softphone);
    }
    ASSERT_TRUE(listener.waitFor(CALL_ENDED)) << "its softphone is gone";
    EXPECT_TRUE(eventually([&] { return !isActive(); }));
    listener.forget();

    Equinox softphone(account.path());
    registerWith(softphone);
    ringAndAnswer(softphone);
    softphone.socket.send(updateOf("established") + updateOf("ended"));
    EXPECT_TRUE(listener.waitFor(CALL_ENDED));
    EXPECT_EQ(sessionsInt->numOfCallsActive(), 0);
    EXPECT_FALSE(headset.has(CallHeadset::Ring) || headset.has(CallHeadset::InCall));
}

TEST_F(AvayaCalls, AreTakenOverWhenTheyBeganBefore) {
    Equinox softphone(account.path());
    registerWith(softphone);
    for (const bool isHeld : {false, true}) {
        SCOPED_TRACE(isHeld);
        const std::string id = isHeld ? R"(,"callId":"8")" : "";
        softphone.socket.send(updateOf(isHeld ? "held" : "established", id));
        ASSERT_TRUE(eventually([&] { return headset.has(CallHeadset::InCall); }));
        if (isHeld) {
            ASSERT_TRUE(listener.waitFor(HOLD_CALL));
            headset.talk();
            EXPECT_THAT(softphone.socket.waitForRequest("HoldRequest"), HasSubstr(R"("held":"false")"));
        }
        headset.talk();
        EXPECT_NE(softphone.socket.waitForRequest("TerminateRequest"), "");
        softphone.socket.send(updateOf("ended", id));
        EXPECT_TRUE(eventually([&] { return !headset.has(CallHeadset::InCall); }));
    }
}

} // namespace
