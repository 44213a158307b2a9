#include "Programs/TesselClientHost/Qt/DesktopSession.h"

#include "Api/Configuration/IConfigurationManager.h"
#include "Api/Firmware/IUpdateRequester.h"
#include "Api/ICorvexAtriumAPI.h"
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
#include "Utility/PathUtils.h"

#include <QApplication>
#include <QMessageBox>
#include <QSocketNotifier>
#include <QSystemTrayIcon>
#include <QTimer>
#include <chrono>
#include <clocale>
#include <functional>
#include <memory>
#include <string>
#include <sys/signalfd.h>
#include <unistd.h>

namespace ClientHost {
namespace {

using namespace std::chrono_literals;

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

/// All that the user sees, and the order in which it starts and ends.
class DesktopSession {
public:
    explicit DesktopSession(const CommandLine& commandLine);
    /// Stops all that uses the framework, which can then be shut down.
    ~DesktopSession();

    void quit() { m_menuHandler.OnQuit(); }
    /// An update that waits for the user to plug its device in would hold off the end for ever, so it is
    /// cancelled. It can be recovered after the next start.
    void quitWithoutUser() {
        if (IUpdateRequester* const requester = service(getUpdateRequester)) requester->CancelOpenQuestion();
        quit();
    }

private:
    void loadPlugins();
    bool isUpdating() const;
    void startMenus();
    void startCloudConnector();

    IConfigurationManager* const m_configuration = service(getConfigManager);
    EnterpriseConnector* m_connector = nullptr; ///< set, by the engine commands' worker, once it is started
    UpdateShield m_shield{service(getNotificationManager)};
    MainWindow m_window{{.firstLoad = [this] { m_starter.post([this] { startMenus(); }); },
                         .uiReady = [this] { startCloudConnector(); },
                         .quit = [this] { quit(); }}};
    MenuHandler m_menuHandler{m_window, [this] { return isUpdating(); }};
    CRestHandler m_restCalls{getTesselRestAPI()};
    SysTrayMenu m_trayMenu{std::make_shared<SystemTray>([this] { m_menuHandler.ShowMainWindow(); }),
                           m_menuHandler, service(getNotificationManager)};
    DesktopServices m_desktop{m_window};
    CEngineHandler m_engineCommands;
    PageBridge m_bridge{m_restCalls, m_engineCommands};
    Platform::SerialQueue m_starter{"MenuStart"};
    std::unique_ptr<Platform::MessagePort> m_reopenPort = Platform::MessagePort::create(
        kReopenPort, [this](std::string_view) { m_menuHandler.ShowMainWindow(); });
};

DesktopSession::DesktopSession(const CommandLine& commandLine)
    : m_engineCommands(m_menuHandler, m_desktop, commandLine.language(),
                       [this](bool enable) { m_trayMenu.EnableQuitMenuItem(enable); }) {
    // The page's process starts while the plug-ins load. Its requests wait for the event loop.
    m_window.openPage(m_bridge);
    loadPlugins();
    if (m_configuration) QTimer::singleShot(0, &m_window, [this] { m_configuration->Apply(); });
    m_trayMenu.ShowTray();
    if (!commandLine.HasSwitch("min") || !QSystemTrayIcon::isSystemTrayAvailable()) m_window.show();
}

DesktopSession::~DesktopSession() {
    LogWriter_debug("Tessel cleanup", "void TesselCleanup()", "<>");
    m_reopenPort.reset(); // A copy that is started from now on becomes the running one.
    m_window.closeBrowsers();
    m_menuHandler.releaseWaiters();
    m_desktop.cancelDialogs();
    m_bridge.stop();
    m_starter.stop();
    if (m_connector) m_connector->Exit();
    if (m_configuration) m_configuration->Exit();
}

void DesktopSession::loadPlugins() {
    if (ISessionManagerInt* const plugins = service(getSessionManagerInt))
        plugins->SetPluginPaths({Corvex::PathUtils::getSoftphonePluginDirectory()});
    if (m_configuration) m_configuration->Init();
    if (ISessionManager* const sessions = service(getSessionManager)) {
        sessions->setOption(SM_OPTION_PLUGINS, 1);
        LOG_INFO("TesselClientHost is starting...");
    }
}

bool DesktopSession::isUpdating() const {
    ICorvexAtriumAPI* const api = getCorvexAtriumAPI();
    return m_shield.isRaised() || (api && api->IsAnyDFUOngoing());
}

/// Runs on `m_starter`, because it waits for the page's texts.
void DesktopSession::startMenus() {
    const QString about = QString::fromStdWString(m_menuHandler.GetString("menuAboutApp"));
    const QString quit = QString::fromStdWString(m_menuHandler.GetString("menuQuitApp"));
    QMetaObject::invokeMethod(&m_window, [=, this] { m_window.setMainMenu(about, quit, m_menuHandler); });
    if (ICorvexAtriumAPI* const api = getCorvexAtriumAPI())
        m_trayMenu.Init({service(getDeviceManager), service(getSessionManager), service(getSessionManagerInt),
                         m_configuration, api->getUpdateNotifier(), api->getBatteryWatcher()});
}

void DesktopSession::startCloudConnector() {
    LOG_INFO("The page is ready");
    if (m_connector) return; // The page has been reloaded.
    m_connector = service(getEnterpriseConnector);
    if (m_connector) m_connector->Init();
}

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

void runDesktopSession(const CommandLine& commandLine, const sigset_t& endSignals) {
    const ClientApplication application;
    {
        DesktopSession session(commandLine);
        const QuitOnSignal quitOnSignal(endSignals, [&] { session.quitWithoutUser(); });
        LOG_DEBUG("CEF message loop entering");
        ClientApplication::exec();
        LOG_DEBUG("CEF message loop exited");
    }
    ShutDownTesselRuntime();
}

} // namespace ClientHost
