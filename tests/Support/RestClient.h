#pragma once

#include <filesystem>
#include <string>
#include <utility>
#include <vector>

/// Test helper: asks the web service as another program would. For any threads.
class RestClient {
public:
    using Parameters = std::vector<std::pair<std::string, std::string>>;

    /// Over HTTPS when there is a certificate, which the server's must match; otherwise over HTTP.
    explicit RestClient(std::filesystem::path certificate = {})
        : m_certificate(std::move(certificate)),
          m_base(m_certificate.empty() ? "http://127.0.0.1:32017/Tessel/"
                                       : "https://127.0.0.1:32018/Tessel/") {}

    /// The answer's body; empty when nobody answered. An answer that takes 20 seconds is a failure.
    std::string ask(const std::string& command, const Parameters& parameters = {}) const;
    /// The text under "Result", as it stands there, or under "Err"; empty when nobody answered.
    std::string result(const std::string& command, const Parameters& parameters = {}) const;

    /// Lines such as "Origin: null" that go with every request. With any, an answer begins with its own head.
    std::vector<std::string> headers;

private:
    static size_t write(char* data, size_t size, size_t count, void* answer);

    const std::filesystem::path m_certificate;
    const std::string m_base;
};

/// A certificate for the service, at the place where it looks for one.
void makeCertificate(const std::filesystem::path& file);
