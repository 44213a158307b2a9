#pragma once

#include "Config/ConfigurationManager.h"
#include "Updates/CvxCloudConnector/SignIn/Authentication.h"
#include "Updates/CvxCloudConnector/Stores.h"
#include "Updates/CvxCloudConnector/Transport/CurlHTTPAdapter.h"
#include "Updates/CvxCloudConnector/Transport/WebRequester.h"
#include "Utility/Network/NetworkAccess.h"
#include "tests/Config/InstalledConfiguration.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/FakeSessionManager.h"
#include "tests/Support/Namespaces.h"
#include "tools/stand-in-cloud/StandInCloud.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

using namespace Cloud;
using namespace std::chrono_literals;

/// The modules that sign in, wired and started as the connector does it.
class SignInClient final : IAuthEventListener {
public:
    explicit SignInClient(ISessionManagerInt* sessions = nullptr)
        : authentication(&requester, &profiles, events.GetNotifier(), errors, &configuration, sessions,
                         retries) {
        requester.Init();
        events.GetRegistrator().RegisterListener(this);
        authentication.Init();
    }
    ~SignInClient() override {
        requester.Exit();
        authentication.Exit();
    }

    /// Waits for one more success.
    [[nodiscard]] bool signsIn(bool force = false) {
        const int before = successes;
        authentication.Authenticate(force);
        return eventually([&] { return successes > before; });
    }

    std::atomic<int> successes = 0, failures = 0;
    ConfigurationManager configuration;
    Notificator<IAuthEventListener> events;
    ErrorHandler errors;
    RetryPeriodPersistance retries{load(configuration)};
    CurlHTTPAdapterFactory adapters;
    WebRequester requester{&adapters, &configuration, errors, events.GetRegistrator()};
    SystemProfileProviderImpl profiles;
    Authentication authentication;

private:
    static IConfigurationManager& load(IConfigurationManager& configuration) {
        configuration.LoadConfiguration();
        return configuration;
    }
    void OnClientAuthenticated(const AuthArgs&) override { ++successes; }
    void OnAuthenticationError(const AuthError&) override { ++failures; }
};

/// An installation that is managed by a stand-in cloud, in a network of its own.
class SignInTest : public testing::Test {
protected:
    static constexpr char kToken[] = "/oauth/token";

    SignInTest() {
        for (const char* name : {"http_proxy", "https_proxy", "all_proxy", "no_proxy", "HTTP_PROXY",
                                 "HTTPS_PROXY", "ALL_PROXY", "NO_PROXY", "XDG_CURRENT_DESKTOP"})
            unsetenv(name);
        setenv("GIO_USE_PROXY_RESOLVER", "dummy", 1);
    }

    void SetUp() override {
        if (!isApart) GTEST_SKIP() << "no namespace";
        std::filesystem::copy_file(repository / "Resources/Tessel.prop", folder / "Tessel.prop");
        cloud.emplace(StandInCloud::Options{.folder = folder});
        configure();
    }

    /// `more` holds further members, each followed by a comma.
    void configure(const std::string& more = "") const {
        files.write(files.defaultFile, "{" + more + R"("tenantId": "demo", "tenantToken": "demo-token",
            "systemId": "4711", "authUrl": ")" +
                                           cloud->url() + "\"}");
    }

    std::vector<std::string> grants() const {
        std::vector<std::string> types;
        for (const auto& request : cloud->requests(kToken))
            types.push_back(request.parameters.at("grant_type"));
        return types;
    }

    const bool isApart = enterOwnNamespace(CLONE_NEWNET | CLONE_NEWNS) && startLoopback();
    const InstalledConfiguration files;
    const std::filesystem::path folder = files.defaultFile.parent_path();
    const std::filesystem::path repository = std::filesystem::path(__FILE__).parent_path() / "../../../..";
    std::optional<Corvex::PretendedInternetAccess> internet{true};
    std::optional<StandInCloud> cloud;
};
