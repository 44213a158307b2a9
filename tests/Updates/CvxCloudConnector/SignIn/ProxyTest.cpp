// Apart from the tests about threads, since the thread sanitizer cannot see the locks of GLib's proxy
// resolver.
#include "Updates/CvxCloudConnector/ValidationRows.h"
#include "tests/Support/Daemon.h"
#include "tests/Updates/CvxCloudConnector/SignIn/SignInTest.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cstdlib>
#include <string>

namespace {

using ProxyTest = SignInTest;

TEST_F(ProxyTest, ALongPutArrivesWholeThroughAProxyAndTls) {
    setenv("GIO_USE_PROXY_RESOLVER", "libproxy", 1);
    const std::string certificate = folder / "cloud.pem", proxyFile = folder / "proxy.conf";
    ASSERT_EQ(
        std::system(((repository / "tools/make-certificate").string() + " '" + certificate + "'").c_str()),
        0);
    StandInCloud secure({.certificateFile = certificate});
    std::string body(100'000, 0);
    std::ranges::generate(body, [next = 0]() mutable { return static_cast<char>(next++ % 251); });
    const auto put = [&](StandInCloud& server) {
        server.setFault("", {.status = 200});
        return CurlHTTPAdapter()
            .SendRequest({server.url() + "/hostProfiles/me", body, {}, PUT}, true)
            .curlCode;
    };
    EXPECT_EQ(put(*cloud), 0);
    EXPECT_EQ(put(secure), 60) << "the certificate is not trusted";

    setenv("http_proxy", "http://127.0.0.1:8888", 1);
    setenv("https_proxy", "http://127.0.0.1:8888", 1);
    ASSERT_EQ(mount(certificate.c_str(), "/etc/ssl/certs/ca-certificates.crt", nullptr, MS_BIND, nullptr), 0);
    EXPECT_EQ(put(secure), 7) << "the proxy does not run yet";
    files.write(proxyFile, "Port 8888\nListen 127.0.0.1\nTimeout 60\nLogLevel Critical\n");
    const Daemon proxy("tinyproxy", {"-d", "-c", proxyFile});
    ASSERT_TRUE(eventually([&] { return put(*cloud) == 0; }));
    EXPECT_EQ(put(secure), 0);
    EXPECT_EQ(ValidationRows::proxies(secure.url()).at(0).result, L"127.0.0.1:8888");

    ASSERT_EQ(cloud->requests().size(), 2u);
    ASSERT_EQ(secure.requests().size(), 1u);
    EXPECT_THAT(cloud->requests()[1].headers["Via"], testing::HasSubstr("tinyproxy"));
    for (const auto& request : {cloud->requests()[0], cloud->requests()[1], secure.requests()[0]})
        EXPECT_TRUE(request.body == body);
}

TEST_F(ProxyTest, AScriptWhoseServerIsSilentNamesNoProxy) {
    const Platform::FasterClock fast(10);
    setenv("GIO_USE_PROXY_RESOLVER", "libproxy", 1);
    setenv("http_proxy", ("pac+" + cloud->url() + "/proxy.pac").c_str(), 1);
    cloud->setFault("/proxy.pac", {.delay = StandInCloud::kNever});
    EXPECT_EQ(CurlHTTPAdapter().SendRequest({cloud->url() + "/policy/client"}, true).httpCode, 401);
    EXPECT_TRUE(eventually([&] { return !cloud->requests("/proxy.pac").empty(); }));
    cloud->clearFaults();
}

} // namespace
