#include "Platform/Proxies.h"

#include <gio/gio.h>

namespace Platform {

std::string httpProxyFor(const std::string& url) {
    g_auto(GStrv) proxies =
        g_proxy_resolver_lookup(g_proxy_resolver_get_default(), url.c_str(), nullptr, nullptr);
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
