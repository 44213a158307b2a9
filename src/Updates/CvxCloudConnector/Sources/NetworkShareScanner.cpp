#include "Updates/CvxCloudConnector/Sources/NetworkShareScanner.h"

#include "Base/JsonDeSerializer.h"
#include "Base/TypeConverter.h"
#include "Base/VersionComparator.h"
#include "Updates/Common/CloudCommon.h"
#include "Updates/CvxCloudConnector/Sources/SettingsAnswers.h"
#include "Updates/UpdateCoordinator/UpdateCoordinatorUtils.h"
#include "Utility/Files/Unzipper.h"
#include "Utility/Installation/PathUtils.h"
#include "Utility/Network/ILDAPProvider.h"
#include "Utility/Network/IShareMounter.h"

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace fs = std::filesystem;

namespace Cloud {
namespace {

constexpr std::string_view kPackagePrefix = "cvxpem";
/// After this time the directory is asked again about a membership. Until it answers, its last answer holds.
constexpr std::chrono::minutes kMembershipLifetime{60};

// clang-format off
const std::map<UpdateType, const char*> kDescriptorTypes{
    {utSoftware,         "software"},
    {utSoftwareSettings, "softwareSettings"},
    {utFirmware,         "firmware"},
    {utDeviceSettings,   "deviceSettings"},
};
// clang-format on

/// The folder in which a share can be read while this object lives.
class MountedShare {
public:
    MountedShare(const std::string& share, const std::function<bool()>& giveUp)
        : m_share(share), m_folder(share) {
        if (!Corvex::PathUtils::isNetworkSharePath(share)) return;
        m_mounter.reset(createShareMounter());
        m_mounter->init();
        m_mounter->adjustShareUrl(m_share);
        m_folder = m_share;
        if (m_mounter->mount(m_folder, giveUp) != 0) m_folder.clear();
    }
    ~MountedShare() {
        if (!m_mounter) return;
        if (!m_folder.empty()) m_mounter->unmount(m_share);
        m_mounter->exit();
    }

    /// The path is empty when the share could not be mounted.
    const std::string& folder() const { return m_folder; }
    /// Returns the address under which a job can fetch the file later.
    std::string addressOf(const std::string& name) const { return fs::path(m_share) / name; }

private:
    std::string m_share;
    std::string m_folder;
    std::unique_ptr<IShareMounter> m_mounter;
};

/// Returns nothing when there is no such entry, and a null value when the entry holds no JSON object.
std::optional<Json::Value> readObject(const fs::path& archive, std::string_view name) {
    const std::optional<std::string> text = Corvex::readEntry(archive, name);
    return text ? std::optional(parseObject(*text)) : std::nullopt;
}

} // namespace

struct NetworkShareScanner::Package {
    Json::Value descriptor;
    std::string type;
    int32_t productId = 0; ///< 0 where no device is meant
    std::optional<std::vector<LdapGroupUpdateResponsePayload>> groups = {};

    static std::optional<Package> read(const fs::path& file, const std::string& address) {
        const Json::Value descriptor = readObject(file, "descriptor.json").value_or(Json::Value());
        Package package{descriptor, textOf(descriptor, "type")};
        if (package.type.empty()) return {};
        if (package.type == "firmware" || package.type == "deviceSettings")
            package.productId = UpdateCoordinatorUtils::hexstr_to_int(textOf(descriptor, "productId"));
        package.descriptor["url"] = address;
        package.descriptor["fileType"] = "zip";
        package.descriptor.removeMember("size"); // The package holds more than the archive alone.
        if (const std::optional<Json::Value> groups = readObject(file, "groups.json")) {
            if (groups->isNull()) return {};
            JsonDeSerializer(*groups).getArray("groups", package.groups.emplace());
        }
        return package;
    }

    /// A version that cannot be compared counts as the lowest, or it would keep every later package out.
    std::string version() const {
        const std::string text = textOf(descriptor, descriptor.isMember("version") ? "version" : "setid");
        return VersionComparator::compare(text, text, false) == 0 ? text : "0";
    }
};

void NetworkShareScanner::Init() {
    FUNCLOG;
    requestPoll();
    startPolling();
}

UpdateSource::Outcome NetworkShareScanner::poll(bool userAsked) {
    m_directory.reset();
    const std::string share = m_services.configuration->GetServerInfo().networkShare;
    if (share.empty()) return Outcome::None;
    if (userAsked) m_memberships.clear();
    const std::optional<Packages> packages = readShare(share);
    if (!packages) return Outcome::Failed;

    if (const Json::Value* const tenant = choose(*packages, "tenantConfig")) {
        const std::string directory = m_services.configuration->GetLDAPInfo().server;
        m_directory.reset(); // The configuration may name another one.
        m_receiver.receiveTenantConfig(*tenant);
        if (directory != m_services.configuration->GetLDAPInfo().server) m_memberships.clear();
    }
    withdrawMissing(*packages);
    if (const Json::Value* const settings = choose(*packages, "softwareSettings"))
        m_receiver.receiveSoftwareSettings(*settings);
    receiveForDevices(*packages);
    if (const Json::Value* const software = choose(*packages, "software"))
        m_receiver.receiveSoftware(*software);
    return isEnding() ? Outcome::None : Outcome::Succeeded;
}

void NetworkShareScanner::afterPoll() {
    m_receiver.askDirectory([](const DirectoryFacts&) { return true; }); // The listeners alone want them.
}

std::optional<NetworkShareScanner::Packages> NetworkShareScanner::readShare(const std::string& share) const {
    const MountedShare mounted(share, [this] { return isEnding(); });
    std::error_code error;
    std::set<fs::path> files;
    for (fs::directory_iterator file(mounted.folder(), error); !error && file != fs::directory_iterator();
         file.increment(error))
        if (file->path().filename().string().starts_with(kPackagePrefix)) files.insert(file->path());
    if (error) {
        LOG_ERROR("The network share cannot be read: " + error.message());
        return {};
    }

    Packages packages;
    for (const fs::path& file : files) {
        if (isEnding() || !fs::is_regular_file(file, error)) continue;
        if (std::optional<Package> package = Package::read(file, mounted.addressOf(file.filename())))
            packages.push_back(std::move(*package));
        else
            LOG_ERROR("The package " + file.filename().string() + " has no usable description");
    }
    return packages;
}

void NetworkShareScanner::withdrawMissing(const Packages& packages) {
    for (const PolicyTarget& target : m_receiver.targetsWithPolicy()) {
        const Json::Value* const offer = choose(packages, kDescriptorTypes.at(target.type), target.productId);
        if (isEnding()) return;
        m_receiver.keepOnly(target, offer ? std::set{textOf(*offer, "id")} : std::set<std::string>());
    }
}

void NetworkShareScanner::receiveForDevices(const Packages& packages) {
    if (std::ranges::none_of(packages, &Package::productId)) return;
    for (const UpdateTarget& device : findTargets()) {
        const Json::Value* const firmware = choose(packages, "firmware", device.productId);
        if (firmware && !isReconnectDue()) m_receiver.receiveFirmware(*firmware, device);
        if (const Json::Value* const settings = choose(packages, "deviceSettings", device.productId))
            m_receiver.receiveDeviceSettings(*settings, device);
    }
}

const Json::Value* NetworkShareScanner::choose(const Packages& packages, std::string_view type,
                                               int32_t productId) {
    const Package* best = nullptr;
    for (const Package& package : packages) {
        if (package.type != type || package.productId != productId) continue;
        if (best && VersionComparator::compare(package.version(), best->version(), false) < 0) continue;
        const auto hasUser = [this](const auto& group) { return !isEnding() && isMember(group); };
        if (!package.groups || std::ranges::any_of(*package.groups, hasUser)) best = &package;
    }
    return best && !isEnding() ? &best->descriptor : nullptr;
}

std::shared_ptr<ILDAPProvider> NetworkShareScanner::directoryOfPoll() {
    if (!m_directory)
        m_directory.reset(CloudCommon::GetLDAPProvider(
            m_services.ldapProviderFactory, m_services.configuration, [this] { return isEnding(); }));
    return m_directory;
}

bool NetworkShareScanner::isMember(const LdapGroupUpdateResponsePayload& group) {
    const auto known = m_memberships.find(group.query);
    if (known != m_memberships.end() && Platform::now() < known->second.validUntil)
        return known->second.isMember;

    const std::shared_ptr<ILDAPProvider> directory = directoryOfPoll();
    bool isMember = false;
    LDAPServersInformation servers;
    if (directory) directory->isMemberOfGroup(isMember, wide(group.query), &servers);
    if (isEnding()) return false; // The question may have been cut short.
    if (hasReached(servers)) {
        m_services.updatesData->SetInGroup(group.query, isMember);
    } else {
        LOG_ERROR("The directory has not told whether the user is in the group " + group.groupName);
        isMember = m_services.updatesData->IsInGroup(group.query);
    }
    m_memberships[group.query] = {isMember, Platform::now() + kMembershipLifetime};
    return isMember;
}

} // namespace Cloud
