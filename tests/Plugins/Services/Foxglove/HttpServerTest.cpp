// labels: threads
#include "Plugins/Services/Foxglove/Http/HttpServer.h"

#include "Utility/Files/StoredFile.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/RestClient.h"

#include <gtest/gtest.h>

#include <boost/asio/connect.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/read.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/asio/write.hpp>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <future>
#include <poll.h>
#include <stdexcept>
#include <string_view>
#include <thread>

namespace asio = boost::asio;
using Tcp = asio::ip::tcp;
using namespace std::chrono_literals;

namespace {

Tcp::endpoint freeEndpoint() {
    asio::io_context context;
    Tcp::acceptor acceptor(context, {asio::ip::make_address("127.0.0.1"), 0});
    return acceptor.local_endpoint();
}

template <typename Stream>
std::string exchange(Stream& stream, const std::string& request) {
    asio::write(stream, asio::buffer(request));
    std::string answer;
    boost::system::error_code end;
    asio::read(stream, asio::dynamic_buffer(answer), end);
    return answer;
}

std::string ask(const Tcp::endpoint& endpoint, const std::string& request) {
    asio::io_context context;
    Tcp::socket socket(context);
    socket.connect(endpoint);
    return exchange(socket, request);
}

std::string get(const Tcp::endpoint& endpoint, const std::string& target) {
    return ask(endpoint, "GET " + target + " HTTP/1.1\r\nHost: localhost\r\n\r\n");
}

std::string body(const std::string& answer) {
    return answer.substr(answer.find("\r\n\r\n") + 4);
}

class HttpServer : public testing::Test {
protected:
    void serve(const std::string& path, const std::string& name) {
        server.addResource(path, [name](const Http::Request& request, Http::Connection& connection) {
            connection.answer(
                {200,
                 "OK",
                 {{"X-Handler", name}},
                 name + ":" + request.method + ":" + request.parameter("A") + ":" + request.header("x-h")});
        });
    }

    const Tcp::endpoint endpoint = freeEndpoint();
    Http::Server server{endpoint};
};

TEST_F(HttpServer, AsksForABodyThatTheClientHoldsBack) {
    serve("/Tessel", "base");
    server.start();
    asio::io_context context;
    Tcp::socket socket(context);
    socket.connect(endpoint);
    const std::string header = "PUT /Tessel HTTP/1.1\r\nExpect: 100-continue\r\nContent-Length: 3\r\n"
                               "Content-Type: application/x-www-form-urlencoded\r\n\r\n";
    asio::write(socket, asio::buffer(header));
    std::string interim(25, ' ');
    asio::read(socket, asio::buffer(interim));
    EXPECT_EQ(interim, "HTTP/1.1 100 Continue\r\n\r\n");
    EXPECT_EQ(body(::exchange(socket, "a=1")), "base:PUT:1:");
}

TEST_F(HttpServer, FindsTheLongestResourceAndReadsNamesWithoutCase) {
    serve("/Tessel", "base");
    serve("/Tessel/Calls/List", "list");
    server.setNotFoundHandler([](const Http::Request&, Http::Connection& connection) {
        connection.answer({404, "Not Found", {}, "none"});
    });
    server.start();

    // clang-format off
    const std::pair<const char*, const char*> cases[] = {
        {"/Tessel/Calls/List?a=x%20+y%2b%zz",   "list:GET:x  y+%zz:"},
        {"/Tessel/Calls/List/",                 "list:GET::"},
        {"/Tessel/Calls/List/deeper?b&a=1&a=2", "list:GET:1:"},
        {"/Tessel/Calls/Listing",               "base:GET::"},
        {"/tessel/Calls/List",                  "none"},
        {"/",                                   "none"},
    };
    // clang-format on
    for (const auto& [target, expected] : cases)
        EXPECT_EQ(body(get(endpoint, target)), expected) << target;

    EXPECT_EQ(
        body(ask(endpoint, "PUT /Tessel HTTP/1.1\r\nX-H: v\r\nContent-Length: 7\r\n"
                           "Content-Type: application/x-www-form-urlencoded; charset=utf-8\r\n\r\nz=1&a=%2")),
        "base:PUT:%:v");
    EXPECT_NE(get(endpoint, "/Tessel").find("Connection: close"), std::string::npos);
}

TEST_F(HttpServer, SurvivesWhatClientsAndHandlersDo) {
    serve("/ok", "ok");
    server.addResource("/throws",
                       [](const Http::Request&, Http::Connection&) { throw std::runtime_error("no"); });
    server.addResource("/silent", [](const Http::Request&, Http::Connection&) {});
    server.addResource("/empty", [](const Http::Request&, Http::Connection& connection) {
        connection.answer({204, "No Content", {}, "cb()"});
    });
    server.start();

    EXPECT_EQ(get(endpoint, "/throws"), "");
    EXPECT_EQ(get(endpoint, "/silent"), "");
    EXPECT_EQ(get(endpoint, "/nowhere"), "");
    EXPECT_EQ(body(get(endpoint, "/empty")), "cb()");
    EXPECT_EQ(ask(endpoint, "nonsense\r\n\r\n").substr(0, 12), "HTTP/1.1 400");

    // Clients that connect and say nothing keep nobody waiting, nor the stop.
    asio::io_context context;
    std::vector<Tcp::socket> idle;
    for (int i = 0; i < 100; ++i)
        idle.emplace_back(context).connect(endpoint);
    EXPECT_EQ(body(get(endpoint, "/ok")), "ok:GET::");
    const auto begin = std::chrono::steady_clock::now();
    server.stop();
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 10s) << "an idle client is given up after 30";
    EXPECT_THROW(get(endpoint, "/ok"), boost::system::system_error);
}

TEST_F(HttpServer, TheOldestIdleConnectionsMakeRoom) {
    std::promise<void> entered, leave;
    server.addResource("/slow", [&](const Http::Request&, Http::Connection& connection) {
        entered.set_value();
        leave.get_future().wait();
        connection.answer({200, "OK", {}, "slow"});
    });
    serve("/ok", "ok");
    server.start();
    auto oldest = std::async(std::launch::async, [&] { return get(endpoint, "/slow"); });
    entered.get_future().wait();

    asio::io_context context;
    std::vector<Tcp::socket> idle;
    for (int i = 0; i < 300; ++i) {
        idle.emplace_back(context).connect(endpoint);
        asio::write(idle.back(), asio::buffer(std::string_view("GET /ok HTTP/1.1\r\n")));
    }
    EXPECT_EQ(body(get(endpoint, "/ok")), "ok:GET::");
    pollfd first{idle.front().native_handle(), POLLRDHUP, 0};
    EXPECT_EQ(::poll(&first, 1, 10'000), 1) << "it is closed";
    EXPECT_EQ(body(exchange(idle.back(), "\r\n")), "ok:GET::");
    leave.set_value();
    EXPECT_EQ(body(oldest.get()), "slow") << "it had sent its request";
}

TEST_F(HttpServer, HandlersThatWaitHoldUpNobody) {
    constexpr int kWaiting = 40;
    std::atomic<int> entered = 0;
    std::promise<void> release;
    server.addResource("/waits",
                       [&, released = release.get_future().share()](const Http::Request&, Http::Connection&) {
                           ++entered;
                           released.wait();
                       });
    server.start();
    std::vector<std::jthread> clients;
    for (int i = 0; i < kWaiting; ++i)
        clients.emplace_back([&] { get(endpoint, "/waits"); });
    EXPECT_TRUE(eventually([&] { return entered == kWaiting; }));
    release.set_value();
}

TEST_F(HttpServer, StopWaitsForRunningHandlersAndStartOpensThePortAgain) {
    std::promise<void> entered;
    std::atomic<bool> left = false;
    server.addResource("/slow", [&](const Http::Request&, Http::Connection&) {
        entered.set_value();
        std::this_thread::sleep_for(100ms);
        left = true;
    });
    server.start();
    auto client = std::async(std::launch::async, [&] { return get(endpoint, "/slow"); });
    entered.get_future().wait();
    server.stop();
    EXPECT_TRUE(left);
    client.get();

    serve("/ok", "again");
    server.start();
    EXPECT_EQ(body(get(endpoint, "/ok")), "again:GET::");

    Http::Server second(endpoint);
    EXPECT_THROW(second.start(), std::runtime_error);
}

TEST_F(HttpServer, ServesOverTls) {
    const std::string pem = testing::TempDir() + "HttpServerTest.pem";
    std::filesystem::remove(pem); // of an earlier run
    makeCertificate(pem);
    server.setSSLKeyFile(Corvex::readStoredFile(pem).value());
    serve("/ok", "tls");
    server.start();

    asio::io_context context;
    asio::ssl::context tls(asio::ssl::context::tls_client);
    asio::ssl::stream<Tcp::socket> stream(context, tls);
    stream.next_layer().connect(endpoint);
    stream.handshake(asio::ssl::stream_base::client);
    EXPECT_EQ(body(exchange(stream, "GET /ok HTTP/1.1\r\n\r\n")), "tls:GET::");

    const std::unique_ptr<X509, decltype(&X509_free)> certificate(
        SSL_get1_peer_certificate(stream.native_handle()), X509_free);
    EXPECT_EQ(X509_check_ca(certificate.get()), 0) << "who trusts it would trust it for every other site";
}

} // namespace
