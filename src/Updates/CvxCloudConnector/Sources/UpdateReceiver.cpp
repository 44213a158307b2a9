#include "Updates/CvxCloudConnector/Sources/UpdateReceiver.h"

#include "Api/Updates/IUpdateHandler.h"
#include "Api/Updates/UpdateDuration.h"
#include "Base/JsonDeSerializer.h"
#include "Base/TypeConverter.h"
#include "Updates/Common/CloudCommon.h"
#include "Updates/CvxCloudConnector/Sources/SettingsAnswers.h"
#include "Updates/CvxCloudConnector/Stores.h"
#include "Updates/UpdateCoordinator/FWVersionComparer.h"
#include "Updates/UpdateCoordinator/JobRun.h"
#include "Updates/UpdateCoordinator/MajorUpdateJob.h"
#include "Utility/Files/ArchiveUtils.h"
#include "Utility/Files/FileReplacement.h"
#include "Utility/Installation/PathUtils.h"
#include "Utility/Network/ILDAPProvider.h"

#include <arpa/inet.h>
#include <strings.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace Cloud {
namespace {

using enum IUpdateHandler::DeployMode;

using News = TakenUpdates::News;

constexpr std::chrono::hours kTimeToNextQuery{1};

// clang-format off
const std::map<UpdateType, UpdatePolicyType> kPolicyTypes{
    {utSoftware,         UPDATE_POLICY_TYPE_0},
    {utSoftwareSettings, UPDATE_POLICY_TYPE_1},
    {utFirmware,         UPDATE_POLICY_TYPE_2},
    {utDeviceSettings,   UPDATE_POLICY_TYPE_3},
};

constexpr std::pair<const char*, IUpdateHandler::FileKind> kFileKinds[] = {
    {"zip", IUpdateHandler::fkZip},
    {"msi", IUpdateHandler::fkMsi},
    {"exe", IUpdateHandler::fkExe},
};
// clang-format on

template <typename Payload>
Payload payloadOf(const Json::Value& answer) {
    JsonDeSerializer reader(answer);
    return Payload::deserialize(reader);
}

IUpdateHandler::DeployMode deployModeOf(const Json::Value& answer) {
    const std::string text = textOf(answer, "deployMode");
    if (text == "silent") return flagOf(answer, "force") ? dmForced : dmSilent;
    return text == "scheduled" ? dmScheduled : dmAdvertise;
}

IUpdateHandler::FileKind fileKindOf(const std::string& fileType) {
    for (const auto& [name, kind] : kFileKinds)
        if (strcasecmp(name, fileType.c_str()) == 0) return kind;
    return IUpdateHandler::fkOther;
}

/// The record borrows the offer's texts.
IUpdateHandler::ScheduledUpdate headerOf(const FileUpdateResponsePayload& offer, const Json::Value& answer) {
    return {.deployMode = deployModeOf(answer),
            .version = offer.version.c_str(),
            .fileKind = fileKindOf(offer.fileType),
            .size = offer.size,
            .url = offer.url.c_str(),
            .notesUrl = offer.releaseNotesUrl.c_str(),
            .displayName = offer.displayName.c_str(),
            .displayNote = offer.displayNote.c_str(),
            .notificationInterval = offer.notificationInterval,
            .allowDecline = offer.allowDecline,
            .scheduleStartDate = offer.scheduleStartDate.c_str(),
            .scheduleStartTime = offer.scheduleStartTime.c_str(),
            .scheduleEndTime = offer.scheduleEndTime.c_str()};
}

int32_t durationOf(const FWUResponsePayload& offer) {
    std::vector<UpdateDuration::FWUComponent> components;
    for (const FWUComponent& each : offer.components)
        components.push_back({each.type, each.pid, each.maxDuration, each.headsetId});
    return UpdateDuration::CalculateUpdateDuration(components);
}

/// The components are those of the archive, if the offer has any.
std::optional<std::set<int32_t>> languagesOf(const FWUResponsePayload& offer) {
    if (offer.components.empty()) return {};
    std::set<int32_t> languages;
    for (const FWUComponent& component : offer.components)
        languages.insert(ConvertTo<int32_t>::From(component.languageId, base::dec));
    languages.erase(0); // of the components for any language
    return languages;
}

LDAPInfo directoryOf(const LdapConfigUpdateResponsePayload& ldap) {
    const auto number = [](const std::string& text) { return ConvertTo<int32_t>::From(text, base::dec); };
    return {ldap.server, number(ldap.port), number(ldap.version), ldap.ssl, ldap.mode, ldap.attributes};
}

bool isPlainFileName(const std::string& name) {
    constexpr std::string_view kForbidden("/\\\0", 3);
    return !name.empty() && name != "." && name != ".." && name.find_first_of(kForbidden) == name.npos;
}

} // namespace

bool hasReached(const LDAPServersInformation& servers) {
    return servers.configuredServer.succeeded || servers.defaultServer.succeeded;
}

bool isSafeForSoftware(const std::string& address) {
    constexpr std::string_view kPlain = "http://";
    if (strncasecmp(address.c_str(), kPlain.data(), kPlain.size()) != 0) return true;
    const std::string authority =
        address.substr(kPlain.size(), address.find_first_of("/?#", kPlain.size()) - kPlain.size());
    if (authority.find('@') != authority.npos) return false;
    if (authority == "[::1]" || authority.starts_with("[::1]:")) return true;
    const std::string host = authority.substr(0, authority.find(':'));
    in_addr number{};
    return host == "localhost" || (inet_pton(AF_INET, host.c_str(), &number) == 1 &&
                                   ntohl(number.s_addr) >> IN_CLASSA_NSHIFT == IN_LOOPBACKNET);
}

void UpdateReceiver::announce(const std::string& id) {
    ++m_handedOver;
    m_services.notifier.NotifyListeners(&IUpdateEventListener::OnClientUpdateReceived,
                                        UpdateReceivedArgs{id});
}

void UpdateReceiver::forgetAll() {
    m_services.taken->forget([](const auto&) { return true; });
    m_unneeded.clear();
}

void UpdateReceiver::forgetFirmware(int32_t productId) {
    m_services.taken->forget(
        [=](const auto& update) { return update.type == utFirmware && update.productId == productId; });
    std::erase_if(m_unneeded, [=](const auto& entry) { return entry.second.productId == productId; });
}

// --- What the source has now

void UpdateReceiver::notePolicy(const PolicyTarget& target, const std::string& name) {
    m_policies.try_emplace(target);
    m_services.configuration->SetPolicyName(kPolicyTypes.at(target.type), name, target.productId);
}

std::vector<PolicyTarget> UpdateReceiver::targetsWithPolicy() const {
    std::vector<PolicyTarget> targets;
    for (const auto& [target, listedId] : m_policies)
        targets.push_back(target);
    return targets;
}

void UpdateReceiver::keepOnly(const PolicyTarget& target, const std::set<std::string>& ids) {
    const auto policy = m_policies.find(target);
    if (policy == m_policies.end()) return;
    if (const std::string id = policy->second; !id.empty() && !ids.contains(id)) {
        withdraw(target);
        m_services.taken->forget([&](const auto& update) {
            return update.type == target.type && update.id == id && update.productId == target.productId;
        });
    }
    if (ids.empty())
        m_services.configuration->RemovePolicyName(kPolicyTypes.at(target.type), target.productId);
    else if (target.type == utDeviceSettings || target.type == utSoftwareSettings)
        m_services.taken->keepOnlySettings(target.type, target.productId, ids);
}

void UpdateReceiver::withdraw(const PolicyTarget& target) {
    if (const std::string id = std::exchange(m_policies[target], ""); !id.empty())
        m_services.updateHandler->RemoveUpdate(id.c_str());
}

// --- The tenant's configuration

void UpdateReceiver::receiveTenantConfig(const Json::Value& answer) {
    const auto tenant = payloadOf<TenantConfigResponsePayload>(answer);
    if (m_services.taken->take({utAdminClientConfig, tenant.id}) == News::None) return;
    LOG_INFO("Applying the tenant configuration " + tenant.id);
    applySettings(tenant.settings);
    m_services.configuration->SetLDAPInfo(directoryOf(tenant.ldap));
    m_services.updatesData->SetAdminConfigUpdateData({tenant.id, tenant.ldap.groups, tenant.ldap.attributes});
    const bool wantsFacts = !tenant.ldap.groups.empty() || !tenant.ldap.attributes.empty();
    m_nextQuery = wantsFacts ? Platform::now() : Platform::TimePoint::max();
}

void UpdateReceiver::applySettings(const TennantConfigSettingsResponsePayload& settings) {
    GeneralPreferences preferences = m_services.configuration->GetGeneralPreferences();
    preferences.enableCitrix = settings.enableCitrix;
    preferences.anonymizeDisplayName = settings.anonymizeDisplayName;
    preferences.anonymizeHostName = settings.anonymizeHostName;
    if (settings.refreshPeriod > 0) preferences.refreshPeriod = settings.refreshPeriod;
    if (settings.reauthRetryPeriod > 0) preferences.reauthRetryPeriod = settings.reauthRetryPeriod;
    m_services.configuration->SetGeneralPreferences(preferences);
    if (!settings.networkShare.empty()) m_services.configuration->SetNetworkShare(settings.networkShare);
}

void UpdateReceiver::askDirectory(const std::function<bool(const DirectoryFacts&)>& tell) {
    if (Platform::now() < m_nextQuery) return;
    const std::optional<DirectoryFacts> facts =
        readDirectory(m_services.updatesData->GetAdminConfigUpdateData());
    if (m_isEnding()) return; // What was cut short is asked after the next start.
    m_nextQuery = Platform::now() + kTimeToNextQuery;
    if (!facts) {
        LOG_ERROR("The directory has not answered. It is asked again in an hour");
        return;
    }
    std::vector<std::wstring> groups;
    for (const std::string& name : facts->groups)
        groups.push_back(wide(name));
    m_services.notifier.NotifyListeners(&IUpdateEventListener::OnLdapGroupsChanged, groups);
    if (tell(*facts)) m_nextQuery = Platform::TimePoint::max();
}

/// Returns nothing unless the directory has answered every question. "In no group" is an answer.
std::optional<DirectoryFacts> UpdateReceiver::readDirectory(const AdminConfigUpdateData& wanted) const {
    // A provider that has found nothing leaves the configured server for good, so each question has its own.
    const auto newProvider = [this] {
        return std::unique_ptr<ILDAPProvider>(CloudCommon::GetLDAPProvider(
            m_services.ldapProviderFactory, m_services.configuration, m_isEnding));
    };
    DirectoryFacts facts;
    if (!wanted.ldapGroups.empty()) {
        const auto directory = newProvider();
        for (const LdapGroupUpdateResponsePayload& group : wanted.ldapGroups) {
            bool isMember = false;
            LDAPServersInformation servers;
            directory->isMemberOfGroup(isMember, wide(group.query), &servers);
            if (!hasReached(servers)) return {};
            if (isMember) facts.groups.push_back(group.groupName);
        }
    }
    if (!wanted.attributes.empty()) {
        std::vector<std::wstring> names;
        for (const std::string& name : wanted.attributes)
            names.push_back(wide(name));
        LDAPAttributes attributes;
        LDAPServersInformation servers;
        newProvider()->getUserAttributes(attributes, names, &servers);
        if (!hasReached(servers)) return {};
        for (const auto& [name, values] : attributes)
            for (const std::wstring& value : values)
                facts.attributes[utf8(name)].push_back(utf8(value));
    }
    return facts;
}

// --- Packages

void UpdateReceiver::receiveFirmware(const Json::Value& answer, const UpdateTarget& device) {
    auto offer = payloadOf<FWUResponsePayload>(answer);
    offer.productId = Converter::ConvertToHexFormattedStr(device.productId);
    const PolicyTarget target{utFirmware, device.productId};
    notePolicy(target, offer.policyName);
    if (std::ranges::count(m_unneeded, std::pair(offer.id, device)) != 0) return;
    const TakenUpdates::Update update{utFirmware, offer.id, device.productId, device.serialNumber};
    const News news = take(update, answer, device.lacksHeadset());
    if (news == News::None) return;

    const bool needsRecovery = device.version == UpdateTarget::kUnfinished;
    if (news == News::New && !needsRecovery && !needs(device, offer)) {
        m_services.taken->giveBack(update);
        LOG_INFO("The device does not need the firmware update " + offer.id);
        return;
    }
    IUpdateHandler::FWUpdate package{
        headerOf(offer, answer), static_cast<uint16_t>(device.productId), nullptr, true, needsRecovery, 0,
        durationOf(offer)};
    package.languageIds = languagesOf(offer);
    // The user may start a listed one for any device of the product.
    if (isUnattended(package.deployMode)) package.serialNumber = device.serialNumber;
    list(target, offer.id, package.deployMode);
    m_services.updateHandler->ReceiveFWUpdate(offer.id.c_str(), package);
    if (news == News::New) announce(offer.id);
}

bool UpdateReceiver::needs(const UpdateTarget& device, const FWUResponsePayload& offer) {
    const auto [result, currentVersion] = FWVersionComparer::CheckVersion(offer);
    if (result == IFWCompareStrategy::CR_NEWER || result == IFWCompareStrategy::CR_ERROR) return true;
    const bool hasLeft = result == IFWCompareStrategy::CR_SAME && currentVersion == "0";
    if (!hasLeft) m_unneeded.emplace_back(offer.id, device);
    return false;
}

void UpdateReceiver::receiveSoftware(const Json::Value& answer) {
    const auto offer = payloadOf<FileUpdateResponsePayload>(answer);
    notePolicy({utSoftware}, offer.policyName);
    const News news = take({utSoftware, offer.id}, answer);
    if (news == News::None) return;
    // Its version may be raised under the same id.
    if (news == News::New && !SWVersionAcceptable(offer.version))
        return m_services.taken->giveBack({utSoftware, offer.id});
    const IUpdateHandler::SWUpdate package{headerOf(offer, answer),
                                           IUpdateHandler::SWUpdate::kDesktopSoftware};
    list({utSoftware}, offer.id, package.deployMode);
    m_services.updateHandler->ReceiveSoftware(offer.id.c_str(), package);
    if (news == News::New) announce(offer.id);
}

TakenUpdates::News UpdateReceiver::take(const TakenUpdates::Update& update, const Json::Value& answer,
                                        bool lacksHeadset) {
    if (!isSafeForSoftware(textOf(answer, "url"))) {
        LOG_ERROR("Dropped the update " + update.id + ": its address is plain http");
        return News::None;
    }
    const bool isListed = !isUnattended(deployModeOf(answer));
    return m_services.taken->take(update, isListed ? answer : Json::Value(), lacksHeadset);
}

/// Notes the id of an offer that the coordinator is going to list. One that was listed before must not stay
/// beside an update that runs unasked.
void UpdateReceiver::list(const PolicyTarget& target, const std::string& id,
                          IUpdateHandler::DeployMode mode) {
    if (isUnattended(mode))
        withdraw(target);
    else
        m_policies[target] = id;
}

// --- Settings

void UpdateReceiver::receiveDeviceSettings(const Json::Value& answer, const UpdateTarget& device) {
    const std::string id = textOf(answer, "id");
    notePolicy({utDeviceSettings, device.productId}, textOf(answer, "policyName"));
    if (m_services.taken->take({utDeviceSettings, id, device.productId, device.serialNumber}) == News::None)
        return;
    const std::string password = textOf(answer, "password");
    std::vector<std::string> impossible;
    const std::vector<DevSettingDataLockable> settings = readDeviceSettings(answer["settings"], impossible);
    m_services.updateHandler->ReceiveDevSettUpdate(id.c_str(),
                                                   {.deployMode = dmSilent,
                                                    .pid = static_cast<uint16_t>(device.productId),
                                                    .newPassword = password.c_str(),
                                                    .settingsCount = static_cast<uint32_t>(settings.size()),
                                                    .settings = settings.data(),
                                                    .serialNumber = device.serialNumber,
                                                    .impossibleSettings = impossible});
    announce(id);
}

void UpdateReceiver::receiveSoftwareSettings(const Json::Value& answer) {
    const std::string id = textOf(answer, "id");
    notePolicy({utSoftwareSettings}, textOf(answer, "policyName"));
    if (m_services.taken->take({utSoftwareSettings, id}) == News::None) return;
    m_services.updateHandler->ReceiveSwSettUpdate(id.c_str(),
                                                  {.deployMode = dmSilent,
                                                   .configurationManager = m_services.configuration,
                                                   .userPreferences = readPreferences(answer["preferences"]),
                                                   .pluginSettings = readPluginSettings(answer["plugins"])});
    announce(id);
}

void UpdateReceiver::receiveThemes(const Json::Value& answer) {
    if (!answer["themes"].isArray()) return;
    Json::Value list;
    Json::Value& themes = list["themes"] = Json::arrayValue;
    for (const Json::Value& entry : answer["themes"]) {
        if (!isPlainFileName(textOf(entry, "fileName"))) {
            LOG_ERROR("Dropped the theme " + textOf(entry, "name") + ": it has no plain file name");
            continue;
        }
        Json::Value& theme = themes.append(Json::objectValue);
        for (const char* const key : {"name", "fileName", "url"})
            theme[key] = textOf(entry, key);
    }

    const std::string text = list.toStyledString();
    const std::filesystem::path path = utf8(Corvex::PathUtils::getThemesConfigFilePath());
    std::error_code ignored;
    if (std::filesystem::exists(path, ignored) && Corvex::ArchiveUtils::getFileContents(path) == text) return;
    std::filesystem::create_directories(path.parent_path(), ignored);
    if (Corvex::FileReplacement file(path); !file.isOpen() || !file.commit(text))
        LOG_ERROR("The list of soundscape themes could not be written");
}

} // namespace Cloud
