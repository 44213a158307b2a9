#include "ClientRestAPI/UpdateRestService.h"

#include "Api/Devices/DeviceTest.h"
#include "Api/Devices/FirmwareProducts.h"
#include "Api/Devices/IDeviceCache.h"
#include "Api/TesselRuntime.h"
#include "Api/Updates/EnterpriseConnector.h"
#include "Api/Updates/IUpdateNotifier.h"
#include "Api/Updates/uiDFURulesFile.h"
#include "Base/TypeConverter.h"
#include "Firmware/Manager/DFUDevice.h"
#include "Updates/UpdateCoordinator/UpdateCoordinator.h"
#include "Utility/Files/PropertyFile.h"
#include "Utility/Files/StoredFile.h"
#include "Utility/Installation/PathUtils.h"

#include <json/reader.h>

#include <algorithm>
#include <cwchar>
#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <utility>
#include <vector>

namespace fs = std::filesystem;
using Corvex::PathUtils;

namespace LocalApi {
namespace {

/// Indexed by `IUpdateHandler::DeployMode`.
constexpr const char* kModeNames[] = {"dmInvalid", "dmSilent", "dmAdvertise",
                                      "dmLocal",   "dmForced", "dmScheduled"};
constexpr const char* kManualUpdatesOff = "An administrator has switched off manual updates.";
constexpr int64_t kLargestId = 0xFFFF; ///< of a product or a locale
constexpr int64_t kMinutesOfAYear = 366 * 24 * 60;
constexpr size_t kMostRecoveries = 8;
constexpr size_t kLongestInstructions = 1000; ///< so that an offer fits into one answer

/// Answers the firmware's questions once the page's own observer has gone.
struct AbsentUser final : IDFU_UI_Handler {
    void AskToPlugIn(PID_T, IDFU_UI_EventReceiver* receiver) override { receiver->Cancelled(); }
    void AskToRePlug(IDFU_UI_EventReceiver* receiver) override { receiver->Cancelled(); }
} absentUser;

bool allowsLocalArchives() {
    std::string folder;
    PathUtils::getTesselPropFileDirectory(folder);
    return Corvex::PropertyFile(folder + "Tessel.prop").read("localdfu", false);
}

/// Each device has a kept archive of its own.
std::string recoveryIdOf(const IUpdateRequester::DeviceRecoveryData& record) {
    return "recovery-" + fs::path(record.filePath).stem().string();
}

struct Theme {
    std::string name;
    std::string fileName;
    std::string url;

    fs::path file() const { return fs::path(utf8(PathUtils::getThemesDirectory())) / fileName; }
};

std::vector<Theme> readThemes() try {
    Json::Value list;
    const auto text = Corvex::readStoredFile(utf8(PathUtils::getThemesConfigFilePath()));
    if (!Json::Reader().parse(text.value_or(""), list) || !list.isObject()) return {};

    std::vector<Theme> themes;
    for (const Json::Value& entry : std::as_const(list)["themes"]) {
        const auto text = [&](const char* key) {
            return entry.isObject() && entry[key].isString() ? entry[key].asString() : "";
        };
        Theme theme{text("name"), text("fileName"), text("url")};
        if (theme.name.empty()) theme.name = theme.fileName;
        // A name with a folder in it would put the download outside the themes' folder.
        if (!theme.fileName.empty() && theme.fileName.find('/') == std::string::npos) themes.push_back(theme);
    }
    return themes;
} catch (const Json::Exception&) { // The list is nested too deeply.
    return {};
}

std::string withEncodedBlanks(const std::string& address) {
    std::string encoded;
    for (const char letter : address)
        encoded += letter == ' ' ? "%20" : std::string(1, letter);
    return encoded;
}

/// The cache answers without asking the device.
std::optional<CachedDeviceInfo> cachedDevice(int productId) {
    IDeviceCache* cache = nullptr;
    return getDeviceCache(&cache) == 0 ? cache->GetCachedDevice(productId) : std::nullopt;
}

/// An archive does not name its device. It was listed under the name of its file if the device was away.
IUpdateCoordinator::Info namedAfterDevice(IUpdateCoordinator::Info update) {
    if (update.deployMode != IUpdateHandler::dmLocal) return update;
    if (const std::optional<CachedDeviceInfo> device = cachedDevice(update.objId))
        update.description = device->productName;
    return update;
}

} // namespace

UpdateRestService::UpdateRestService(const Framework& framework, CloudLink& cloud, ChangeQueue& changes)
    : m_framework(framework), m_cloud(cloud), m_changes(changes),
      m_observer(std::make_shared<UpdateObserver>(changes, framework.sessions)) {
    if (framework.coordinator) framework.coordinator->RegisterUpdateListener(m_observer);
}

UpdateRestService::~UpdateRestService() {
    m_worker.stop();
    if (m_framework.coordinator) m_framework.coordinator->UnRegisterUpdateListener(m_observer);
    if (m_framework.requester && m_framework.requester->GetUIHandlerDFU() == m_observer.get())
        m_framework.requester->RegisterUIHandlerDFU(&absentUser);
}

Json::Value UpdateRestService::execute(const std::string& command, const Fields& fields) {
    // clang-format off
    static constexpr Command<UpdateRestService> kCommands[] = {
        {"list",            &UpdateRestService::list},
        {"check",           &UpdateRestService::check},
        {"local",           &UpdateRestService::local},
        {"start",           &UpdateRestService::start},
        {"status",          &UpdateRestService::status},
        {"dismiss",         &UpdateRestService::dismiss},
        {"answerreplug",    &UpdateRestService::answerReplug},
        {"cancel",          &UpdateRestService::cancel},
        {"remind",          &UpdateRestService::remind},
        {"clearreconnect",  &UpdateRestService::clearReconnect},
        {"downloadarchive", &UpdateRestService::downloadArchive},
        {"themes",          &UpdateRestService::themes},
        {"downloadtheme",   &UpdateRestService::downloadTheme},
    };
    // clang-format on
    return dispatch(*this, kCommands, command, fields);
}

// --- What is offered

Json::Value UpdateRestService::list(const Fields& fields) {
    // The notifier knows the reminders that the user has turned off, also before the last start.
    std::vector<Info> updates = required(m_framework.notifier).GetUpdates();
    addFailedUpdates(updates);
    std::erase_if(updates, [this](const Info& update) {
        const bool isForUser = update.updateType == utFirmware || update.updateType == utSoftware;
        return !isForUser || hasRecovery(update.objId);
    });
    std::ranges::sort(updates, {}, &Info::updateId);
    if (!m_searchQueued.exchange(true)) m_worker.post([this] { findInterruptedUpdates(); });

    std::error_code ignored;
    // clang-format off
    Json::Value answer = object({
        {"updates",           arrayOf(updates, [this](const Info& update) { return describe(namedAfterDevice(update)); })},
        {"localdfu",          allowsLocalArchives()},
        {"manual",            allowsManualUpdates()},
        {"managed",           m_cloud.isManaged()},
        {"checking",          m_cloud.isChecking()},
        {"reconnectRequired", fs::exists(PathUtils::getReconnectRequiredFilePath(), ignored)},
    });
    // clang-format on
    const std::lock_guard lock(m_mutex);
    answer["interrupted"] = arrayOf(
        m_interrupted, [&](const InterruptedDevice& device) { return describeInterrupted(device, updates); });
    return inPortions(answer, "updates", fields);
}

/// The coordinator does not count a failed update among its offers, although it can be tried again.
void UpdateRestService::addFailedUpdates(std::vector<Info>& updates) const {
    for (const std::string& id : m_observer->failedUpdates()) {
        Info update = m_framework.coordinator->GetInfo(id.c_str());
        update.allowDecline = false; // nobody is reminded of it
        const bool isListed =
            update.updateId.empty() || std::ranges::count(updates, id, &Info::updateId) != 0;
        if (!isListed && update.isUpdateValid) updates.push_back(update);
    }
}

Json::Value UpdateRestService::describe(const Info& update) const {
    const auto reminder = m_chosenReminders.find(update.updateId);
    // clang-format off
    Json::Value described = object({
        {"id",                   update.updateId},
        {"mode",                 kModeNames[update.deployMode]},
        {"updateType",           GetUpdateTypeName(update.updateType)},
        {"productName",          utf8(update.description)},
        {"description",          utf8(update.description)},
        {"currentVersion",       update.currentVersion},
        {"updateVersion",        update.updateVersion},
        {"notesPath",            update.notesPath},
        {"instructions",         utf8(update.instructions.substr(0, kLongestInstructions))},
        {"notificationInterval", reminder == m_chosenReminders.end() ? update.notificationInterval : reminder->second},
        {"allowDecline",         update.allowDecline},
        {"isUpdateValid",        update.isUpdateValid},
        {"objId",                update.objId},
        {"bases",                arrayOf(productIdsOf(ProductSet::basesOf(update.objId)), std::identity())},
        {"maxDuration",          update.maxDuration},
    });
    // clang-format on
    const std::set<int32_t> languages = update.languageIds.value_or(std::set<int32_t>());
    const bool mayHaveAny = !update.languageIds && update.updateType == utFirmware &&
                            DeviceTest::IsLanguageDfuDependent(update.objId);
    if (!languages.empty() || mayHaveAny) described["languages"] = arrayOf(languages, std::identity());
    return described;
}

IUpdateCoordinator::Info UpdateRestService::listedUpdate(const std::string& id) const {
    Info update = required(m_framework.coordinator).GetInfo(id.c_str());
    if (update.updateId.empty()) throw Refusal("This update is no longer offered.");
    return update;
}

bool UpdateRestService::allowsManualUpdates() const {
    return !m_framework.configuration ||
           !m_framework.configuration->GetUserPreferences().disableManualUpdate.value;
}

Json::Value UpdateRestService::check(const Fields& fields) {
    if (fields.has("pid")) fields.number("pid", 0, kLargestId, 16);
    if (!allowsManualUpdates()) throw Refusal(kManualUpdatesOff);
    if (!m_cloud.isManaged()) throw Refusal("No source of updates is set up on this computer.");
    m_cloud.expectCheck();
    m_worker.post([connector = m_cloud.connector(), pid = fields.textOr("pid", "")] {
        pid.empty() ? connector->CheckForUpdates() : connector->CheckForFWUpdate({pid.c_str()});
    });
    return done();
}

Json::Value UpdateRestService::local(const Fields& fields) {
    const std::string& id = fields.text("id");
    const std::string& path = fields.text("path");
    UpdateCoordinator& coordinator = required(m_framework.coordinator);
    if (!allowsLocalArchives() || !allowsManualUpdates()) throw Refusal(kManualUpdatesOff);
    uiDFURulesFile rules;
    std::error_code ignored;
    if (!path.starts_with('/') || !fs::is_regular_file(path, ignored) || !uiDecodeRulesFile(path, rules) ||
        rules.type != "firmware")
        throw Refusal("That file is not a firmware archive.");

    IUpdateHandler::FWUpdate update;
    update.pid = static_cast<uint16_t>(std::stoi(rules.productId, nullptr, 16));
    const std::optional<CachedDeviceInfo> device = cachedDevice(update.pid);
    const std::wstring name = device ? device->productName : wide(fs::path(path).stem());
    update.deployMode = IUpdateHandler::dmLocal;
    update.url = path.c_str();
    update.version = rules.version.c_str();
    update.notesUrl = rules.releaseNotes.c_str();
    update.displayName = name.c_str();
    update.isUpdateValid = true;
    update.maxDuration = rules.updateDuration;
    update.languageIds.emplace(rules.languageIds.begin(), rules.languageIds.end());
    coordinator.ReceiveFWUpdate(id.c_str(), update);
    return done();
}

Json::Value UpdateRestService::remind(const Fields& fields) {
    const uint64_t minutes = fields.number("minutes", 0, kMinutesOfAYear);
    const Info update = listedUpdate(fields.text("id"));
    required(m_framework.notifier).SetNotifyInterval(update.updateId.c_str(), minutes);
    m_chosenReminders[update.updateId] = minutes;
    if (m_cloud.connector())
        m_cloud.connector()->SetUpdateNotificationStatus({update.updateId.c_str(), minutes > 0});
    return done();
}

// --- Running an update

Json::Value UpdateRestService::start(const Fields& fields) {
    IUpdateCoordinator::UpdateParamMap parameters;
    if (fields.has("dfuparamLang"))
        parameters[DFUParam::kLanguageId] = std::to_wstring(fields.number("dfuparamLang", 1, kLargestId));
    if (fields.has("dfuparamRecovery") && fields.boolean("dfuparamRecovery"))
        parameters[DFUParam::kRecovery] = L"true";

    // A device in its bootloader cannot tell its language.
    if (const uint16_t language = listRecovery(fields.text("id")); language != 0)
        parameters.try_emplace(DFUParam::kLanguageId, std::to_wstring(language));
    const Info update = namedAfterDevice(listedUpdate(fields.text("id")));
    const bool isNeeded =
        update.deployMode == IUpdateHandler::dmForced || parameters.contains(DFUParam::kRecovery);
    if (!isNeeded && !allowsManualUpdates()) throw Refusal(kManualUpdatesOff);
    run(update, parameters);
    return done();
}

void UpdateRestService::run(const Info& update, IUpdateCoordinator::UpdateParamMap parameters) {
    m_observer->beginRun(update);
    m_worker.post([this, update, parameters]() mutable {
        if (update.updateType == utFirmware) {
            // Register for each run, because a silent update replaces the handler with its own.
            if (m_framework.requester) m_framework.requester->RegisterUIHandlerDFU(m_observer.get());
            // A second try may find the device in its bootloader, where the first one has left it.
            if (!DFUHelper::DFUDevice::GetNonopDevPath(update.objId).empty())
                parameters[DFUParam::kRecovery] = L"true";
        }
        if (m_framework.coordinator->StartUpdate(update.updateId.c_str(), parameters) != 0)
            m_observer->UpdateStatusChange({.state = UpdateState::Failed,
                                            .failReason = UpdFailReason::ResourceBusy,
                                            .updateType = update.updateType});
    });
}

Json::Value UpdateRestService::status(const Fields&) {
    Json::Value run = m_observer->describeRun();
    run["inCall"] = m_framework.sessions && m_framework.sessions->isAnyCallActive();
    return run;
}

Json::Value UpdateRestService::dismiss(const Fields&) {
    // Reading the state of an update that is done takes it off the coordinator's list.
    if (const std::string id = m_observer->dismissRun(); !id.empty())
        m_framework.coordinator->GetUpdateStatus(id.c_str());
    return done();
}

Json::Value UpdateRestService::answerReplug(const Fields& fields) {
    const std::string& answer = fields.text("answer");
    if (answer != "replugged" && answer != "cancelled")
        throw Refusal("The answer must be replugged or cancelled.");
    const bool isCancelled = answer == "cancelled";
    IDFU_UI_EventReceiver* const receiver = m_observer->takeQuestion(isCancelled);
    if (!receiver) throw Refusal("No update waits for the device to be plugged in again.");
    isCancelled ? receiver->Cancelled() : receiver->RePlugged();
    return done();
}

Json::Value UpdateRestService::cancel(const Fields&) {
    m_worker.post(
        [this, id = m_observer->giveUpRun()] { m_framework.coordinator->CancelUpdate(id.c_str()); });
    return done();
}

Json::Value UpdateRestService::clearReconnect(const Fields&) {
    std::error_code error;
    fs::remove(PathUtils::getReconnectRequiredFilePath(), error);
    if (error) throw Refusal("The note could not be removed: " + error.message() + ".");
    return done();
}

// --- Interrupted updates

void UpdateRestService::findInterruptedUpdates() {
    m_searchQueued = false;
    if (!m_framework.requester) return;
    std::vector<InterruptedDevice> found;
    if (!m_framework.requester->IsAnyDFUongoing()) {
        std::vector<IUpdateRequester::DeviceRecoveryData> records(kMostRecoveries);
        uint32_t count = records.size();
        const auto result = m_framework.requester->GetRecoveriesFromLocalStore(&count, records.data());
        records.resize(result == IUpdateRequester::RecoveryFound ? count : 0);
        for (const auto& record : records)
            found.push_back({record, {record.pid}});
        const bool isAlone = result != IUpdateRequester::MoreThanOneDevice;
        if (const auto devices = !isAlone || result == IUpdateRequester::NoRecoveryData
                                     ? DFUHelper::DFUDevice::detail::GetNonopDevices(1)
                                     : std::nullopt)
            for (const auto& device : *devices) {
                const std::span products(device.candidateProductIds, device.candidateCount);
                found.push_back({{.pid = device.productId}, {products.begin(), products.end()}, isAlone});
            }
    }
    const auto describeAll = [](const std::vector<InterruptedDevice>& devices) {
        return arrayOf(devices, [](const auto& device) { return describeInterrupted(device, {}); });
    };
    const std::lock_guard lock(m_mutex);
    if (describeAll(found) != describeAll(m_interrupted)) m_changes.add("updates");
    m_interrupted = std::move(found);
}

/// A device without a kept archive is recovered by an offer for one of the products that it may be. An offer
/// from a local file may be named after the file, so it does not name the device.
Json::Value UpdateRestService::describeInterrupted(const InterruptedDevice& device,
                                                   const std::vector<Info>& updates) {
    const auto offer = std::ranges::find_if(
        updates, [&](const Info& update) { return std::ranges::count(device.products, update.objId) != 0; });
    const bool isOffered = offer != updates.end();
    const std::string offerId = isOffered && device.isAlone ? offer->updateId : "";
    const bool isNamed =
        !*device.record.productName && isOffered && offer->deployMode != IUpdateHandler::dmLocal;
    return object({{"pid", device.record.pid},
                   {"name", utf8(isNamed ? offer->description : device.record.productName)},
                   {"alone", device.isAlone},
                   {"id", *device.record.filePath ? recoveryIdOf(device.record) : offerId}});
}

/// Whether the product waits in its bootloader and its archive is kept, so that its recovery is offered in
/// place of any other update.
bool UpdateRestService::hasRecovery(int productId) {
    const std::lock_guard lock(m_mutex);
    return std::ranges::any_of(m_interrupted, [=](const InterruptedDevice& device) {
        return device.record.pid == productId && *device.record.filePath;
    });
}

/// Lists the kept archive of an interrupted update when `id` names one. It replaces the product's other
/// offer, so this happens only when the user has chosen it. Returns the language that was being written, or 0
/// when that is not known.
uint16_t UpdateRestService::listRecovery(const std::string& id) {
    std::unique_lock lock(m_mutex);
    const auto found = std::ranges::find(
        m_interrupted, id, [](const InterruptedDevice& device) { return recoveryIdOf(device.record); });
    if (found == m_interrupted.end() || !*found->record.filePath) return 0;
    const IUpdateRequester::DeviceRecoveryData record = found->record;
    lock.unlock();

    IUpdateHandler::FWUpdate update;
    update.deployMode = IUpdateHandler::dmLocal;
    update.url = record.filePath;
    update.displayName = record.productName;
    update.pid = record.pid;
    update.isUpdateValid = true;
    update.recovery = true;
    update.nextComponent = record.nextComponent;
    update.interruptedId = record.updateId;
    required(m_framework.coordinator).ReceiveFWUpdate(id.c_str(), update);
    return record.langId;
}

// --- Downloads

Json::Value UpdateRestService::downloadArchive(const Fields& fields) {
    IUpdateHandler::FWDownload download{.deployMode = IUpdateHandler::dmAdvertise};
    download.pid = static_cast<uint16_t>(fields.number("pid", 0, kLargestId, 16));
    const std::string source = listedUpdate(fields.text("id")).updateId;
    const std::optional<CachedDeviceInfo> device = cachedDevice(download.pid);
    if (!device) throw Refusal("This device is not connected.");
    // The job looks for the number's hexadecimal digits, which must be those that the device has reported.
    download.deviceVersion = std::wcstoul(device->firmware.usbFW.value_or(L"").c_str(), nullptr, 16);

    const std::string id = source + "1";
    m_framework.coordinator->ReceiveFWUDownload(source.c_str(), id.c_str(), download);
    Info listed = listedUpdate(id);
    listed.description = device->productName;
    run(listed, {});
    return done();
}

Json::Value UpdateRestService::themes(const Fields& fields) {
    const auto describeTheme = [this](const Theme& theme) {
        std::error_code ignored;
        return object({{"name", theme.name},
                       {"fileName", theme.fileName},
                       {"downloaded", fs::exists(theme.file(), ignored)},
                       {"downloading", m_observer->isDownloading(theme.name)}});
    };
    Json::Value answer;
    answer["themes"] = arrayOf(readThemes(), describeTheme);
    return inPortions(answer, "themes", fields);
}

Json::Value UpdateRestService::downloadTheme(const Fields& fields) {
    const std::vector<Theme> all = readThemes();
    const auto theme = std::ranges::find(all, fields.text("name"), &Theme::name);
    if (theme == all.end() || theme->url.empty()) throw Refusal("There is no such theme to download.");
    UpdateCoordinator& coordinator = required(m_framework.coordinator);
    if (!m_observer->beginDownload(theme->name)) return done();

    const std::string id = theme->name + "1";
    const std::string url = withEncodedBlanks(theme->url);
    coordinator.ReceiveVerdantThemeDownload(theme->name.c_str(), id.c_str(),
                                            {IUpdateHandler::dmAdvertise, url.c_str(), theme->file()});
    if (coordinator.StartUpdate(id.c_str()) != 0)
        m_observer->UpdateStatusChange({.state = UpdateState::Failed, .updateType = utVerdantTheme});
    return done();
}

} // namespace LocalApi
