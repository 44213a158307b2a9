#pragma once

#include "Base/Executor.h"
#include "Portico/Clock.h"
#include "Updates/CvxCloudConnector/IAuthEventListener.h"
#include "Updates/CvxCloudConnector/Notificator.h"
#include "Updates/CvxCloudConnector/Transport/IWebRequester.h"

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

class IConfigurationManager;

namespace Cloud {

class ErrorHandler;

/// Sends the requests of the authentication one after another, and up to nine others at once. An
/// authentication error drops the others that are queued and holds new ones back until the next success.
class WebRequester final : public IWebRequester, public IAuthEventListener {
public:
    /// Nothing is owned. `configManager` may be null.
    WebRequester(IHTTPAdapterFactory* factory, IConfigurationManager* configManager,
                 ErrorHandler& errorHandler, Registrator<IAuthEventListener> registrator);
    ~WebRequester() override; ///< does what `Exit` does

    void Init() override;
    void Exit() override;
    std::future<void> SendRequest(SERVER_REQUEST_TYPE type, const UrlQueryParams& parameters,
                                  ResponseCallback callback, WebRequesterOptions options) override;
    std::future<void> SendRequest(SERVER_REQUEST_TYPE type, const UrlQueryParams& parameters,
                                  const std::string& body, HTTP_METHOD method, ResponseCallback callback,
                                  WebRequesterOptions options) override;
    std::future<void> SendRequest(SERVER_REQUEST_TYPE type, const UrlQueryParams& parameters,
                                  const std::string& body, const std::vector<std::string>& headers,
                                  HTTP_METHOD method, ResponseCallback callback,
                                  WebRequesterOptions options) override;
    void SetEndpoints(const std::string& endUserEndpoint, const std::string& loggingEndpoint,
                      const std::string& apiEndpoint) override;
    void SetIsTerminating(bool terminating) override;
    bool GetIsTerminating() const override;

    void OnClientAuthenticated(const AuthArgs& args) override;
    void OnAuthenticationError(const AuthError& error) override;

    /// For a type whose endpoint is not known yet, the result holds only the suffix and the parameters.
    std::string CreateRequestUrl(SERVER_REQUEST_TYPE type, const UrlQueryParams& parameters,
                                 const std::string& suffix) const;

private:
    static constexpr int kRequestWorkers = 9;

    struct RequestData {
        SERVER_REQUEST_TYPE type;
        ServerRequest request;
        ResponseCallback callback;
    };

    std::future<void> SendRequest(RequestData data);
    void run(const RequestData& data, bool terminating);
    bool isOverdue() const;

    const Registrator<IAuthEventListener> m_registrator;
    ErrorHandler& m_errorHandler;
    IHTTPAdapterFactory* const m_adapterFactory;
    IConfigurationManager* const m_configManager;

    /// Guards `m_initialized`, `m_terminating`, `m_giveUpTime` and `m_requestUrls`. It is also held while a
    /// request is queued, so that none misses `Exit`.
    mutable std::mutex m_mutex;
    bool m_initialized = false;
    bool m_terminating = false;
    Platform::TimePoint m_giveUpTime;
    std::map<SERVER_REQUEST_TYPE, std::string> m_requestUrls;

    Corvex::BlockingQueue<std::shared_ptr<IHTTPAdapter>> m_adapterPool;
    Executor m_requestExecutor{kRequestWorkers};
    Executor m_authExecutor{1};
};

} // namespace Cloud
