#pragma once

#include <chrono>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

/// Plays the maker's cloud on 127.0.0.1, from its construction to its destruction. It checks the grants and
/// the bearer token, takes every report, and answers update queries from a folder. Every grant comes with a
/// refresh token, but only a user's token opens more than the registration. May be used from any thread.
///
/// Each "*.json" file of the folder is one answer, and is read anew at every query. Its "type" tells to
/// which: "tenantConfig", "firmware", "software", "deviceSettings", "softwareSettings" or "soundscapeThemes".
/// One with a "productId" counts only for that product, and one with a "version" not for a client that has
/// exactly that version. Of several the last by name counts; without any the answer is 204, or a plain tenant
/// configuration. A "url" without "://", also that of a theme, names a file of the folder, which is served
/// below "/files/".
class StandInCloud {
public:
    struct Options {
        std::filesystem::path folder = {};
        unsigned short port = 0; ///< 0 takes a free one
        std::string tenantId = "demo";
        std::string tenantToken = "demo-token";
        std::string clientSecret = "c84e0a6d-2b19-47f3-9e51-a6d07b3c82f4";
        std::string certificateFile = {}; ///< as tools/make-certificate writes it; turns TLS on
        /// Gets a sentence for what the cloud is told, on the server's threads. May be empty.
        std::function<void(const std::string&)> say = {};
    };

    struct Request {
        std::string method;
        std::string path;
        std::map<std::string, std::string> parameters; ///< decoded
        std::map<std::string, std::string> headers;
        std::string body;
        std::chrono::system_clock::time_point time;
    };

    /// Replaces the usual answer.
    struct Fault {
        unsigned status = 0; ///< 0 gives the usual answer, after the delay
        std::string body = {};
        /// Real time. It ends early when the fault is taken away.
        std::chrono::milliseconds delay{0};
        int times = -1; ///< for so many requests; -1 is for all
    };
    static constexpr std::chrono::hours kNever{24};

    struct Tokens {
        std::string access;
        std::string refresh;
    };

    /// Throws std::runtime_error when it cannot listen.
    explicit StandInCloud(Options options);
    ~StandInCloud();

    /// "http://127.0.0.1:<port>": the "authUrl" of a client, and each of the three endpoints.
    std::string url() const;

    /// For the requests of exactly this path, or with an empty path for all.
    void setFault(const std::string& path, Fault fault);
    void clearFaults();
    /// Lets one request in `oneIn` fail from now on, by chance: with an error or with a page that is no
    /// answer. 0 ends that. The same seed gives the same sequence.
    void failAtRandom(unsigned oneIn, unsigned seed = 0);
    static std::string errorBody(const std::string& errorId, const std::string& message,
                                 const std::string& retryAfterMinutes = {});

    /// An hour at first.
    void setTokenLifetime(std::chrono::seconds lifetime);
    /// Refuses the access tokens given so far; the refresh tokens stay good.
    void expireAccessTokens();
    /// Gives tokens without a grant, for a client that is to start with stored ones.
    Tokens issueTokens();

    /// All that have arrived for this path, refused ones too, oldest first. An empty path gives every one.
    std::vector<Request> requests(const std::string& path = {}) const;
    /// The records that were accepted at "/events/update", each as a JSON text.
    std::vector<std::string> updateEvents() const;

private:
    class Service;
    const std::unique_ptr<Service> m_service;
};
