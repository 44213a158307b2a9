#pragma once

#include <functional>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace ClientHost {

enum class TrayIcon {
    Disconnected = 0,
    Connected = 1, ///< without a battery level
    BatteryEmpty = 2,
    BatteryLow = 3,
    BatteryMedium = 4,
    BatteryHigh = 5,
    BatteryFull = 6,
    Charging = 7,
    Mute = 8,
};

/// The values up to 8 are those of `TrayIcon`.
enum class BalloonIcon { Charging = 7, Mute = 8, Notice = 9 };

enum class MenuOption { Enabled = 1, Disabled = 16, Separator = 256 };

struct MenuItem {
    std::wstring text;
    std::function<void()> action;
    MenuOption option = MenuOption::Disabled;
};

/// The program's item in the desktop's tray: icon, tool tip, menu and balloons. Every operation may be called
/// from any thread and returns at once; they take effect in the order of the calls. Actions run on the main
/// thread and may be empty.
class ISystemTray {
public:
    virtual void ShowTray() = 0;
    virtual void HideTray() = 0;
    /// An unknown value shows the program's icon.
    virtual void SetTrayIcon(TrayIcon icon) = 0;
    /// `action` runs when the user clicks the balloon. One with an action is a reminder, which stays with the
    /// desktop; it replaces the reminder that has the same title.
    virtual void PopupBalloon(const std::wstring& text, const std::wstring& title,
                              std::function<void()> action, std::optional<BalloonIcon> icon,
                              unsigned long timeoutMs) = 0;
    /// Takes back the last balloon that has no action.
    virtual void HideBalloon() = 0;
    /// Takes back the reminders with other titles.
    virtual void KeepReminders(const std::set<std::wstring>& titles) = 0;
    virtual void SetTooltip(std::wstring text) = 0;
    /// Replaces the whole menu.
    virtual void SetPopupMenu(std::vector<MenuItem> items) = 0;
    virtual ~ISystemTray() = default;
};

} // namespace ClientHost
