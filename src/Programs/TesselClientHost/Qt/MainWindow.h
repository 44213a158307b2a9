#pragma once

#include "Programs/TesselClientHost/Window/IMainWindow.h"

#include <QMainWindow>
#include <functional>
#include <memory>
#include <string>

class QWebEngineProfile;

namespace ClientHost {

class Browser;
class MenuHandler;
class PageBridge;

/// The window with the page and the application menu. Closing it only hides it while there is a tray to bring
/// it back. All but the operations of `IMainWindow` belong to the main thread.
class MainWindow final : public QMainWindow, public IMainWindow {
public:
    struct Events {
        std::function<void()> uiReady; ///< on the thread that calls `OnUIReady`
        std::function<void()> quit;    ///< the user closes the window, and there is no tray
    };

    explicit MainWindow(Events events);
    ~MainWindow() override;

    /// Creates the browser and loads the start page. `bridge` must live until `closeBrowsers`.
    void openPage(PageBridge& bridge);
    /// Deletes the pop-ups and then the main browser.
    void closeBrowsers();
    void setMainMenu(const QString& about, const QString& support, const QString& quit, MenuHandler& handler);

    void bringToFront() override;
    void runScript(const std::string& script) override;
    void CloseAllBrowsers() override;
    void OnUIReady() override { m_events.uiReady(); }

private:
    void closeEvent(QCloseEvent* event) override;
    void post(std::function<void()> work);

    Events m_events;
    std::unique_ptr<QWebEngineProfile> m_profile;
    Browser* m_browser = nullptr;
    bool m_hasLostPage = false;
};

} // namespace ClientHost
