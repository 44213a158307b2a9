#pragma once

#include "Base/UriTools.h"

#include <curl/curl.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <memory>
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
    std::string ask(const std::string& command, const Parameters& parameters = {}) const {
        std::string target = m_base + command;
        for (const auto& [name, value] : parameters)
            target += (&name == &parameters.front().first ? "?" : "&") + name + "=" +
                      Corvex::UriTools::UriEncode(value);
        const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> curl(curl_easy_init(), curl_easy_cleanup);
        std::string answer;
        curl_easy_setopt(curl.get(), CURLOPT_URL, target.c_str());
        curl_easy_setopt(curl.get(), CURLOPT_TIMEOUT, 20L);
        curl_easy_setopt(curl.get(), CURLOPT_NOSIGNAL, 1L);
        if (!m_certificate.empty()) curl_easy_setopt(curl.get(), CURLOPT_CAINFO, m_certificate.c_str());
        curl_easy_setopt(curl.get(), CURLOPT_WRITEDATA, &answer);
        curl_easy_setopt(curl.get(), CURLOPT_WRITEFUNCTION, &write);
        EXPECT_NE(curl_easy_perform(curl.get()), CURLE_OPERATION_TIMEDOUT) << command;
        return answer;
    }
    /// The text under "Result", as it stands there, or under "Err"; empty when nobody answered.
    std::string result(const std::string& command, const Parameters& parameters = {}) const {
        const std::string answer = ask(command, parameters);
        const size_t begin = answer.find("\":", answer.find(",\"") + 2);
        return begin == answer.npos ? "" : answer.substr(begin + 2, answer.rfind(",\"Type\"") - begin - 2);
    }

private:
    static size_t write(char* data, size_t size, size_t count, void* answer) {
        static_cast<std::string*>(answer)->append(data, size * count);
        return size * count;
    }

    const std::filesystem::path m_certificate;
    const std::string m_base;
};

/// A certificate for the service, at the place where it looks for one.
inline void makeCertificate(const std::filesystem::path& file) {
    std::filesystem::create_directories(file.parent_path());
    const auto tool = std::filesystem::path(__FILE__).parent_path() / "../../../tools/make-certificate";
    if (std::system((tool.string() + " '" + file.string() + "'").c_str()) != 0)
        throw std::runtime_error("no certificate");
}
