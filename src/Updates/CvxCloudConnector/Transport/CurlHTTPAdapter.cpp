#include "Updates/CvxCloudConnector/Transport/CurlHTTPAdapter.h"

#include "Base/JsonSerializer.h"
#include "Base/Trace.h"
#include "Base/UriTools.h"
#include "Updates/Common/CurlConnection.h"
#include "Updates/Common/FileTransferUtils.h"
#include "Updates/CvxCloudConnector/Transport/Secrets.h"
#include "Utility/Network/NetworkAccess.h"

#include <boost/algorithm/string/replace.hpp>
#include <boost/uuid/random_generator.hpp>
#include <boost/uuid/uuid_io.hpp>
#include <json/reader.h>

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

namespace Cloud {
namespace {

constexpr size_t kTraceRowLength = 64;
constexpr size_t kLargestAnswer = 4 << 20;
constexpr long kSecondsWithoutWait = 1;
constexpr int64_t kSuccessCodes[] = {200, 201, kHttpNoContent};

// clang-format off
constexpr std::pair<curl_infotype, const char*> kTraceLabels[] = {
    {CURLINFO_HEADER_IN,    "<= Recv header"},
    {CURLINFO_HEADER_OUT,   "=> Send header"},
    {CURLINFO_DATA_IN,      "<= Recv data"},
    {CURLINFO_DATA_OUT,     "=> Send data"},
    {CURLINFO_SSL_DATA_IN,  "<= Recv SSL data"},
    {CURLINFO_SSL_DATA_OUT, "=> Send SSL data"},
};
// clang-format on

std::string forLog(const std::string& url) {
    return Corvex::UriTools::HideUserInfo(hideSecrets(url), "***@");
}

bool hasInternet(const std::string& url) {
    bool accessible = true;
    Corvex::isInternetAccessible(accessible);
    if (!accessible)
        LOG_ERROR("Internet is not accessible (while attempting to request for url: " + forLog(url) + ").");
    return accessible;
}

ServerResponse unsent(const ServerRequest& request, CURLcode reason) {
    LOG_ERROR("The request is not sent: %s. Url: %s", curl_easy_strerror(reason),
              forLog(request.url).c_str());
    return {.status = RESPONSE_FAILED, .curlCode = reason, .url = request.url};
}

bool IsResponseSuccessful(int64_t curlCode, int64_t httpCode, bool wait) {
    if (curlCode == CURLE_OPERATION_TIMEDOUT) return !wait;
    return curlCode == CURLE_OK && std::ranges::count(kSuccessCodes, httpCode) != 0;
}

/// Writes a JSON object anew, since the escapes of its sender may disguise a token.
std::string withoutEscapes(const std::string& answer) try {
    Json::Value object;
    const bool isObject = Json::Reader().parse(answer, object) && object.isObject();
    return isObject ? JsonSerializer::toText(object) : answer;
} catch (const Json::Exception&) { // It is nested too deeply.
    return answer;
}

void appendRows(std::string& trace, std::string_view data) {
    while (!data.empty()) {
        const size_t length = std::min(kTraceRowLength, data.substr(0, kTraceRowLength + 2).find("\r\n"));
        for (const unsigned char byte : data.substr(0, length))
            trace += byte >= 0x20 && byte <= 0x7F ? static_cast<char>(byte) : '.';
        trace += '\n';
        data.remove_prefix(std::min(length, data.size()));
        if (data.starts_with("\r\n")) data.remove_prefix(2);
    }
}

/// One request on a handle. The destructor resets the handle, which holds pointers into this object until
/// then.
class Exchange {
public:
    Exchange(CURL* curl, const ServerRequest& request, bool wait)
        : m_curl(curl), m_request(request), m_wait(wait) {
        set(CURLOPT_URL, request.url.c_str());
        set(CURLOPT_WRITEDATA, this);
        set(CURLOPT_WRITEFUNCTION, &GetCurlResponse);
        if (!wait) set(CURLOPT_TIMEOUT, kSecondsWithoutWait);
        set(CURLOPT_ERRORBUFFER, m_error);
        SetRequestData();
        setHeaders();
        set(CURLOPT_DEBUGFUNCTION, &my_trace);
        set(CURLOPT_DEBUGDATA, this);
        set(CURLOPT_VERBOSE, 1L);
        set(CURLOPT_XFERINFOFUNCTION, &onProgress);
        set(CURLOPT_XFERINFODATA, this);
        set(CURLOPT_NOPROGRESS, 0L);
    }
    ~Exchange() {
        curl_easy_reset(m_curl);
        curl_slist_free_all(m_headers);
    }
    Exchange(const Exchange&) = delete;
    Exchange& operator=(const Exchange&) = delete;

    ServerResponse attempt(const std::string& proxy) {
        Corvex::setConnectionOptions(m_curl, proxy);
        m_position = 0;
        m_traceText.clear();
        m_response = {.url = m_request.url};
        m_response.curlCode = curl_easy_perform(m_curl);
        if (m_response.curlCode != CURLE_OK && !hasInternet(m_request.url))
            return {.status = RESPONSE_NO_INTERNET};

        long httpCode = 0;
        curl_easy_getinfo(m_curl, CURLINFO_RESPONSE_CODE, &httpCode);
        m_response.httpCode = httpCode;
        if (!IsResponseSuccessful(m_response.curlCode, httpCode, m_wait)) {
            m_response.status = RESPONSE_FAILED;
            m_response.body = cleanedBody();
        }
        LogRequestResult();
        return std::move(m_response);
    }

    void logRequest() const {
        std::string headers;
        for (const std::string& line : m_request.headers)
            headers += withoutSecrets(line) + ", ";
        LOG_INFO("Sending request to the server. RequestId: " + m_id +
                 ", Size: " + std::to_string(m_request.body.size()) + ", Url: " + forLog(m_request.url) +
                 ", body: " + m_request.body + ", headers: " + headers);
    }

private:
    template <typename Value>
    void set(CURLoption option, Value value) {
        curl_easy_setopt(m_curl, option, value);
    }

    void SetRequestData() {
        const auto length = static_cast<curl_off_t>(m_request.body.size());
        if (m_request.method == POST) {
            set(CURLOPT_POST, 1L);
            set(CURLOPT_POSTFIELDS, m_request.body.data());
            set(CURLOPT_POSTFIELDSIZE_LARGE, length);
        } else if (m_request.method == PUT) {
            set(CURLOPT_READFUNCTION, &ReadCurlCallback);
            set(CURLOPT_INFILESIZE_LARGE, length);
            set(CURLOPT_UPLOAD, 1L);
            set(CURLOPT_READDATA, this);
            // A proxy's challenge makes libcurl send the body again.
            set(CURLOPT_SEEKFUNCTION, &onSeek);
            set(CURLOPT_SEEKDATA, this);
        } else {
            set(CURLOPT_HTTPGET, 1L);
        }
    }

    void setHeaders() {
        const auto add = [this](const char* line) { m_headers = curl_slist_append(m_headers, line); };
        add("Accept: application/json");
        add("Content-Type: application/json");
        add("charsets: utf-8");
        for (const std::string& line : m_request.headers)
            add(line.c_str());
        if (m_request.contentEncoding == CONTENT_GZIP) add("Content-Encoding: gzip");
        set(CURLOPT_HTTPHEADER, m_headers);
    }

    void LogRequestResult() const {
        const auto code = static_cast<CURLcode>(m_response.curlCode);
        const std::string details = "url = " + forLog(m_request.url) +
                                    ", curl code = " + std::to_string(code) + ", " +
                                    curl_easy_strerror(code) + "(" + withoutSecrets(m_error) +
                                    "), http code = " + std::to_string(m_response.httpCode) +
                                    "\nCurl verbose output:\n" + m_traceText;
        std::string body = "Not logging the response body as it contains sensitive information";
        if (m_request.logResponseBody)
            body = cleanedBody();
        else if (m_response.httpCode >= 400)
            body = forLog(cleanedBody()); // A refusal tells its reason, and may quote an address.
        if (m_response.status != RESPONSE_OK) {
            LOG_ERROR("Http request failed: RequestId = " + m_id + details + "Response body: " + body);
            return;
        }
        LOG_INFO("Response from the server (RequestId = " + m_id + ") : " + body + "\n" + details);
    }

    /// Hides the tokens of this request too, wherever the server has quoted them.
    std::string withoutSecrets(std::string text) const {
        for (const std::string& secret : m_secrets)
            boost::replace_all(text, secret, "***");
        return hideSecrets(std::move(text));
    }
    std::string cleanedBody() const { return withoutSecrets(withoutEscapes(m_response.body)); }

    static size_t GetCurlResponse(char* data, size_t size, size_t count, Exchange* self) noexcept try {
        if (self->m_response.body.size() + size * count > kLargestAnswer) return 0;
        self->m_response.body.append(data, size * count);
        return size * count;
    } catch (const std::bad_alloc&) {
        return 0;
    }

    static size_t ReadCurlCallback(char* buffer, size_t size, size_t count, Exchange* self) {
        const size_t copied = self->m_request.body.copy(buffer, size * count, self->m_position);
        self->m_position += copied;
        return copied;
    }

    static int onSeek(Exchange* self, curl_off_t offset, int origin) {
        const auto position = static_cast<size_t>(offset);
        if (origin != SEEK_SET || position > self->m_request.body.size()) return CURL_SEEKFUNC_FAIL;
        self->m_position = position;
        return CURL_SEEKFUNC_OK;
    }

    static int onProgress(Exchange* self, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
        return self->m_request.giveUp && self->m_request.giveUp();
    }

    static int my_trace(CURL*, curl_infotype type, char* data, size_t size, Exchange* self) {
        std::string& trace = self->m_traceText;
        if (type == CURLINFO_TEXT) trace += "== Info: " + self->withoutSecrets({data, size});
        for (const auto& [labelled, label] : kTraceLabels) {
            if (labelled != type) continue;
            trace += label + (", size: " + std::to_string(size)) + "\n";
            // The answer's text is logged in one piece, where no secret is cut in two.
            if (type != CURLINFO_DATA_IN) appendRows(trace, self->withoutSecrets({data, size}));
        }
        return 0;
    }

    CURL* const m_curl;
    const ServerRequest& m_request;
    const bool m_wait;
    const std::vector<std::string> m_secrets = secretsOf(m_request);
    const std::string m_id = CurlHTTPAdapter::CreateUUID();
    curl_slist* m_headers = nullptr;
    char m_error[CURL_ERROR_SIZE] = {};
    size_t m_position = 0; ///< in the body of a PUT
    std::string m_traceText;
    ServerResponse m_response;
};

} // namespace

CurlHTTPAdapter::CurlHTTPAdapter() : m_curlHandle(curl_easy_init()) {
    FUNCLOG;
}

CurlHTTPAdapter::~CurlHTTPAdapter() {
    FUNCLOG;
    curl_easy_cleanup(m_curlHandle);
}

std::string CurlHTTPAdapter::CreateUUID() {
    return to_string(boost::uuids::random_generator()());
}

ServerResponse CurlHTTPAdapter::SendRequest(const ServerRequest& request, bool wait) {
    FUNCLOG;
    if (!m_curlHandle) {
        LOG_ERROR("curl object NULL. Unable to send http requests to the server.");
        return {.status = RESPONSE_FAILED};
    }
    if (!hasInternet(request.url)) return {.status = RESPONSE_NO_INTERNET};
    // libcurl would guess a scheme, and send secrets in the clear.
    if (!request.url.starts_with("http://") && !request.url.starts_with("https://"))
        return unsent(request, CURLE_URL_MALFORMAT);
    if (request.giveUp && request.giveUp()) return unsent(request, CURLE_ABORTED_BY_CALLBACK);

    Exchange exchange(m_curlHandle, request, wait);
    exchange.logRequest();
    ServerResponse response;
    for (const std::string& proxy : Corvex::FileTransferUtils::getProxyForURL(request.url)) {
        response = exchange.attempt(proxy);
        if (response.status != RESPONSE_FAILED) break;
    }
    return response;
}

} // namespace Cloud
