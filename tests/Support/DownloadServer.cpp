#include "tests/Support/DownloadServer.h"

#include <netinet/in.h>
#include <stdexcept>
#include <sys/socket.h>
#include <unistd.h>

DownloadServer::DownloadServer() : m_socket(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    for (const char* name : {"http_proxy", "https_proxy", "all_proxy", "no_proxy", "HTTP_PROXY",
                             "HTTPS_PROXY", "ALL_PROXY", "NO_PROXY"})
        unsetenv(name);
    // No proxy of the desktop, and none of GLib's threads, whose locks the thread sanitizer cannot see.
    setenv("GIO_USE_PROXY_RESOLVER", "dummy", 1);
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    auto* const generic = reinterpret_cast<sockaddr*>(&address);
    socklen_t size = sizeof address;
    if (bind(m_socket, generic, size) != 0 || listen(m_socket, 8) != 0 ||
        getsockname(m_socket, generic, &size) != 0)
        throw std::runtime_error("the download server cannot listen");
    m_port = ntohs(address.sin_port);
    m_thread = std::thread([this] {
        for (int client; (client = accept4(m_socket, nullptr, nullptr, SOCK_CLOEXEC)) >= 0; close(client))
            answer(client);
    });
}

DownloadServer::~DownloadServer() {
    shutdown(m_socket, SHUT_RDWR);
    m_thread.join();
    close(m_socket);
}

void DownloadServer::answer(int client) {
    std::string head;
    char byte = 0;
    while (!head.ends_with("\r\n\r\n") && read(client, &byte, 1) == 1)
        head += byte;
    const size_t start = head.find(' ') + 1;
    std::pair<std::string, bool> found{"HTTP/1.1 404 Not Found\r\nContent-Length: 4\r\n\r\nnone", false};
    {
        const std::lock_guard lock(m_mutex);
        m_requests.push_back(head);
        const auto known = m_answers.find(head.substr(start, head.find(' ', start) - start));
        if (known != m_answers.end()) found = known->second;
    }
    send(client, found.first.data(), found.first.size(), MSG_NOSIGNAL);
    while (found.second && read(client, &byte, 1) == 1) {
    }
}

std::string DownloadServer::serve(const std::string& path, const std::string& body) {
    return serveRaw(path,
                    "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body);
}

std::string DownloadServer::serveRaw(const std::string& path, const std::string& answer, bool thenStall) {
    const std::lock_guard lock(m_mutex);
    m_answers[path] = {answer, thenStall};
    return url(path);
}

std::string DownloadServer::url(const std::string& path) const {
    return "http://127.0.0.1:" + std::to_string(m_port) + path;
}

std::vector<std::string> DownloadServer::requests() const {
    const std::lock_guard lock(m_mutex);
    return m_requests;
}
