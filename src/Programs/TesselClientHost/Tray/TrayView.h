#pragma once

#include "Api/Devices/IBatteryWatcher.h"
#include "Programs/TesselClientHost/Tray/ISystemTray.h"

#include <functional>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace ClientHost {

class MenuHandler;

/// All that the tray shows, at one moment.
struct TrayState {
    struct Device {
        std::wstring name;
        int productId = 0;
    };
    struct Primary {
        Device device;
        std::optional<Device> child; ///< the headset behind it
        bool isMuted = false;
        bool isOutOfRange = false;

        /// The headset behind an adapter, or else the device itself.
        Device shown() const;
    };
    struct Soundscape {
        bool isAvailable = false;
        bool isPlaying = false;
        bool isBusy = false;
    };
    struct AgentAudio {
        bool isAttached = false;
        bool hasPstnCall = false;
        bool hasVoiceNotes = false;
    };

    std::vector<Device> devices; ///< in the order of their paths, the primary one included
    std::optional<Primary> primary;
    std::optional<BatteryWatcherData> battery;
    /// The path of the device whose battery it is. For the headset behind an adapter, something follows it.
    std::wstring batteryPath;
    Soundscape soundscape;
    AgentAudio agent;
};

/// Turns a `TrayState` into icon, tool tip, menu and the charging balloon. Only one thread may use it, and
/// only once the page has handed in its texts, because it would otherwise wait for them.
class TrayView {
public:
    /// What the menu's items do, beside those that lead to the page.
    struct Actions {
        std::function<void(bool)> mute; ///< gets the state that the item's text names
        std::function<void()> soundscape, voiceNotes;
    };

    /// `tray` and `menus` outlive this object.
    TrayView(ISystemTray& tray, MenuHandler& menus, Actions actions)
        : m_tray(tray), m_menus(menus), m_actions(std::move(actions)) {}

    void DoUpdateSysTray(const TrayState& state);
    /// Greys Quit and the devices' names, or enables them. It needs no texts.
    void EnableQuitMenuItem(bool enable);
    /// While a firmware update runs, the program cannot be quit.
    void setUpdating(bool isUpdating);
    void showDisconnected(); ///< the primary device has gone
    /// When the device comes back charging, that is a change.
    void forgetCharging(const std::wstring& path) {
        std::erase_if(m_charging, [&](const std::wstring& known) { return known.starts_with(path); });
    }

private:
    struct Entry {
        MenuItem item;
        bool followsQuit = false; ///< is greyed together with Quit
    };

    std::wstring text(const char* key) const;
    std::wstring GetTooltipText(const TrayState& state) const;
    std::wstring getBatteryString(const TrayState& state) const;
    void showStatus(const TrayState& state);
    std::vector<Entry> menuForNoHeadset() const;
    std::vector<Entry> menuForPrimary(const TrayState& state) const;
    std::vector<Entry> menuForOthers(const TrayState& state) const;
    Entry entryFor(const TrayState::Device& device) const;
    Entry batteryEntry(const TrayState& state) const;
    void showMenu();

    ISystemTray& m_tray;
    MenuHandler& m_menus;
    const Actions m_actions;
    std::vector<Entry> m_entries;
    bool m_canQuit = true;
    bool m_isUpdating = false;
    std::set<std::wstring> m_charging; ///< the paths of the devices whose balloon has been shown
};

/// Returns whether the product is an adapter that stays attached without its headset. Such an adapter counts
/// as out of range until the headset reports, and the menu cannot mute it.
bool isInBlackList(int productId);

/// Returns the model name of the headset that belongs to this base, or an empty text for an unknown type.
std::wstring HeadsetTypeToCorvexString(HeadsetType type, int productId);

} // namespace ClientHost
