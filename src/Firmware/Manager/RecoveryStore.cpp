#include "Firmware/Manager/RecoveryStore.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/FWUConfigArchive.h"
#include "Api/Devices/OwnedDeviceDecorator.h"
#include "Api/Devices/ProductIds.h"
#include "DeviceManager/HID/HidAccess.h"
#include "Firmware/Manager/DFUDevice.h"
#include "Utility/Files/ArchiveUtils.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <mutex>
#include <optional>
#include <ranges>
#include <set>
#include <span>
#include <string>
#include <system_error>
#include <utility>
#include <vector>

namespace fs = std::filesystem;

namespace RecoveryStore {

namespace {

using Recovery = IUpdateRequester::DeviceRecoveryData;
using NonOperDevice = IDeviceManagerInternal::NonOperDevice;

constexpr int32_t kMostNonopDevices = 20;
constexpr int kMostDevices = 4; ///< of one product that have a record
/// The copy may later be flashed without anybody watching, so nobody else may change it.
constexpr mode_t kCopyRights = 0600;

/// Returns an empty path when the user's data folder is not available.
fs::path storeFolder() {
    std::wstring folder;
    FWUHelper::getFWUpgradeCfgPath(folder);
    return utf8(folder);
}

bool owesSettings(const FWUConfig& config) {
    const auto isOwed = [](int32_t value) { return value != FWUConfig::kNothingOwed; };
    return isOwed(config.AudioSensing) || isOwed(config.VoipBandwidth) || isOwed(config.MobileBandwidth) ||
           isOwed(config.PstnBandwidth) || config.SecureConnection || !config.LockedBase.empty();
}

/// Whether the record was made for this working device. Without a serial number the port tells.
bool isFor(const FWUConfig& config, const std::wstring& serialNumber, uint32_t port) {
    return config.SerialNumber == serialNumber && (!serialNumber.empty() || config.Port == port);
}

/// The files of one device.
struct Entry {
    explicit Entry(fs::path file)
        : record(std::move(file)), copy(fs::path(record).replace_extension(".zip")) {}

    bool read(FWUConfig& config) const { return serializer().Deserialize(config); }
    bool write(const FWUConfig& config) const { return serializer().Serialize(config); }
    Corvex::Serializer<FWUConfig> serializer() const { return Corvex::Serializer<FWUConfig>(wide(record)); }
    /// Returns an empty record for one that cannot be read.
    FWUConfig config() const {
        FWUConfig config;
        return read(config) ? config : FWUConfig();
    }
    std::wstring serialNumber() const { return config().SerialNumber; }
    bool hasArchive() const {
        std::error_code error;
        return fs::is_regular_file(copy, error);
    }
    bool isNeeded() const { return hasArchive() || owesSettings(config()); }
    fs::file_time_type time() const {
        std::error_code error;
        return fs::last_write_time(record, error);
    }
    /// Orders the records by how likely their device waits for them.
    auto urgency() const {
        const FWUConfig own = config();
        return std::pair(!own.StillWorks || owesSettings(own), time());
    }

    fs::path record, copy;
};

struct Entries {
    std::vector<Entry> known; ///< the most urgent first
    std::optional<Entry> free;
};

Entries entriesOf(const fs::path& folder, PID_T pid) {
    Entries entries;
    for (int number = 1; number <= kMostDevices; ++number) {
        const std::wstring suffix = number == 1 ? L"" : L"_" + std::to_wstring(number);
        const Entry entry(folder / (longtowstr(pid, 16) + suffix + L".xml"));
        if (entry.isNeeded())
            entries.known.push_back(entry);
        else if (!entries.free)
            entries.free = entry;
    }
    std::ranges::sort(entries.known, std::greater<>(), &Entry::urgency);
    return entries;
}

template <typename Condition>
std::optional<Entry> firstOf(const std::vector<Entry>& known, Condition condition) {
    const auto found = std::ranges::find_if(known, condition);
    return found == known.end() ? std::nullopt : std::optional(*found);
}

std::optional<Entry> entryOfDevice(const std::vector<Entry>& known, const std::wstring& serialNumber) {
    return firstOf(known, [&](const Entry& entry) { return entry.serialNumber() == serialNumber; });
}

/// Whether the device in its bootloader at this port was probably cut there. One that still works was not.
bool wasCutAt(uint32_t port, const FWUConfig& config) {
    return port != 0 && config.Port == port && !config.StillWorks;
}

std::optional<Entry> entryAtPort(const std::vector<Entry>& known, uint32_t port) {
    return firstOf(known, [=](const Entry& entry) { return wasCutAt(port, entry.config()); });
}

/// Returns the entry that a working device may take over. Without a serial number that is never the one of a
/// device that may wait in its bootloader, even at the same port, nor one that owes settings at another port.
std::optional<Entry> entryOfWorking(const std::vector<Entry>& known, const std::wstring& serialNumber,
                                    uint32_t port) {
    if (!serialNumber.empty()) return entryOfDevice(known, serialNumber);
    return firstOf(known, [=](const Entry& entry) {
        const FWUConfig config = entry.config();
        return config.SerialNumber.empty() && config.StillWorks &&
               (config.Port == port || !owesSettings(config));
    });
}

/// Returns the entry that the update of this device goes on with or begins. When there is no room, the least
/// urgent one gives way. A device in its bootloader has no serial number here.
Entry entryFor(const fs::path& folder, PID_T pid, const std::optional<std::wstring>& serialNumber,
               uint32_t port, const fs::path& archive) {
    const Entries entries = entriesOf(folder, pid);
    const std::vector<Entry>& known = entries.known;
    std::optional<Entry> own;
    if (!serialNumber) {
        own = firstOf(known, [&](const Entry& entry) {
            std::error_code error;
            return fs::equivalent(archive, entry.copy, error);
        });
        if (!own) own = entryAtPort(known, port);
        if (!own && !known.empty()) own = known.front();
    } else {
        own = entryOfWorking(known, *serialNumber, port);
    }
    if (own) return *own;
    return entries.free ? *entries.free : known.back();
}

bool keepArchive(const fs::path& archive, const fs::path& copy) {
    std::error_code error;
    if (fs::equivalent(archive, copy, error)) return true;
    fs::create_directories(copy.parent_path(), error);
    const std::string content = Corvex::ArchiveUtils::getFileContents(archive);
    Corvex::FileReplacement file(copy);
    if (!content.empty() && file.isOpen() && file.commit(content, kCopyRights)) return true;
    error.assign(errno, std::generic_category());
    LOG_ERROR("Copying bundle for DFU recovery failed, code = %d, message = %s", error.value(),
              error.message().c_str());
    return false;
}

void removeFile(const fs::path& file) {
    std::error_code error;
    fs::remove(file, error);
    if (error)
        LOG_ERROR("Removing file %s, code = %d, message = %s", file.c_str(), error.value(),
                  error.message().c_str());
    else
        LOG_INFO("Removing file %s succeeded", file.c_str());
}

/// Leaves only the settings that the record owes to its device, which works. The archive goes before the
/// record: alone it would make a finished update look cut.
void keepOnlyOwedSettings(const Entry& entry) {
    noteWorking(entry.record);
    removeFile(entry.copy);
    if (!owesSettings(entry.config())) removeFile(entry.record);
}

/// Collects what a search has to log, and writes it at the end unless the last search has written the same:
/// the page searches every 2 seconds.
class SearchLog {
public:
    SearchLog() = default;
    ~SearchLog() {
        static std::mutex mutex;
        static Lines written;
        const std::lock_guard lock(mutex);
        if (m_lines.empty() || m_lines == written) return;
        for (const auto& [level, line] : m_lines)
            TESSEL_LOG(level, line);
        written = std::move(m_lines);
    }
    SearchLog(const SearchLog&) = delete;
    SearchLog& operator=(const SearchLog&) = delete;

    void info(std::string line) { m_lines.emplace_back(LogLevelInfo, std::move(line)); }
    void warn(std::string line) { m_lines.emplace_back(LogLevelWarn, std::move(line)); }

private:
    using Lines = std::vector<std::pair<LogLevel, std::string>>;
    Lines m_lines;
};

struct Match {
    Entry entry;
    bool isOthers; ///< or may be, so that the device may have been cut at an earlier component
};

/// Returns the entry with which the device in its bootloader can be repaired: its own, or else that of its
/// port or the most urgent one.
std::optional<Match> bestEntryFor(const fs::path& folder, PID_T pid, const std::wstring& serialNumber,
                                  uint32_t port, SearchLog& log) {
    std::vector<Entry> known = entriesOf(folder, pid).known;
    std::erase_if(known, [&](const Entry& entry) {
        if (entry.hasArchive()) return false;
        log.warn("Could not find file (mentioned in recovery data): " + entry.copy.string());
        return true;
    });
    if (known.empty()) return std::nullopt;
    const auto own = serialNumber.empty() ? std::nullopt : entryOfDevice(known, serialNumber);
    if (own) return Match{*own, false};
    return Match{entryAtPort(known, port).value_or(known.front()), !serialNumber.empty() || known.size() > 1};
}

Recovery recoveryOf(const Entry& entry, PID_T pid) {
    const FWUConfig config = entry.config();
    Recovery recovery;
    recovery.pid = pid;
    setTextField(recovery.productName, config.ProductName);
    setTextField(recovery.filePath, entry.copy.string());
    setTextField(recovery.updateId, config.UpdateID);
    setTextField(recovery.lastFirmwareVersion, config.LastFirmwareVersion);
    setTextField(recovery.serialNumber, config.SerialNumber);
    recovery.langId = config.LangId;
    recovery.nextComponent = config.nextComponent;
    return recovery;
}

/// An interrupted update that can be offered for a device in its bootloader.
struct Offer {
    Recovery recovery;
    uint32_t port;   ///< of the device
    bool isNamed;    ///< the device's serial number says that the update is its own
    bool isOwn;      ///< that or its port says so
    bool isDoubtful; ///< the device that was updated still works, and this one may be another product
    std::pair<bool, fs::file_time_type> urgency;

    auto likelihood() const { return std::pair(isOwn, urgency); }
};

/// Returns one offer for each product that the device may be, the likeliest first. Products share a
/// bootloader, and a failed update of another one leaves a record too.
std::vector<Offer> offersFor(const NonOperDevice& device, SearchLog& log) {
    const fs::path folder = storeFolder();
    const uint32_t port = hidal_private_get_location_id(device.devicePath);
    std::vector<Offer> offers;
    if (folder.empty()) return offers;
    for (const PID_T pid : std::span(device.candidateProductIds, device.candidateCount)) {
        const std::optional<Match> match = bestEntryFor(folder, pid, device.serialNumber, port, log);
        if (!match) continue;
        Recovery recovery = recoveryOf(match->entry, pid);
        if (match->isOthers) recovery.nextComponent = 0;
        const FWUConfig record = match->entry.config();
        const bool canBeNamed = *device.serialNumber && !record.SerialNumber.empty();
        const bool isNamed = canBeNamed && record.SerialNumber == device.serialNumber;
        const bool isOwn = canBeNamed ? isNamed : wasCutAt(port, record);
        const bool isDoubtful = record.StillWorks && !isNamed && device.candidateCount > 1;
        offers.push_back({recovery, port, isNamed, isOwn, isDoubtful, match->entry.urgency()});
    }
    std::ranges::stable_sort(offers, std::greater<>(), &Offer::likelihood);
    return offers;
}

/// Returns nothing when an image could get into the wrong one of several devices. They may have changed their
/// ports since they were cut, so all records that fit one must be of one product.
std::optional<std::vector<Offer>> offersForAll(const std::vector<NonOperDevice>& devices, SearchLog& log) {
    if (devices.size() == 1) return offersFor(devices.front(), log);
    std::vector<Offer> all;
    for (const NonOperDevice& device : devices) {
        // The library of the CSR handlers takes the first loader that it finds.
        const bool isChosenByPort = device.productId != ProductId::kHidCsrBootloader;
        const std::vector<Offer> offers = offersFor(device, log);
        if (!isChosenByPort || offers.size() != 1 || !offers.front().isOwn) return std::nullopt;
        all.push_back(offers.front());
    }
    return all;
}

} // namespace

Record save_DFU_params(const char* archivePath, const DFUFileDescriptor& first, const char* updateId,
                       int nextComponent, const char* lastFirmwareVersion, uint32_t runPort) {
    LOG_INFO("Storing DFU recovery params");
    LOG_DEBUG("Next: %d", nextComponent);
    const fs::path folder = storeFolder();
    if (folder.empty()) {
        LOG_WARN("Storing DFU recovery params failed: the upgrade bundle path is not available");
        return {};
    }
    const auto serialNumber = xcptnet(std::optional<std::wstring>(), [&] {
        return DFUHelper::DFUDevice::serialNumberOf(first.pid, runPort);
    });
    const uint32_t port = runPort != 0 ? runPort : DFUHelper::DFUDevice::portOf(first.pid);
    const Entry entry = entryFor(folder, first.pid, serialNumber, port, archivePath);
    FWUConfig earlier;
    entry.read(earlier);
    FWUConfig config(longtowstr(first.pid, 16).c_str(), L"", wide(entry.copy).c_str(),
                     serialNumber.value_or(earlier.SerialNumber).c_str(), wide(updateId).c_str(),
                     static_cast<uint16_t>(first.languageId), nextComponent, wide(lastFirmwareVersion));
    // A recovery at another port does not prove that the record is this device's.
    config.Port = serialNumber || earlier.Port == 0 ? port : earlier.Port;
    void_xcptnet([&] { config.ProductName = OwnedDeviceDecorator(first.pid).getProductName(); });
    // A device in its bootloader does not report its name.
    if (config.ProductName.empty()) config.ProductName = earlier.ProductName;
    if (isFor(earlier, config.SerialNumber, config.Port)) {
        config.AudioSensing = earlier.AudioSensing;
        config.VoipBandwidth = earlier.VoipBandwidth;
        config.MobileBandwidth = earlier.MobileBandwidth;
        config.PstnBandwidth = earlier.PstnBandwidth;
        config.SecureConnection = earlier.SecureConnection;
        config.LockedBase = earlier.LockedBase;
    }
    if (!keepArchive(archivePath, entry.copy)) removeFile(entry.copy); // it would be another update's archive
    if (entry.write(config)) LOG_INFO("DFU recovery params saved");
    return entry.record;
}

Record begin(PID_T pid) {
    const fs::path folder = storeFolder();
    const auto serialNumber = DFUHelper::DFUDevice::serialNumberOf(pid);
    if (folder.empty() || !serialNumber) return {};
    const uint32_t port = DFUHelper::DFUDevice::portOf(pid);
    const Entry entry = entryFor(folder, pid, serialNumber, port, {});
    if (entry.isNeeded()) {
        if (isFor(entry.config(), *serialNumber, port)) return entry.record;
        removeFile(entry.copy); // it is another device's
    }
    FWUConfig config;
    config.ProductID = longtowstr(pid, 16);
    config.SerialNumber = *serialNumber;
    config.Port = port;
    config.StillWorks = true;
    entry.write(config);
    return entry.record;
}

Record recordOf(PID_T pid, uint32_t port) {
    const std::vector<Entry> known = entriesOf(storeFolder(), pid).known;
    if (known.empty()) return {}; // looking for the device may take some seconds
    const auto serialNumber = DFUHelper::DFUDevice::serialNumberOf(pid, port);
    if (!serialNumber) return {};
    const auto own =
        entryOfWorking(known, *serialNumber, port != 0 ? port : DFUHelper::DFUDevice::portOf(pid));
    return own ? own->record : Record();
}

FWUConfig read(const Record& record) {
    return Entry(record).config();
}

void change(const Record& record, const std::function<void(FWUConfig&)>& changing) {
    const Entry entry(record);
    FWUConfig config;
    if (record.empty() || !entry.read(config)) return;
    changing(config);
    if (!entry.write(config)) LOG_ERROR("The recovery record cannot be changed");
    if (!entry.isNeeded()) removeFile(entry.record);
}

std::vector<Record> recordsOfChanges() {
    std::set<PID_T> products;
    std::error_code error;
    for (const fs::directory_entry& file : fs::directory_iterator(storeFolder(), error))
        if (file.path().extension() == ".xml")
            products.insert(static_cast<PID_T>(std::strtoul(file.path().stem().c_str(), nullptr, 16)));
    std::vector<Record> records;
    for (const PID_T pid : products)
        for (const Entry& entry : entriesOf(storeFolder(), pid).known)
            if (owesSettings(entry.config())) records.push_back(entry.record);
    return records;
}

void setNextComponent(const Record& record, int nextComponent) {
    if (read(record).nextComponent == nextComponent) return;
    LOG_DEBUG("Next: %d", nextComponent);
    change(record, [=](FWUConfig& config) { config.nextComponent = nextComponent; });
}

void noteWorking(const Record& record, bool isWorking) {
    if (read(record).StillWorks != isWorking)
        change(record, [=](FWUConfig& config) { config.StillWorks = isWorking; });
}

Record remove_DFU_files(const Record& record, const std::wstring& serialNumber) {
    if (record.empty()) return {};
    LOG_INFO("Removing DFU (recovery) file");
    const Entry used(record);
    const FWUConfig config = used.config();
    std::optional<Entry> own;
    if (!serialNumber.empty())
        own = entryOfDevice(entriesOf(record.parent_path(), config.getPID()).known, serialNumber);
    if (!own && (serialNumber.empty() || config.SerialNumber.empty())) own = used;
    if (!own) return {};
    keepOnlyOwedSettings(*own);
    return own->record;
}

void forgetUpdateOf(PID_T pid) {
    const std::wstring serialNumber = DFUHelper::DFUDevice::serialNumberOf(pid).value_or(L"");
    const fs::path folder = storeFolder();
    if (serialNumber.empty() || folder.empty()) return;
    if (const auto own = entryOfDevice(entriesOf(folder, pid).known, serialNumber))
        keepOnlyOwedSettings(*own);
}

uint32_t portOfLoader(PID_T pid, const fs::path& archive) {
    const auto devices = DFUHelper::DFUDevice::detail::GetNonopDevices(kMostNonopDevices);
    SearchLog log;
    const auto offers = devices ? offersForAll(*devices, log) : std::nullopt;
    if (offers)
        for (const Offer& offer : *offers)
            if (std::error_code error;
                offer.recovery.pid == pid &&
                (archive.empty() || fs::equivalent(archive, offer.recovery.filePath, error)))
                return offer.port;
    return 0;
}

IUpdateRequester::RecoveryCheckResult findRecoveries(uint32_t* count, Recovery* records) {
    SearchLog log;
    log.info("Retrieving device recovery data");
    const auto devices = DFUHelper::DFUDevice::detail::GetNonopDevices(kMostNonopDevices);
    if (!devices || !count) return IUpdateRequester::RecoveryError;
    if (devices->empty()) {
        log.info("No non-operable devices found");
        return IUpdateRequester::NoNonOperableDevice;
    }
    for (const NonOperDevice& device : *devices)
        log.info("Found non-operable device: pid: " + longtostr(device.productId, 16) +
                 ", path: " + utf8(device.devicePath));
    const auto offers = offersForAll(*devices, log);
    if (!offers) {
        log.info("Found more than one non-operable device");
        return IUpdateRequester::MoreThanOneDevice;
    }
    const fs::path folder = storeFolder();
    if (folder.empty()) {
        log.warn("Non-operable devices retrieval failed: Could not get upgrade config path");
        return IUpdateRequester::RecoveryError;
    }
    if (std::error_code error; !fs::is_directory(folder, error)) log.info("No recovery file found");
    if (!offers->empty() && (!records || offers->size() > *count)) return IUpdateRequester::BufferTooSmall;
    std::ranges::transform(*offers, records, &Offer::recovery);
    *count = static_cast<uint32_t>(offers->size());
    return offers->empty() ? IUpdateRequester::NoRecoveryData : IUpdateRequester::RecoveryFound;
}

std::optional<Recovery> unattendedRecovery() {
    SearchLog log;
    const auto devices = DFUHelper::DFUDevice::detail::GetNonopDevices(kMostNonopDevices);
    auto offers = devices ? offersForAll(*devices, log) : std::nullopt;
    if (!offers || offers->empty()) return std::nullopt;
    const auto named = std::ranges::find_if(*offers, &Offer::isNamed);
    if (named != offers->end()) return named->recovery;
    std::erase_if(*offers, [](const Offer& offer) { return offer.isDoubtful; });
    // Each of several devices has only one offer, which is its own.
    if (!offers->empty() && (offers->size() == 1 || devices->size() > 1)) return offers->front().recovery;
    LOG_WARN("It is not certain which product the device in its bootloader is. Its user has to choose.");
    return std::nullopt;
}

} // namespace RecoveryStore
