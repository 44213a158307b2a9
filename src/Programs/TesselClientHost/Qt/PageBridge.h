#pragma once

#include "Base/SerialQueue.h"
#include "Programs/TesselClientHost/Bridge/CCustomHandler.h"

#include <QObject>
#include <atomic>
#include <latch>
#include <string>

class QWebEnginePage;

namespace ClientHost {

/// Carries the page's requests to their handlers and the answers back; "res/bridge.js" is its other end. It
/// also does the other work for the page that may take time. It lives on the main thread, and never waits
/// there except in `stop`.
///
/// The page can call every public slot.
class PageBridge final : public QObject {
    Q_OBJECT

public:
    /// The requests wait until `framework` counts none. All must live until `stop` has returned.
    PageBridge(CCustomHandler& restCalls, CCustomHandler& engineCommands, const std::latch& framework);

    /// Serves the main frame of this one page.
    void attachTo(QWebEnginePage& page);
    /// Waits for the requests that are running and drops the others.
    void stop();

    void logError(const std::string& message, const std::string& source, const std::string& line);
    /// Hands the address to the user's program for it.
    void openOutside(const std::string& address);

public Q_SLOTS:
    void request(const QString& id, const QString& url, const QString& body);
    void reportError(const QString& message, const QString& script, int line, int column,
                     const QString& stack);

Q_SIGNALS:
    /// `status` is 200, or 0 for a request that failed.
    void answer(const QString& id, int status, const QString& text);

private:
    void serve(Platform::SerialQueue& worker, CCustomHandler& handler, const QString& id,
               PageRequest request);

    CCustomHandler& m_restCalls;
    CCustomHandler& m_engineCommands;
    QWebEnginePage* m_page = nullptr;
    std::atomic<bool> m_isStopped = false;
    Platform::SerialQueue m_restWorker{"PageRest"};
    Platform::SerialQueue m_engineWorker{"PageEngine"};
    Platform::SerialQueue m_opener{"PageLinks"};
};

} // namespace ClientHost
