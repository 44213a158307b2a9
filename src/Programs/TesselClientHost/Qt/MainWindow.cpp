#include "Programs/TesselClientHost/Qt/MainWindow.h"

#include "Base/Trace.h"
#include "Programs/TesselClientHost/Bridge/Navigation.h"
#include "Programs/TesselClientHost/Qt/Browser.h"
#include "Programs/TesselClientHost/Qt/ColorScheme.h"
#include "Programs/TesselClientHost/Window/MenuHandler.h"

#include <QApplication>
#include <QCloseEvent>
#include <QMenu>
#include <QMenuBar>
#include <QScreen>
#include <QSystemTrayIcon>
#include <QWebEngineProfile>

#include <memory>
#include <string>
#include <utility>

namespace ClientHost {
namespace {

constexpr int kWindowWidth = 1024;
constexpr int kWindowHeight = 768;
constexpr int kBarsHeight = 80; ///< room for the title bar and the menu bar, which come later

int fitted(int wanted, int bars, int available) {
    constexpr int kMargin = 100;
    return wanted + bars < available || available <= kMargin ? wanted : available - kMargin;
}

QUrl GetStartupURL() {
    const QUrl url = QUrl::fromLocalFile(QString::fromStdString(pageFolder() / "index.html"));
    LOG_DEBUG("ResourceLoader::GetStartupURL: " + url.toEncoded().toStdString());
    return url;
}

} // namespace

MainWindow::MainWindow(Events events) : m_events(std::move(events)) {
    setWindowTitle(QApplication::applicationName());
    const QRect area = screen()->availableGeometry();
    const QSize size(fitted(kWindowWidth, 0, area.width()),
                     fitted(kWindowHeight, kBarsHeight, area.height()));
    setMinimumSize(size);
    setMaximumWidth(size.width());
    QRect place({}, size);
    place.moveCenter(area.center());
    setGeometry(place);
}

MainWindow::~MainWindow() {
    closeBrowsers();
}

void MainWindow::openPage(PageBridge& bridge) {
    m_profile = std::make_unique<QWebEngineProfile>();
    m_browser = new Browser(Browser::Kind::Main, *m_profile, bridge, *this);
    new ColorScheme(*m_browser->page(), *this);
    setCentralWidget(m_browser);
    m_browser->setFocus();
    connect(m_browser, &Browser::renderProcessTerminated, this, [this](auto, int exitCode) {
        LOG_ERROR("The page's process has ended with code %d", exitCode);
        m_hasLostPage = true;
    });
    m_browser->load(GetStartupURL());
}

void MainWindow::closeBrowsers() {
    for (QWebEngineView* view : findChildren<QWebEngineView*>(Qt::FindDirectChildrenOnly)) {
        if (view != m_browser) delete view;
    }
    delete std::exchange(m_browser, nullptr);
    hide();
}

void MainWindow::setMainMenu(const QString& about, const QString& support, const QString& quit,
                             MenuHandler& handler) {
    QMenu* const menu = menuBar()->addMenu(QApplication::applicationName());
    menu->addAction(about, [&handler] { handler.ShowAboutAtriumPage(); });
    menu->addAction(support, [&handler] { handler.OnSupport(); });
    menu->addSeparator();
    menu->addAction(quit, QKeySequence("Ctrl+Q"), [&handler] { handler.OnQuit(); });
    // While a firmware update runs, the handler ignores them.
    const auto enable = [menu](bool isEnabled) {
        for (QAction* const action : menu->actions())
            action->setEnabled(isEnabled);
    };
    connect(menu, &QMenu::aboutToShow, [=, &handler] { enable(!handler.IsAnyDFUongoing()); });
    connect(menu, &QMenu::aboutToHide, [=] { enable(true); }); // for the key, whose state nobody sees
    // The window grows by the height of the menu bar, so that the page keeps its size.
    if (!menuBar()->isNativeMenuBar()) setMinimumHeight(minimumHeight() + menuBar()->sizeHint().height());
}

void MainWindow::post(std::function<void()> work) {
    QMetaObject::invokeMethod(
        this,
        [this, work = std::move(work)] {
            if (m_browser) work();
        },
        Qt::QueuedConnection);
}

void MainWindow::bringToFront() {
    post([this] {
        if (std::exchange(m_hasLostPage, false)) m_browser->load(GetStartupURL());
        setWindowState(windowState() & ~Qt::WindowMinimized);
        show();
        raise();
        activateWindow();
    });
}

void MainWindow::runScript(const std::string& script) {
    post([this, script] { m_browser->page()->runJavaScript(QString::fromStdString(script)); });
}

void MainWindow::CloseAllBrowsers() {
    // The browsers are deleted after the event loop: it may be running inside one of their dialogs.
    post([] { QApplication::exit(); });
}

void MainWindow::closeEvent(QCloseEvent* event) {
    if (QSystemTrayIcon::isSystemTrayAvailable()) return;
    event->ignore();
    m_events.quit();
}

} // namespace ClientHost
