#pragma once

#include "Updates/CvxCloudConnector/IAuthEventListener.h"
#include "Updates/CvxCloudConnector/Sources/UpdateSource.h"
#include "Updates/CvxCloudConnector/Transport/IWebRequester.h"
#include "Utility/Network/NetworkChangeNotifier.h"

#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>

namespace Cloud {

class Authentication;

/// Asks the cloud for updates, also after each authentication and when the network has changed. A poll fails
/// unsent while the client is not signed in; one that the user or a new network has caused first tries to
/// sign in. After a poll in which the cloud has answered, `sendReports` is called. The requester must
/// have exited before `Exit`, which might otherwise wait for an answer.
class CloudUpdateDispatcher final : public UpdateSource,
                                    private IAuthEventListener,
                                    private corvex::INetworkChangeListener {
public:
    /// Nothing is owned. `sendReports` begins to send the reports that the cloud has not taken yet.
    CloudUpdateDispatcher(const SourceServices& services, IWebRequester* webRequester,
                          Registrator<IAuthEventListener> registrator, Authentication* authentication,
                          std::function<void()> sendReports)
        : UpdateSource(services), m_webRequester(webRequester), m_registrator(registrator),
          m_authentication(authentication), m_sendReports(std::move(sendReports)) {}
    ~CloudUpdateDispatcher() override { Exit(); }

    void Init();
    void Exit();

private:
    using Receive = std::function<void(const Json::Value& answer)>;
    class Offers;
    /// The state of the running poll. In `Unreachable` and `Ending` the poll sends nothing more.
    enum class Health { Sound, Faulty, Unreachable, Ending };

    void OnClientAuthenticated(const AuthArgs&) override;
    void OnAuthenticationError(const AuthError&) override;
    void onNetworkInterfaceChanged() override;

    Outcome poll(bool userAsked) override;
    void afterPoll() override;
    bool signIn();
    void pollDevices(Offers& offers);
    void receiveTenantConfig(const Json::Value& answer);
    bool sendDirectoryFacts(const DirectoryFacts& facts);
    /// Returns the id of the answer, an empty text when the cloud has nothing, and nothing after a failure.
    std::optional<std::string> query(SERVER_REQUEST_TYPE type, const UrlQueryParams& parameters,
                                     const Receive& receive);
    std::optional<ServerResponse> exchange(SERVER_REQUEST_TYPE type, const UrlQueryParams& parameters,
                                           const std::string& body = "", HTTP_METHOD method = GET);
    bool goesOn();

    IWebRequester* const m_webRequester;
    const Registrator<IAuthEventListener> m_registrator;
    Authentication* const m_authentication;
    const std::function<void()> m_sendReports;
    std::unique_ptr<corvex::INetworkChangeNotifier> m_networkChanges;
    std::atomic<bool> m_authenticated = false;
    std::atomic<bool> m_networkChanged = false;
    std::atomic<bool> m_awaitsSignIn = false; ///< a poll follows also when the authentication fails
    Health m_health = Health::Sound;          ///< this and the next are for the polling thread
    bool m_hasAnswered = false;               ///< the cloud, in the last poll, if only with an error
};

} // namespace Cloud
