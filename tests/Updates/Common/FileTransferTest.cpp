#include "Updates/Common/FileTransferUtils.h"

#include "Utility/Files/ArchiveUtils.h"
#include "Utility/Network/MacShareMounter.h"
#include "tests/Support/Daemon.h"
#include "tests/Support/DownloadServer.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/Namespaces.h"
#include "tests/Support/TemporaryHome.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <string>
#include <thread>
#include <vector>

namespace {

namespace fs = std::filesystem;
using namespace Corvex::FileTransferUtils;
using Status = Corvex::FileTransferStatus;

std::string redirectTo(const std::string& url) {
    return "HTTP/1.1 302 Found\r\nLocation: " + url + "\r\nContent-Length: 5\r\n\r\nmoved";
}

class FileTransferTest : public testing::Test {
protected:
    FileTransferTest() { fs::create_directory(folder); }

    Status fetch(const std::string& source) {
        fs::remove(target);
        return Download::DownloadFile(source, target, httpCode, curlCode);
    }
    /// The downloaded text; "nothing" when the folder is empty.
    std::string result() const {
        return fs::is_empty(folder) ? "nothing" : Corvex::ArchiveUtils::getFileContents(target);
    }

    const bool isApart = enterOwnNamespace(CLONE_NEWNET | CLONE_NEWNS) && startLoopback();
    const TemporaryHome home;
    const fs::path folder = home.path() / "downloads";
    const std::string target = folder / "file";
    DownloadServer server;
    long httpCode = -1, curlCode = -1;
};

TEST_F(FileTransferTest, OnlyAWholeAnswerLeavesAFile) {
    const std::string local = home.path() / "local";
    std::ofstream(local) << "local";
    // clang-format off
    const struct {
        std::string source;
        Status status;
        long httpCode;
        const char* content;
    } cases[] = {
        {local,                                                           Status::Done,         0,   "local"},
        {local + "2",                                                     Status::FileNotFound, 0,   "nothing"},
        {"file://" + local,                                               Status::FileNotFound, 0,   "nothing"},
        {server.serve("/whole", "whole"),                                 Status::Done,         200, "whole"},
        {server.serveRaw("/moved", redirectTo("/whole")),                 Status::Done,         200, "whole"},
        {server.serveRaw("/loop", redirectTo("/loop")),                   Status::Failed,       302, "nothing"},
        {server.serveRaw("/out", redirectTo("file://" + local)),          Status::Failed,       0,   "nothing"},
        {server.serveRaw("/cut", kHalfAnAnswer),                          Status::Failed,       200, "nothing"},
        {server.serveRaw("/part", "HTTP/1.1 206 Partial\r\n\r\nsome"),    Status::Failed,       206, "nothing"},
        {server.serveRaw("/secret", "HTTP/1.1 403 Forbidden\r\n\r\nno"),  Status::Unreachable,  403, "nothing"},
        {server.url("/absent"),                                           Status::Unreachable,  404, "nothing"},
        {"http://127.0.0.1:1/",                                           Status::Unreachable,  0,   "nothing"},
    };
    // clang-format on
    for (const auto& test : cases) {
        SCOPED_TRACE(test.source);
        EXPECT_EQ(fetch(test.source), test.status);
        EXPECT_EQ(httpCode, test.httpCode);
        EXPECT_EQ(result(), test.content);
    }
}

TEST_F(FileTransferTest, ReportsProgressKeepsAnUnchangedFileAndGivesUp) {
    std::vector<int> percents;
    const auto note = [&](double percent) { return percents.emplace_back(percent); };
    const std::string body(1 << 20, 'x');
    EXPECT_EQ(Download::DownloadFile(server.serve("/big", body), target, note, "", httpCode, curlCode),
              Status::Done);
    ASSERT_FALSE(percents.empty());
    EXPECT_EQ(std::ranges::adjacent_find(percents, std::greater_equal()), percents.end());
    EXPECT_EQ(percents.back(), 100);

    const std::string same = server.serveRaw("/same", "HTTP/1.1 304 Not Modified\r\n\r\n");
    EXPECT_EQ(Download::DownloadFile(same, target, {}, "\"v1\"", httpCode, curlCode),
              Status::AlreadyDownloaded);
    EXPECT_THAT(server.requests().back(), testing::HasSubstr("If-None-Match: \"v1\""));
    EXPECT_TRUE(result() == body);

    fs::remove(target);
    const auto giveUp = [&, asked = 0]() mutable { return percents.back() == 50 && ++asked > 3; };
    EXPECT_EQ(Download::DownloadFile(server.serveRaw("/slow", kHalfAnAnswer, true), target, note, "",
                                     httpCode, curlCode, giveUp),
              Status::Failed);
    EXPECT_EQ(curlCode, 42) << "aborted by the callback, not by the time limit";
    EXPECT_EQ(result(), "nothing");
}

TEST_F(FileTransferTest, AnEndlessAnswerEndsAtTheOfferedSizeOrBeforeTheDiskIsFull) {
    constexpr uintmax_t kRoom = 4 << 20;
    if (!isApart) GTEST_SKIP() << "no namespace";
    ASSERT_EQ(mount("tmpfs", folder.c_str(), "tmpfs", 0, ("size=" + std::to_string(kRoom)).c_str()), 0);
    const std::string start = "HTTP/1.1 200 OK\r\n", body(2 * kRoom, 'x');
    const std::string endless = server.serveRaw("/endless", start + "\r\n" + body, true);
    const std::string tooLarge = server.serveRaw("/large", start + "Content-Length: 9999999\r\n\r\n", true);
    uintmax_t leastRoom = kRoom;
    const auto watch = [&] {
        leastRoom = std::min(leastRoom, fs::space(folder).available);
        return false;
    };
    for (const auto& [url, size] : {std::pair(endless, 1000), {endless, 0}, {tooLarge, 0}}) {
        EXPECT_EQ(Download::DownloadFile(url, target, httpCode, curlCode, watch, size),
                  size == 0 ? Status::NotStored : Status::Failed)
            << url;
        EXPECT_EQ(result(), "nothing");
        EXPECT_GT(leastRoom, size == 0 ? 0 : kRoom / 2);
    }
    EXPECT_EQ(Download::DownloadFile(server.serve("/exact", "12345"), target, httpCode, curlCode, {}, 5),
              Status::Done);
}

TEST_F(FileTransferTest, AShareIsMountedForTheCopyOnly) {
    struct Shares : Platform::NetworkShares {
        int mount(const std::string& url, std::string& local, const std::function<bool()>& giveUp) override {
            while (url == "smb://silent/updates" && !giveUp())
                std::this_thread::yield();
            local = root;
            mounts += url == "smb://server/updates";
            return url == "smb://server/updates" ? 0 : EHOSTUNREACH;
        }
        std::string mountedFolder(const std::string&) override { return {}; }
        int unmount(const std::string&) override { return --mounts; }
        std::string root;
        int mounts = 0;
    } shares;
    shares.root = home.path();
    std::ofstream(home.path() / "a b.zip") << "shared";
    MacShareMounter mounter(shares);

    EXPECT_EQ(Download::CopyFromShare(mounter, "smb://other/updates/a b.zip", target), Status::Unreachable);
    const auto giveUp = [asked = 0]() mutable { return ++asked > 3; };
    EXPECT_EQ(Download::CopyFromShare(mounter, "smb://silent/updates/a b.zip", target, {}, giveUp),
              Status::Unreachable);
    EXPECT_EQ(Download::CopyFromShare(mounter, "smb://server/updates/c.zip", target), Status::FileNotFound);
    EXPECT_EQ(result(), "nothing");
    EXPECT_EQ(Download::CopyFromShare(mounter, R"(\\server\updates\a b.zip)", target), Status::Done);
    EXPECT_EQ(result(), "shared");
    EXPECT_EQ(shares.mounts, 0);
}

TEST_F(FileTransferTest, GoesThroughTheSystemsProxy) {
    if (!isApart) GTEST_SKIP() << "no namespace";
    setenv("GIO_USE_PROXY_RESOLVER", "libproxy", 1);
    unsetenv("XDG_CURRENT_DESKTOP");
    setenv("http_proxy", "http://127.0.0.1:8888", 1);
    setenv("https_proxy", "socks5://127.0.0.1:1080", 1);
    EXPECT_THAT(getProxyForURL("ws://example.test/"), testing::ElementsAre("127.0.0.1:8888"));
    EXPECT_THAT(getProxyForURL("wss://example.test/"), testing::ElementsAre(""));

    const std::string url = server.serve("/file", "by proxy");
    EXPECT_EQ(fetch(url), Status::Unreachable) << "the proxy does not run yet";
    const std::string configuration = home.path() / "proxy.conf";
    std::ofstream(configuration) << "Port 8888\nListen 127.0.0.1\nTimeout 60\nLogLevel Critical\n";
    const Daemon proxy("tinyproxy", {"-d", "-c", configuration});
    ASSERT_TRUE(eventually([&] { return fetch(url) == Status::Done; }));
    EXPECT_EQ(result(), "by proxy");
    EXPECT_THAT(server.requests().back(), testing::HasSubstr("tinyproxy"));
}

TEST_F(FileTransferTest, TlsNeedsATrustedCertificateAndIsNeverLeft) {
    if (!isApart) GTEST_SKIP() << "no namespace";
    fs::current_path(home.path());
    ASSERT_EQ(
        std::system("openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=test "
                    "-addext subjectAltName=IP:127.0.0.1 -keyout key.pem -out cert.pem 2>/dev/null"),
        0);
    std::ofstream("file") << "HTTP/1.0 200 OK\r\nContent-Length: 6\r\n\r\nsecure";
    std::ofstream("down") << redirectTo(server.serve("/plain", "plain"));
    const Daemon tls("openssl", {"s_server", "-quiet", "-HTTP", "-accept", "8443", "-cert", "cert.pem",
                                 "-key", "key.pem"});
    const std::string site = "https://127.0.0.1:8443";

    ASSERT_TRUE(eventually([&] { return fetch(site + "/file") != Status::Unreachable; }));
    EXPECT_EQ(curlCode, 60) << "the peer's certificate is refused";
    EXPECT_EQ(result(), "nothing");

    ASSERT_EQ(mount("cert.pem", "/etc/ssl/certs/ca-certificates.crt", nullptr, MS_BIND, nullptr), 0);
    EXPECT_EQ(fetch(server.serveRaw("/up", redirectTo(site + "/file"))), Status::Done);
    EXPECT_EQ(result(), "secure");
    EXPECT_EQ(fetch(server.serveRaw("/up", redirectTo(site + "/down"))), Status::Failed);
    EXPECT_EQ(server.requests().size(), 2u) << "\"/plain\" is not asked for";
}

} // namespace
