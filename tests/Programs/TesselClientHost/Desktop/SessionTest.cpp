// The real program: its roles, its window and what its browser lets a page do.
#include "tests/Support/CallHeadset.h"
#include "tests/Support/DesktopProgram.h"
#include "tests/Support/Eventually.h"

#include <csignal>

using testing::HasSubstr;
namespace fs = std::filesystem;

namespace {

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
        return eventually([&] { return !process.isRunning(); }) ? process.exitCode() : -1;
    }
    int runWithoutDisplay(DesktopProgram::Arguments arguments) {
        arguments.insert(arguments.begin(), {"env", "-u", "DISPLAY", program.file()});
        return exitCodeOf(*program.startBeside(arguments));
    }

    DesktopProgram program{TESSEL_CLIENT_HOST};
};

TEST_F(Session, ASecondCopyIsRefusedUntilTheFirstIsGone) {
    program.start({"-min"});
    EXPECT_TRUE(eventually([&] { return program.hasWindow("^Test page$"); })) << "there is no tray";
    const auto second = program.startBeside({program.file()});
    ASSERT_TRUE(eventually([&] { return program.hasWindow("^Corvex Atrium$"); }));
    EXPECT_TRUE(eventually([&] { return !program.press("^Corvex Atrium$", "Return"); }));
    EXPECT_EQ(exitCodeOf(*second), 0);
    EXPECT_EQ(runWithoutDisplay({"-scheduled", "-installevent"}), 0);
    EXPECT_THAT(program.log(), HasSubstr("Another instance of Corvex Atrium is already running"));
    EXPECT_EQ(program.evaluate("word"), "loaded");

    kill(program.process().pid(), SIGKILL);
    program.start();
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
    ASSERT_TRUE(eventually([&] { return program.hasWindow("^Test page$"); }));
    program.evaluate("close()");
    EXPECT_TRUE(eventually([&] { return !program.hasWindow("^Test page$"); }));
    EXPECT_EQ(program.evaluate("fetch('/tesselapi/no/such').then(answer => answer.json())"), "{}");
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
        eventually([&] { return program.log().find("faulty.js FN: fail LINE: 2") != std::string::npos; }));
    EXPECT_THAT(program.log(), HasSubstr("FromThePage"));
    EXPECT_EQ(program.quit(), 0);
}

TEST_F(Session, ThePagesTextsBringTheMenuThatQuits) {
    program.startTray();
    program.start({"-language=fr-FR"});
    EXPECT_EQ(program.evaluate("fetch('/engineapi/language').then(answer => answer.json())"),
              R"({"language":"fr-FR"})");
    program.evaluate(
        R"(fetch('/engineapi/localizedstrings', {method: 'POST', body: '{"menuQuitApp": "Quitter"}'}))");
    EXPECT_TRUE(eventually([&] {
        program.press("^Test page$", "ctrl+q");
        return !program.process().isRunning();
    }));
    EXPECT_EQ(program.process().exitCode(), 0);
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
        return eventually([&] { return std::getline(std::ifstream(opened), line) && line == address; });
    };
    EXPECT_TRUE(opens("location = 'exthttps://a.example/b%20c'", "https://a.example/b c"));
    EXPECT_TRUE(opens("void open('tel:123')", "tel:+123"));

    program.evaluate("void (window.help = open('help.html'))");
    EXPECT_TRUE(eventually([&] { return program.hasWindow("^Help$"); }));
    EXPECT_EQ(program.evaluate("typeof help.qt"), "undefined") << "a pop-up has no bridge";
    program.evaluate("help.close()");
    EXPECT_TRUE(eventually([&] { return !program.hasWindow("^Help$"); }));
    EXPECT_EQ(program.evaluate("word"), "loaded");

    // Without a tray, closing the window quits. The pop-up and the missing texts do not hold that up.
    program.evaluate("void open('help.html'); close()");
    EXPECT_EQ(exitCodeOf(program.process()), 0);
}

} // namespace
