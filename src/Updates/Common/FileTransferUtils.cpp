#include "Updates/Common/FileTransferUtils.h"

#include "Base/Trace.h"
#include "Base/UriTools.h"
#include "Platform/Proxies.h"
#include "Updates/Common/CurlConnection.h"
#include "Utility/Installation/PathUtils.h"
#include "Utility/Network/IShareMounter.h"

#include <algorithm>
#include <curl/curl.h>
#include <filesystem>
#include <fstream>
#include <memory>
#include <string_view>
#include <strings.h>

namespace fs = std::filesystem;

namespace Corvex::FileTransferUtils {

std::vector<std::string> getProxyForURL(std::string url) {
    FUNCLOG;
    if (url.starts_with("ws://") || url.starts_with("wss://")) url.replace(0, 2, "http");
    return {Platform::httpProxyFor(url)};
}

namespace Download {
namespace {

using enum FileTransferStatus;

constexpr int kMostRedirects = 10;
constexpr long kHttpOk = 200;
constexpr long kHttpNotModified = 304;
constexpr long kHttpForbidden = 403;
constexpr long kHttpNotFound = 404;

bool hasScheme(const std::string& url, std::string_view scheme) {
    return strncasecmp(url.c_str(), scheme.data(), scheme.size()) == 0;
}

/// A tenth of the free room is left to other programs.
uint64_t roomFor(const fs::path& file) {
    std::error_code error;
    const fs::space_info space = fs::space(file.parent_path(), error);
    return error ? UINT64_MAX : space.available - space.available / 10;
}

/// The file that a transfer fills. It gets its name only when it is whole.
class Target {
public:
    Target(const std::string& path, const Progress& progress, const GiveUp& giveUp, int64_t largestSize)
        : m_path(path), m_partPath(path + ".part"), m_file(m_partPath, std::ios::binary),
          m_progress(progress), m_giveUp(giveUp), m_room(roomFor(path)),
          m_largestSize(largestSize > 0 ? uint64_t(largestSize) : UINT64_MAX) {}
    ~Target() {
        std::error_code ignored;
        fs::remove(m_partPath, ignored);
    }

    bool write(const char* data, size_t length) {
        m_size += length;
        return fits(m_size) && m_file.write(data, static_cast<std::streamsize>(length)).good();
    }

    /// Returns whether the transfer is to go on. `total` is 0 while it is unknown.
    bool advance(uint64_t received, uint64_t total) noexcept try {
        if (total != 0) reach(100.0 * static_cast<double>(received) / static_cast<double>(total));
        return fits(total) && (!m_giveUp || !m_giveUp());
    } catch (...) {
        LOG_ERROR("The observer of a download has failed");
        return false;
    }

    FileTransferStatus finish() {
        m_file.close();
        std::error_code error;
        if (m_file) fs::rename(m_partPath, m_path, error);
        return m_file && !error ? Done : NotStored;
    }

    /// Tells why the transfer has failed.
    FileTransferStatus failure() const { return m_hasNoRoom || !m_file ? NotStored : Failed; }

private:
    bool fits(uint64_t size) {
        m_hasNoRoom |= size > m_room && size <= m_largestSize;
        return size <= std::min(m_room, m_largestSize);
    }

    void reach(double percent) {
        if (!m_progress || static_cast<int>(percent) <= m_percent) return;
        m_percent = static_cast<int>(percent);
        m_progress(percent);
    }

    const std::string m_path, m_partPath;
    std::ofstream m_file;
    const Progress& m_progress;
    const GiveUp& m_giveUp;
    const uint64_t m_room;
    const uint64_t m_largestSize; ///< as offered
    bool m_hasNoRoom = false;
    uint64_t m_size = 0;
    int m_percent = 0;
};

FileTransferStatus copy(const std::string& source, Target& target) {
    std::error_code error;
    const uint64_t total = fs::file_size(source, error);
    if (error) return FileNotFound;
    std::ifstream file(source, std::ios::binary);
    std::vector<char> buffer(64 * 1024);
    for (uint64_t copied = 0; copied < total;) {
        file.read(buffer.data(),
                  static_cast<std::streamsize>(std::min<uint64_t>(buffer.size(), total - copied)));
        const auto length = static_cast<size_t>(file.gcount());
        copied += length;
        if (length == 0) return FileNotFound; // Its drive has gone meanwhile.
        if (!target.write(buffer.data(), length) || !target.advance(copied, total)) return target.failure();
    }
    return target.finish();
}

struct Answer {
    long httpCode = 0;
    CURLcode curlCode = CURLE_OK;
    std::string redirect = {};
};

/// One GET. Only the body of an answer 200 reaches the target.
class Request {
public:
    explicit Request(Target& target) : m_target(target) {}

    Answer send(const std::string& url, const std::string& entityTag) {
        if (!m_curl) return {0, CURLE_FAILED_INIT};
        const std::unique_ptr<curl_slist, void (*)(curl_slist*)> headers(
            entityTag.empty() ? nullptr : curl_slist_append(nullptr, ("If-None-Match: " + entityTag).c_str()),
            curl_slist_free_all);
        set(CURLOPT_URL, url.c_str());
        set(CURLOPT_HTTPHEADER, headers.get());
        set(CURLOPT_WRITEFUNCTION, &onData);
        set(CURLOPT_WRITEDATA, this);
        set(CURLOPT_XFERINFOFUNCTION, &onProgress);
        set(CURLOPT_XFERINFODATA, this);
        set(CURLOPT_NOPROGRESS, 0L);
        setConnectionOptions(m_curl.get(), getProxyForURL(url).front());

        const CURLcode result = curl_easy_perform(m_curl.get());
        const char* redirect = nullptr;
        if (result == CURLE_OK) curl_easy_getinfo(m_curl.get(), CURLINFO_REDIRECT_URL, &redirect);
        return {httpCode(), result, redirect && httpCode() != kHttpNotModified ? redirect : ""};
    }

private:
    template <typename Value>
    void set(CURLoption option, Value value) {
        curl_easy_setopt(m_curl.get(), option, value);
    }

    long httpCode() const {
        long code = 0;
        curl_easy_getinfo(m_curl.get(), CURLINFO_RESPONSE_CODE, &code);
        return code;
    }

    static size_t onData(char* data, size_t, size_t length, void* self) {
        const auto& request = *static_cast<Request*>(self);
        return request.httpCode() != kHttpOk || request.m_target.write(data, length) ? length : 0;
    }

    static int onProgress(void* self, curl_off_t total, curl_off_t received, curl_off_t, curl_off_t) {
        const auto& request = *static_cast<Request*>(self);
        if (request.httpCode() != kHttpOk) total = 0;
        return request.m_target.advance(static_cast<uint64_t>(received), static_cast<uint64_t>(total)) ? 0
                                                                                                       : 1;
    }

    Target& m_target;
    const std::unique_ptr<CURL, void (*)(CURL*)> m_curl{curl_easy_init(), curl_easy_cleanup};
};

/// Follows the redirects itself: each may need another proxy, and none may give up TLS.
Answer get(std::string url, const std::string& entityTag, Target& target) {
    for (int redirects = 0;; ++redirects) {
        const Answer answer = Request(target).send(url, entityTag);
        if (answer.redirect.empty()) return answer;
        if (redirects == kMostRedirects) return {answer.httpCode, CURLE_TOO_MANY_REDIRECTS};
        if (hasScheme(url, "https://") && !hasScheme(answer.redirect, "https://"))
            return {answer.httpCode, CURLE_UNSUPPORTED_PROTOCOL};
        url = answer.redirect;
    }
}

FileTransferStatus statusOf(const Answer& answer) {
    switch (answer.curlCode) {
    case CURLE_OK:
        break;
    case CURLE_COULDNT_RESOLVE_PROXY:
    case CURLE_COULDNT_RESOLVE_HOST:
    case CURLE_COULDNT_CONNECT:
        return Unreachable;
    case CURLE_OPERATION_TIMEDOUT:
        return answer.httpCode == 0 ? Unreachable : Failed;
    default:
        return Failed;
    }
    switch (answer.httpCode) {
    case kHttpOk:
        return Done;
    case kHttpNotModified:
        return AlreadyDownloaded;
    case kHttpForbidden:
    case kHttpNotFound:
        return Unreachable;
    default:
        return Failed;
    }
}

} // namespace

FileTransferStatus CopyFromShare(IShareMounter& mounter, std::string source, const std::string& localPath,
                                 const Progress& progress, const GiveUp& giveUp, int64_t largestSize) {
    FUNCLOG;
    mounter.adjustShareUrl(source);
    const std::string share = source.substr(0, source.rfind('/'));
    std::string folder = share;
    mounter.init();
    FileTransferStatus status = Unreachable;
    if (mounter.mount(folder, giveUp) == 0) {
        Target target(localPath, progress, giveUp, largestSize);
        status = copy(folder + source.substr(share.size()), target);
        mounter.unmount(share);
    }
    mounter.exit();
    return status;
}

FileTransferStatus DownloadFile(const std::string& source, const std::string& localPath,
                                const Progress& progress, const std::string& entityTag, long& httpCode,
                                long& curlCode, const GiveUp& giveUp, int64_t largestSize) {
    FUNCLOG;
    Answer answer;
    FileTransferStatus status = Failed;
    if (PathUtils::isNetworkSharePath(source)) {
        const std::unique_ptr<IShareMounter> mounter(createShareMounter());
        status = CopyFromShare(*mounter, source, localPath, progress, giveUp, largestSize);
    } else if (Target target(localPath, progress, giveUp, largestSize);
               hasScheme(source, "http://") || hasScheme(source, "https://")) {
        answer = get(source, entityTag, target);
        status = statusOf(answer);
        if (status == Done) status = target.finish();
        if (status == Failed) status = target.failure();
    } else {
        status = copy(source, target);
    }
    httpCode = answer.httpCode;
    curlCode = answer.curlCode;
    if (status != Done && status != AlreadyDownloaded)
        LOG_ERROR("Could not fetch %s: status %d, HTTP code %ld, libcurl: %s",
                  UriTools::HideUserInfoAndQuery(source).c_str(), static_cast<int>(status), httpCode,
                  curl_easy_strerror(answer.curlCode));
    return status;
}

FileTransferStatus DownloadFile(const std::string& url, const std::string& localPath, long& httpCode,
                                long& curlCode, const GiveUp& giveUp, int64_t largestSize) {
    return DownloadFile(url, localPath, {}, "", httpCode, curlCode, giveUp, largestSize);
}

} // namespace Download
} // namespace Corvex::FileTransferUtils
