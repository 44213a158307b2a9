#include "Programs/TesselClientHost/Tray/TrayView.h"

#include "Api/Devices/ProductIds.h"
#include "Api/Devices/ShownBattery.h"
#include "Base/Trace.h"
#include "Programs/TesselClientHost/Window/MenuHandler.h"

#include <algorithm>
#include <functional>
#include <string>
#include <vector>

namespace ClientHost {
namespace {

using enum TrayIcon;

constexpr auto& kBrannok = ProductSet::kBatteryFromInformation;

struct HeadsetModel {
    std::vector<int> types;
    const wchar_t* first;
    const wchar_t* second;
};

/// Returns the icon at `index`, or `Disconnected` for an index outside the list.
TrayIcon pick(std::initializer_list<TrayIcon> icons, int index) {
    return index >= 0 && index < std::ssize(icons) ? icons.begin()[index] : Disconnected;
}

TrayIcon iconForPercent(int percent) {
    if (percent < 25) return BatteryEmpty;
    if (percent < 50) return BatteryLow;
    if (percent < 74) return BatteryMedium;
    if (percent < 100) return BatteryHigh;
    return percent == 100 ? BatteryFull : Disconnected;
}

TrayIcon getBatteryIcon(const BatteryWatcherData& data, int productId) {
    if (isIn(ProductSet::kVt6, productId))
        return pick({BatteryEmpty, BatteryMedium, BatteryFull}, data.batteryLevel);
    if (isIn(ProductSet::kBluetoothAdapters, productId)) return iconForPercent(data.batteryPercent);
    return pick({BatteryEmpty, BatteryLow, BatteryMedium, BatteryHigh, BatteryFull},
                data.btFromInfo ? data.batteryStatus - BT_BATTERY_STATUS_CRITICAL : data.batteryLevel);
}

int primaryProduct(const TrayState& state) {
    return state.primary ? state.primary->device.productId : -1;
}

MenuOption enabledIf(bool condition) {
    return condition ? MenuOption::Enabled : MenuOption::Disabled;
}

MenuItem separator() {
    return {.option = MenuOption::Separator};
}

} // namespace

bool isInBlackList(int productId) {
    return isIn(ProductSet::kAttachedWithoutHeadset, productId);
}

std::wstring HeadsetTypeToCorvexString(HeadsetType type, int productId) {
    // clang-format off
    static const HeadsetModel kModels[] = {
        {{2, 6, 130, 134},                   L"Corvex Vessa R830", L"Corvex Vessa R530"},
        {{3, 131},                           L"Corvex Vessa R810", L"Corvex Vessa R510"},
        {{4, 132},                           L"Corvex Vessa R820", L"Corvex Vessa R520"},
        {{8, 9, 10, 11, 136, 137, 138, 139}, L"Corvex Vessa R840", L"Corvex Vessa R540"},
    };
    // clang-format on
    for (const HeadsetModel& model : kModels) {
        if (std::ranges::count(model.types, type) == 0) continue;
        const std::wstring name =
            isIn(ProductSet::kBasesOfFirstModel, productId) ? model.first : model.second;
        return isIn(ProductSet::kBasesOfModelM, productId) ? name + L"-M" : name;
    }
    return {};
}

TrayState::Device TrayState::Primary::shown() const {
    const bool showsChild =
        child && !child->name.empty() && isIn(ProductSet::kBluetoothAdapters, device.productId);
    return showsChild ? *child : device;
}

std::wstring TrayView::text(const char* key) const {
    return m_menus.GetString(key);
}

void TrayView::DoUpdateSysTray(const TrayState& state) {
    if (state.devices.empty()) {
        m_tray.SetTrayIcon(Disconnected);
        m_tray.SetTooltip(text("menuNoHeadset"));
        m_entries = menuForNoHeadset();
    } else {
        showStatus(state);
        m_entries = state.primary ? menuForPrimary(state) : menuForOthers(state);
    }
    m_entries.push_back({{text("menuQuitApp"), [this] { m_menus.OnQuit(); }}, true});
    showMenu();
}

void TrayView::EnableQuitMenuItem(bool enable) {
    m_canQuit = enable;
    showMenu();
}

void TrayView::setUpdating(bool isUpdating) {
    m_isUpdating = isUpdating;
    showMenu();
}

void TrayView::showDisconnected() {
    m_tray.HideBalloon();
    m_tray.SetTrayIcon(Disconnected);
}

// --- Icon and tool tip ------------------------------------------------------------------------------------

void TrayView::showStatus(const TrayState& state) {
    const std::wstring title = GetTooltipText(state);
    if (state.primary && state.primary->isOutOfRange) { // its battery and its mute are not known
        m_tray.SetTrayIcon(Connected);
        return m_tray.SetTooltip(title);
    }
    const bool isMuted = state.primary && state.primary->isMuted;
    const bool isCharging = state.battery && isChargingStatus(state.battery->chargingStatus);
    TrayIcon icon = Connected;
    std::wstring tooltip = isMuted ? title + L"\n" + text("menuMUTEON") : title;

    if (isCharging || (state.battery && state.battery->batteryLevel != BATTERY_LEVEL_EMPTY)) {
        icon = isCharging ? Charging : getBatteryIcon(*state.battery, primaryProduct(state));
        tooltip =
            isCharging ? title + L"\n" + text("battery-Charging") : tooltip + L"\n" + getBatteryString(state);
    }
    // A base does not know at first whether its headset charges.
    const bool isKnown = state.battery && state.battery->chargingStatus != BT_CHARGING_STATUS_UNKNOWN;
    if (isKnown && !isCharging) m_charging.erase(state.batteryPath);
    if (isCharging && m_charging.insert(state.batteryPath).second)
        m_tray.PopupBalloon(text("battery-Charging"), title, {}, BalloonIcon::Charging, 2000);
    if (isMuted) icon = Mute;
    m_tray.SetTrayIcon(icon);
    m_tray.SetTooltip(tooltip);
}

std::wstring TrayView::GetTooltipText(const TrayState& state) const {
    if (state.primary) return state.primary->shown().name;
    return state.devices.size() == 1 ? state.devices.front().name : text("product-name");
}

std::wstring TrayView::getBatteryString(const TrayState& state) const {
    const BatteryWatcherData& data = *state.battery;
    const std::wstring label = text("menuBattery");
    const int child = state.primary && state.primary->child ? state.primary->child->productId : 0;
    const auto [kind, value] = ShownBattery::of(data, isIn(kBrannok, child) ? child : primaryProduct(state));
    constexpr const char* kWords[] = {"low", "medium", "high"};
    switch (kind) {
    case ShownBattery::Percent:
        return label + std::to_wstring(value) + L"%";
    case ShownBattery::Word:
        return label + text(kWords[value]);
    case ShownBattery::TalkTime:
        return text("datalabel-battery-talktime") + L": " + std::to_wstring(value / 60) + text("hourLabel") +
               L" " + std::to_wstring(value % 60) + text("minuteLabel");
    case ShownBattery::Unavailable:
        return label + text("data-battery-talktime-Unavailable");
    case ShownBattery::Nothing:
        break;
    }
    return {};
}

// --- The menu ---------------------------------------------------------------------------------------------

TrayView::Entry TrayView::entryFor(const TrayState::Device& device) const {
    return {{device.name, [this, pid = device.productId] { m_menus.ShowAboutPageWithPid(pid); }}, true};
}

TrayView::Entry TrayView::batteryEntry(const TrayState& state) const {
    const std::wstring label = getBatteryString(state);
    return {{label.empty() ? text("menuBattery") : label}};
}

std::vector<TrayView::Entry> TrayView::menuForNoHeadset() const {
    const auto showStartPage = [this] {
        m_menus.ShowMainWindow(); // also during a firmware update, which keeps its page
        m_menus.ShowAboutPageWithPid(0);
    };
    const MenuItem open{text("menuOpenClient"), showStartPage, MenuOption::Enabled};
    return {{{text("menuNoHeadset")}}, {separator()}, {open}, {separator()}};
}

std::vector<TrayView::Entry> TrayView::menuForPrimary(const TrayState& state) const {
    const TrayState::Primary& primary = *state.primary;
    std::vector<Entry> menu{entryFor(primary.shown())};
    if (primary.isOutOfRange) return menu;

    const auto add = [&](const char* key, const std::function<void()>& action, bool isEnabled) {
        menu.push_back({{text(key), action, enabledIf(isEnabled)}});
    };
    if (state.battery) menu.push_back(batteryEntry(state));
    if (isInBlackList(primary.device.productId)) {
        LOG_DEBUG("Primary Device is Blacklisted; PID: %x", primary.device.productId);
        add("menuMute", {}, false);
    } else {
        if (const auto& sound = state.soundscape; sound.isAvailable)
            add(sound.isPlaying ? "soundscapePause" : "soundscapePlay", m_actions.soundscape, !sound.isBusy);
        if (const auto& agent = state.agent; agent.isAttached)
            add(agent.hasVoiceNotes ? "voiceNotesOn" : "voiceNotesOff", m_actions.voiceNotes,
                agent.hasPstnCall && primary.isMuted);
        const auto turnOver = [this, mute = !primary.isMuted] { m_actions.mute(mute); };
        add(primary.isMuted ? "menuUnMute" : "menuMute", turnOver, true);
    }
    menu.push_back({separator()});
    return menu;
}

std::vector<TrayView::Entry> TrayView::menuForOthers(const TrayState& state) const {
    std::vector<Entry> menu;
    for (const TrayState::Device& device : state.devices)
        menu.push_back(entryFor(device));
    if (state.battery) menu.push_back(batteryEntry(state));
    if (state.devices.size() >= 2) menu.push_back({separator()});
    return menu;
}

void TrayView::showMenu() {
    std::vector<MenuItem> items;
    for (const Entry& entry : m_entries) {
        items.push_back(entry.item);
        if (entry.followsQuit) items.back().option = enabledIf(m_canQuit && !m_isUpdating);
    }
    m_tray.SetPopupMenu(std::move(items));
}

} // namespace ClientHost
