#pragma once

#include "Programs/TesselClientHost/Bridge/CCustomHandler.h"
#include "Programs/TesselClientHost/Engine/IDesktopServices.h"

#include <atomic>
#include <functional>
#include <optional>
#include <string>

namespace ClientHost {

class MenuHandler;

/// Runs "/engineapi/<command>": what the page needs of the desktop program itself. The commands are described
/// in docs/local-api.md. A command with a dialog returns when the user has closed it.
class CEngineHandler final : public CCustomHandler {
public:
    /// `menus` and `desktop` outlive this object. `enableQuitMenuItem` gets false while a dialog is open or a
    /// log archive is being made, and true afterwards.
    CEngineHandler(MenuHandler& menus, IDesktopServices& desktop, std::string language,
                   std::function<void(bool)> enableQuitMenuItem);

    /// Returns nothing for an unknown command. A command that has no result answers with the status
    /// "canceled".
    std::optional<std::string> ProcessRequest(const PageRequest& request) override;

private:
    std::string BrowseLocal(const PageRequest&);
    std::string BrowseLocalPlayGreeting(const PageRequest&);
    std::string saveCloudValidationResults(const PageRequest& request);
    std::string CollectLog(const PageRequest& request);
    std::string Shutdown(const PageRequest&);
    std::string Language(const PageRequest&);
    std::string SaveLocalizedStrings(const PageRequest& request);
    std::string CopyToClipboard(const PageRequest& request);
    std::string UIIsReady(const PageRequest&);

    /// `titleKey` is that of a menu text.
    std::string ShowFileDialog(FileQuestion question, const char* titleKey);
    bool makeLogArchive(const std::string& path, bool full);

    MenuHandler& m_menus;
    IDesktopServices& m_desktop;
    const std::string m_language;
    const std::function<void(bool)> m_enableQuitMenuItem;
    std::atomic<bool> m_logMakerThRunning = false;
    int32_t m_updateIDCounter = -10000; ///< local updates count down, so that no id is one of the cloud's
};

} // namespace ClientHost
