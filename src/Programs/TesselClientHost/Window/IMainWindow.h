#pragma once

#include <string>

namespace ClientHost {

/// The window that shows the page. Every operation may be called from any thread: it queues its work for the
/// main thread and returns at once.
class IMainWindow {
public:
    /// Shows the window, brings it to the front and gives it the keyboard.
    virtual void bringToFront() = 0;
    /// Runs the script in the page's main frame.
    virtual void runScript(const std::string& script) = 0;
    /// Closes the pop-ups and then the window, which ends the program. Use `MenuHandler::OnQuit`, which looks
    /// for a firmware update first.
    virtual void CloseAllBrowsers() = 0;
    /// The page has reported that it is ready.
    virtual void OnUIReady() = 0;

protected:
    ~IMainWindow() = default;
};

} // namespace ClientHost
