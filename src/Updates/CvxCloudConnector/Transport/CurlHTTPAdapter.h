#pragma once

#include "Updates/CvxCloudConnector/Transport/IHTTPAdapter.h"

#include <string>

namespace Cloud {

/// Sends JSON through libcurl and the system's proxy, to http and https addresses only. It verifies the
/// server's certificate, follows no redirect, and logs each attempt with libcurl's trace, without secrets. An
/// answer of more than 4 MiB is a failure.
class CurlHTTPAdapter final : public IHTTPAdapter {
public:
    CurlHTTPAdapter();
    ~CurlHTTPAdapter() override;
    CurlHTTPAdapter(const CurlHTTPAdapter&) = delete;
    CurlHTTPAdapter& operator=(const CurlHTTPAdapter&) = delete;

    ServerResponse SendRequest(const ServerRequest& request, bool wait) override;

    /// A random UUID, which ties the log lines of one request together.
    static std::string CreateUUID();

private:
    void* const m_curlHandle;
};

class CurlHTTPAdapterFactory final : public IHTTPAdapterFactory {
public:
    IHTTPAdapter* CreateHTTPAdapter() override { return new CurlHTTPAdapter; }
};

} // namespace Cloud
