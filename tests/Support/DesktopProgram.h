#pragma once

#include "Platform/ChildProcess.h"
#include "tests/Support/TemporaryHome.h"
#include "tests/Support/VirtualDevice.h"

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

/// The real desktop program, in a copy of its bundle. It has a display (Xvfb, with neither a window manager
/// nor a tray), a session bus, a network, a home folder and a virtual HID bus of its own; the test's process
/// shares them all. Make it before any thread. What cannot be set up throws.
///
///     DesktopProgram program(TESSEL_CLIENT_HOST);     // "NEEDS TesselClientHost" in tests/CMakeLists.txt
///     program.start();
///     headset.plug();
///     EXPECT_TRUE(program.pageComesTo("document.body.innerText.includes('Virtual headset')"));
///     EXPECT_EQ(program.quit(), 0);
class DesktopProgram {
public:
    using Process = std::unique_ptr<Platform::ChildProcess>;
    using Arguments = std::vector<std::string>;

    explicit DesktopProgram(const std::filesystem::path& builtProgram);
    /// Kills all that it has started.
    ~DesktopProgram();

    const std::filesystem::path& home() const { return m_home.path(); }
    std::filesystem::path contents() const { return home() / "Corvex Atrium/Contents"; }
    /// Its name is unique, so that "-archive" ends only the copies of this test.
    const std::filesystem::path& file() const { return m_file; }
    std::filesystem::path logsFolder() const;
    /// The framework's log so far.
    std::string log() const;
    /// Adds or replaces a file below "res/html".
    void writePage(const std::string& name, const std::string& content) const;

    /// Starts another display, on which all is shown that is started from now on.
    void startDisplay(const std::string& size = "1400x900");
    /// Ends the first display, as a log-out does.
    void endDisplay();
    /// Gives the display a tray. Call it before `start`.
    void startTray();
    /// Starts the program and waits until its page is loaded.
    void start(const Arguments& arguments = {});
    Platform::ChildProcess& process() { return *m_process; }
    /// Sends SIGTERM and returns the exit code, or -1 when the program does not end.
    int quit();
    /// Starts any other program, such as a second copy. It does not outlive the test.
    Process startBeside(const Arguments& command);

    /// Runs the script in the main page and waits for its value, also for that of a promise. A text is
    /// returned as it is, any other value as JSON, an exception as "threw " and its description. Empty
    /// without an answer.
    std::string evaluate(const std::string& script);
    /// Waits until the expression is true.
    [[nodiscard]] bool pageComesTo(const std::string& condition);

    /// Saves what the page shows as a PNG file, 1024 by 620 pixels, in its light or its dark colours.
    void photographPage(const std::filesystem::path& file, bool isDark);

    /// Whether a window is shown whose title matches the regular expression.
    bool hasWindow(const std::string& title);
    /// Gives that window the keyboard and presses a key, such as "ctrl+q".
    bool press(const std::string& title, const std::string& key);

private:
    class PageConnection;

    void copyBundle(const std::filesystem::path& builtProgram);
    void startSessionBus();

    const TemporaryHome m_home{TemporaryHome::Tmp::Own};
    std::unique_ptr<VirtualBus> m_hidBus;
    std::filesystem::path m_file;
    std::vector<Process> m_displays;
    Process m_sessionBus, m_tray, m_process;
    std::unique_ptr<PageConnection> m_page;
};
