#pragma once

#include "Programs/TesselClientHost/Window/IMainWindow.h"

#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <string>

namespace Json {
class Value;
}

namespace ClientHost {

/// The scripts that the program runs in its page.
enum class customJS { SupportPage = 1, UpdatePage = 2, LogMakerStarted = 3, LogMakerEnded = 4 };

/// What the menus and the engine commands ask of the page and its window, and the menu texts that the page
/// hands in. Every operation may be called from any thread; only `GetString` waits.
class MenuHandler {
public:
    /// `window` outlives this object. `isUpdating` tells whether a firmware update runs.
    MenuHandler(IMainWindow& window, std::function<bool()> isUpdating);

    void ShowMainWindow();
    void ShowUpdatePage();
    void ExecuteJS(customJS kind);
    void OnUIReady() { m_window.OnUIReady(); }
    bool IsAnyDFUongoing() const { return m_isUpdating(); }

    // These do nothing while a firmware update runs.
    void ShowAboutAtriumPage();
    void ShowAboutPageWithPid(int pid);
    void OnSupport();
    void OnQuit();

    /// Waits until the page has handed in its texts or `releaseWaiters` was called, so never call it on the
    /// main thread before that. An unknown key gives an empty text.
    std::wstring GetString(const std::string& key);
    /// Does not wait: the text is also empty before the page has handed it in.
    std::wstring textIfKnown(const std::string& key) const;
    /// Takes the members of a JSON object as the texts. One that is missing, or is no text, becomes empty.
    void setMenuStrings(const Json::Value& texts);
    /// The program is quitting: from now on `GetString` gives the default texts if the page sent none.
    void releaseWaiters();

private:
    IMainWindow& m_window;
    const std::function<bool()> m_isUpdating;

    mutable std::mutex m_mutex; ///< guards what follows
    std::condition_variable m_changed;
    std::map<std::string, std::wstring> m_menuStrings;
    bool m_hasStrings = false;
};

/// Returns one of the program's own texts in the user's language. The English text is the key, and is
/// returned where there is no translation.
std::string localizedText(const std::string& english, const std::string& language);

} // namespace ClientHost
