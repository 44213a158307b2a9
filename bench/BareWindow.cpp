// The least that a program with this browser can do: it shows an empty page, and then creates the file that
// its argument names.
#include <QApplication>
#include <QWebEngineView>
#include <fstream>
#include <unistd.h>

int main(int count, char** arguments) {
    if (count != 2) return 1;
    if (geteuid() == 0) setenv("QTWEBENGINE_DISABLE_SANDBOX", "1", true);
    const QApplication application(count, arguments);
    QWebEngineView view;
    QObject::connect(&view, &QWebEngineView::loadFinished, [&] { std::ofstream{arguments[1]}; });
    view.resize(1024, 768);
    view.load(QUrl("about:blank"));
    view.show();
    return QApplication::exec();
}
