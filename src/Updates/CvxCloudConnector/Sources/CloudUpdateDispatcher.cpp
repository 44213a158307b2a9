#include "Updates/CvxCloudConnector/Sources/CloudUpdateDispatcher.h"

#include "Api/Devices/DevMgrExc.h"
#include "Base/JsonSerializer.h"
#include "Base/TypeConverter.h"
#include "Base/UriTools.h"
#include "Updates/CvxCloudConnector/SignIn/Authentication.h"
#include "Updates/CvxCloudConnector/Sources/SettingsAnswers.h"
#include "Utility/Computer/SystemInfo.h"

#include <chrono>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <tuple>

namespace Cloud {
namespace {

/// An interface gets its address a moment before the default route is there.
constexpr std::chrono::seconds kTimeForTheRoute{1};

UrlQueryParams versionQuery(const std::string& productId, const std::string& version) {
    return {{"productId", Corvex::UriTools::UriEncode(productId)},
            {"version", Corvex::UriTools::UriEncode(version)}};
}

/// The cloud learns these only when the client registers.
auto registeredFlags(const GeneralPreferences& preferences) {
    return std::tuple(preferences.enableCitrix, preferences.anonymizeDisplayName,
                      preferences.anonymizeHostName);
}

} // namespace

/// What the cloud has answered in one poll. An offer is withdrawn only when it was for no device of the
/// product: of two such devices, one may be up to date and the other not.
class CloudUpdateDispatcher::Offers {
public:
    void add(const PolicyTarget& target, const std::optional<std::string>& id) {
        Answers& answers = m_answers[target];
        if (!id)
            answers.areComplete = false;
        else if (!id->empty())
            answers.ids.insert(*id);
    }
    void tell(UpdateReceiver& receiver) const {
        for (const auto& [target, answers] : m_answers)
            if (answers.areComplete) receiver.keepOnly(target, answers.ids);
    }

private:
    struct Answers {
        std::set<std::string> ids;
        bool areComplete = true;
    };
    std::map<PolicyTarget, Answers> m_answers;
};

void CloudUpdateDispatcher::Init() {
    FUNCLOG;
    m_authenticated = false;
    m_registrator.RegisterListener(this);
    m_networkChanges = corvex::createNetworkChangeNotifier();
    if (m_networkChanges->Init()) m_networkChanges->registerCallback(this);
    startPolling();
}

void CloudUpdateDispatcher::Exit() {
    FUNCLOG;
    m_registrator.UnregisterListener(this);
    if (const auto networkChanges = std::move(m_networkChanges)) {
        networkChanges->unregisterCallback(this);
        networkChanges->Exit();
    }
    stopPolling();
}

void CloudUpdateDispatcher::OnClientAuthenticated(const AuthArgs&) {
    m_authenticated = true;
    m_awaitsSignIn = false; // A later failure is not the outcome of this poll.
    requestPoll();
}

void CloudUpdateDispatcher::OnAuthenticationError(const AuthError&) {
    m_authenticated = false;
    if (m_awaitsSignIn.exchange(false)) requestPoll();
}

void CloudUpdateDispatcher::onNetworkInterfaceChanged() {
    m_networkChanged = true;
    requestPoll(kTimeForTheRoute);
}

// --- A poll

UpdateSource::Outcome CloudUpdateDispatcher::poll(bool userAsked) {
    m_hasAnswered = false;
    const bool isUrgent = m_networkChanged.exchange(false) || userAsked;
    if (!m_authenticated) return isUrgent && signIn() ? Outcome::None : Outcome::Failed;
    m_health = Health::Sound;
    std::string version;
    Corvex::SystemInfo::getTesselVersion(version, "3.4");

    Offers offers;
    query(TENANT_CONFIG_UPDATES, {}, [this](const auto& answer) { receiveTenantConfig(answer); });
    offers.add({utSoftwareSettings}, query(SOFTWARE_SETTINGS_UPDATES, {}, [this](const auto& answer) {
                   m_receiver.receiveSoftwareSettings(answer);
               }));
    query(SOUNDSCAPE_THEME_UPDATES, {}, [this](const auto& answer) { m_receiver.receiveThemes(answer); });
    if (goesOn()) pollDevices(offers);
    offers.add({utSoftware}, query(SOFTWARE_UPDATES, versionQuery(CLIENT_ID, version),
                                   [this](const auto& answer) { m_receiver.receiveSoftware(answer); }));
    offers.tell(m_receiver);

    if (m_health == Health::Ending) return Outcome::None;
    return m_health == Health::Sound ? Outcome::Succeeded : Outcome::Failed;
}

void CloudUpdateDispatcher::afterPoll() {
    if (!m_hasAnswered) return;
    m_sendReports();
    m_receiver.askDirectory([this](const DirectoryFacts& facts) { return sendDirectoryFacts(facts); });
}

/// Returns whether the outcome will start another poll, which tells the listeners how it went.
bool CloudUpdateDispatcher::signIn() {
    m_awaitsSignIn = true; // before the outcome can come
    if (m_authentication->tryAtOnce()) return true;
    m_awaitsSignIn = false;
    return false;
}

void CloudUpdateDispatcher::pollDevices(Offers& offers) {
    const bool awaitsReconnect = isReconnectDue();
    for (const UpdateTarget& device : findTargets()) {
        UrlQueryParams parameters =
            versionQuery(Converter::ConvertToHexFormattedStr(device.productId), device.version);
        const auto receiveFirmware = [&](const auto& answer) { m_receiver.receiveFirmware(answer, device); };
        if (!awaitsReconnect)
            offers.add({utFirmware, device.productId}, query(FIRMWARE_UPDATES, parameters, receiveFirmware));
        parameters.erase("version");
        offers.add({utDeviceSettings, device.productId},
                   query(DEVICE_SETTINGS_UPDATES, parameters,
                         [&](const auto& answer) { m_receiver.receiveDeviceSettings(answer, device); }));
    }
}

void CloudUpdateDispatcher::receiveTenantConfig(const Json::Value& answer) {
    const auto before = registeredFlags(m_services.configuration->GetGeneralPreferences());
    m_receiver.receiveTenantConfig(answer);
    if (before != registeredFlags(m_services.configuration->GetGeneralPreferences()))
        m_authentication->Authenticate(true);
}

/// Returns whether the cloud knows them now, or does not want them.
bool CloudUpdateDispatcher::sendDirectoryFacts(const DirectoryFacts& facts) {
    const bool sendsGroups = ShouldSendDataType(LDAP_GROUPS);
    const bool sendsAttributes = ShouldSendDataType(LDAP_ATTRIBUTES);
    if (!sendsGroups && !sendsAttributes) return true;
    JsonSerializer body;
    if (sendsGroups) body.setArray("groups", facts.groups);
    if (sendsAttributes) body.setVectorMap("attributes", facts.attributes);
    const std::optional<ServerResponse> response = exchange(CLIENT_PROFILE_LDAP, {}, body.serialize(), POST);
    if (response && response->status == RESPONSE_OK) return true;
    LOG_ERROR("The cloud has not taken the user's directory data");
    return false;
}

// --- One query

bool CloudUpdateDispatcher::goesOn() {
    if (isEnding() || m_webRequester->GetIsTerminating()) m_health = Health::Ending;
    return m_health < Health::Unreachable;
}

std::optional<std::string> CloudUpdateDispatcher::query(SERVER_REQUEST_TYPE type,
                                                        const UrlQueryParams& parameters,
                                                        const Receive& receive) {
    if (!goesOn()) return {};
    const std::optional<ServerResponse> response = exchange(type, parameters);
    if (!goesOn()) return {};
    if (!response || response->httpCode == 0 || response->returnType == RETURN_AUTH_ERROR) {
        LOG_WARN("The poll ends, since the query of type %d has not reached the cloud", type);
        m_health = Health::Unreachable;
        return {};
    }
    m_hasAnswered = true;
    if (response->status == RESPONSE_OK && response->httpCode == kHttpNoContent) return "";
    const Json::Value answer = response->status == RESPONSE_OK ? parseObject(response->body) : Json::Value();
    if (!answer.isNull() && xcptnet(false, [&] { return receive(answer), true; }))
        return textOf(answer, "id");
    LOG_ERROR("The query of type %d has no usable answer (HTTP %d)", type, int(response->httpCode));
    m_health = Health::Faulty;
    return {};
}

/// Sends the request and waits for its answer. Returns nothing for a request that was refused or dropped.
std::optional<ServerResponse> CloudUpdateDispatcher::exchange(SERVER_REQUEST_TYPE type,
                                                              const UrlQueryParams& parameters,
                                                              const std::string& body, HTTP_METHOD method) {
    const auto response = std::make_shared<std::optional<ServerResponse>>();
    const std::future<void> done = m_webRequester->SendRequest(
        type, parameters, body, method, [response](const auto& given) { *response = given; }, {});
    if (done.valid()) done.wait();
    return *response;
}

} // namespace Cloud
