#pragma once

#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

/// Test helper: an HTTP server on a free port of 127.0.0.1 that serves one request at a time, and answers 404
/// for what it was not given. It clears the proxy variables, so create it before threads.
class DownloadServer {
public:
    DownloadServer();
    ~DownloadServer();

    /// Both return the address of `path`, which begins with "/".
    std::string serve(const std::string& path, const std::string& body);
    /// Sends exactly these bytes. With `thenStall` the connection stays open until the client closes it.
    std::string serveRaw(const std::string& path, const std::string& answer, bool thenStall = false);

    std::string url(const std::string& path) const;
    /// The heads of the requests so far.
    std::vector<std::string> requests() const;

private:
    void answer(int client);

    const int m_socket;
    int m_port = 0;
    mutable std::mutex m_mutex;
    std::map<std::string, std::pair<std::string, bool>> m_answers;
    std::vector<std::string> m_requests;
    std::thread m_thread;
};

/// The start of an answer whose other bytes never come.
constexpr char kHalfAnAnswer[] = "HTTP/1.1 200 OK\r\nContent-Length: 10\r\n\r\nhalf.";
