#include "Programs/TesselClientHost/Qt/SystemTray.h"

#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Programs/TesselClientHost/Bridge/Navigation.h"

#include <QAction>
#include <QApplication>
#include <QDBusConnection>
#include <QDBusPendingReply>
#include <QDBusServiceWatcher>
#include <QPainter>
#include <QSvgRenderer>

#include <functional>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace ClientHost {
namespace {

constexpr char kService[] = "org.freedesktop.Notifications";
constexpr char kObject[] = "/org/freedesktop/Notifications";
constexpr uint kExpired = 1; ///< a reason of "NotificationClosed"
constexpr int kProgramImage = -1;

/// The image for a value of `TrayIcon` or `BalloonIcon`; the program's own for any other.
QString imageFile(int icon) {
    constexpr const char* kNames[] = {"disconnected", "connected",   "battery_0", "battery_25", "battery_50",
                                      "battery_75",   "battery_100", "charging",  "mute"};
    const std::string name = icon >= 0 && icon < std::ssize(kNames) ? kNames[icon] : "icon-launcher";
    return QString::fromStdString(pageFolder().parent_path() / "images" / (name + ".svg"));
}

/// A tray host gets pixels, and only in the sizes that the icon has ready.
QIcon rendered(int icon) {
    QSvgRenderer drawing(imageFile(icon));
    QIcon result;
    for (const int size : {16, 22, 24, 32, 44, 64}) {
        QPixmap pixels(size, size);
        pixels.fill(Qt::transparent);
        QPainter painter(&pixels);
        drawing.render(&painter);
        painter.end();
        result.addPixmap(pixels);
    }
    return result;
}

QString qtText(const std::wstring& text) {
    return QString::fromStdString(utf8(text));
}

QDBusPendingCall callService(const QString& method, const QVariantList& arguments) {
    QDBusMessage call = QDBusMessage::createMethodCall(kService, kObject, kService, method);
    call.setArguments(arguments);
    return QDBusConnection::sessionBus().asyncCall(call);
}

void closeNotification(uint id) {
    if (id != 0) callService("CloseNotification", {id});
}

} // namespace

QIcon programIcon() {
    return rendered(kProgramImage);
}

SystemTray::SystemTray(std::function<void()> clicked) : m_item(programIcon()) {
    m_item.setContextMenu(&m_menu);
    connect(&m_item, &QSystemTrayIcon::activated, [clicked = std::move(clicked)](auto reason) {
        if (reason == QSystemTrayIcon::Trigger) clicked();
    });
    QDBusConnection bus = QDBusConnection::sessionBus();
    bus.connect(kService, kObject, kService, "ActionInvoked", this, SLOT(onBalloonClicked(uint)));
    bus.connect(kService, kObject, kService, "NotificationClosed", this, SLOT(onBalloonClosed(uint, uint)));
    // A restarted service counts anew, so an old id may belong to another program's notification.
    const auto forgetIds = [this](const QString&, const QString& earlierOwner) {
        if (earlierOwner.isEmpty()) return;
        m_plainBalloon = 0;
        for (auto& [title, reminder] : m_reminders)
            reminder.id = 0;
    };
    connect(new QDBusServiceWatcher(kService, bus, QDBusServiceWatcher::WatchForOwnerChange, this),
            &QDBusServiceWatcher::serviceOwnerChanged, this, forgetIds);
}

void SystemTray::post(std::function<void()> work) {
    QMetaObject::invokeMethod(this, std::move(work), Qt::QueuedConnection);
}

void SystemTray::ShowTray() {
    post([this] { m_item.show(); });
}

void SystemTray::HideTray() {
    post([this] { m_item.hide(); });
}

void SystemTray::SetTrayIcon(TrayIcon icon) {
    post([this, icon] {
        if (std::exchange(m_icon, icon) != icon) m_item.setIcon(rendered(static_cast<int>(icon)));
    });
}

void SystemTray::SetTooltip(std::wstring text) {
    post([this, text = qtText(text)] { m_item.setToolTip(text); });
}

void SystemTray::SetPopupMenu(std::vector<MenuItem> items) {
    post([this, items = std::move(items)] {
        m_menu.clear();
        for (const MenuItem& item : items) {
            QAction* const entry = m_menu.addAction(qtText(item.text).replace("&", "&&"));
            entry->setSeparator(item.option == MenuOption::Separator);
            entry->setEnabled(item.option == MenuOption::Enabled);
            if (item.action) connect(entry, &QAction::triggered, item.action);
        }
    });
}

void SystemTray::PopupBalloon(const std::wstring& text, const std::wstring& title,
                              std::function<void()> action, std::optional<BalloonIcon> icon,
                              unsigned long timeoutMs) {
    post([=, this] {
        // A balloon about the headset's state is transient. The desktop keeps a reminder.
        if (action) m_reminders[title].action = action;
        const uint replaced = action ? m_reminders[title].id : m_plainBalloon;
        const QStringList actions = action ? QStringList{"default", ""} : QStringList();
        const QVariantMap hints{{"desktop-entry", QApplication::desktopFileName()}, {"transient", !action}};
        const QString image = imageFile(icon ? static_cast<int>(*icon) : kProgramImage);
        auto* const call = new QDBusPendingCallWatcher(
            callService("Notify", {QApplication::applicationName(), replaced, image, qtText(title),
                                   qtText(text), actions, hints, static_cast<int>(timeoutMs)}),
            this);
        connect(call, &QDBusPendingCallWatcher::finished, this, [=, this] {
            call->deleteLater();
            const QDBusPendingReply<uint> id = *call;
            if (id.isError())
                LOG_WARN("A balloon could not be shown: " + id.error().message().toStdString());
            else if (!action)
                m_plainBalloon = id;
            else
                keepReminder(title, id);
        });
    });
}

void SystemTray::keepReminder(const std::wstring& title, uint id) {
    const auto reminder = m_reminders.find(title);
    if (reminder == m_reminders.end()) return closeNotification(id); // it was taken back meanwhile
    // A second reminder may have gone out before the first one's id was known.
    if (const uint earlier = std::exchange(reminder->second.id, id); earlier != id)
        closeNotification(earlier);
}

void SystemTray::HideBalloon() {
    post([this] { closeNotification(std::exchange(m_plainBalloon, 0)); });
}

void SystemTray::KeepReminders(const std::set<std::wstring>& titles) {
    post([this, titles] {
        std::erase_if(m_reminders, [&](const auto& entry) {
            const bool isOver = !titles.contains(entry.first);
            if (isOver) closeNotification(entry.second.id);
            return isOver;
        });
    });
}

void SystemTray::onBalloonClicked(uint id) {
    for (const auto& [title, reminder] : m_reminders)
        if (reminder.id == id) return reminder.action();
}

void SystemTray::onBalloonClosed(uint id, uint reason) {
    if (id == m_plainBalloon) m_plainBalloon = 0;
    // One that has expired may stay in the desktop's list, where the user can still click it.
    if (reason != kExpired)
        std::erase_if(m_reminders, [id](const auto& entry) { return entry.second.id == id; });
}

} // namespace ClientHost
