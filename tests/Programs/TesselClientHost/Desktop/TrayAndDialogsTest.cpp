// The real program's tray, balloons, file dialogs and clipboard.
#include "Utility/Files/ArchiveUtils.h"
#include "tests/Support/DesktopProgram.h"
#include "tests/Support/Eventually.h"
#include "tools/virtual-headset/Headset.h"

#include <gmock/gmock.h>

#include <chrono>
#include <filesystem>
#include <string>

using testing::HasSubstr;

namespace {

class TrayAndDialogs : public testing::Test {
protected:
    /// A page that hands in its texts only when it is told to.
    TrayAndDialogs() {
        program.writePage("index.html", R"(<!doctype html><title>Test page</title><input><script>
            const engine = async (command, body) => (await fetch('/engineapi/' + command, {method: 'POST', body})).text();
            const sendTexts = () => engine('localizedstrings',
                JSON.stringify({menuMUTEON: 'Stumm', menuMUTEOFF: 'Hörbar', menuQuitApp: 'Quit', menuMute: 'Mute'}))
                .then(() => engine('uiIsReady'));
            </script>)");
    }

    /// Returns what the shell command prints.
    std::string shell(const std::string& command) {
        const std::string output = program.home() / "output";
        program.startBeside({"sh", "-c", "(" + command + ") >\"$0\" 2>&1", output})->wait();
        return Corvex::ArchiveUtils::getFileContents(output);
    }

    /// Starts the command and waits for its dialog. The page's `answer` gets the result.
    void openDialog(const std::string& command, const std::string& title) {
        program.evaluate("void (answer = engine('" + command + "'))");
        ASSERT_TRUE(patiently([&] { return program.hasWindow(title); }));
    }

    DesktopProgram program{TESSEL_CLIENT_HOST};
};

TEST_F(TrayAndDialogs, AMuteGivesOneBalloonAndTheMenuQuits) {
    const std::string balloons = program.home() / "balloons";
    const auto daemon = program.startBeside({"sh", "-c", "exec stdbuf -oL dunst -print >\"$0\"", balloons});
    const auto panel =
        program.startBeside({"trayer", "--edge", "bottom", "--align", "left", "--widthtype", "request"});
    ASSERT_TRUE(patiently([&] { return program.hasWindow("^panel$"); }));
    program.start({"-min"});
    for (int reload = 0; reload < 3; ++reload) {
        program.evaluate("sendTexts().then(() => { window.isOld = true; location.reload(); })");
        ASSERT_TRUE(program.pageComesTo("!window.isOld && document.readyState == 'complete'"));
    }
    EXPECT_FALSE(program.hasWindow("^Test page$"));

    Headset headset({getenv("TESSEL_HID_SOCKET"), 0x0C10, [](const std::string&) {}});
    VirtualBus::whenListening([&] { headset.plug(); });
    // The first item of the menu leads to the headset's page, once there is a headset.
    program.evaluate("window.EngineAPI = {fireCommand: (name, pid) => window.shown = pid}");
    const auto choose = [&](const std::string& key) {
        shell("xdotool search --name '^panel$' mousemove --window %1 12 12 click 3 sleep 0.3; xdotool key " +
              key + " Return");
    };
    ASSERT_TRUE(patiently([&] {
        choose("Down");
        return program.evaluate("window.shown") == std::to_string(0x0C10);
    }));
    EXPECT_TRUE(patiently([&] { return program.hasWindow("^Test page$"); }));

    const auto count = [&](const std::string& text) {
        return shell("grep -c \"body: '" + text + "'\" " + balloons);
    };
    headset.mute();
    EXPECT_TRUE(patiently([&] { return count("Stumm") != "0\n"; }));
    headset.mute();
    EXPECT_TRUE(patiently([&] { return count("Hörbar") != "0\n"; }));
    EXPECT_EQ(count("Stumm"), "1\n");
    EXPECT_THAT(shell("cat " + balloons), HasSubstr("summary: 'Virtual headset'"));

    EXPECT_TRUE(patiently([&] {
        choose("Up");
        return program.process().wait(std::chrono::seconds(2));
    }));
    EXPECT_EQ(program.process().exitCode(), 0);
}

TEST_F(TrayAndDialogs, ADialogAnswersAndDoesNotHoldUpTheEnd) {
    program.start();
    program.evaluate(R"(engine('copyToClipboard', '{"data": "Grüße aus Köln"}'))");
    openDialog("collectlog", "^Save As$");
    EXPECT_THAT(program.evaluate("fetch('/tesselapi/devices/list').then(answer => answer.text())"),
                HasSubstr("devices"));
    program.press("^Save As$", "ctrl+v");
    program.press("^Save As$", "Return");
    EXPECT_EQ(program.evaluate("answer"), R"({ "status":"success"})");
    EXPECT_TRUE(std::filesystem::exists(program.home() / "Grüße aus Köln.zip"));
    openDialog("collectlog", "^Save As$");
    program.press("^Save As$", "Return");
    EXPECT_EQ(program.evaluate("answer"), R"({ "status":"success"})");
    EXPECT_TRUE(std::filesystem::exists(program.home() / "Corvex Atrium support.zip"));

    openDialog("browseLocal", "^Open$");
    program.press("^Open$", "Escape");
    EXPECT_EQ(program.evaluate("answer"), R"({ "status":"canceled"})");

    // The page has never sent its texts, either.
    openDialog("browseLocalPlayGreeting", "^Open$");
    EXPECT_EQ(program.quit(), 0);
}

} // namespace
