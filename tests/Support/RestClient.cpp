#include "tests/Support/RestClient.h"

#include "Base/UriTools.h"

#include <curl/curl.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <memory>
#include <stdexcept>

std::string RestClient::ask(const std::string& command, const Parameters& parameters) const {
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
    std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)> lines(nullptr, curl_slist_free_all);
    for (const std::string& header : headers)
        lines.reset(curl_slist_append(lines.release(), header.c_str()));
    curl_easy_setopt(curl.get(), CURLOPT_HTTPHEADER, lines.get());
    curl_easy_setopt(curl.get(), CURLOPT_HEADER, lines ? 1L : 0L);
    EXPECT_NE(curl_easy_perform(curl.get()), CURLE_OPERATION_TIMEDOUT) << command;
    return answer;
}

std::string RestClient::result(const std::string& command, const Parameters& parameters) const {
    const std::string answer = ask(command, parameters);
    const size_t begin = answer.find("\":", answer.find(",\"") + 2);
    return begin == answer.npos ? "" : answer.substr(begin + 2, answer.rfind(",\"Type\"") - begin - 2);
}

size_t RestClient::write(char* data, size_t size, size_t count, void* answer) {
    static_cast<std::string*>(answer)->append(data, size * count);
    return size * count;
}

void makeCertificate(const std::filesystem::path& file) {
    std::filesystem::create_directories(file.parent_path());
    const auto tool = std::filesystem::path(__FILE__).parent_path() / "../../tools/make-certificate";
    if (std::system((tool.string() + " '" + file.string() + "'").c_str()) != 0)
        throw std::runtime_error("no certificate");
}
