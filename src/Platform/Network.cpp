#include "Platform/Network.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <linux/netlink.h>
#include <linux/rtnetlink.h>
#include <net/if.h>
#include <net/route.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <memory>
#include <sstream>
#include <system_error>

namespace Platform {
namespace {

/// Calls `visit(interface)` for each of the machine's addresses until it returns true.
template <typename Visit>
bool anyAddress(Visit visit) {
    ifaddrs* interfaces = nullptr;
    if (getifaddrs(&interfaces) != 0) return false;
    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owner(interfaces, &freeifaddrs);
    for (const ifaddrs* interface = interfaces; interface; interface = interface->ifa_next) {
        if (visit(*interface)) return true;
    }
    return false;
}

bool hasIpv4(const ifaddrs& interface) {
    return interface.ifa_addr && interface.ifa_addr->sa_family == AF_INET;
}

bool isUp(const std::string& name) {
    return anyAddress([&](const ifaddrs& interface) {
        return name == interface.ifa_name && (interface.ifa_flags & IFF_UP) != 0;
    });
}

int checked(int descriptor, const char* what) {
    if (descriptor < 0) throw std::system_error(errno, std::generic_category(), what);
    return descriptor;
}

int openAddressNotices() {
    const int notices = checked(socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_ROUTE), "netlink socket");
    sockaddr_nl address{};
    address.nl_family = AF_NETLINK;
    address.nl_groups = RTMGRP_IPV4_IFADDR;
    if (bind(notices, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0) return notices;
    const std::system_error error(errno, std::generic_category(), "netlink group");
    close(notices);
    throw error;
}

/// Whether a new address is one that the interface had already, and whose lease has only been prolonged.
bool isRenewal(const nlmsghdr& message) {
    const auto* const address = static_cast<const ifaddrmsg*>(NLMSG_DATA(&message));
    size_t left = IFA_PAYLOAD(&message);
    for (const rtattr* attribute = IFA_RTA(address); RTA_OK(attribute, left);
         attribute = RTA_NEXT(attribute, left)) {
        if (attribute->rta_type != IFA_CACHEINFO) continue;
        const auto& times = *static_cast<const ifa_cacheinfo*>(RTA_DATA(attribute));
        return times.tstamp != times.cstamp;
    }
    return false;
}

/// How many changes the next message tells of. After an overrun the lost ones count as one.
int readNotices(int notices) {
    alignas(nlmsghdr) char buffer[16384];
    const ssize_t received = recv(notices, buffer, sizeof buffer, MSG_DONTWAIT);
    if (received < 0) return errno == ENOBUFS ? 1 : 0;
    int changes = 0;
    size_t left = static_cast<size_t>(received);
    for (const auto* message = reinterpret_cast<const nlmsghdr*>(buffer); NLMSG_OK(message, left);
         message = NLMSG_NEXT(message, left)) {
        if (message->nlmsg_type == RTM_DELADDR ||
            (message->nlmsg_type == RTM_NEWADDR && !isRenewal(*message)))
            ++changes;
    }
    return changes;
}

} // namespace

bool hasDefaultRoute() {
    std::ifstream routes("/proc/net/route");
    std::string line;
    std::getline(routes, line); // the column titles
    while (std::getline(routes, line)) {
        std::istringstream fields(line);
        std::string interface;
        uint32_t destination = 1, gateway = 0, flags = 0, references = 0, uses = 0, metric = 0, mask = 1;
        fields >> interface >> std::hex >> destination >> gateway >> flags >> std::dec >> references >>
            uses >> metric >> std::hex >> mask;
        if (!fields || destination != 0 || mask != 0) continue;
        if ((flags & RTF_UP) != 0 && (flags & RTF_REJECT) == 0 && isUp(interface)) return true;
    }
    return false;
}

std::string ipv4Address() {
    char text[INET_ADDRSTRLEN] = "";
    anyAddress([&](const ifaddrs& interface) {
        if (!hasIpv4(interface) || (interface.ifa_flags & IFF_LOOPBACK) != 0) return false;
        const auto* address = reinterpret_cast<const sockaddr_in*>(interface.ifa_addr);
        return inet_ntop(AF_INET, &address->sin_addr, text, sizeof text) != nullptr;
    });
    return text;
}

bool isWirelessConnected() {
    return anyAddress([](const ifaddrs& interface) {
        return hasIpv4(interface) &&
               std::filesystem::exists("/sys/class/net/" + std::string(interface.ifa_name) + "/wireless");
    });
}

NetworkWatch::NetworkWatch() : m_notices(openAddressNotices()), m_stop(eventfd(0, EFD_CLOEXEC)) {
    if (m_stop >= 0) return;
    close(m_notices);
    checked(m_stop, "eventfd");
}

NetworkWatch::~NetworkWatch() {
    close(m_notices);
    close(m_stop);
}

void NetworkWatch::run(const std::function<void()>& onChange) {
    for (;;) {
        pollfd ready[] = {{m_stop, POLLIN, 0}, {m_notices, POLLIN, 0}};
        if (poll(ready, 2, -1) < 0 && errno != EINTR) return;
        // `m_stop` is never read, so that the request to stop stays set.
        if (ready[0].revents != 0) return;
        if (ready[1].revents == 0) continue;
        for (int changes = readNotices(m_notices); changes > 0; --changes)
            onChange();
    }
}

void NetworkWatch::stop() {
    eventfd_write(m_stop, 1);
}

} // namespace Platform
