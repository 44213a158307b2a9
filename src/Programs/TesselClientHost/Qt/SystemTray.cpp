#include "Programs/TesselClientHost/Qt/SystemTray.h"

#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Programs/TesselClientHost/Bridge/Navigation.h"

#include <QAction>
#include <QApplication>
#include <QDBusConnection>
#include <QDBusPendingReply>
#include <QPainter>
#include <QSvgRenderer>

#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace ClientHost {
namespace {

constexpr char kService[] = "org.freedesktop.Notifications";
constexpr char kObject[] = "/org/freedesktop/Notifications";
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
    return QString::fromStdString(Converter::ConvertAnyToUTF8String(text));
}

QDBusPendingCall callService(const QString& method, const QVariantList& arguments) {
    QDBusMessage call = QDBusMessage::createMethodCall(kService, kObject, kService, method);
    call.setArguments(arguments);
    return QDBusConnection::sessionBus().asyncCall(call);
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
    bus.connect(kService, kObject, kService, "NotificationClosed", this, SLOT(onBalloonClosed(uint)));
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
        // A balloon without an action, which is about the headset's state, replaces the previous one and is
        // transient. The desktop keeps a reminder, which has an action.
        const QStringList actions = action ? QStringList{"default", ""} : QStringList();
        const QVariantMap hints{{"desktop-entry", QApplication::desktopFileName()}, {"transient", !action}};
        const QString image = imageFile(icon ? static_cast<int>(*icon) : kProgramImage);
        auto* const call = new QDBusPendingCallWatcher(
            callService("Notify", {QApplication::applicationName(), action ? 0u : m_plainBalloon, image,
                                   qtText(title), qtText(text), actions, hints, static_cast<int>(timeoutMs)}),
            this);
        connect(call, &QDBusPendingCallWatcher::finished, this, [this, call, action] {
            call->deleteLater();
            const QDBusPendingReply<uint> id = *call;
            if (id.isError())
                LOG_WARN("A balloon could not be shown: " + id.error().message().toStdString());
            else if (action)
                m_balloonActions[id] = action;
            else
                m_plainBalloon = id;
        });
    });
}

void SystemTray::HideBalloon() {
    post([this] {
        if (m_plainBalloon != 0) callService("CloseNotification", {std::exchange(m_plainBalloon, 0)});
    });
}

void SystemTray::onBalloonClicked(uint id) {
    if (const auto entry = m_balloonActions.find(id); entry != m_balloonActions.end()) entry->second();
}

void SystemTray::onBalloonClosed(uint id) {
    m_balloonActions.erase(id);
    if (id == m_plainBalloon) m_plainBalloon = 0;
}

} // namespace ClientHost
