// The real program: its roles, its window and what its browser lets a page do.
#include "Api/Updates/ScheduledUpdates.h"
#include "Platform/Users.h"
#include "Programs/TesselClientHost/Startup/Roles.h"
#include "tests/Support/CallHeadset.h"
#include "tests/Support/DesktopProgram.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/FirmwareUpdates.h"
#include "tools/stand-in-cloud/StandInCloud.h"
#include "tools/virtual-headset/TavikDevice.h"

#include <gmock/gmock.h>

#include <chrono>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <mutex>
#include <net/route.h>
#include <sstream>
#include <string>
#include <sys/ioctl.h>
#include <systemd/sd-bus.h>
#include <thread>
#include <unistd.h>
#include <vector>

using testing::HasSubstr;
namespace fs = std::filesystem;

namespace {

/// The settings of the desktop portal, as far as they tell the colour scheme. It reads as dark.
class Portal {
public:
    enum Scheme : uint32_t { Dark = 1, Light = 2 };

    Portal() {
        sd_bus_open_user(&m_bus);
        const auto answer = [](sd_bus_message* call, void*, sd_bus_error*) {
            if (!sd_bus_message_is_method_call(call, kSettings, "Read")) return 0;
            return sd_bus_reply_method_return(call, "v", "v", "u", Dark);
        };
        sd_bus_add_object(m_bus, nullptr, kObject, answer, nullptr);
        sd_bus_request_name(m_bus, "org.freedesktop.portal.Desktop", 0);
        m_server = std::jthread([this](const std::stop_token& stop) {
            for (; !stop.stop_requested(); std::this_thread::sleep_for(std::chrono::milliseconds(5))) {
                const std::lock_guard lock(m_mutex);
                sd_bus_process(m_bus, nullptr);
            }
        });
    }
    ~Portal() {
        m_server = {};
        sd_bus_flush_close_unref(m_bus);
    }

    void announce(Scheme scheme) {
        const std::lock_guard lock(m_mutex);
        sd_bus_emit_signal(m_bus, kObject, kSettings, "SettingChanged", "ssv", "org.freedesktop.appearance",
                           "color-scheme", "u", scheme);
    }

private:
    static constexpr char kObject[] = "/org/freedesktop/portal/desktop";
    static constexpr char kSettings[] = "org.freedesktop.portal.Settings";

    std::mutex m_mutex;
    sd_bus* m_bus = nullptr;
    std::jthread m_server;
};

/// What a screen reader does: it switches accessibility on, and then walks through all that is shown.
class ScreenReader {
public:
    ScreenReader() {
        constexpr char kName[] = "org.a11y.Bus", kObject[] = "/org/a11y/bus";
        sd_bus_open_user(&m_session);
        sd_bus_set_property(m_session, kName, kObject, "org.a11y.Status", "IsEnabled", nullptr, "b", 1);
        sd_bus_message* reply = nullptr;
        const char* address = "";
        sd_bus_call_method(m_session, kName, kObject, kName, "GetAddress", nullptr, &reply, "");
        sd_bus_message_read(reply, "s", &address);
        sd_bus_new(&m_bus);
        sd_bus_set_address(m_bus, address);
        sd_bus_set_bus_client(m_bus, true);
        EXPECT_GE(sd_bus_start(m_bus), 0) << address;
        sd_bus_message_unref(reply);
    }
    ~ScreenReader() {
        sd_bus_flush_close_unref(m_bus);
        sd_bus_flush_close_unref(m_session);
    }

    bool finds(const std::string& text) const {
        return finds(text, "org.a11y.atspi.Registry", "/org/a11y/atspi/accessible/root");
    }

private:
    bool finds(const std::string& text, const std::string& program, const std::string& item) const {
        constexpr char kAccessible[] = "org.a11y.atspi.Accessible";
        char* name = nullptr;
        sd_bus_get_property_string(m_bus, program.c_str(), item.c_str(), kAccessible, "Name", nullptr, &name);
        bool isFound = name && name == text;
        std::free(name);
        sd_bus_message* children = nullptr;
        if (sd_bus_call_method(m_bus, program.c_str(), item.c_str(), kAccessible, "GetChildren", nullptr,
                               &children, "") < 0)
            return isFound;
        sd_bus_message_enter_container(children, SD_BUS_TYPE_ARRAY, "(so)");
        const char *owner = nullptr, *child = nullptr;
        while (!isFound && sd_bus_message_read(children, "(so)", &owner, &child) > 0)
            isFound = finds(text, owner, child);
        sd_bus_message_unref(children);
        return isFound;
    }

    sd_bus* m_session = nullptr;
    sd_bus* m_bus = nullptr;
};

/// Gives the test's own network a default route, without which the program sends nothing to the cloud.
bool routeAllToLoopback() {
    char loopback[] = "lo";
    rtentry route{};
    route.rt_dst.sa_family = route.rt_genmask.sa_family = AF_INET;
    route.rt_flags = RTF_UP;
    route.rt_dev = loopback;
    const int control = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    const bool isAdded = ioctl(control, SIOCADDRT, &route) == 0;
    close(control);
    return isAdded;
}

class Session : public testing::Test {
protected:
    /// A page that hands in no texts and asks nothing by itself.
    Session() {
        program.writePage("index.html", R"(<!doctype html><title>Test page</title>
            <meta http-equiv="Content-Security-Policy" content="script-src 'self'; connect-src 'none'">
            <script type="module" src="first.js"></script><body>)");
        program.writePage("first.js", "import {word} from './second.js'; window.word = word;");
        program.writePage("second.js", "export const word = 'loaded';");
    }

    static int exitCodeOf(Platform::ChildProcess& process) {
        return patiently([&] { return !process.isRunning(); }) ? process.exitCode() : -1;
    }
    /// Whether a second copy shows an alert and ends when that is closed.
    bool isSecondCopyRefused() {
        const auto second = program.startBeside({program.file()});
        const std::string alert = "^Corvex Atrium$";
        return patiently([&] { return program.hasWindow(alert); }) &&
               patiently([&] { return !program.press(alert, "Return"); }) && exitCodeOf(*second) == 0;
    }
    int runWithoutDisplay(DesktopProgram::Arguments arguments) {
        arguments.insert(arguments.begin(),
                         {"env", "-u", "DISPLAY", "-u", "TESSEL_HID_SOCKET", program.file()});
        return exitCodeOf(*program.startBeside(arguments));
    }

    std::string schedule() const { return program.logsFolder().parent_path() / "ScheduledUpdates.json"; }
    /// Schedules archives by their update ids, for now.
    void storeDueUpdates(const std::vector<std::pair<std::string, std::string>>& archives) const {
        const WallTime now = std::chrono::system_clock::now();
        const std::chrono::hours margin(3);
        fs::create_directories(fs::path(schedule()).parent_path());
        EXPECT_TRUE(ScheduledUpdates::change(schedule(), ScheduledUpdates::Change::Create, [&](auto& stored) {
            for (const auto& [id, archive] : archives)
                stored.updates.push_back({archive, id, "client", "2019-05-17",
                                          ConvertLocalTimeToUTC(now - margin),
                                          ConvertLocalTimeToUTC(now + margin), ""});
        }));
    }

    DesktopProgram program{TESSEL_CLIENT_HOST};
};

TEST_F(Session, ASecondCopyLetsTheFirstShowItsWindow) {
    program.startTray();
    program.start({"-min"});
    EXPECT_FALSE(program.hasWindow("^Test page$"));
    EXPECT_EQ(exitCodeOf(*program.startBeside({program.file()})), 0);
    EXPECT_TRUE(patiently([&] { return program.hasWindow("^Test page$"); }));
    EXPECT_EQ(runWithoutDisplay({"-scheduled", "-installevent"}), 0);
    EXPECT_THAT(program.log(), HasSubstr("Another instance of Corvex Atrium is already running"));
    EXPECT_EQ(program.evaluate("word"), "loaded");

    kill(program.process().pid(), SIGKILL);
    program.start();
    EXPECT_EQ(program.quit(), 0);
}

TEST_F(Session, ASecondCopyIsRefusedBesideOneWithoutAWindow) {
    program.start();
    // as for a copy that updates unattended
    fs::remove(Platform::meetingFolder() / ClientHost::reopenPort());
    EXPECT_TRUE(isSecondCopyRefused());
    EXPECT_EQ(program.quit(), 0);
}

TEST_F(Session, ASecondCopyOnAnotherDisplayIsRefusedThere) {
    program.start();
    program.startDisplay();
    EXPECT_TRUE(isSecondCopyRefused());
    EXPECT_EQ(program.quit(), 0);
}

TEST_F(Session, AnArchiveRunEndsTheRunningCopyCleanly) {
    program.start();
    const fs::path list = program.home() / "Library/Application Support/Corvex/cvxatrium_install.plist";
    std::ofstream(list) << "<plist><dict><key>ALLOW_METRICS</key><false/></dict></plist>";
    EXPECT_EQ(runWithoutDisplay({"-archive=" + program.home().string() + "/tmp", "-logdfu", "-exitonfinish"}),
              0);
    EXPECT_EQ(exitCodeOf(program.process()), 0);
    EXPECT_FALSE(fs::exists(list)) << "it got past the guard";
    std::ostringstream updateLog;
    for (const fs::path& file : fs::directory_iterator(program.home() / "tmp"))
        if (file.extension() == ".log") updateLog << std::ifstream(file).rdbuf();
    EXPECT_THAT(updateLog.str(), HasSubstr("DEVICE FIRMWARE UPDATE ARCHIVE NOT FOUND!"));

    EXPECT_EQ(runWithoutDisplay({"-scheduled", "-installevent"}), 0);
    EXPECT_EQ(runWithoutDisplay({}), 1);
}

TEST_F(Session, TheUnattendedRolesUpdateADeviceAndReportIt) {
    const auto runBeside = [&](TavikDevice& device, DesktopProgram::Arguments arguments) {
        arguments.insert(arguments.begin(), {"env", "-u", "DISPLAY", program.file()});
        const auto process = program.startBeside(arguments);
        plugWhenPossible(device);
        return exitCodeOf(*process);
    };
    const UpdateArchive archive =
        UpdateArchive::of(0xAD03, {{"usb", ":020000000102FB\n:020002000304F5\n:020004000506EF\n"}});
    const UpdatableDevice::Bytes image{1, 2, 3, 4, 5, 6};
    {
        TavikDevice device(onTheVirtualBus(0xAD03));
        const fs::path folder = program.home() / "archives";
        fs::create_directory(folder);
        fs::copy(archive.write(), folder / "update.zip");
        EXPECT_EQ(runBeside(device, {"-archive=" + folder.string(), "-exitonfinish"}), 0);
        EXPECT_EQ(device.image(), image);
    }

    // A scheduled update comes from the cloud, so a session has signed in before.
    ASSERT_TRUE(routeAllToLoopback());
    setenv("no_proxy", "*", true);
    setenv("GIO_USE_PROXY_RESOLVER", "dummy", true);
    const StandInCloud cloud({});
    std::ofstream(program.contents() / "Frameworks/Tesselkit.framework/Resources/Tessel.config")
        << R"({"clientMode": "XQPRO", "tenantId": "demo", "tenantToken": "demo-token", "systemId": "4711",
               "tenantType": "enterprise", "authUrl": ")"
        << cloud.url() << R"("})";
    program.start();
    program.evaluate("fetch('/engineapi/uiIsReady')");
    EXPECT_TRUE(patiently([&] { return !cloud.requests("/updates/software").empty(); }));
    EXPECT_EQ(program.quit(), 0);

    storeDueUpdates({{"due", archive.write()}});
    TavikDevice device(onTheVirtualBus(0xAD03));
    EXPECT_EQ(runBeside(device, {"-scheduled", "-installevent"}), 0);
    EXPECT_EQ(device.image(), image);
    EXPECT_THAT(cloud.updateEvents(),
                testing::Contains(testing::AllOf(HasSubstr(R"("due")"), HasSubstr(R"("completed")"))));
}

TEST_F(Session, AScheduledRunThatIsToEndWaitsForNoDeviceAndBeginsNoOtherUpdate) {
    const UpdateArchive archive = UpdateArchive::of(0xAD03, {{"usb", ":020000000102FB\n"}});
    storeDueUpdates({{"first", archive.write()}, {"second", archive.write()}});
    TavikDevice device(onTheVirtualBus(0xAD03));
    device.atReport(2, [&] { device.setRestartTime(std::chrono::minutes(2)); }); // It is in its loader.
    const auto process =
        program.startBeside({"env", "-u", "DISPLAY", program.file(), "-scheduled", "-installevent"});
    plugWhenPossible(device);
    ASSERT_TRUE(patiently([&] { return !device.image().empty(); }));
    std::this_thread::sleep_for(std::chrono::seconds(3));

    const auto begin = std::chrono::steady_clock::now();
    kill(process->pid(), SIGTERM);
    EXPECT_EQ(exitCodeOf(*process), 0);
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(15)) << "it waits 30 seconds";
    std::ifstream file(program.logsFolder().parent_path() / "UpdatesStatus.json");
    const std::string ended(std::istreambuf_iterator<char>(file), {});
    EXPECT_THAT(ended, testing::AllOf(HasSubstr("first"), HasSubstr("completed")));
    EXPECT_THAT(ended, testing::Not(HasSubstr("second")));
}

TEST_F(Session, ThePageFollowsTheDesktopsColourScheme) {
    const std::string isDark = "document.documentElement.classList.contains('dark')";
    Portal portal;
    program.writePage("first.js", "window.startedDark = " + isDark);
    program.start();
    EXPECT_TRUE(program.pageComesTo(isDark));
    program.evaluate("window.isOld = true; location.reload()");
    EXPECT_TRUE(program.pageComesTo("!window.isOld && window.startedDark"));
    portal.announce(Portal::Light);
    EXPECT_TRUE(program.pageComesTo("!" + isDark));
    portal.announce(Portal::Dark);
    EXPECT_TRUE(program.pageComesTo(isDark));
    EXPECT_EQ(program.quit(), 0);
}

TEST_F(Session, AScreenReaderFindsThePage) {
    program.start();
    const ScreenReader reader; // It may be switched on at any time.
    program.evaluate("document.body.innerHTML = '<button>Greeting</button>'");
    EXPECT_TRUE(patiently([&] { return reader.finds("Greeting"); }));
    EXPECT_EQ(program.quit(), 0);
}

TEST_F(Session, TheNextStartCollectsTheReportOfACrash) {
    program.start();
    kill(program.process().pid(), SIGSEGV);
    EXPECT_EQ(exitCodeOf(program.process()), SIGSEGV);
    const fs::path reports = program.home() / "Library/Logs/DiagnosticReports";
    ASSERT_FALSE(fs::is_empty(reports));
    const std::string name = fs::directory_iterator(reports)->path().filename();
    EXPECT_THAT(name, testing::MatchesRegex("Corvex Atrium_[0-9]+\\.crash"));
    std::ofstream(reports / "Other_1.crash");

    EXPECT_EQ(runWithoutDisplay({"-exitonfinish"}), 0);
    EXPECT_GT(fs::file_size(program.logsFolder() / ("Tessel.log." + name)), 100u);
    EXPECT_THAT(std::vector<fs::path>(fs::directory_iterator(reports), {}),
                testing::ElementsAre(reports / "Other_1.crash"));
}

TEST_F(Session, WithATrayTheWindowStartsHiddenAndOutlivesItsClosing) {
    program.startTray();
    program.start({"-min"});
    EXPECT_FALSE(program.hasWindow("^Test page$"));
    EXPECT_EQ(program.evaluate("document.hidden"), "true") << "the page rests";
    EXPECT_EQ(program.quit(), 0);

    program.start();
    ASSERT_TRUE(patiently([&] { return program.hasWindow("^Test page$"); }));
    program.evaluate("close()");
    EXPECT_TRUE(patiently([&] { return !program.hasWindow("^Test page$"); }));
    EXPECT_EQ(program.evaluate("fetch('/tesselapi/no/such').then(answer => answer.json())"), "{}");
    EXPECT_EQ(program.quit(), 0);
}

/// At a login the panel may start after the program.
TEST_F(Session, AHiddenStartWaitsForATrayBeforeItShowsTheWindow) {
    program.start({"-min"});
    EXPECT_TRUE(patiently([&] { return program.hasWindow("^Test page$"); }));
    EXPECT_EQ(program.quit(), 0);

    const auto panel = program.startBeside({"sh", "-c", "sleep 2; exec trayer --edge top"});
    program.start({"-min"});
    std::this_thread::sleep_for(std::chrono::seconds(11));
    EXPECT_FALSE(program.hasWindow("^Test page$"));
    EXPECT_EQ(program.quit(), 0);
}

TEST_F(Session, ThePageReachesTheFrameworkAndNoFrameDoes) {
    ASSERT_EQ(exitCodeOf(*program.startBeside(
                  {"localedef", "-i", "de_DE", "-f", "UTF-8", program.home() / "de_DE.UTF-8"})),
              0);
    setenv("LOCPATH", program.home().c_str(), true);
    setenv("LC_ALL", "de_DE.UTF-8", true);
    program.start();
    VirtualDevice::Description description = CallHeadset::describe(0x0C10);
    description.product = "Écouteur ☎";
    VirtualDevice headset(description);
    headset.plug();
    EXPECT_TRUE(program.pageComesTo("fetch('http://any/tesselapi/devices/list').then(answer => answer.json())"
                                    ".then(list => list.devices[0]?.name == 'Écouteur ☎')"));
    EXPECT_EQ(program.evaluate(R"(new Promise(done => {
        const request = new XMLHttpRequest();
        request.open('POST', '/tesselapi/tessel/log');
        request.responseType = 'json';
        request.onload = () => done([request.status, request.response, request.getResponseHeader('Content-Type')]);
        request.send(new URLSearchParams({message: 'FromThePage', severity: 'error'}));
    }))"),
              R"([200,{"status":"ok"},"application/json"])");
    EXPECT_EQ(program.evaluate("fetch('/engineapi/noSuchCommand').catch(error => error.name)"), "TypeError");

    program.writePage("frame.js", R"(fetch('http://any/tesselapi/devices/list')
        .then(() => 'served', () => 'refused').then(result => parent.postMessage(result + ' ' + typeof qt, '*'));)");
    program.writePage("frame.html", "<script src='frame.js'></script>");
    EXPECT_EQ(program.evaluate(R"(new Promise(done => {
        onmessage = message => done(message.data);
        document.body.append(Object.assign(document.createElement('iframe'), {src: 'frame.html'}));
    }))"),
              "refused undefined");

    program.writePage("faulty.js", "function fail() {\n  throw new Error('Ouch');\n}\nfail();");
    program.evaluate(
        "document.body.append(Object.assign(document.createElement('script'), {src: 'faulty.js'}))");
    EXPECT_TRUE(
        patiently([&] { return program.log().find("faulty.js FN: fail LINE: 2") != std::string::npos; }));
    EXPECT_THAT(program.log(), HasSubstr("FromThePage"));
    EXPECT_EQ(program.quit(), 0);
}

TEST_F(Session, AReadyPageBringsTheMenu) {
    std::ofstream(program.contents() / "Frameworks/Tesselkit.framework/Resources/Tessel.prop", std::ios::app)
        << "supportHost=help.example\n";
    program.startTray();
    program.start({"-language=fr-FR"});
    EXPECT_EQ(program.evaluate("fetch('/engineapi/language').then(answer => answer.json())"),
              R"({"language":"fr-FR"})");
    program.evaluate(
        R"(fetch('/engineapi/localizedstrings', {method: 'POST', body: '{"menuQuitApp": "Quitter"}'}))");
    program.evaluate("fetch('/engineapi/uiIsReady')");
    program.evaluate("window.EngineAPI = {fireCommand: (name, address) => window.address = address}");
    EXPECT_TRUE(patiently([&] {
        program
            .startBeside({"sh", "-c",
                          "xdotool search --name '^Test page$' mousemove --window %1 40 10 click 1 sleep 0.3 "
                          "key Down Down Return"})
            ->wait();
        return program.evaluate("window.address") == "exthttp://help.example/us/support/";
    }));
    EXPECT_TRUE(patiently([&] {
        program.press("^Test page$", "ctrl+q");
        return !program.process().isRunning();
    }));
    EXPECT_EQ(program.process().exitCode(), 0);
}

TEST_F(Session, OpensTheUpdatePageWhileADeviceAwaitsItsRePlug) {
    const fs::path note = program.logsFolder().parent_path() / "ReconnectRequired";
    fs::create_directories(note.parent_path());
    std::ofstream(note).close();
    program.startTray();
    program.start({"-min"});
    program.evaluate("window.EngineAPI = {fireCommand: command => window.shown = command}");
    program.evaluate("fetch('/engineapi/localizedstrings', {method: 'POST', body: '{}'})");
    EXPECT_FALSE(program.hasWindow("^Test page$"));
    program.evaluate("fetch('/engineapi/uiIsReady')");
    EXPECT_TRUE(patiently([&] { return program.hasWindow("^Test page$"); }));
    EXPECT_TRUE(program.pageComesTo("window.shown == 'showUpdatepage'"));
    EXPECT_EQ(program.quit(), 0);
    EXPECT_TRUE(fs::exists(note));
}

TEST_F(Session, QuitsAtAnyMomentOfItsStart) {
    const fs::path port = Platform::meetingFolder() / ClientHost::reopenPort();
    const auto logs = [&](const char* text) { return program.log().find(text) != std::string::npos; };
    const std::function<bool()> moments[] = {
        [&] { return fs::exists(port); },
        [&] { return logs("CallManager Initialization"); },
        [&] { return logs("Loading tessel plugins"); },
    };
    for (const auto& hasCome : moments) {
        fs::remove_all(program.logsFolder());
        const auto process = program.startBeside({program.file()});
        ASSERT_TRUE(patiently(hasCome));
        kill(process->pid(), SIGTERM);
        EXPECT_EQ(exitCodeOf(*process), 0);
    }
}

TEST_F(Session, AFrameworkThatCannotStartEndsItWithAFailure) {
    EXPECT_EQ(
        exitCodeOf(*program.startBeside({"env", "LD_PRELOAD=" RUNTIME_THAT_CANNOT_START, program.file()})),
        1);
}

TEST_F(Session, LinksOpenOutsideAndTheWindowKeepsItsPage) {
    const fs::path opener = program.home() / "xdg-open", opened = program.home() / "opened";
    std::ofstream(opener) << "#!/bin/sh\necho \"$1\" >>" << opened;
    fs::permissions(opener, fs::perms::owner_all);
    setenv("PATH", (program.home().string() + ":" + getenv("PATH")).c_str(), true);
    std::ofstream(program.home() / "foreign.html") << "<script>(opener ?? parent).word = 'intruded'</script>";
    program.writePage("help.html", "<title>Help</title>");
    program.start();

    const std::string foreign = "'file://" + (program.home() / "foreign.html").string() + "'";
    program.evaluate("document.body.appendChild(document.createElement('iframe')).src = " + foreign);
    program.evaluate("void open(" + foreign + ")");
    program.evaluate("location = " + foreign);
    program.evaluate("location = 'http://127.0.0.1:9222/json/version'");
    const auto opens = [&](const std::string& script, const std::string& address) {
        fs::remove(opened);
        program.evaluate(script);
        std::string line;
        return patiently([&] { return std::getline(std::ifstream(opened), line) && line == address; });
    };
    EXPECT_TRUE(opens("location = 'exthttps://a.example/b%20c'", "https://a.example/b c"));
    EXPECT_TRUE(opens("void open('tel:123')", "tel:+123"));

    program.evaluate("void (window.help = open('help.html'))");
    EXPECT_TRUE(patiently([&] { return program.hasWindow("^Help$"); }));
    EXPECT_EQ(program.evaluate("typeof help.qt"), "undefined") << "a pop-up has no bridge";
    program.evaluate("help.close()");
    EXPECT_TRUE(patiently([&] { return !program.hasWindow("^Help$"); }));
    EXPECT_EQ(program.evaluate("word"), "loaded");

    // Without a tray, closing the window quits. The pop-up and the missing texts do not hold that up.
    program.evaluate("void open('help.html'); close()");
    EXPECT_EQ(exitCodeOf(program.process()), 0);
}

} // namespace
