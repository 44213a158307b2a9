#include "Plugins/Services/Foxglove/Http/HttpServer.h"

#include "Base/Guarded.h"
#include "Base/Trace.h"
#include "Base/UriTools.h"

#include <boost/asio/io_context.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/write.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/http.hpp>
#include <boost/beast/ssl.hpp>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <fcntl.h>
#include <list>
#include <mutex>
#include <optional>
#include <stdexcept>
#include <string_view>
#include <thread>

namespace Http {
namespace {

namespace beast = boost::beast;
namespace asio = boost::asio;
using Tcp = asio::ip::tcp;
using Socket = asio::basic_stream_socket<Tcp, asio::io_context::executor_type>;
using TlsStream = beast::ssl_stream<Socket>;

/// Handlers may wait for a device for seconds; when they hold all threads, the server makes one more.
constexpr int kRequestThreads = 16;
constexpr size_t kMostRequestThreads = 128;
constexpr auto kClientTimeout = std::chrono::seconds(30);
constexpr auto kTimeoutCheck = std::chrono::seconds(5);
/// Two servers stay well below the usual limit of 1,024 descriptors, which devices and files need too.
constexpr size_t kMostWaiting = 200;
/// Calls and contacts travel as JSON texts in the query.
constexpr uint32_t kLongestHeader = 64 * 1024;
constexpr uint64_t kLongestBody = 1024 * 1024;
constexpr std::string_view kContinue = "HTTP/1.1 100 Continue\r\n\r\n";

void addParameters(std::string_view text, Fields& parameters) {
    while (!text.empty()) {
        const std::string_view field = text.substr(0, text.find('&'));
        text.remove_prefix(std::min(text.size(), field.size() + 1));
        if (field.empty()) continue;
        const size_t equals = field.find('=');
        std::string value(equals == field.npos ? "" : field.substr(equals + 1));
        std::ranges::replace(value, '+', ' ');
        parameters.emplace(field.substr(0, equals), Corvex::UriTools::UriDecode(value));
    }
}

Request toRequest(const beast::http::request<beast::http::string_body>& message) {
    Request request;
    request.method = std::string(message.method_string());
    for (const auto& field : message)
        request.headers.emplace(field.name_string(), field.value());

    request.body = message.body();

    const std::string target(message.target());
    const size_t query = target.find('?');
    request.path = target.substr(0, query);
    if (query != target.npos) addParameters(std::string_view(target).substr(query + 1), request.parameters);
    if (beast::iequals(request.header("Content-Type").substr(0, 33), "application/x-www-form-urlencoded"))
        addParameters(message.body(), request.parameters);
    return request;
}

const std::string& firstValue(const Fields& fields, const std::string& name) {
    static const std::string none;
    const auto found = fields.lower_bound(name);
    return found != fields.end() && !CaseInsensitiveLess()(name, found->first) ? found->second : none;
}

/// Whether a page of another site navigated here. Browsers let any page navigate to a loopback address, even
/// where they block its `fetch`.
bool isLinkOfAnotherSite(const Request& request) {
    return request.header("Sec-Fetch-Mode") == "navigate" && request.header("Sec-Fetch-Site") == "cross-site";
}

/// Whether the client reached this computer by a name that is not its own. A page of such a name passes for a
/// page of ours: the browser lets it read every answer, and sends no Sec-Fetch headers.
bool hasForeignHost(const Request& request) {
    std::string host = request.header("Host");
    const bool isBracketed = host.starts_with('[');
    host = isBracketed ? host.substr(1, host.find(']') - 1) : host.substr(0, host.find(':'));
    if (host.empty() || beast::iequals(host, "localhost")) return false;
    beast::error_code noAddress;
    const auto address = asio::ip::make_address(host, noAddress);
    return noAddress || !address.is_loopback();
}

/// The connections that wait for their clients, oldest first. These are all but those whose handler is
/// running. Dropping one shuts its socket down, which ends its pending operation. May be used from any
/// thread.
class WaitingConnections {
    using Clock = std::chrono::steady_clock;

public:
    /// One connection's entry in the list. It must be destroyed before the socket is closed.
    class Place {
    public:
        Place(WaitingConnections& all, int socket) : m_all(all), m_socket(socket) { enter(); }
        ~Place() { leave(); }
        Place(const Place&) = delete;
        Place& operator=(const Place&) = delete;

        void enter() {
            const std::lock_guard lock(m_all.m_mutex);
            m_since = Clock::now();
            m_position = m_all.m_places.insert(m_all.m_places.end(), this);
            if (m_all.m_places.size() > kMostWaiting) m_all.dropOldest();
        }
        /// Returns false when the connection has been dropped.
        bool leave() {
            const std::lock_guard lock(m_all.m_mutex);
            if (!m_position) return false;
            m_all.m_places.erase(*m_position);
            m_position.reset();
            return true;
        }

    private:
        friend class WaitingConnections;

        WaitingConnections& m_all;
        const int m_socket;
        Clock::time_point m_since;
        std::optional<std::list<Place*>::iterator> m_position;
    };

    void dropOverdue() {
        const std::lock_guard lock(m_mutex);
        while (!m_places.empty() && Clock::now() - m_places.front()->m_since >= kClientTimeout)
            dropOldest();
    }

private:
    void dropOldest() {
        ::shutdown(m_places.front()->m_socket, SHUT_RDWR);
        m_places.front()->m_position.reset();
        m_places.pop_front();
    }

    std::mutex m_mutex;
    std::list<Place*> m_places;
};

/// Serves one connection: the handshake, one request and one answer. Its pending asynchronous operation keeps
/// it alive. There is only one such operation at a time, so it needs no strand.
///
/// Each asynchronous operation wakes further threads, which takes longer than a whole small answer. So a
/// plain connection first reads and writes what it can without waiting.
template <typename Stream>
class Exchange : public std::enable_shared_from_this<Exchange<Stream>> {
public:
    using Handle = std::function<void(const Request&, Connection&)>;

    template <typename... Tls>
    Exchange(Socket socket, WaitingConnections& waiting, const Handle& handle, Tls&... tls)
        : m_stream(std::move(socket), tls...),
          m_place(waiting, beast::get_lowest_layer(m_stream).native_handle()), m_handle(handle) {
        m_parser.header_limit(kLongestHeader);
        m_parser.body_limit(kLongestBody);
    }

    void run() {
        if constexpr (!kIsPlain) {
            m_stream.async_handshake(asio::ssl::stream_base::server,
                                     [self = this->shared_from_this()](beast::error_code error) {
                                         if (!error) self->read();
                                     });
        } else {
            m_stream.non_blocking(true);
            read();
        }
    }

private:
    static constexpr bool kIsPlain = std::is_same_v<Stream, Socket>;

    void read() {
        if constexpr (kIsPlain) {
            beast::error_code error;
            beast::http::read_header(m_stream, m_buffer, m_parser, error);
            if (error != asio::error::would_block) return onHeader(error);
        }
        beast::http::async_read_header(
            m_stream, m_buffer, m_parser,
            [self = this->shared_from_this()](beast::error_code error, size_t) { self->onHeader(error); });
    }

    void onHeader(beast::error_code error) {
        if (error || m_parser.is_done()) return respond(error);
        if (!beast::iequals(m_parser.get()[beast::http::field::expect], "100-continue")) return readBody();
        // The client holds its body back until it gets this, libcurl for a whole second.
        asio::async_write(m_stream, asio::buffer(kContinue),
                          [self = this->shared_from_this()](beast::error_code failure, size_t) {
                              if (!failure) self->readBody();
                          });
    }

    void readBody() {
        beast::http::async_read(
            m_stream, m_buffer, m_parser,
            [self = this->shared_from_this()](beast::error_code error, size_t) { self->respond(error); });
    }

    void respond(beast::error_code error) {
        if (!m_place.leave()) return;
        Connection connection;
        const bool malformed = error && error.category() == beast::http::make_error_code({}).category() &&
                               error != beast::http::error::end_of_stream;
        if (malformed) {
            connection.answer(
                {400, "Bad Request", {{"Content-Type", "text/html; charset=utf-8"}}, "Bad request."});
        } else if (error) {
            return;
        } else {
            m_handle(toRequest(m_parser.get()), connection);
        }
        if (const auto response = connection.takeAnswer()) write(*response);
    }

    void write(Response& response) {
        m_answer.result(response.status);
        m_answer.reason(response.reason);
        for (const auto& [name, value] : response.headers)
            m_answer.insert(name, value);
        m_answer.keep_alive(false);
        // Set by hand: prepare_payload() refuses a 204 with a body, which script callbacks get.
        m_answer.content_length(response.body.size());
        if (m_parser.get().method() != beast::http::verb::head) m_answer.body() = std::move(response.body);

        if constexpr (kIsPlain) {
            beast::error_code error;
            beast::http::write(m_stream, m_serializer, error);
            if (!error) return close();
            if (error != asio::error::would_block) return;
        }
        m_place.enter(); // The client gets a fresh time-out, however long the handler took.
        beast::http::async_write(m_stream, m_serializer,
                                 [self = this->shared_from_this()](beast::error_code error, size_t) {
                                     if (!error) self->close();
                                 });
    }

    void close() {
        if constexpr (!kIsPlain) {
            m_stream.async_shutdown([self = this->shared_from_this()](beast::error_code) {});
        } else {
            beast::error_code ignored;
            m_stream.shutdown(Tcp::socket::shutdown_send, ignored);
        }
    }

    Stream m_stream;
    WaitingConnections::Place m_place;
    const Handle& m_handle;
    beast::flat_buffer m_buffer;
    beast::http::request_parser<beast::http::string_body> m_parser;
    beast::http::response<beast::http::string_body> m_answer;
    beast::http::response_serializer<beast::http::string_body> m_serializer{m_answer};
};

} // namespace

bool CaseInsensitiveLess::operator()(const std::string& left, const std::string& right) const {
    return beast::iless()(left, right);
}

std::string Request::header(const std::string& name) const {
    return firstValue(headers, name);
}
std::string Request::parameter(const std::string& name) const {
    return firstValue(parameters, name);
}

/// The port, the connections and the threads between one start and the next stop.
class Server::Running {
public:
    explicit Running(const Server& server)
        : m_server(server), m_acceptor(m_context),
          m_handle([this](const Request& request, Connection& connection) { handle(request, connection); }) {
        m_acceptor.open(server.m_endpoint.protocol());
        ::fcntl(m_acceptor.native_handle(), F_SETFD, FD_CLOEXEC); // libraries start programs, too
        m_acceptor.set_option(Tcp::acceptor::reuse_address(true));
        m_acceptor.bind(server.m_endpoint);
        m_acceptor.listen();
        accept();
        checkTimeouts();
        const std::lock_guard lock(m_threadsMutex);
        for (int i = 0; i < kRequestThreads; ++i)
            m_threads.emplace_back([this] { run(); });
    }

    ~Running() {
        {
            const std::lock_guard lock(m_threadsMutex);
            m_context.stop(); // No thread is added from here on.
        }
        for (std::thread& thread : m_threads)
            thread.join();
    }

    unsigned short port() const { return m_acceptor.local_endpoint().port(); }

private:
    void run() {
        while (!m_context.stopped())
            guarded("a request failed: ", [this] { m_context.run(); });
    }

    void accept() {
        m_acceptor.async_accept(m_context.get_executor(), [this](beast::error_code error, Socket socket) {
            if (error == asio::error::operation_aborted) return;
            if (error) {
                // Out of descriptors, most likely: give the open connections a moment to end.
                LOG_WARN("a connection was not accepted: %s", error.message().c_str());
                std::this_thread::sleep_for(std::chrono::milliseconds(50));
            }
            accept();
            if (error) return;
            if (m_server.m_tls)
                std::make_shared<Exchange<TlsStream>>(std::move(socket), m_waiting, m_handle, *m_server.m_tls)
                    ->run();
            else
                std::make_shared<Exchange<Socket>>(std::move(socket), m_waiting, m_handle)->run();
        });
    }

    void checkTimeouts() {
        m_waiting.dropOverdue();
        m_timer.expires_after(kTimeoutCheck);
        m_timer.async_wait([this](beast::error_code error) {
            if (!error) checkTimeouts();
        });
    }

    /// Counts a running handler while it lives, and sees to it that a thread is left for other clients.
    class Busy {
    public:
        explicit Busy(Running& running) : m_running(running) {
            const std::lock_guard lock(running.m_threadsMutex);
            const size_t count = running.m_threads.size();
            if (running.m_busy + 1 >= count && count < kMostRequestThreads && !running.m_context.stopped())
                running.m_threads.emplace_back([&running] { running.run(); });
            ++running.m_busy;
        }
        ~Busy() { --m_running.m_busy; }

    private:
        Running& m_running;
    };

    void handle(const Request& request, Connection& connection) {
        const Busy busy(*this);
        if (isLinkOfAnotherSite(request) || (m_checksHost && hasForeignHost(request))) {
            LOG_WARN("%s was refused: another site led the browser here", request.path.c_str());
            return connection.answer(
                {403, "Forbidden", {{"Content-Type", "text/html; charset=utf-8"}}, "Forbidden."});
        }
        if (const RequestHandler* handler = m_server.findHandler(request.path))
            (*handler)(request, connection);
    }

    const Server& m_server;
    /// A certificate vouches for the name, and a server that others may reach has names that it cannot know.
    const bool m_checksHost = !m_server.m_tls && m_server.m_endpoint.address().is_loopback();
    WaitingConnections m_waiting; ///< outlives the connections, which end with the context
    asio::io_context m_context;
    asio::steady_timer m_timer{m_context};
    Tcp::acceptor m_acceptor;
    const RequestHandler m_handle;
    std::atomic<size_t> m_busy = 0;
    std::mutex m_threadsMutex;
    std::vector<std::thread> m_threads;
};

Server::Server(const Endpoint& endpoint) : m_endpoint(endpoint) {}

Server::~Server() {
    stop();
}

void Server::setSSLKeyFile(const std::string& content) {
    using Context = asio::ssl::context;
    auto tls = std::make_unique<Context>(Context::tls_server);
    tls->set_options(Context::default_workarounds | Context::no_tlsv1 | Context::no_tlsv1_1);
    tls->use_certificate_chain(asio::buffer(content));
    tls->use_private_key(asio::buffer(content), Context::pem);
    if (!SSL_CTX_check_private_key(tls->native_handle()))
        throw std::runtime_error("the private key does not fit the certificate");
    m_tls = std::move(tls);
}

void Server::addResource(const std::string& path, RequestHandler handler) {
    if (isListening()) throw std::runtime_error("the server is running");
    m_resources[path] = std::move(handler);
}

void Server::setNotFoundHandler(RequestHandler handler) {
    m_notFoundHandler = std::move(handler);
}

void Server::start() {
    stop();
    m_running = std::make_unique<Running>(*this);
}

unsigned short Server::port() const {
    return m_running->port();
}

void Server::stop() {
    m_running.reset();
}

const RequestHandler* Server::findHandler(const std::string& path) const {
    // Cuts the last component off until a resource has what is left.
    for (size_t end = path.size(); end != 0 && end != path.npos; end = path.rfind('/', end - 1)) {
        if (const auto found = m_resources.find(path.substr(0, end)); found != m_resources.end())
            return &found->second;
    }
    return m_notFoundHandler ? &m_notFoundHandler : nullptr;
}

} // namespace Http
