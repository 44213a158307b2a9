#include "Programs/TesselClientHost/Qt/Browser.h"

#include "Programs/TesselClientHost/Bridge/Navigation.h"
#include "Programs/TesselClientHost/Qt/PageBridge.h"

#include <QDragEnterEvent>
#include <QMimeData>
#include <QWebEngineQuotaRequest>
#include <QWebEngineSettings>

#include <algorithm>
#include <optional>
#include <string>

namespace ClientHost {
namespace {

constexpr qint64 kLargestQuota = 20 * 1024 * 1024;
constexpr QSize kPopUpSize{800, 600};

bool isWebScheme(const QString& scheme) {
    return QStringList{"http", "https", "about", "blob", "data"}.contains(scheme);
}

class Page final : public QWebEnginePage {
public:
    Page(QWebEngineProfile& profile, Browser& browser, PageBridge& bridge)
        : QWebEnginePage(&profile, &browser), m_browser(browser), m_bridge(bridge) {
        settings()->setAttribute(QWebEngineSettings::LocalContentCanAccessFileUrls, true);
        connect(this, &QWebEnginePage::quotaRequested, [](QWebEngineQuotaRequest request) {
            request.requestedSize() <= kLargestQuota ? request.accept() : request.reject();
        });
        connect(this, &QWebEnginePage::featurePermissionRequested,
                [this](const QUrl& origin, Feature feature) {
                    setFeaturePermission(origin, feature, PermissionDeniedByUser);
                });
    }

private:
    bool acceptNavigationRequest(const QUrl& url, NavigationType type, bool isMainFrame) override {
        return m_browser.mayLoad(url, isMainFrame, type == NavigationTypeLinkClicked);
    }

    void javaScriptConsoleMessage(JavaScriptConsoleMessageLevel level, const QString& message, int line,
                                  const QString& source) override {
        m_bridge.logError(message.toStdString(), source.toStdString(), std::to_string(line));
        QWebEnginePage::javaScriptConsoleMessage(level, message, line, source);
    }

    Browser& m_browser;
    PageBridge& m_bridge;
};

} // namespace

Browser::Browser(Kind kind, QWebEngineProfile& profile, PageBridge& bridge, QWidget& owner)
    : QWebEngineView(&owner), m_kind(kind), m_profile(profile), m_bridge(bridge), m_owner(owner) {
    setPage(new Page(profile, *this, bridge));
    setContextMenuPolicy(Qt::NoContextMenu);
    connect(this, &QWebEngineView::titleChanged,
            [this](const QString& title) { window()->setWindowTitle(title); });
    connect(page(), &QWebEnginePage::windowCloseRequested, [this] { window()->close(); });
    if (kind == Kind::Main) {
        bridge.attachTo(*page());
        return;
    }
    setWindowFlag(Qt::Window);
    setAttribute(Qt::WA_DeleteOnClose);
    resize(kPopUpSize);
    setMaximumWidth(width());
    // An empty pop-up that its opener fills asks for no navigation, so it is shown when it has loaded.
    connect(this, &QWebEngineView::loadFinished, [this](bool isLoaded) {
        if (isLoaded) show();
    });
}

bool Browser::mayLoad(const QUrl& url, bool isMainFrame, bool isClicked) {
    const std::string address = url.toEncoded().toStdString();
    bool isAllowed = false;
    if (const std::optional<std::string> external = externalAddress(address)) {
        m_bridge.openOutside(*external);
    } else if (url.isLocalFile()) {
        // This holds in frames and pop-ups too, because any local page could reach into the main page and use
        // its bridge.
        isAllowed = isShippedFile(url.toLocalFile().toStdString());
    } else if (isWebScheme(url.scheme())) {
        isAllowed = !isMainFrame || m_kind == Kind::PopUp;
    } else if (isClicked) {
        m_bridge.openOutside(address);
    }
    if (m_kind == Kind::PopUp && isHidden()) isAllowed ? show() : deleteLater();
    return isAllowed;
}

QWebEngineView* Browser::createWindow(QWebEnginePage::WebWindowType) {
    return new Browser(Kind::PopUp, m_profile, m_bridge, m_owner);
}

void Browser::dragEnterEvent(QDragEnterEvent* event) {
    if (std::ranges::all_of(event->mimeData()->urls(), &QUrl::isLocalFile))
        QWebEngineView::dragEnterEvent(event);
}

} // namespace ClientHost
