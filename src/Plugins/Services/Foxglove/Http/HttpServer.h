#pragma once

#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ssl/context.hpp>

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

/// A small HTTP/1.1 server for programs on the same computer, plain or over TLS. It answers 403, and calls no
/// handler, when another site led a browser here: by a link, or by a name of its own that leads to this
/// computer. Every answer closes its connection. Clients that keep the server waiting lose theirs after half
/// a minute, or sooner when too many are open.
namespace Http {

struct CaseInsensitiveLess {
    bool operator()(const std::string& left, const std::string& right) const;
};
/// Headers and parameters: their names match whatever their letter case.
using Fields = std::multimap<std::string, std::string, CaseInsensitiveLess>;

struct Request {
    std::string method;
    /// The path without the query, as sent.
    std::string path;
    Fields headers;
    /// From the query and, for a form, from the body. The values are decoded: "+" is a blank, and "%2B" a
    /// plus.
    Fields parameters;
    std::string body = {};

    /// The first value of that name, or an empty text.
    std::string header(const std::string& name) const;
    std::string parameter(const std::string& name) const;
};

struct Response {
    unsigned status = 200;
    std::string reason = "OK";
    std::vector<std::pair<std::string, std::string>> headers;
    std::string body;
};

/// The client's side of one request. A handler that returns without an answer drops the connection.
class Connection {
public:
    void answer(Response response) { m_response = std::make_unique<Response>(std::move(response)); }
    /// The answer given, or null.
    std::unique_ptr<Response> takeAnswer() { return std::move(m_response); }

private:
    std::unique_ptr<Response> m_response;
};

/// Runs on one of the server's threads, several at once; may block without holding up other clients.
/// What it throws drops the connection.
using RequestHandler = std::function<void(const Request&, Connection&)>;

/// Only one thread at a time may configure, start or stop the server, and never a request handler. These
/// operations throw `std::runtime_error`, or a system error derived from it, when they fail.
class Server {
public:
    using Endpoint = boost::asio::ip::tcp::endpoint;

    explicit Server(const Endpoint& endpoint);
    /// Stops the server.
    ~Server();
    Server(const Server&) = delete;
    Server& operator=(const Server&) = delete;

    /// Turns TLS on; the content of a PEM file holds both the certificate and its private key. Throws when it
    /// cannot be used. Call it only while the server is stopped.
    void setSSLKeyFile(const std::string& content);
    /// Serves `path` and everything below it; the longest matching path wins. Call it only while the server
    /// is stopped.
    void addResource(const std::string& path, RequestHandler handler);
    /// For requests that no resource serves.
    void setNotFoundHandler(RequestHandler handler);

    void start();
    bool isListening() const { return m_running != nullptr; }
    /// Returns the port, which is the one that the system chose when the endpoint has port 0. Call it only
    /// while the server listens.
    unsigned short port() const;
    /// Closes the port and all connections, waits for the request handlers that run, and returns.
    void stop();

private:
    class Running;
    friend class Running;

    const RequestHandler* findHandler(const std::string& path) const;

    const Endpoint m_endpoint;
    std::unique_ptr<boost::asio::ssl::context> m_tls; ///< null for plain HTTP
    std::map<std::string, RequestHandler> m_resources;
    RequestHandler m_notFoundHandler;
    std::unique_ptr<Running> m_running;
};

} // namespace Http
