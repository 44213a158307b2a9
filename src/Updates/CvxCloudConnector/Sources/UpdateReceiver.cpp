#include "Updates/CvxCloudConnector/Sources/UpdateReceiver.h"

#include "Api/Updates/IUpdateHandler.h"
#include "Base/JsonDeSerializer.h"
#include "Base/TypeConverter.h"
#include "Updates/Common/CloudCommon.h"
#include "Updates/CvxCloudConnector/Sources/SettingsAnswers.h"
#include "Updates/CvxCloudConnector/Stores.h"
#include "Updates/UpdateCoordinator/FWVersionComparer.h"
#include "Utility/ArchiveUtils.h"
#include "Utility/FileReplacement.h"
#include "Utility/ILDAPProvider.h"
#include "Utility/PathUtils.h"
#include "Utility/UpdateDuration.h"

#include <arpa/inet.h>
#include <strings.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace Cloud {
namespace {

using enum IUpdateHandler::DeployMode;

constexpr UpdatePolicyType kSoftwarePolicy = UPDATE_POLICY_TYPE_0;
constexpr UpdatePolicyType kSoftwareSettingsPolicy = UPDATE_POLICY_TYPE_1;
constexpr UpdatePolicyType kFirmwarePolicy = UPDATE_POLICY_TYPE_2;
constexpr UpdatePolicyType kDeviceSettingsPolicy = UPDATE_POLICY_TYPE_3;
constexpr int32_t kNoProduct = -1;
constexpr std::chrono::hours kTimeToNextQuery{1};

// clang-format off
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

IUpdateHandler::DeployMode deployModeOf(const std::string& text, bool force) {
    if (text == "silent") return force ? dmForced : dmSilent;
    return text == "scheduled" ? dmScheduled : dmAdvertise;
}

IUpdateHandler::FileKind fileKindOf(const std::string& fileType) {
    for (const auto& [name, kind] : kFileKinds)
        if (strcasecmp(name, fileType.c_str()) == 0) return kind;
    return IUpdateHandler::fkOther;
}

/// The record borrows the offer's texts.
IUpdateHandler::ScheduledUpdate headerOf(const FileUpdateResponsePayload& offer, const Json::Value& answer) {
    return {.deployMode = deployModeOf(offer.deployMode, flagOf(answer, "force")),
            .version = offer.version.c_str(),
            .fileKind = fileKindOf(offer.fileType),
            .size = static_cast<int32_t>(std::clamp<int64_t>(offer.size, 0, INT32_MAX)),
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

LDAPInfo directoryOf(const LdapConfigUpdateResponsePayload& ldap) {
    const auto number = [](const std::string& text) { return ConvertTo<int32_t>::From(text, base::dec); };
    return {ldap.server, number(ldap.port), number(ldap.version), ldap.ssl, ldap.mode, ldap.attributes};
}

/// The result of a query cannot tell this: it is a failure also for a user who is in no group.
bool hasReached(const LDAPServersInformation& servers) {
    return servers.configuredServer.succeeded || servers.defaultServer.succeeded;
}

bool isPlainFileName(const std::string& name) {
    constexpr std::string_view kForbidden("/\\\0", 3);
    return !name.empty() && name != "." && name != ".." && name.find_first_of(kForbidden) == name.npos;
}

} // namespace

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

bool UpdateReceiver::take(const Taken& update) {
    if (!m_taken.insert(update).second) return false;
    if (update.id.empty()) LOG_ERROR("Dropped an update that has no id");
    return !update.id.empty();
}

void UpdateReceiver::announce(const std::string& id) {
    ++m_handedOver;
    m_services.notifier.NotifyListeners(&IUpdateEventListener::OnClientUpdateReceived,
                                        UpdateReceivedArgs{id});
}

void UpdateReceiver::forgetAll() {
    m_taken.clear();
    m_unneeded.clear();
}

void UpdateReceiver::forgetFirmware(int32_t productId) {
    std::erase_if(m_taken, [=](const Taken& each) {
        return each.kind == Kind::Firmware && each.productId == productId;
    });
    std::erase_if(m_unneeded, [=](const auto& each) { return each.first.productId == productId; });
}

// --- The tenant's configuration

std::optional<DirectoryFacts> UpdateReceiver::receiveTenantConfig(const Json::Value& answer) {
    const auto tenant = payloadOf<TenantConfigResponsePayload>(answer);
    if (take({Kind::TenantConfig, tenant.id})) {
        LOG_INFO("Applying the tenant configuration " + tenant.id);
        applySettings(tenant.settings);
        m_services.configuration->SetLDAPInfo(directoryOf(tenant.ldap));
        m_services.updatesData->SetAdminConfigUpdateData(
            {tenant.id, tenant.ldap.groups, tenant.ldap.attributes});
    } else if (Platform::now() < m_nextQuery) {
        return {};
    }
    m_nextQuery = Platform::TimePoint::max();
    if (tenant.ldap.groups.empty() && tenant.ldap.attributes.empty()) return {};
    return askDirectory(tenant.ldap);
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

std::optional<DirectoryFacts> UpdateReceiver::askDirectory(const LdapConfigUpdateResponsePayload& ldap) {
    const std::unique_ptr<ILDAPProvider> directory(
        CloudCommon::GetLDAPProvider(m_services.ldapProviderFactory, m_services.configuration));
    if (!directory) return {};

    DirectoryFacts facts;
    bool hasAnswered = false;
    std::vector<std::wstring> groups;
    for (const LdapGroupUpdateResponsePayload& group : ldap.groups) {
        bool isMember = false;
        LDAPServersInformation servers;
        const LDAP_RESULT result =
            directory->isMemberOfGroup(isMember, Converter::ConvertUTF8ToWString(group.query), &servers);
        hasAnswered |= hasReached(servers);
        if (result != LDAP_RESULT_SUCCESS || !isMember) continue;
        facts.groups.push_back(group.groupName);
        groups.push_back(Converter::ConvertUTF8ToWString(group.groupName));
    }

    std::vector<std::wstring> names;
    for (const std::string& name : ldap.attributes)
        names.push_back(Converter::ConvertUTF8ToWString(name));
    LDAPAttributes attributes;
    if (LDAPServersInformation servers; !names.empty()) {
        directory->getUserAttributes(attributes, names, &servers);
        hasAnswered |= hasReached(servers);
    }
    if (!hasAnswered) {
        LOG_ERROR("The directory has not answered. It is asked again in an hour");
        m_nextQuery = Platform::now() + kTimeToNextQuery;
        return {};
    }
    m_services.notifier.NotifyListeners(&IUpdateEventListener::OnLdapGroupsChanged, groups);
    for (const auto& [name, values] : attributes)
        for (const std::wstring& value : values)
            facts.attributes[Converter::ConvertAnyToUTF8String(name)].push_back(
                Converter::ConvertAnyToUTF8String(value));
    return facts;
}

// --- Packages

void UpdateReceiver::receiveFirmware(const Json::Value& answer, const UpdateTarget& device) {
    auto offer = payloadOf<FWUResponsePayload>(answer);
    offer.productId = Converter::ConvertToHexFormattedStr(device.productId);
    m_services.configuration->SetPolicyName(kFirmwarePolicy, offer.policyName, device.productId);
    const Taken taken{Kind::Firmware, offer.id, device.productId, device.serialNumber};
    const auto unneeded = m_unneeded.find(taken);
    if (unneeded != m_unneeded.end() && unneeded->second == device) return;
    if (!take(taken)) return;

    const bool needsRecovery = device.version == "0";
    const auto [result, currentVersion] = FWVersionComparer::CheckVersion(offer);
    if (!needsRecovery && result != IFWCompareStrategy::CR_NEWER && result != IFWCompareStrategy::CR_ERROR) {
        m_taken.erase(taken);
        const bool hasLeft = result == IFWCompareStrategy::CR_SAME && currentVersion == "0";
        if (!hasLeft) m_unneeded[taken] = device;
        LOG_INFO("The device does not need the firmware update " + offer.id);
        return;
    }
    const IUpdateHandler::FWUpdate update{
        headerOf(offer, answer), static_cast<uint16_t>(device.productId), nullptr, true, needsRecovery, 0,
        durationOf(offer)};
    // An offer that was listed before must not stay beside one that runs unasked.
    if (update.deployMode == dmScheduled) withdrawFirmware(device.productId);
    m_services.updateHandler->ReceiveFWUpdate(offer.id.c_str(), update);
    if (update.deployMode != dmScheduled && update.deployMode != dmSilent)
        m_listedFirmware[device.productId] = offer.id;
    announce(offer.id);
}

void UpdateReceiver::withdrawFirmware(int32_t productId) {
    const auto listed = m_listedFirmware.find(productId);
    if (listed == m_listedFirmware.end()) return;
    m_services.updateHandler->RemoveFWUpdate(productId);
    std::erase_if(m_taken, [&](const Taken& each) {
        return each.kind == Kind::Firmware && each.productId == productId && each.id == listed->second;
    });
    m_listedFirmware.erase(listed);
}

void UpdateReceiver::receiveSoftware(const Json::Value& answer) {
    const auto offer = payloadOf<FileUpdateResponsePayload>(answer);
    m_services.configuration->SetPolicyName(kSoftwarePolicy, offer.policyName, kNoProduct);
    if (!take({Kind::Software, offer.id})) return;
    if (!isSafeForSoftware(offer.url)) {
        LOG_ERROR("Dropped the software update " + offer.id + ": its address is plain http");
        return;
    }
    m_services.updateHandler->ReceiveSoftware(
        offer.id.c_str(), {headerOf(offer, answer), IUpdateHandler::SWUpdate::kDesktopSoftware});
    announce(offer.id);
}

// --- Settings

void UpdateReceiver::receiveDeviceSettings(const Json::Value& answer, const UpdateTarget& device) {
    const std::string id = textOf(answer, "id");
    m_services.configuration->SetPolicyName(kDeviceSettingsPolicy, textOf(answer, "policyName"),
                                            device.productId);
    if (!take({Kind::DeviceSettings, id, device.productId, device.serialNumber})) return;
    const std::string password = textOf(answer, "password");
    const std::vector<DevSettingDataLockable> settings = readDeviceSettings(answer["settings"]);
    m_services.updateHandler->ReceiveDevSettUpdate(id.c_str(),
                                                   {.deployMode = dmSilent,
                                                    .pid = static_cast<uint16_t>(device.productId),
                                                    .newPassword = password.c_str(),
                                                    .settingsCount = static_cast<uint32_t>(settings.size()),
                                                    .settings = settings.data()});
    announce(id);
}

void UpdateReceiver::receiveSoftwareSettings(const Json::Value& answer) {
    const std::string id = textOf(answer, "id");
    m_services.configuration->SetPolicyName(kSoftwareSettingsPolicy, textOf(answer, "policyName"),
                                            kNoProduct);
    if (!take({Kind::SoftwareSettings, id}) || id == m_services.updatesData->GetSoftwareSettingsUpdateId())
        return;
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
    const std::filesystem::path path =
        Converter::ConvertAnyToUTF8String(Corvex::PathUtils::getThemesConfigFilePath());
    std::error_code ignored;
    if (std::filesystem::exists(path, ignored) && Corvex::ArchiveUtils::getFileContents(path) == text) return;
    std::filesystem::create_directories(path.parent_path(), ignored);
    if (Corvex::FileReplacement file(path); !file.isOpen() || !file.commit(text))
        LOG_ERROR("The list of soundscape themes could not be written");
}

} // namespace Cloud
