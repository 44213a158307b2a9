#include "Programs/TesselClientHost/Qt/ColorScheme.h"

#include <QApplication>
#include <QDBusConnection>
#include <QDBusPendingReply>
#include <QEvent>
#include <QPalette>
#include <QWebEnginePage>
#include <QWebEngineScriptCollection>
#include <QWidget>

namespace ClientHost {
namespace {

constexpr char kPortal[] = "org.freedesktop.portal.Desktop";
constexpr char kObject[] = "/org/freedesktop/portal/desktop";
constexpr char kSettings[] = "org.freedesktop.portal.Settings";
constexpr char kGroup[] = "org.freedesktop.appearance";
constexpr char kKey[] = "color-scheme";

/// A document that has just been created has no root element yet.
constexpr char kScript[] = R"({
    const mark = () => document.documentElement.classList.toggle('dark', %1);
    if (document.documentElement) mark();
    else new MutationObserver((_, observer) => { observer.disconnect(); mark(); })
        .observe(document, {childList: true});
})";

/// The colours of the dark page, for the menu bar above it and for the dialogs.
QPalette darkPalette() {
    const QColor text(0xE9, 0xEB, 0xF1), quiet(0x7F, 0x87, 0x9A), page(0x16, 0x18, 0x1E),
        card(0x20, 0x23, 0x2B);
    const QColor accent(0x8A, 0xA5, 0xFF), onAccent(0x0F, 0x16, 0x30);
    QPalette palette(text, card, card.lighter(), page.darker(), card.darker(), text, text, page, page);
    palette.setColor(QPalette::Highlight, accent);
    palette.setColor(QPalette::HighlightedText, onAccent);
    palette.setColor(QPalette::Link, accent);
    palette.setColor(QPalette::PlaceholderText, quiet);
    for (const auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText})
        palette.setColor(QPalette::Disabled, role, quiet);
    return palette;
}

bool isDark(const QPalette& palette) {
    return palette.color(QPalette::Window).lightness() < palette.color(QPalette::WindowText).lightness();
}

} // namespace

ColorScheme::ColorScheme(QWebEnginePage& page, QWidget& window) : QObject(&page), m_page(page) {
    m_script.setName("color-scheme");
    m_script.setInjectionPoint(QWebEngineScript::DocumentCreation);
    apply();
    window.installEventFilter(this);
    // A change while the page loads may reach neither the old document nor the new one.
    connect(&page, &QWebEnginePage::loadFinished, this, &ColorScheme::apply);

    qRegisterMetaType<QDBusVariant>(); // The slot is found by the names of its parameters' types.
    QDBusConnection bus = QDBusConnection::sessionBus();
    bus.connect(kPortal, kObject, kSettings, "SettingChanged", this,
                SLOT(onSettingChanged(QString, QString, QDBusVariant)));
    QDBusMessage read = QDBusMessage::createMethodCall(kPortal, kObject, kSettings, "Read");
    read.setArguments({kGroup, kKey});
    auto* const call = new QDBusPendingCallWatcher(bus.asyncCall(read), this);
    connect(call, &QDBusPendingCallWatcher::finished, this, [this, call] {
        const QDBusPendingReply<QDBusVariant> reply = *call;
        if (reply.isValid()) onSettingChanged(kGroup, kKey, reply.value());
    });
}

void ColorScheme::onSettingChanged(const QString& group, const QString& key, const QDBusVariant& value) {
    if (group != kGroup || key != kKey) return;
    // "Read" wraps the value in a second variant.
    QVariant number = value.variant();
    if (number.metaType() == QMetaType::fromType<QDBusVariant>())
        number = number.value<QDBusVariant>().variant();
    m_preference = static_cast<Preference>(number.toUInt());
    // Without a colour of its own, the palette is the desktop's.
    QApplication::setPalette({});
    if (m_preference == Preference::Dark && !isDark(QApplication::palette()))
        QApplication::setPalette(darkPalette());
    apply();
}

bool ColorScheme::eventFilter(QObject*, QEvent* event) {
    if (event->type() == QEvent::PaletteChange) apply();
    return false;
}

void ColorScheme::apply() {
    const bool dark = m_preference == Preference::Dark ||
                      (m_preference != Preference::Light && isDark(QApplication::palette()));
    m_page.scripts().remove(m_script);
    m_script.setSourceCode(QString(kScript).arg(dark ? "true" : "false"));
    m_page.scripts().insert(m_script);
    if (!m_page.url().isEmpty()) m_page.runJavaScript(m_script.sourceCode());
}

} // namespace ClientHost
