#include "tests/Support/DesktopProgram.h"

#include "Base/Base64.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/Namespaces.h"

#include <boost/beast/core.hpp>
#include <boost/beast/http.hpp>
#include <boost/beast/websocket.hpp>
#include <chrono>
#include <csignal>
#include <fstream>
#include <json/json.h>
#include <sstream>
#include <stdexcept>
#include <thread>
#include <unistd.h>

namespace {

namespace fs = std::filesystem;
namespace beast = boost::beast;
namespace http = beast::http;
using namespace std::chrono_literals;

constexpr uint16_t kDebuggingPort = 9222;
constexpr auto kPatience = 3min;

void require(bool isMet, const char* failure) {
    if (!isMet) throw std::runtime_error(failure);
}

std::string contentOf(const fs::path& file) {
    std::ostringstream text;
    text << std::ifstream(file).rdbuf();
    return text.str();
}

Json::Value parsed(const std::string& text) {
    Json::Value value;
    Json::Reader().parse(text, value);
    return value;
}

bool end(Platform::ChildProcess* process, int signal) {
    if (!process || !process->isRunning()) return true;
    kill(process->pid(), signal);
    return patiently([&] { return !process->isRunning(); });
}

} // namespace

/// Talks to the main page through the browser's debugging port.
class DesktopProgram::PageConnection {
public:
    /// Throws while there is no such page.
    PageConnection() {
        const std::string page = findPage();
        m_socket.next_layer().connect(m_browser);
        m_socket.handshake(kHost, "/devtools/page/" + page);
    }

    /// Null when the program has ended or stays silent.
    Json::Value call(const char* method, const Json::Value& parameters) {
        Json::Value request;
        request["id"] = ++m_lastId;
        request["method"] = method;
        request["params"] = parameters;
        beast::error_code error;
        m_socket.write(boost::asio::buffer(request.toStyledString()), error);
        while (!error) {
            beast::flat_buffer buffer;
            m_socket.next_layer().expires_after(kPatience);
            m_socket.async_read(buffer, [&](beast::error_code result, size_t) { error = result; });
            m_context.restart();
            m_context.run();
            const Json::Value answer = parsed(beast::buffers_to_string(buffer.data()));
            if (answer["id"] == m_lastId) return answer["result"];
        }
        return {};
    }

private:
    static constexpr char kHost[] = "127.0.0.1";

    std::string findPage() {
        beast::tcp_stream stream(m_context);
        stream.connect(m_browser);
        http::request<http::empty_body> request(http::verb::get, "/json/list", 11);
        request.set(http::field::host, kHost);
        http::write(stream, request);
        beast::flat_buffer buffer;
        http::response<http::string_body> response;
        http::read(stream, buffer, response);
        for (const Json::Value& page : parsed(response.body())) {
            if (page["url"].asString().find("/res/html/index.html") != std::string::npos)
                return page["id"].asString();
        }
        throw std::runtime_error("no page yet");
    }

    const boost::asio::ip::tcp::endpoint m_browser{boost::asio::ip::address_v4::loopback(), kDebuggingPort};
    boost::asio::io_context m_context;
    beast::websocket::stream<beast::tcp_stream, false> m_socket{m_context};
    int m_lastId = 0;
};

DesktopProgram::DesktopProgram(const fs::path& builtProgram) {
    require(enterOwnNamespace(CLONE_NEWNET) && startLoopback(), "no network of its own");
    m_hidBus = std::make_unique<VirtualBus>();
    copyBundle(builtProgram);
    startDisplay();
    startSessionBus();
    for (const char* name : {"WAYLAND_DISPLAY", "QT_QPA_PLATFORM", "XDG_CURRENT_DESKTOP"})
        unsetenv(name);
    // The page's process would end itself when it has not reached the browser within 15 seconds.
    setenv("QTWEBENGINE_CHROMIUM_FLAGS", "--disable-gpu --ipc-connection-timeout=180", true);
    setenv("QT_XCB_GL_INTEGRATION", "none", true);
    setenv("QT_LOGGING_RULES", "qt.webenginecontext.info=false", true);
    setenv("QT_QUICK_BACKEND", "software", true);
    // The browser frees little when it ends, and deletes some of its own objects with a wrong size.
    setenv("ASAN_OPTIONS", "detect_leaks=0:new_delete_type_mismatch=0", true);
}

DesktopProgram::~DesktopProgram() {
    for (const Process* process : {&m_process, &m_tray, &m_sessionBus})
        end(process->get(), SIGKILL);
    for (const Process& display : m_displays)
        end(display.get(), SIGKILL);
}

/// What the program writes to, or finds its place by, is copied. The rest is linked.
void DesktopProgram::copyBundle(const fs::path& builtProgram) {
    fs::create_directories(contents() / "MacOS");
    m_file = contents() / "MacOS" / (builtProgram.filename().string() + " " + home().filename().string());
    fs::copy(builtProgram, m_file);
    for (const fs::path& built : fs::directory_iterator(builtProgram.parent_path().parent_path())) {
        const fs::path name = built.filename();
        if (name == "Frameworks" || name == "Resources")
            fs::copy(built, contents() / name, fs::copy_options::recursive);
        else if (name != "MacOS")
            fs::create_symlink(built, contents() / name);
    }
}

/// It listens only on an abstract socket, which belongs to this test's network. Its number is this process's
/// own all the same: servers with one number write their keyboard maps to one file, and one that reads
/// another's half map ends.
///
/// "-r" turns off the automatic repetition of keys. On a busy machine the release of a key may come so late
/// that the server would repeat it.
void DesktopProgram::startDisplay(const std::string& size) {
    const std::string display = ":" + std::to_string(getpid()) + std::to_string(m_displays.size());
    const fs::path ready = home() / ("display" + display);
    m_displays.push_back(
        startBeside({"sh", "-c",
                     "exec Xvfb \"$1\" -r -displayfd 1 -nolisten unix -noreset -screen 0 \"$2x24\" "
                     ">\"$0\" 2>/dev/null",
                     ready, display, size}));
    require(patiently([&] { return contentOf(ready).ends_with('\n'); }), "Xvfb does not start");
    setenv("DISPLAY", display.c_str(), true);
}

void DesktopProgram::endDisplay() {
    end(m_displays.front().get(), SIGTERM);
}

void DesktopProgram::startSessionBus() {
    const std::string socket = home() / "run/bus";
    m_sessionBus =
        startBeside({"dbus-daemon", "--session", "--nofork", "--nopidfile", "--address=unix:path=" + socket});
    require(patiently([&] { return fs::exists(socket); }), "the session bus does not start");
    setenv("DBUS_SESSION_BUS_ADDRESS", ("unix:path=" + socket).c_str(), true);
}

void DesktopProgram::startTray() {
    m_tray = startBeside({"trayer", "--edge", "top", "--widthtype", "pixel", "--width", "100"});
    require(patiently([&] { return hasWindow("^panel$"); }), "the tray does not start");
}

fs::path DesktopProgram::logsFolder() const {
    return home() / "Library/Application Support/Corvex/Corvex Atrium/Corvex/Logs";
}

std::string DesktopProgram::log() const {
    return contentOf(logsFolder() / "Tessel.log");
}

void DesktopProgram::writePage(const std::string& name, const std::string& content) const {
    std::ofstream(contents() / "Resources/res/html" / name) << content;
}

DesktopProgram::Process DesktopProgram::startBeside(const Arguments& command) {
    Arguments guarded{"--pdeathsig", "KILL"};
    guarded.insert(guarded.end(), command.begin(), command.end());
    Process process = Platform::ChildProcess::start("setpriv", guarded);
    require(process != nullptr, "setpriv is missing");
    return process;
}

void DesktopProgram::start(const Arguments& arguments) {
    Arguments command{"env", "QTWEBENGINE_REMOTE_DEBUGGING=" + std::to_string(kDebuggingPort), m_file};
    command.insert(command.end(), arguments.begin(), arguments.end());
    m_page.reset();
    m_process = startBeside(command);
    const auto connect = [&] {
        try {
            m_page = std::make_unique<PageConnection>();
        } catch (const std::exception&) {
            std::this_thread::sleep_for(50ms);
        }
        return m_page || !m_process->isRunning();
    };
    require(patiently(connect) && m_page, "the program shows no page");
    require(pageComesTo("location.protocol == 'file:' && document.readyState == 'complete'"),
            "the page does not load");
}

int DesktopProgram::quit() {
    return end(m_process.get(), SIGTERM) ? m_process->exitCode() : -1;
}

std::string DesktopProgram::evaluate(const std::string& script) {
    Json::Value parameters;
    parameters["expression"] = script;
    for (const char* option : {"awaitPromise", "returnByValue", "userGesture"})
        parameters[option] = true;
    const Json::Value answer = m_page->call("Runtime.evaluate", parameters);
    const Json::Value& result = answer["result"];
    if (answer.isMember("exceptionDetails")) return "threw " + result["description"].asString();
    if (!result.isMember("value") || result["value"].isString()) return result["value"].asString();
    Json::StreamWriterBuilder compact;
    compact["indentation"] = "";
    compact["emitUTF8"] = true;
    return Json::writeString(compact, result["value"]);
}

bool DesktopProgram::pageComesTo(const std::string& condition) {
    return patiently([&] { return evaluate(condition) == "true"; });
}

void DesktopProgram::photographPage(const fs::path& file, bool isDark) {
    m_page->call("Emulation.setDeviceMetricsOverride",
                 parsed(R"({"width": 1024, "height": 620, "deviceScaleFactor": 1, "mobile": false})"));
    evaluate("document.documentElement.classList.toggle('dark', " + std::to_string(isDark) + ")");
    evaluate("new Promise((resolve) => setTimeout(resolve, 300))"); // the switches fade to their new colours
    std::ofstream(file) << base64_decode(
        m_page->call("Page.captureScreenshot", Json::objectValue)["data"].asString());
}

bool DesktopProgram::hasWindow(const std::string& title) {
    const Process search =
        startBeside({"sh", "-c", "xdotool search --onlyvisible --name \"$0\" >/dev/null", title});
    return search->wait() && search->exitCode() == 0;
}

bool DesktopProgram::press(const std::string& title, const std::string& key) {
    // Without a window, "key" goes through the server's test extension, and so looks like a real one.
    const Process keys = startBeside(
        {"sh", "-c", "xdotool search --onlyvisible --name \"$0\" windowfocus && xdotool key \"$1\"", title,
         key});
    return keys->wait() && keys->exitCode() == 0;
}
