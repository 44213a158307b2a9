#include "Platform/Proxies.h"

#include "Base/Trace.h"
#include "Portico/Clock.h"

#include <chrono>
#include <condition_variable>
#include <gio/gio.h>
#include <mutex>
#include <thread>

namespace Platform {
namespace {

constexpr std::chrono::seconds kLongestLookup{10};

/// Cancels what runs with `cancellable` when this object still lives after `limit`.
class TimeLimit {
public:
    TimeLimit(GCancellable* cancellable, Duration limit)
        : m_thread([this, cancellable, limit] {
              std::unique_lock lock(m_mutex);
              if (waitFor(m_changed, lock, limit, [this] { return m_hasEnded; })) return;
              LOG_ERROR("The script that names the proxies has not come in time");
              g_cancellable_cancel(cancellable);
          }) {}
    ~TimeLimit() {
        {
            const std::lock_guard lock(m_mutex);
            m_hasEnded = true;
        }
        m_changed.notify_one();
        m_thread.join();
    }
    TimeLimit(const TimeLimit&) = delete;
    TimeLimit& operator=(const TimeLimit&) = delete;

private:
    std::mutex m_mutex;
    std::condition_variable m_changed;
    bool m_hasEnded = false;
    std::thread m_thread; ///< the last member, since it uses the others
};

} // namespace

std::string httpProxyFor(const std::string& url) {
    // The first call loads modules. A busy disk must not use up the time for the script.
    GProxyResolver* const resolver = g_proxy_resolver_get_default();
    g_autoptr(GCancellable) cancellable = g_cancellable_new();
    g_auto(GStrv) proxies = nullptr;
    {
        const TimeLimit limit(cancellable, kLongestLookup);
        proxies = g_proxy_resolver_lookup(resolver, url.c_str(), cancellable, nullptr);
    }
    if (!proxies || !proxies[0]) return {};
    g_autoptr(GUri) proxy = g_uri_parse(proxies[0], G_URI_FLAGS_NONE, nullptr);
    if (!proxy || !g_uri_get_host(proxy)) return {};
    const std::string kind = g_uri_get_scheme(proxy);
    if (kind != "http" && kind != "https") return {};

    std::string host = g_uri_get_host(proxy);
    if (host.find(':') != std::string::npos) host = "[" + host + "]";
    const int usualPort = kind == "http" ? 80 : 443;
    const int port = g_uri_get_port(proxy);
    return host + ":" + std::to_string(port > 0 ? port : usualPort);
}

} // namespace Platform
