#include "Programs/TesselClientHost/Qt/DesktopSession.h"

#include "Api/Configuration/IConfigurationManager.h"
#include "Api/Firmware/IUpdateRequester.h"
#include "Api/ICorvexAtriumAPI.h"
#include "Api/ITesselRestAPI.h"
#include "Api/Sessions/ISessionManager.h"
#include "Api/Sessions/ISessionManagerInt.h"
#include "Api/TesselRuntime.h"
#include "Api/Updates/EnterpriseConnector.h"
#include "Base/Trace.h"
#include "Platform/MessagePort.h"
#include "Programs/TesselClientHost/Engine/CEngineHandler.h"
#include "Programs/TesselClientHost/Qt/DesktopServices.h"
#include "Programs/TesselClientHost/Qt/MainWindow.h"
#include "Programs/TesselClientHost/Qt/PageBridge.h"
#include "Programs/TesselClientHost/Qt/SystemTray.h"
#include "Programs/TesselClientHost/Service.h"
#include "Programs/TesselClientHost/Startup/Roles.h"
#include "Programs/TesselClientHost/Startup/UpdateShield.h"
#include "Programs/TesselClientHost/Tray/SysTrayMenu.h"
#include "Programs/TesselClientHost/Window/MenuHandler.h"
#include "Utility/Installation/PathUtils.h"

#include <QApplication>
#include <QMessageBox>
#include <QSocketNotifier>
#include <QSystemTrayIcon>
#include <QTimer>
#include <atomic>
#include <chrono>
#include <clocale>
#include <filesystem>
#include <functional>
#include <future>
#include <latch>
#include <memory>
#include <string>
#include <sys/signalfd.h>
#include <unistd.h>

namespace ClientHost {
namespace {

using namespace std::chrono_literals;

/// At a login the desktop may start this program before its tray.
constexpr auto kLongestWaitForTray = 10s;

/// Qt and the browser get none of the program's arguments: they would read them as switches of their own.
class ClientApplication final : public QApplication {
public:
    ClientApplication() : QApplication(s_argumentCount, s_arguments) {
        // Qt has just taken the user's locale, which would put commas into the numbers of JSON texts and
        // logs.
        std::setlocale(LC_NUMERIC, "C");
        setApplicationName(s_name);
        setDesktopFileName("corvex-atrium");
        setWindowIcon(programIcon());
        setQuitOnLastWindowClosed(false);
    }

private:
    static inline char s_name[] = "Corvex Atrium";
    static inline char* s_arguments[] = {s_name, nullptr};
    static inline int s_argumentCount = 1;
};

/// Once one of the blocked signals has come, it calls `quit` again and again, because that may be refused.
class QuitOnSignal {
public:
    QuitOnSignal(const sigset_t& signals, const std::function<void()>& quit)
        : m_descriptor(signalfd(-1, &signals, SFD_CLOEXEC)), m_notifier(m_descriptor, QSocketNotifier::Read) {
        m_repeat.callOnTimeout(quit);
        QObject::connect(&m_notifier, &QSocketNotifier::activated, [this, quit] {
            m_notifier.setEnabled(false);
            m_repeat.start(250ms);
            quit();
        });
    }
    ~QuitOnSignal() {
        m_notifier.setEnabled(false);
        close(m_descriptor);
    }

private:
    const int m_descriptor;
    QSocketNotifier m_notifier;
    QTimer m_repeat;
};

/// All that the user sees, and the order in which it starts and ends. The window opens while the framework
/// starts on another thread.
class DesktopSession {
public:
    explicit DesktopSession(const CommandLine& commandLine);
    /// Stops all that uses the framework, which can then be shut down.
    ~DesktopSession();

    void quit() { m_menuHandler.OnQuit(); }
    /// An update that waits for the user to plug its device in would hold off the end for ever, so it is
    /// cancelled. It can be recovered after the next start.
    void quitWithoutUser() {
        IUpdateRequester* const requester = usesFramework() ? service(getUpdateRequester) : nullptr;
        if (requester) requester->CancelOpenQuestion();
        quit();
    }

private:
    /// Until then the accessors would wait for its start.
    bool usesFramework() const { return m_frameworkStart.try_wait() && m_shield; }
    bool isUpdating() const;
    void pageIsReady();

    // These run on `m_worker`, in this order.
    void useFramework();
    void loadPlugins();
    void startCloudConnector();
    void startMenus();
    void showReconnectRequest();

    std::future<bool> m_framework = std::async(std::launch::async, startFramework);
    std::latch m_frameworkStart{1}; ///< counts none once the page's requests can be served
    std::atomic<bool> m_isEnding = false;

    MainWindow m_window{{.uiReady = [this] { pageIsReady(); }, .quit = [this] { quit(); }}};
    MenuHandler m_menuHandler{m_window, [this] { return isUpdating(); }};
    std::shared_ptr<SystemTray> m_tray;
    DesktopServices m_desktop{m_window};
    CRestHandler m_restCalls{getTesselRestAPI};
    CEngineHandler m_engineCommands;
    PageBridge m_bridge{m_restCalls, m_engineCommands, m_frameworkStart};
    std::unique_ptr<Platform::MessagePort> m_reopenPort = Platform::MessagePort::create(
        reopenPort(), [this](std::string_view) { m_menuHandler.ShowMainWindow(); });

    // What follows uses the framework, and is null until that has started.
    ITesselRestAPI* m_restAPI = nullptr;
    IConfigurationManager* m_configuration = nullptr;
    EnterpriseConnector* m_connector = nullptr; ///< also null until it has been started
    std::unique_ptr<UpdateShield> m_shield;
    std::unique_ptr<SysTrayMenu> m_trayMenu;
    Platform::SerialQueue m_worker{"DesktopSession"};
};

DesktopSession::DesktopSession(const CommandLine& commandLine)
    : m_engineCommands(m_menuHandler, m_desktop, commandLine.language(), [this](bool enable) {
          if (m_trayMenu) m_trayMenu->EnableQuitMenuItem(enable);
      }) {
    // The page's process starts while the rest is made.
    m_window.openPage(m_bridge);
    m_tray = std::make_shared<SystemTray>([this] { m_menuHandler.ShowMainWindow(); });
    m_tray->ShowTray();
    m_worker.post([this] { useFramework(); });
    m_worker.post([this] { m_frameworkStart.count_down(); });
    m_worker.post([this] { loadPlugins(); });
    if (!commandLine.HasSwitch("min"))
        m_window.show();
    else
        QTimer::singleShot(kLongestWaitForTray, &m_window, [this] {
            if (QSystemTrayIcon::isSystemTrayAvailable()) return;
            m_window.setAttribute(Qt::WA_ShowWithoutActivating); // The user may be typing elsewhere.
            m_window.show();
        });
}

DesktopSession::~DesktopSession() {
    LogWriter_debug("Tessel cleanup", "void TesselCleanup()", "<>");
    m_isEnding = true;
    m_reopenPort.reset(); // A copy that is started from now on becomes the running one.
    m_window.closeBrowsers();
    m_menuHandler.releaseWaiters();
    m_desktop.cancelDialogs();
    m_bridge.stop();
    m_worker.stop();
    if (m_restAPI) m_restAPI->setPageOpener({});
    if (m_connector) m_connector->Exit();
    if (m_configuration) m_configuration->Exit();
}

void DesktopSession::useFramework() {
    if (m_framework.get()) {
        m_configuration = service(getConfigManager);
        m_shield = std::make_unique<UpdateShield>(service(getNotificationManager));
        m_trayMenu = std::make_unique<SysTrayMenu>(m_tray, m_menuHandler, service(getNotificationManager));
        m_restAPI = getTesselRestAPI();
        if (m_restAPI) m_restAPI->setPageOpener([this] { m_menuHandler.ShowUpdatePage(); });
    } else {
        QMetaObject::invokeMethod(
            &m_window, [] { QApplication::exit(1); }, Qt::QueuedConnection);
    }
}

void DesktopSession::loadPlugins() {
    if (m_isEnding) return;
    if (ISessionManagerInt* const plugins = service(getSessionManagerInt))
        plugins->SetPluginPaths({Corvex::PathUtils::getSoftphonePluginDirectory()});
    if (m_configuration) m_configuration->Init();
    if (ISessionManager* const sessions = service(getSessionManager)) {
        sessions->setOption(SM_OPTION_PLUGINS, 1);
        LOG_INFO("TesselClientHost is starting...");
    }
    if (m_configuration) m_configuration->Apply();
}

bool DesktopSession::isUpdating() const {
    if (!usesFramework()) return false;
    ICorvexAtriumAPI* const api = getCorvexAtriumAPI();
    return m_shield->isRaised() || (api && api->IsAnyDFUOngoing());
}

/// Runs on the engine commands' worker, again after each reload of the page.
void DesktopSession::pageIsReady() {
    LOG_INFO("The page is ready");
    m_worker.post([this] {
        if (m_connector || m_isEnding) return;
        startCloudConnector();
        startMenus();
        showReconnectRequest();
    });
}

void DesktopSession::startCloudConnector() {
    m_connector = service(getEnterpriseConnector);
    if (m_connector) m_connector->Init();
}

void DesktopSession::startMenus() {
    const QString about = QString::fromStdWString(m_menuHandler.GetString("menuAboutApp"));
    const QString support = QString::fromStdWString(m_menuHandler.GetString("supportTitle"));
    const QString quit = QString::fromStdWString(m_menuHandler.GetString("menuQuitApp"));
    QMetaObject::invokeMethod(&m_window,
                              [=, this] { m_window.setMainMenu(about, support, quit, m_menuHandler); });
    if (ICorvexAtriumAPI* const api = getCorvexAtriumAPI())
        m_trayMenu->Init({service(getDeviceManager), service(getSessionManager),
                          service(getSessionManagerInt), m_configuration, api->getUpdateNotifier(),
                          api->getBatteryWatcher()});
}

/// A scheduled update has ended while this program did not run, so nobody has seen what it asks for.
void DesktopSession::showReconnectRequest() {
    std::error_code ignored;
    if (std::filesystem::exists(Corvex::PathUtils::getReconnectRequiredFilePath(), ignored))
        m_menuHandler.ShowUpdatePage();
}

/// Qt calls exit() when the display has gone, as at a log-out. That first destroys what the thread keeps for
/// itself, while all others still work. So the framework finishes a firmware update, and ends in order.
struct ShutDownAtExit {
    ~ShutDownAtExit() {
        kill(getpid(), SIGTERM); // It is blocked, and lets all see that this copy is ending.
        ShutDownTesselRuntime();
    }
};

} // namespace

void showAlert(const CommandLine& commandLine, const std::string& text) {
    const ClientApplication application;
    const auto localized = [&](const std::string& english) {
        return QString::fromStdString(localizedText(english, commandLine.language()));
    };
    QMessageBox alert(QMessageBox::Critical, ClientApplication::applicationName(), localized("Error"));
    alert.setInformativeText(localized(text));
    alert.setDefaultButton(alert.addButton(localized("OK"), QMessageBox::AcceptRole));
    alert.exec();
}

bool runDesktopSession(const CommandLine& commandLine, const sigset_t& endSignals) {
    thread_local const ShutDownAtExit shutDownAtExit;
    const ClientApplication application;
    bool hasFramework = true;
    {
        DesktopSession session(commandLine);
        const QuitOnSignal quitOnSignal(endSignals, [&] { session.quitWithoutUser(); });
        LOG_DEBUG("CEF message loop entering");
        hasFramework = ClientApplication::exec() == 0;
        LOG_DEBUG("CEF message loop exited");
    }
    ShutDownTesselRuntime();
    return hasFramework;
}

} // namespace ClientHost
