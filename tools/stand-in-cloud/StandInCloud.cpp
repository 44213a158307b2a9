#include "tools/stand-in-cloud/StandInCloud.h"

#include "Base/Base64.h"
#include "Base/UriTools.h"
#include "Plugins/Services/Foxglove/Http/HttpServer.h"
#include "Utility/Files/StoredFile.h"

#include <algorithm>
#include <condition_variable>
#include <fstream>
#include <json/json.h>
#include <mutex>
#include <optional>
#include <random>
#include <set>
#include <sstream>
#include <string_view>
#include <strings.h>

namespace {

namespace fs = std::filesystem;
using Clock = std::chrono::system_clock;
using Corvex::UriTools;
using Http::Response;

constexpr char kClientId[] = "3f9c2b71-68de-4a05-b7e2-0d4c19a8f563";
constexpr std::string_view kFiles = "/files/";
constexpr char kPlainTenantConfig[] =
    R"({"id":"plain","settings":{"refreshPeriod":60,"reauthRetryPeriod":60}})";

// clang-format off
const std::map<std::string, std::string> kQueries = {
    {"/updates/tenantConfig",     "tenantConfig"},
    {"/updates/firmware",         "firmware"},
    {"/updates/software",         "software"},
    {"/updates/deviceSettings",   "deviceSettings"},
    {"/updates/softwareSettings", "softwareSettings"},
    {"/updates/soundscapeThemes", "soundscapeThemes"},
};

const std::set<std::string> kOpenToClients{"/updates/tenantConfig", "/clientInstances"};

/// The other requests that the cloud takes: the method, and the beginning of the path.
constexpr std::pair<std::string_view, std::string_view> kReports[] = {
    {"PUT",  "/hostProfiles/me"},
    {"PUT",  "/clientProfiles/me"},
    {"POST", "/clientProfiles/me/"},
    {"POST", "/events/"},
    {"POST", "/devices"},
    {"POST", "/nonCvxDevices"},
    {"GET",  "/policy/"},
};
// clang-format on

/// Null for a text that is no JSON.
Json::Value parse(std::istream&& text) {
    Json::Value value;
    return Json::parseFromStream(Json::CharReaderBuilder(), text, &value, nullptr) ? value : Json::Value();
}

std::string oneLine(const Json::Value& value) {
    Json::StreamWriterBuilder layout;
    layout["indentation"] = "";
    return Json::writeString(layout, value);
}

std::string textOf(const Json::Value& object, const char* key) {
    return object.isObject() && object[key].isString() ? object[key].asString() : "";
}

Response answer(unsigned status, std::string body = {}) {
    return {status, status < 300 ? "OK" : "Error", {{"Content-Type", "application/json"}}, std::move(body)};
}

Response refusal(unsigned status, const std::string& errorId, const std::string& message) {
    return answer(status, StandInCloud::errorBody(errorId, message));
}

std::string randomToken(const std::string& kind) {
    std::random_device random;
    return kind + "-" + std::to_string(random()) + "-" + std::to_string(random());
}

bool fits(const Json::Value& offer, const std::string& type, const Http::Request& query) {
    const std::string productId = textOf(offer, "productId"), version = textOf(offer, "version");
    const auto asked = [&](const char* name) { return UriTools::UriDecode(query.parameter(name)); };
    return textOf(offer, "type") == type &&
           (productId.empty() || strcasecmp(productId.c_str(), asked("productId").c_str()) == 0) &&
           (version.empty() || version != asked("version"));
}

} // namespace

class StandInCloud::Service {
public:
    /// A client has not told who uses it. It may only ask for the tenant's configuration, and register.
    enum class Holder { Client, User };
    struct AccessToken {
        Holder holder;
        Clock::time_point expiry;
    };

    explicit Service(Options options)
        : m_options(std::move(options)), m_server({boost::asio::ip::address_v4::loopback(), m_options.port}) {
        const bool secure = !m_options.certificateFile.empty();
        if (secure) m_server.setSSLKeyFile(Corvex::readStoredFile(m_options.certificateFile).value_or(""));
        m_server.setNotFoundHandler([this](const Http::Request& request, Http::Connection& client) {
            client.answer(serve(request));
        });
        const std::lock_guard lock(mutex);
        m_server.start();
        url = (secure ? "https://127.0.0.1:" : "http://127.0.0.1:") + std::to_string(m_server.port());
    }

    /// With the mutex held.
    Tokens issueTokens(Holder holder = Holder::User) {
        const Tokens tokens{randomToken("access"), randomToken("refresh")};
        accessTokens[tokens.access] = {holder, Clock::now() + tokenLifetime};
        m_refreshTokens[tokens.refresh] = holder;
        return tokens;
    }

    std::string url;
    std::mutex mutex; ///< guards all below but the options and the server
    std::condition_variable faultsCleared;
    unsigned clearings = 0;
    std::map<std::string, Fault> faults;
    unsigned randomFaults = 0; ///< one request in so many; 0 for none
    std::mt19937 chance;
    std::chrono::seconds tokenLifetime{3600};
    std::map<std::string, AccessToken> accessTokens;
    std::vector<Request> requests;
    std::vector<std::string> updateEvents;
    bool ending = false;

private:
    Response serve(const Http::Request& request) {
        std::unique_lock lock(mutex);
        note(request);
        if (const std::optional<Fault> fault = takeFault(request.path)) {
            faultsCleared.wait_for(lock, fault->delay,
                                   [this, before = clearings] { return ending || clearings != before; });
            if (fault->status != 0) return answer(fault->status, fault->body);
        }
        Response response = route(request);
        if (response.status >= 400)
            say("refused " + request.method + " " + request.path + ": " + response.body);
        return response;
    }

    void note(const Http::Request& request) {
        Request& noted = requests.emplace_back(Request{request.method,
                                                       request.path,
                                                       {},
                                                       {request.headers.begin(), request.headers.end()},
                                                       request.body,
                                                       Clock::now()});
        for (const auto& [name, value] : request.parameters)
            noted.parameters[name] = UriTools::UriDecode(value);
    }

    std::optional<Fault> takeFault(const std::string& path) {
        if (randomFaults != 0 && chance() % randomFaults == 0) {
            const bool isPage = chance() % 2 == 0 && !path.starts_with(kFiles);
            say("failed " + path + (isPage ? " with a page" : ""));
            return isPage ? Fault{200, "<html>Please wait</html>"} : Fault{503};
        }
        const auto found = faults.find(faults.contains(path) ? path : "");
        if (found == faults.end() || found->second.times == 0) return {};
        if (found->second.times > 0) --found->second.times;
        return found->second;
    }

    Response route(const Http::Request& request) {
        const std::string line = request.method + " " + request.path;
        if (line == "POST /oauth/token") return grant(request);
        if (request.method == "GET" && request.path.starts_with(kFiles))
            return download(UriTools::UriDecode(request.path.substr(kFiles.size())));
        if (!hasGoodToken(request)) return refusal(401, "BAD_CREDENTIALS", "The access token is not valid.");

        if (line == "POST /clientInstances") return registerClient(parse(std::istringstream(request.body)));
        if (line == "POST /events/update") return takeEvents(parse(std::istringstream(request.body)));
        if (request.method == "GET" && kQueries.contains(request.path))
            return query(kQueries.at(request.path), request);
        for (const auto& [method, path] : kReports) {
            if (request.method != method || !request.path.starts_with(path)) continue;
            say(line + " " + request.body.substr(0, request.body.find('\n')));
            return answer(200, "{}");
        }
        return refusal(404, "NOT_FOUND", "There is no such resource.");
    }

    bool hasGoodToken(const Http::Request& request) const {
        constexpr std::string_view kBearer = "Bearer ";
        const std::string header = request.header("Authorization");
        if (!header.starts_with(kBearer)) return false;
        const auto token = accessTokens.find(header.substr(kBearer.size()));
        if (token == accessTokens.end() || Clock::now() >= token->second.expiry) return false;
        return token->second.holder == Holder::User || kOpenToClients.contains(request.path);
    }

    bool knowsClientAndTenant(const Http::Request& request) const {
        constexpr std::string_view kBasic = "Basic ";
        const std::string client = request.header("Authorization");
        return client.starts_with(kBasic) &&
               base64_decode(client.substr(kBasic.size())) == kClientId + (":" + m_options.clientSecret) &&
               base64_decode(request.header("X-Cvx-Tenant-Authorization")) ==
                   m_options.tenantId + ":" + m_options.tenantToken;
    }

    bool isGoodGrant(const std::string& type, const Http::Request& request) const {
        const auto value = [&](const char* name) { return UriTools::UriDecode(request.parameter(name)); };
        if (value("api_version") != "6") return false;
        if (type == "refresh_token") return m_refreshTokens.contains(value("refresh_token"));
        if (value("scope") != "read write trust") return false;
        return type == "client_credentials" || (type == "password" && m_clients.contains(value("username")));
    }

    /// A refreshed token is good for what its predecessor was.
    Holder holderOf(const std::string& type, const Http::Request& request) const {
        if (type == "refresh_token")
            return m_refreshTokens.at(UriTools::UriDecode(request.parameter("refresh_token")));
        return type == "password" ? Holder::User : Holder::Client;
    }

    Response grant(const Http::Request& request) {
        if (!knowsClientAndTenant(request))
            return refusal(401, "BAD_CREDENTIALS", "The client or the tenant is not known.");
        const std::string type = request.parameter("grant_type");
        if (!isGoodGrant(type, request)) return refusal(400, "INVALID_GRANT", "The grant is not valid.");

        const Tokens tokens = issueTokens(holderOf(type, request));
        Json::Value body;
        body["access_token"] = tokens.access;
        body["refresh_token"] = tokens.refresh;
        body["token_type"] = "bearer";
        body["scope"] = "read write trust";
        body["expires_in"] = Json::Int64{tokenLifetime.count()};
        for (const char* service : {"endUser", "logging", "api"})
            body["endpoints"][service] = url;
        body["server_info"]["region"] = "local";
        body["server_info"]["domain"] = "localhost";
        say("granted a token for " + type);
        return answer(200, oneLine(body));
    }

    Response registerClient(const Json::Value& client) {
        const std::string id = textOf(client, "clientInstanceId");
        if (id.empty()) return refusal(400, "BAD_REQUEST", "The client has no id.");
        m_clients.insert(id);
        if (client.isMember("vdiInfo")) m_clients.insert(textOf(client["vdiInfo"], "clientInstanceId"));
        say("registered the client " + id + " of " + textOf(client, "displayName"));
        return answer(201, "{}");
    }

    Response takeEvents(const Json::Value& events) {
        if (!events.isArray()) return refusal(400, "BAD_REQUEST", "The events are no array.");
        for (const Json::Value& event : events) {
            updateEvents.push_back(oneLine(event));
            const std::string reason = textOf(event, "reason");
            say("update " + textOf(event, "updateId") + " (" + textOf(event, "type") +
                "): " + textOf(event, "name") + (reason.empty() ? "" : ", " + reason));
        }
        return answer(200, "{}");
    }

    Response query(const std::string& type, const Http::Request& request) const {
        std::error_code ignored;
        const std::set<fs::path> files(fs::directory_iterator(m_options.folder, ignored), {});
        const std::string asked =
            request.parameter("productId").empty() ? type : type + " of " + request.parameter("productId");
        for (auto file = files.rbegin(); file != files.rend(); ++file) {
            if (file->extension() != ".json") continue;
            Json::Value offer = parse(std::ifstream(*file));
            if (!offer.isObject()) say(file->filename().string() + " holds no JSON object");
            if (!fits(offer, type, request)) continue;
            completeUrl(offer);
            if (offer.isMember("themes"))
                for (Json::Value& theme : offer["themes"])
                    completeUrl(theme);
            say("asked for " + asked + ": " + file->filename().string());
            return answer(200, oneLine(offer));
        }
        say("asked for " + asked + ": nothing");
        return type == "tenantConfig" ? answer(200, kPlainTenantConfig) : answer(204);
    }

    void completeUrl(Json::Value& offer) const {
        const std::string name = textOf(offer, "url");
        if (!name.empty() && name.find("://") == name.npos)
            offer["url"] = url + std::string(kFiles) + UriTools::UriEncode(name);
    }

    Response download(const std::string& name) const {
        std::error_code ignored;
        if (m_options.folder.empty() || name.find('/') != name.npos ||
            !fs::is_regular_file(m_options.folder / name, ignored))
            return refusal(404, "NOT_FOUND", "There is no such file.");
        std::ostringstream bytes;
        bytes << std::ifstream(m_options.folder / name, std::ios::binary).rdbuf();
        say("sent the file " + name);
        return {200, "OK", {{"Content-Type", "application/octet-stream"}}, bytes.str()};
    }

    void say(const std::string& sentence) const {
        if (m_options.say) m_options.say(sentence);
    }

    const Options m_options;
    std::map<std::string, Holder> m_refreshTokens;
    std::set<std::string> m_clients;
    Http::Server m_server; ///< the last member, so that its threads end first
};

StandInCloud::StandInCloud(Options options) : m_service(std::make_unique<Service>(std::move(options))) {}

StandInCloud::~StandInCloud() {
    const std::lock_guard lock(m_service->mutex);
    m_service->ending = true;
    m_service->faultsCleared.notify_all();
}

std::string StandInCloud::url() const {
    return m_service->url;
}

void StandInCloud::setFault(const std::string& path, Fault fault) {
    const std::lock_guard lock(m_service->mutex);
    m_service->faults[path] = std::move(fault);
}

void StandInCloud::clearFaults() {
    const std::lock_guard lock(m_service->mutex);
    m_service->faults.clear();
    ++m_service->clearings;
    m_service->faultsCleared.notify_all();
}

void StandInCloud::failAtRandom(unsigned oneIn, unsigned seed) {
    const std::lock_guard lock(m_service->mutex);
    m_service->randomFaults = oneIn;
    m_service->chance.seed(seed);
}

std::string StandInCloud::errorBody(const std::string& errorId, const std::string& message,
                                    const std::string& retryAfterMinutes) {
    Json::Value body;
    body["error"]["errorId"] = errorId;
    body["error"]["message"] = message;
    if (!retryAfterMinutes.empty()) body["error"]["retryAfterMinutes"] = retryAfterMinutes;
    return oneLine(body);
}

void StandInCloud::setTokenLifetime(std::chrono::seconds lifetime) {
    const std::lock_guard lock(m_service->mutex);
    m_service->tokenLifetime = lifetime;
}

void StandInCloud::expireAccessTokens() {
    const std::lock_guard lock(m_service->mutex);
    m_service->accessTokens.clear();
}

StandInCloud::Tokens StandInCloud::issueTokens() {
    const std::lock_guard lock(m_service->mutex);
    return m_service->issueTokens();
}

std::vector<StandInCloud::Request> StandInCloud::requests(const std::string& path) const {
    const std::lock_guard lock(m_service->mutex);
    std::vector<Request> found;
    std::ranges::copy_if(m_service->requests, std::back_inserter(found),
                         [&](const Request& request) { return path.empty() || request.path == path; });
    return found;
}

std::vector<std::string> StandInCloud::updateEvents() const {
    const std::lock_guard lock(m_service->mutex);
    return m_service->updateEvents;
}
