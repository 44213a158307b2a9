// labels: threads
// The web service in a running framework, used by other programs and by virtual headsets.
#include "Api/Calls/Contact.h"
#include "Api/Configuration/IConfigurationManager.h"
#include "Api/Sessions/ISessionManagerInt.h"
#include "Api/TesselRuntime.h"
#include "Plugins/Services/Foxglove/CPluginInterface.h"
#include "Portico/StoppedClock.h"
#include "Utility/Installation/TesselFrameworkUtil.h"
#include "tests/Support/CallHeadset.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/RestClient.h"
#include "tests/Support/TemporaryHome.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <memory>
#include <regex>
#include <string>
#include <thread>
#include <tuple>
#include <vector>

using namespace std::chrono_literals;
using ::testing::HasSubstr;
using ::testing::MatchesRegex;

namespace {

constexpr char kNewSession[] = "\"[0-9a-f]+\"";

class RestService : public ::testing::Test {
protected:
    RestService() {
        makeCertificate(certificate);
        std::filesystem::copy_file(std::filesystem::path(__FILE__).parent_path() /
                                       "../../../../Resources/CorvexDevices.xml",
                                   certificate.parent_path() / "CorvexDevices.xml");
        std::ofstream(certificate.parent_path() / "Tessel.config") << R"({"clientMode": "XQ"})";
        SetAtriumRunningMode();
        InitTesselRuntime();
        InitTesselSupportModules();
        getSessionManager(&sessions);
        getSessionManagerInt(&sessionsInt);
    }
    void SetUp() override { ASSERT_EQ(plugin.init(sessions, sessionsInt), 0); }
    ~RestService() override {
        EXPECT_EQ(plugin.exit(), 0);
        EXPECT_EQ(rest.ask(""), "") << "the port is still open";
        Singleton<CPluginInterface>::ReleaseInstance();
        ShutDownTesselRuntime();
    }

    /// A new session on the active device, as soon as there is one.
    std::string attach() {
        std::string id;
        EXPECT_TRUE(eventually([&] {
            id = rest.result("DeviceServices/Attach", {{"uid", "any"}});
            return id.starts_with('"');
        }));
        EXPECT_THAT(id, MatchesRegex(kNewSession));
        EXPECT_EQ(id.size(), 34u);
        return id.substr(1, 32);
    }

    const TemporaryHome home{TemporaryHome::Tmp::Own};
    const std::filesystem::path bundle = home.path() / "Corvex Atrium";
    const std::filesystem::path certificate =
        bundle / "Contents/Frameworks/Tesselkit.framework/Resources/cvxlocalcert.pem";
    const Corvex::InstalledProgram program{bundle};
    const VirtualBus bus;
    const RestClient rest;
    ISessionManager* sessions = nullptr;
    ISessionManagerInt* sessionsInt = nullptr;
    CPluginInterface& plugin = *Singleton<CPluginInterface>::GetInstance();
};

TEST_F(RestService, CallsAreAnsweredWithTheHeadset) {
    const RestClient client(certificate);
    CallHeadset headset(0x0C10);
    headset.plug();
    ASSERT_TRUE(eventually([&] { return headset.has(CallHeadset::SignedOn); }));

    const RestClient::Parameters me = {{"name", "cli"}},
                                 call = {{"name", "cli"}, {"callID", R"({"Id":"7"})"}};
    EXPECT_EQ(client.result("SessionManager/Register", me), "true");
    EXPECT_THAT(client.result("SessionManager/Register", me), HasSubstr("Plugin exists"));
    EXPECT_THAT(client.result("SessionManager/Register", {{"name", "rest"}}), HasSubstr("Plugin exists"));
    EXPECT_EQ(client.result("SessionManager/PluginList"), R"(["cli"])");

    RestClient::Parameters incoming = call;
    incoming.insert(incoming.end(),
                    {{"contact", R"({"Name":"A"})"}, {"route", "ToHeadset"}, {"tones", "unknown"}});
    EXPECT_THAT(client.result("CallServices/IncomingCall", incoming), HasSubstr("Invalid parameters"));
    incoming.back().second = "Unknown";
    EXPECT_EQ(client.result("CallServices/IncomingCall", incoming), "true");
    ASSERT_TRUE(eventually([&] { return headset.has(CallHeadset::Ring); }));
    EXPECT_THAT(client.result("CallServices/CallManagerState"), HasSubstr(R"("Source":"cli")"));

    headset.talk();
    std::string events;
    EXPECT_TRUE(eventually([&] {
        events += client.result("CallServices/CallEvents", me);
        return events.find(R"({"Action":1,"CallId":{"ConferenceId":0,"Id":7,"InConference":false})") !=
               events.npos;
    })) << events;
    EXPECT_EQ(client.result("CallServices/TerminateCall", call), "true");
    EXPECT_THAT(client.result("CallServices/CallManagerState"), HasSubstr(R"("Calls":"")"));

    int32_t id = 0;
    Corvex::Contact contact;
    contact.setMobilePhone(L"42");
    EXPECT_EQ(sessionsInt->GetPluginId(id, L"cli"), SM_RESULT_SUCCESS);
    EXPECT_EQ(sessionsInt->MakeCall(id, &contact), SM_RESULT_SUCCESS);
    EXPECT_THAT(client.result("CallServices/CallRequests", me), HasSubstr(R"("MobilePhone":"42")"));

    EXPECT_EQ(client.result("SessionManager/UnRegister", me), "true");
    EXPECT_THAT(client.ask("CallServices/CallEvents", me), HasSubstr("given name of:cli\""));
    EXPECT_THAT(client.ask("CallServices/HoldCall", call), HasSubstr("given name of: cli\""));
}

TEST_F(RestService, ClientsAreToldApartByTheirNames) {
    // clang-format off
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"SessionManager/Register",   "%FF",      "Plugin name is empty"},
        {"CallServices/CallEvents",   "",         "given name of:\""},
        {"SessionManager/Register",   "ZOOM",     "true"},
        {"SessionManager/Register",   "Zoom",     "Plugin exists"}, // would end the first
        {"SessionManager/Register",   "My+App",   "true"},
        {"SessionManager/Register",   "My%20App", "Plugin exists"},
        {"SessionManager/Register",   "My%2BApp", "true"},
        {"CallServices/CallEvents",   "My%20App", "Call Events"},
        {"CallServices/CallEvents",   "Your+App", "given name of:Your App\""},
        {"CallServices/CallEvents",   "J%FCrgen", "given name of:Jrgen\""},
        {"SessionManager/PluginList", "",         R"(["My App","My+App","ZOOM"])"},
    };
    // clang-format on
    const LogCapture log;
    for (const auto& [command, name, expected] : cases)
        EXPECT_THAT(rest.ask(command + std::string("?name=") + name), HasSubstr(expected)) << command << name;
    EXPECT_EQ(std::ranges::count(log.lines(), "/Tessel/CallServices/CallEvents", &LogCapture::Line::origin),
              8);

    int32_t id = 0;
    Corvex::Contact contact;
    contact.setMobilePhone(L"42");
    EXPECT_EQ(sessionsInt->GetPluginId(id, L"My App"), SM_RESULT_SUCCESS);
    EXPECT_EQ(sessionsInt->MakeCall(id, &contact), SM_RESULT_SUCCESS);
    EXPECT_THAT(rest.ask("CallServices/CallRequests?name=My+App"), HasSubstr("42"));

    for (const auto& [name, known] : {std::pair{"My%2BApp", R"("My+App")"},
                                      {"My+App", R"("My App")"},
                                      {"Avaya+Equinox", R"("Avaya Equinox")"}}) {
        EXPECT_EQ(rest.result(std::string("UserPreference/SetDefaultSoftPhone?name=") + name), "true");
        EXPECT_EQ(rest.result("UserPreference/GetDefaultSoftPhone"), known);
    }
    EXPECT_EQ(rest.result("SessionManager/IsActive?active=true&name=My+App"), "true");
    CallHeadset headset(0x0C10);
    headset.plug();
    attach();
    for (const char* command : {"EventManager/SetRegistry?queue=4&sess=", "DeviceServices/Events?sess="})
        EXPECT_THAT(rest.ask(command + std::string("My+App")), HasSubstr("\"isError\":false")) << command;
    for (const char* command :
         {"DeviceServices/Release?sess=My+App", "SessionManager/UnRegister?name=My+App"})
        EXPECT_EQ(rest.result(command), "true") << command;
}

TEST_F(RestService, APreferenceThatAnAdministratorHasLockedStays) {
    // clang-format off
    const std::tuple<UserPrefId, std::string, std::string> cases[] = {
        {USER_PREF_DEFAULT_SOFTPHONE,   "DefaultSoftPhone",              "name=Zoom"},
        {USER_PREF_ETV_SOFTPHONE,       "EscalateToVoiceSoftPhone",      "name=Zoom"},
        {USER_PREF_KEEP_LINK_UP,        "KeepLinkUp",                    "keepLinkUp=true"},
        {USER_PREF_RING_PC_AND_HEADSET, "RingPCAndHS",                   "ringPcAndHS=true"},
        {USER_PREF_AUTO_PRESENCE,       "AutoPresence",                  "autoPresence=true"},
        {USER_PREF_INCOMING_CALL,       "MediaPlayerActionIncomingCall", "actionIncoming=Mute"},
        {USER_PREF_CALL_ENDED,          "MediaPlayerActionEndedCall",    "actionEnded=Unmute"},
    };
    // clang-format on
    IConfigurationManager* configuration = nullptr;
    ASSERT_EQ(getConfigManager(&configuration), 0);
    for (const auto& [id, name, change] : cases) {
        const std::string get = "UserPreference/Get" + name, set = "UserPreference/Set" + name + "?" + change;
        configuration->SetUserPreferences({AnyUserPref{.id = id, .action = USER_PREF_LOCK}});
        const std::string before = rest.result(get);
        EXPECT_THAT(rest.ask(set), HasSubstr("\"isError\":true")) << name;
        EXPECT_EQ(rest.result(get), before);
        configuration->SetUserPreferences({AnyUserPref{.id = id, .action = USER_PREF_UNLOCK}});
        EXPECT_EQ(rest.result(set), "true");
        EXPECT_NE(rest.result(get), before);
    }
}

TEST_F(RestService, ALinkOfAnotherSiteRunsNothing) {
    // clang-format off
    const std::tuple<std::string, std::string, bool> cases[] = {
        {"navigate", "cross-site", false},
        {"navigate", "none",       true}, // a typed address
        {"cors",     "cross-site", true},
        {"no-cors",  "cross-site", true}, // JSONP
    };
    // clang-format on
    for (const auto& [mode, site, runs] : cases) {
        RestClient browser;
        browser.headers = {"Sec-Fetch-Mode: " + mode, "Sec-Fetch-Site: " + site};
        EXPECT_THAT(browser.ask("SessionManager/Register?name=page"),
                    testing::StartsWith(runs ? "HTTP/1.1 200" : "HTTP/1.1 403"));
        EXPECT_EQ(plugin.removePlugin(L"page"), runs) << mode << " " << site;
    }
}

TEST_F(RestService, APageOfAForeignNameRunsNothing) {
    // Such a name may lead to 127.0.0.1. Its pages then pass for the service's own, and browsers send them no
    // Sec-Fetch headers over plain HTTP.
    // clang-format off
    const std::pair<const char*, bool> cases[] = {
        {"evil.example:32017",           false},
        {"127.0.0.1.evil.example",       false},
        {"localhost.evil.example:32017", false},
        {"192.168.1.7:32017",            false},
        {"127.0.0.1:32017",              true},
        {"127.3.2.1",                    true},
        {"[::1]:80",                     true},
        {"LocalHost:8080",               true}, // as through a forwarded port
        {"",                             true}, // a program that sends no name
    };
    // clang-format on
    for (const auto& [host, runs] : cases) {
        RestClient browser;
        browser.headers = {std::string("Host:") + host};
        EXPECT_THAT(browser.ask("SessionManager/Register?name=page"),
                    testing::StartsWith(runs ? "HTTP/1.1 200" : "HTTP/1.1 403"));
        EXPECT_EQ(plugin.removePlugin(L"page"), runs) << host;
    }
    RestClient secure(certificate);
    secure.headers = {"Host: phone.example"}; // the certificate vouches for the name
    EXPECT_THAT(secure.ask("SessionManager/PluginList"), testing::StartsWith("HTTP/1.1 200"));
}

TEST_F(RestService, NamesClientsAndSessionsAreBounded) {
    constexpr int kMost = 1024;
    const Platform::StoppedClock withinAMinute;
    const auto add = [&](const std::string& name) {
        return rest.result("SessionManager/Register?name=" + name);
    };
    EXPECT_THAT(add(std::string(kMost + 1, 'x')), HasSubstr("Invalid plugin name"));
    EXPECT_EQ(add(std::string(kMost, 'x')), "true");
    for (int client = 1; client < kMost; ++client)
        plugin.addPlugin(std::to_wstring(client));
    EXPECT_THAT(add("late"), HasSubstr("Session is not created"));
    EXPECT_TRUE(plugin.removePlugin(L"1"));
    EXPECT_EQ(add("late"), "true");

    CallHeadset headset(0x0C10);
    headset.plug();
    attach();
    for (int session = 1; session < kMost; ++session)
        ASSERT_NE(plugin.internalAttach(), L"");
    EXPECT_THAT(rest.result("DeviceServices/Attach?uid=any"), HasSubstr("Session is not created"));
}

/// As when an honest client takes a new name at each start, and dies.
TEST_F(RestService, AFullTableDropsTheClientThatWasSilentLongest) {
    CallHeadset headset(0x0C10);
    headset.plug();
    ASSERT_TRUE(eventually([&] { return plugin.hasActiveDevice(); })); // so that each client has a session
    const auto add = [&](const std::string& name) {
        return rest.result("SessionManager/Register?name=" + name);
    };
    for (const char* const name : {"calling", "silent", "polling"})
        ASSERT_EQ(add(name), "true");
    for (int client = 3; client < 1024; ++client)
        ASSERT_EQ(plugin.addPlugin(std::to_wstring(client)), CPluginInterface::Registration::Done);
    const RestClient::Parameters call = {
        {"name", "calling"}, {"callID", R"({"Id":"7"})"}, {"contact", "{}"}, {"route", "ToHeadset"}};
    ASSERT_EQ(rest.result("CallServices/OutgoingCall", call), "true");
    {
        const Platform::FasterClock fast(50);
        Platform::sleepFor(61s);
    }
    EXPECT_EQ(rest.result("CallServices/CallRequests?name=polling"), "\"\"");
    EXPECT_EQ(add("late"), "true");
    EXPECT_THAT(rest.result("DeviceServices/Attach?uid=any"), MatchesRegex(kNewSession));
    for (const auto& [name, stays] : {std::pair{L"calling", true},
                                      {L"silent", false},
                                      {L"3", false},
                                      {L"4", true},
                                      {L"polling", true},
                                      {L"late", true}})
        EXPECT_EQ(plugin.getPluginByName(name) != nullptr, stays) << testing::PrintToString(name);
}

TEST_F(RestService, TellsTheWholeSerialNumber) {
    VirtualDevice::Description description = VirtualDevice::standard();
    description.productId = 0x0C10;
    VirtualDevice headset(description);
    headset.plug();
    attach();
    std::string info;
    EXPECT_TRUE(eventually([&] {
        headset.send({5, 0x50, 0x12, 0xAB, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15});
        info = rest.ask("DeviceServices/Info");
        return info.find(R"("BaseSerialNumber":"12ab)") != info.npos;
    }));
    EXPECT_THAT(info, HasSubstr(R"("12ab02030405060708090a0b0c0d0e0f")"));
}

TEST_F(RestService, AnswersWithoutTheFramework) {
    EXPECT_EQ(plugin.exit(), 0);
    ASSERT_EQ(plugin.setSettings(L"/Tessel", L"127.0.0.1", L"32017", HTTP), CS_RESULT_SUCCESS);
    EXPECT_THAT(rest.ask("UserPreference/GetDonAction"), HasSubstr("Error getting UserPreference"));
    EXPECT_THAT(rest.ask("CallServices/CallManagerState"), HasSubstr("\"Error_Code\":6"));
    EXPECT_EQ(rest.ask("SessionManager/Register?name=me"), "");
}

TEST_F(RestService, ClientsPollWhileHeadsetsComeAndGo) {
    const Platform::FasterClock fast(50);
    std::unique_ptr<CallHeadset> headsets[2];
    for (int i = 0; i < 2; ++i)
        headsets[i] = std::make_unique<CallHeadset>(i ? 0x0C11 : 0x0C10);
    const auto activate = [&](const CallHeadset& headset) {
        return eventually([&] {
            const DevicePtr device = plugin.getActiveDevice();
            wchar_t path[260] = {};
            if (device) device->getDevicePath(path, 260);
            return path == headset.path() || (sessionsInt->SetActiveDevice(headset.path()), false);
        });
    };
    headsets[1]->plug();
    ASSERT_TRUE(activate(*headsets[1]));

    std::atomic<bool> ending = false;
    std::atomic<int> attached = 0;
    std::vector<std::thread> clients;
    for (int i = 0; i < 4; ++i)
        clients.emplace_back([&] {
            std::string session;
            while (!ending) {
                const std::string answer = rest.result("DeviceServices/Events", {{"sess", session}});
                EXPECT_NE(answer, "");
                if (answer.find("session id") == answer.npos) continue;
                session = rest.result("DeviceServices/Attach", {{"uid", "any"}});
                session = session.starts_with('"') ? session.substr(1, 32) : "none";
                attached += session != "none";
            }
        });
    for (int round = 0; round < 200; ++round) {
        CallHeadset& next = *headsets[round % 2];
        next.plug();
        ASSERT_TRUE(activate(next)) << round;
        next.talk();
        headsets[(round + 1) % 2]->unplug();
    }
    ending = true;
    for (std::thread& client : clients)
        client.join();
    EXPECT_GT(attached, 100);

    const std::string old = attach();
    headsets[1]->unplug();
    EXPECT_TRUE(eventually([&] {
        return rest.ask("DeviceServices/Events", {{"sess", old}}).find("Invalid session id") !=
               std::string::npos;
    }));
    // The removal of the other headset may still be on its way.
    EXPECT_TRUE(eventually([&] {
        return rest.ask("DeviceServices/Attach", {{"uid", "any"}}).find("Session is not created") !=
               std::string::npos;
    }));
    headsets[0]->plug();
    EXPECT_NE(attach(), old);
}

TEST_F(RestService, PollsGiveTheNewestButtons) {
    CallHeadset headset(0x0C10);
    headset.plug();
    const std::string session = attach(), witness = attach();
    EXPECT_EQ(rest.result("EventManager/GlobalTTL", {{"sess", session}, {"ttl", "600000"}}), "600000");
    const auto orders = [&](const std::string& id) {
        const std::string events = rest.result("DeviceServices/Events", {{"sess", id}, {"queue", "4"}});
        std::vector<int> found;
        const std::regex order(R"re("Order":(\d+))re");
        for (std::sregex_iterator match(events.begin(), events.end(), order), end; match != end; ++match)
            found.push_back(std::stoi((*match)[1]));
        return found;
    };
    size_t pressed = 0;
    for (int i = 0; i < 70; ++i) {
        headset.talk();
        ASSERT_TRUE(eventually([&] { return (pressed += orders(witness).size()) > static_cast<size_t>(i); }))
            << i;
    }
    const std::vector<int> newest = orders(session);
    ASSERT_EQ(newest.size(), 64u);
    EXPECT_TRUE(std::ranges::is_sorted(newest, std::greater()));
    EXPECT_GE(newest.back(), 6);
    EXPECT_EQ(rest.result("DeviceServices/Events", {{"sess", session}, {"queue", "4"}}), "\"\"");
}

TEST_F(RestService, IdleSessionsEndButThoseOfClientsStay) {
    CallHeadset headset(0x0C10);
    headset.plug();
    const RestClient::Parameters session = {{"sess", attach()}};
    EXPECT_EQ(rest.result("SessionManager/Register", {{"name", "cli"}}), "true");
    const Platform::FasterClock fast(10);

    const Platform::TimePoint touched = Platform::now();
    EXPECT_EQ(rest.result("EventManager/GetRegistry", session), "65535");
    Platform::Duration lived{};
    EXPECT_TRUE(eventually([&] {
        const Platform::Duration idle = Platform::now() - touched;
        const std::string answer = rest.ask("DeviceServices/ATDMobileCallerId", session);
        const bool hasEnded = answer.find("Invalid session id") != std::string::npos;
        if (!hasEnded) lived = idle;
        return hasEnded;
    }));
    EXPECT_GE(Platform::now() - touched, 60s);
    EXPECT_LT(lived, 100s); // 62, and a busy computer
    EXPECT_EQ(rest.result("DeviceServices/Release", {{"sess", "cli"}}), "true");
}

TEST_F(RestService, MovesWhenOtherProgramsAskForIt) {
    // clang-format off
    struct {
        const wchar_t* path;
        const wchar_t* address;
        const wchar_t* port;
        CSResult result;
    } const refused[] = {
        {nullptr,    L"127.0.0.1",        L"32017", CS_RESULT_INVALID_ARGUMENT},
        {L"/Tessel", nullptr,             L"32017", CS_RESULT_INVALID_ARGUMENT},
        {L"/Tessel", L"127.0.0.1",        nullptr,  CS_RESULT_INVALID_ARGUMENT},
        {L"/Tessel", L"127.0.0.1",        L"0",     CS_RESULT_INVALID_ARGUMENT},
        {L"/Tessel", L"127.0.0.1",        L"http",  CS_RESULT_INVALID_ARGUMENT},
        {L"/Tessel", L"here",             L"32017", CS_RESULT_NOT_STARTED},
        {L"/Tessel", L"0000127.0.0.0001", L"32017", CS_RESULT_NOT_STARTED},
        {L"/Moved",  L"127.0.0.1",        L"32018", CS_RESULT_NOT_STARTED}, // The other server has it.
    };
    // clang-format on
    for (const auto& [path, address, port, result] : refused)
        EXPECT_EQ(plugin.setSettings(path, address, port, HTTP), result)
            << testing::PrintToString(path) << ' ' << testing::PrintToString(address) << ' '
            << testing::PrintToString(port);
    EXPECT_EQ(rest.result("SessionManager/PluginList"), "\"\"") << "as before";
    wchar_t path[8], address[16], port[6];
    EXPECT_EQ(plugin.getSettings(path, address, port, 8, 16, 6, HTTP), CS_RESULT_SUCCESS);
    EXPECT_STREQ(path, L"/Tessel");

    EXPECT_EQ(plugin.setSettings(L"/Moved", L"127.0.0.1", L"32017", HTTP), CS_RESULT_SUCCESS);
    EXPECT_EQ(rest.ask("SessionManager/PluginList"), "Not found.");
    EXPECT_EQ(rest.result("../Moved/SessionManager/PluginList"), "\"\"");
    EXPECT_EQ(plugin.getSettings(path, address, port, 6, 16, 6, HTTP), CS_RESULT_INVALID_ARGUMENT);
    EXPECT_EQ(plugin.getSettings(path, address, port, 8, 16, 6, HTTP), CS_RESULT_SUCCESS);
    EXPECT_STREQ(path, L"/Moved");
}

} // namespace
