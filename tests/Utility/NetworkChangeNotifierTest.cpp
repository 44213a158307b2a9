// labels: threads
#include "Utility/Network/NetworkChangeNotifier.h"

#include "Platform/Network.h"
#include "Utility/Network/NetworkAccess.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/Namespaces.h"

#include <gtest/gtest.h>

#include <arpa/inet.h>
#include <linux/rtnetlink.h>
#include <net/if.h>
#include <net/route.h>
#include <sys/ioctl.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <mutex>
#include <stdexcept>
#include <thread>

namespace {

using Listener = corvex::INetworkChangeListener;

sockaddr ipv4(const char* text) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    inet_pton(AF_INET, text, &address.sin_addr);
    sockaddr general{};
    std::memcpy(&general, &address, sizeof address);
    return general;
}

/// Changes the loopback interface of the test's own network.
class Loopback {
public:
    ~Loopback() { close(m_socket); }

    void addAddress(const char* alias, const char* address) {
        ifreq request = named(alias);
        request.ifr_addr = ipv4(address);
        ASSERT_EQ(ioctl(m_socket, SIOCSIFADDR, &request), 0) << strerror(errno);
    }
    /// Does what a DHCP client does when the server lets it keep its address.
    void renewLease(const char* address) {
        struct {
            nlmsghdr header{};
            ifaddrmsg interface {};
            rtattr localHead{RTA_LENGTH(sizeof(in_addr)), IFA_LOCAL};
            in_addr local{};
            rtattr leaseHead{RTA_LENGTH(sizeof(ifa_cacheinfo)), IFA_CACHEINFO};
            ifa_cacheinfo lease{.ifa_prefered = 600, .ifa_valid = 600};
        } request;
        request.header = {sizeof request, RTM_NEWADDR, NLM_F_REQUEST | NLM_F_REPLACE, 0, 0};
        request.interface = {AF_INET, 8, 0, RT_SCOPE_UNIVERSE, if_nametoindex("lo")};
        inet_pton(AF_INET, address, &request.local);
        const int netlink = socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_ROUTE);
        ASSERT_EQ(send(netlink, &request, sizeof request, 0), ssize_t{sizeof request}) << strerror(errno);
        close(netlink);
    }
    void setUp(bool up) {
        ifreq request = named("lo");
        ASSERT_EQ(ioctl(m_socket, SIOCGIFFLAGS, &request), 0);
        request.ifr_flags = static_cast<short>(up ? request.ifr_flags | IFF_UP : request.ifr_flags & ~IFF_UP);
        ASSERT_EQ(ioctl(m_socket, SIOCSIFFLAGS, &request), 0);
    }
    void addRoute(const char* destination, const char* mask) {
        char name[] = "lo";
        rtentry route{};
        route.rt_dst = ipv4(destination);
        route.rt_genmask = ipv4(mask);
        route.rt_flags = RTF_UP;
        route.rt_dev = name;
        ASSERT_EQ(ioctl(m_socket, SIOCADDRT, &route), 0) << strerror(errno);
    }

private:
    static ifreq named(const char* interface) {
        ifreq request{};
        std::strncpy(request.ifr_name, interface, IFNAMSIZ - 1);
        return request;
    }

    const int m_socket = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
};

class Counter : public Listener {
public:
    void onNetworkInterfaceChanged() override {
        const std::lock_guard lock(m_mutex);
        ++m_count;
        m_changed.notify_all();
        if (m_throws) throw std::runtime_error("listener");
    }
    void throwFromNowOn() { m_throws = true; }
    bool reaches(int count) {
        std::unique_lock lock(m_mutex);
        m_changed.wait_for(lock, kWaitLimit, [&] { return m_count >= count; });
        return m_count == count;
    }

private:
    std::mutex m_mutex;
    std::condition_variable m_changed;
    int m_count = 0;
    std::atomic<bool> m_throws{false};
};

/// Each test has a network of its own: without addresses and routes, and with its only interface dloopback.
class NetworkTest : public testing::Test {
protected:
    void SetUp() override {
        if (!isAllowed) GTEST_SKIP() << "needs the right to make a network namespace";
    }

    const bool isAllowed = enterOwnNamespace(CLONE_NEWNET);
    Loopback loopback;
};

TEST_F(NetworkTest, ReachesTheInternetOnlyThroughADefaultRoute) {
    const auto accessible = [] {
        bool answer = false;
        EXPECT_TRUE(Corvex::isInternetAccessible(answer));
        return answer;
    };
    EXPECT_FALSE(accessible());
    EXPECT_EQ(Platform::ipv4Address(), "");
    loopback.setUp(true);
    loopback.addRoute("10.0.0.0", "255.0.0.0");
    EXPECT_FALSE(accessible());
    loopback.addRoute("0.0.0.0", "0.0.0.0");
    EXPECT_TRUE(accessible());
    loopback.setUp(false);
    EXPECT_FALSE(accessible());
    const Corvex::PretendedInternetAccess pretended(true);
    EXPECT_TRUE(accessible());
}

TEST_F(NetworkTest, TellsEachListenerOfEachChange) {
    loopback.setUp(true);
    const auto notifier = corvex::createNetworkChangeNotifier();
    Counter twice, once, removed;
    EXPECT_FALSE(notifier->registerCallback(&twice));
    ASSERT_TRUE(notifier->Init());
    ASSERT_TRUE(notifier->Init());
    EXPECT_FALSE(notifier->registerCallback(nullptr));
    for (Listener* const listener : std::initializer_list<Listener*>{&once, &twice, &twice, &removed})
        EXPECT_TRUE(notifier->registerCallback(listener));
    EXPECT_TRUE(notifier->unregisterCallback(&removed));

    const LogCapture log(LogLevelInfo);
    loopback.addAddress("lo:1", "10.1.0.1");
    loopback.addAddress("lo:2", "10.1.0.2");
    loopback.addAddress("lo:3", "10.1.0.3");
    EXPECT_TRUE(once.reaches(3));
    EXPECT_TRUE(twice.reaches(3));
    EXPECT_TRUE(removed.reaches(0));
    EXPECT_EQ(log.count("Notifying listeners that network interface has changed."), 3);

    // The system notes the times of an address in hundredths of a second.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    for (int renewal = 0; renewal < 20; ++renewal)
        loopback.renewLease("10.1.0.1");

    once.throwFromNowOn();
    loopback.addAddress("lo:4", "10.1.0.4");
    loopback.addAddress("lo:5", "10.1.0.5");
    EXPECT_TRUE(once.reaches(5));
    EXPECT_TRUE(twice.reaches(5));
    EXPECT_TRUE(notifier->Exit());
    EXPECT_TRUE(once.reaches(5)) << "a renewal is no change";
    EXPECT_FALSE(notifier->unregisterCallback(&once));
}

TEST(NetworkChangeNotifier, EndsRightAfterItsStartAndStartsAgain) {
    const auto notifier = corvex::createNetworkChangeNotifier();
    for (int i = 0; i < 100; ++i) {
        ASSERT_TRUE(notifier->Init());
        ASSERT_TRUE(notifier->Exit());
    }
}

} // namespace
