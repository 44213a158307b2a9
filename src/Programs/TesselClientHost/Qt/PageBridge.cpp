#include "Programs/TesselClientHost/Qt/PageBridge.h"

#include "Base/Guarded.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Programs/TesselClientHost/Bridge/Navigation.h"
#include "Programs/TesselClientHost/Bridge/RestLogger.h"
#include "Utility/Computer/System.h"

#include <QFile>
#include <QWebChannel>
#include <QWebEnginePage>
#include <QWebEngineScript>
#include <QWebEngineScriptCollection>

#include <optional>
#include <string>

namespace ClientHost {
namespace {

constexpr int kAnswered = 200;
constexpr int kFailed = 0;

QString readScript(const QString& path) {
    QFile file(path);
    if (!file.open(QFile::ReadOnly)) LOG_ERROR("Cannot read " + path.toStdString());
    return file.readAll();
}

std::optional<std::string> answerOf(CCustomHandler& handler, const PageRequest& request) {
    return guarded((request.path() + " failed: ").c_str(), std::optional<std::string>(),
                   [&] { return handler.ProcessRequest(request); });
}

} // namespace

PageBridge::PageBridge(CCustomHandler& restCalls, CCustomHandler& engineCommands, const std::latch& framework)
    : m_restCalls(restCalls), m_engineCommands(engineCommands) {
    for (Platform::SerialQueue* worker : {&m_engineWorker, &m_restWorker})
        worker->post([&] { framework.wait(); });
}

void PageBridge::attachTo(QWebEnginePage& page) {
    m_page = &page;
    auto* const channel = new QWebChannel(&page);
    channel->registerObject("host", this);
    page.setWebChannel(channel);

    // The scripts run inside a function, so that the page sees none of their names.
    QWebEngineScript script;
    script.setSourceCode("(() => {\n" + readScript(":/qtwebchannel/qwebchannel.js") +
                         readScript(QString::fromStdString(pageFolder().parent_path() / "bridge.js")) +
                         "})();");
    script.setInjectionPoint(QWebEngineScript::DocumentCreation);
    script.setWorldId(QWebEngineScript::MainWorld);
    script.setRunsOnSubFrames(false);
    page.scripts().insert(script);
}

void PageBridge::stop() {
    m_isStopped = true;
    for (Platform::SerialQueue* worker : {&m_engineWorker, &m_restWorker, &m_opener})
        worker->stop();
}

void PageBridge::request(const QString& id, const QString& url, const QString& body) {
    PageRequest request{url.toStdString()};
    if (!body.isEmpty()) request.bodyElements.push_back(body.toStdString());
    const bool isTrusted = isShippedFile(m_page->url().toLocalFile().toStdString());
    if (isTrusted && url.contains("tesselapi"))
        serve(m_restWorker, m_restCalls, id, std::move(request));
    else if (isTrusted && url.contains("engineapi"))
        serve(m_engineWorker, m_engineCommands, id, std::move(request));
    else
        Q_EMIT answer(id, kFailed, {});
}

void PageBridge::serve(Platform::SerialQueue& worker, CCustomHandler& handler, const QString& id,
                       PageRequest request) {
    worker.post([this, &handler, id, request = std::move(request)] {
        if (m_isStopped) return;
        const std::optional<std::string> text = answerOf(handler, request);
        QMetaObject::invokeMethod(this, [this, id, text] {
            Q_EMIT answer(id, text ? kAnswered : kFailed, QString::fromStdString(text.value_or("")));
        });
    });
}

void PageBridge::reportError(const QString& message, const QString& script, int line, int column,
                             const QString& stack) {
    const PageError error{message.toStdString(), script.toStdString(), line, column, stack.toStdString()};
    logError(error.text(), "<>", "<>");
}

void PageBridge::logError(const std::string& message, const std::string& source, const std::string& line) {
    m_restWorker.post([=] { RestLogger::Log_error(message, source, line); });
}

void PageBridge::openOutside(const std::string& address) {
    m_opener.post([this, address] {
        if (!m_isStopped) Corvex::System::openBrowser(wide(address));
    });
}

} // namespace ClientHost
