#pragma once

#include "Programs/TesselClientHost/Tray/ISystemTray.h"

#include <QIcon>
#include <QMenu>
#include <QSystemTrayIcon>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace ClientHost {

/// The program's icon, in all the sizes that a desktop asks for.
QIcon programIcon();

/// The tray item on Qt, with the session's notification service for the balloons. Create and destroy it on
/// the main thread.
class SystemTray final : public QObject, public ISystemTray {
    Q_OBJECT

public:
    /// `clicked` runs when the user clicks the icon itself.
    explicit SystemTray(std::function<void()> clicked);

    void ShowTray() override;
    void HideTray() override;
    void SetTrayIcon(TrayIcon icon) override;
    void PopupBalloon(const std::wstring& text, const std::wstring& title, std::function<void()> action,
                      std::optional<BalloonIcon> icon, unsigned long timeoutMs) override;
    void HideBalloon() override;
    void KeepReminders(const std::set<std::wstring>& titles) override;
    void SetTooltip(std::wstring text) override;
    void SetPopupMenu(std::vector<MenuItem> items) override;

private Q_SLOTS:
    void onBalloonClicked(uint id);
    void onBalloonClosed(uint id, uint reason);

private:
    struct Reminder {
        uint id = 0; ///< of its notification; 0 until the service has answered
        std::function<void()> action;
    };

    void post(std::function<void()> work);
    void keepReminder(const std::wstring& title, uint id);

    QMenu m_menu;
    QSystemTrayIcon m_item;
    std::optional<TrayIcon> m_icon;
    uint m_plainBalloon = 0;                      ///< the last one without an action, while it is shown
    std::map<std::wstring, Reminder> m_reminders; ///< those that are shown, by title
};

} // namespace ClientHost
