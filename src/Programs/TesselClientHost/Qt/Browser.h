#pragma once

#include <QWebEngineView>

namespace ClientHost {

class PageBridge;

/// A view of the embedded browser. It has no context menu, takes no dragged links, downloads nothing and
/// grants no permissions. Of the local files it loads only the shipped ones. Main thread only.
class Browser final : public QWebEngineView {
public:
    enum class Kind {
        Main,  ///< never leaves the shipped pages, and is the only one whose requests are served
        PopUp, ///< a window of its own, which appears when it has something to show
    };

    /// `profile` and `bridge` outlive it. Pop-ups become children of `owner`, and delete themselves when
    /// closed.
    Browser(Kind kind, QWebEngineProfile& profile, PageBridge& bridge, QWidget& owner);

    /// Decides about a navigation. An address that is meant for another program is opened in that program and
    /// refused in this view.
    bool mayLoad(const QUrl& url, bool isMainFrame, bool isClicked);

private:
    QWebEngineView* createWindow(QWebEnginePage::WebWindowType) override;
    void dragEnterEvent(QDragEnterEvent* event) override;

    const Kind m_kind;
    QWebEngineProfile& m_profile;
    PageBridge& m_bridge;
    QWidget& m_owner;
};

} // namespace ClientHost
