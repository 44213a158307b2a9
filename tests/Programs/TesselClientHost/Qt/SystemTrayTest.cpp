// The tray item on a real session bus, with a notification service of the test's own.
#include "Programs/TesselClientHost/Qt/SystemTray.h"

#include "tests/Support/Eventually.h"
#include "tests/Support/SessionBus.h"
#include "tests/Support/TemporaryHome.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVirtualObject>

#include <algorithm>
#include <map>
#include <memory>
#include <string>
#include <vector>

using namespace ClientHost;

namespace {

constexpr char kName[] = "org.freedesktop.Notifications";

/// A notification service on a connection of its own. Its ids begin at 1. What has expired stays in its list.
class Notifications : public QDBusVirtualObject {
public:
    Notifications() {
        m_bus.registerVirtualObject("/org/freedesktop/Notifications", this);
        m_bus.registerService(kName);
    }
    ~Notifications() override {
        m_bus.unregisterService(kName);
        QDBusConnection::disconnectFromBus("notifications");
    }

    QString introspect(const QString&) const override { return {}; }
    bool handleMessage(const QDBusMessage& call, const QDBusConnection& bus) override {
        if (call.member() == "CloseNotification") {
            m_shown.erase(call.arguments()[0].toUInt());
            return bus.send(call.createReply());
        }
        const uint replaced = call.arguments()[1].toUInt();
        const uint id = replaced != 0 ? replaced : ++m_last;
        m_shown[id] = call.arguments()[3].toString().toStdString();
        return bus.send(call.createReply(id));
    }

    void expireAll() {
        constexpr uint kExpired = 1;
        for (const auto& [id, title] : m_shown) {
            QDBusMessage closed =
                QDBusMessage::createSignal("/org/freedesktop/Notifications", kName, "NotificationClosed");
            m_bus.send(closed << id << kExpired);
        }
    }
    std::vector<std::string> titles() const {
        std::vector<std::string> sorted;
        for (const auto& [id, title] : m_shown)
            sorted.push_back(title);
        std::ranges::sort(sorted);
        return sorted;
    }

private:
    std::map<uint, std::string> m_shown; ///< titles by id
    QDBusConnection m_bus = QDBusConnection::connectToBus(QDBusConnection::SessionBus, "notifications");
    uint m_last = 0;
};

TEST(SystemTray, KeepsOneReminderForEachUpdateAndClosesItWithTheUpdate) {
    const TemporaryHome home;
    const SessionBus bus(home.path() / "bus");
    qputenv("QT_QPA_PLATFORM", "offscreen");
    int count = 1;
    char name[] = "test";
    char* arguments[] = {name, nullptr};
    const QApplication application(count, arguments);
    SystemTray tray([] {});
    auto service = std::make_unique<Notifications>();
    const auto remind = [&](const std::wstring& title) {
        tray.PopupBalloon(
            L"", title, [] {}, BalloonIcon::Notice, 1000);
    };
    const auto comesTo = [&](const std::vector<std::string>& titles) {
        return eventually([&] {
            QCoreApplication::processEvents();
            return service->titles() == titles;
        });
    };

    remind(L"A");
    remind(L"B");
    EXPECT_TRUE(comesTo({"A", "B"}));
    remind(L"B");
    remind(L"C");
    EXPECT_TRUE(comesTo({"A", "B", "C"}));
    service->expireAll();
    remind(L"D");
    EXPECT_TRUE(comesTo({"A", "B", "C", "D"}));
    remind(L"A");
    remind(L"E");
    EXPECT_TRUE(comesTo({"A", "B", "C", "D", "E"}));
    tray.KeepReminders({L"B"});
    EXPECT_TRUE(comesTo({"B"}));

    service.reset();
    service = std::make_unique<Notifications>();
    for (const wchar_t* const title : {L"F", L"G", L"H"})
        remind(title);
    EXPECT_TRUE(comesTo({"F", "G", "H"}));
    remind(L"B");
    EXPECT_TRUE(comesTo({"B", "F", "G", "H"})) << "its old id belongs to another one now";
    tray.KeepReminders({});
    EXPECT_TRUE(comesTo({}));
}

} // namespace
