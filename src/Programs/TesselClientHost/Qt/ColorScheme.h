#pragma once

#include <QDBusVariant>
#include <QObject>
#include <QWebEngineScript>

class QWebEnginePage;

namespace ClientHost {

/// Gives the root element of a page the class "dark" while the desktop prefers dark colours; the browser of
/// Qt 6.4 does not pass that on by itself. The desktop portal's setting holds, and where it has none, the
/// window's palette. The page owns the object, which lives on the main thread.
class ColorScheme final : public QObject {
    Q_OBJECT

public:
    ColorScheme(QWebEnginePage& page, QWidget& window);

private Q_SLOTS:
    void onSettingChanged(const QString& group, const QString& key, const QDBusVariant& value);

private:
    enum class Preference { None, Dark, Light }; ///< numbered as the portal does

    bool eventFilter(QObject* watched, QEvent* event) override;
    void apply();

    QWebEnginePage& m_page;
    Preference m_preference = Preference::None;
    QWebEngineScript m_script; ///< for the documents that are loaded later
};

} // namespace ClientHost
