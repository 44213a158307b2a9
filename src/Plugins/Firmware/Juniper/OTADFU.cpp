#include "Plugins/Firmware/Juniper/OTADFU.h"

#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Plugins/Firmware/Common/OverTheAir/HandleFile.h"
#include "Portico/Clock.h"

#include <algorithm>
#include <chrono>
#include <functional>
#include <numeric>
#include <optional>
#include <set>
#include <vector>

using namespace std::chrono_literals;

namespace {

using Partition = GlimraPartitionInfo;

constexpr uint32_t kBlockSize = 102;
constexpr uint32_t kAckEvery = 10;
constexpr int kOpenAttempts = 6;
constexpr int kAttempts = 3;
constexpr size_t kLeastPartitions = 3;

// The power states that restart a headset.
constexpr uint8_t kRestart = 2;
constexpr uint8_t kRestartAndUpgrade = 4;

/// Asks again when the headset is busy, as it may be after a restart.
template <typename Request>
bool succeeds(Request request) {
    for (int attempt = 1; attempt < kAttempts; ++attempt) {
        if (request()) return true;
        Platform::sleepFor(1s);
    }
    return request();
}

bool isPack(const DFUFileDescriptor& component) {
    return component.type == DFU_FILE_LANGUAGE_OTA;
}

bool hasPack(const std::vector<DFUFileDescriptor>& plan, int32_t language) {
    return std::ranges::any_of(plan,
                               [=](const auto& each) { return isPack(each) && each.languageId == language; });
}

void dropOtherPacks(std::vector<DFUFileDescriptor>& plan, int32_t language) {
    std::erase_if(plan, [=](const auto& each) { return isPack(each) && each.languageId != language; });
}

template <typename Predicate>
std::optional<Partition> firstOf(const std::vector<Partition>& partitions, Predicate fits) {
    const auto found = std::ranges::find_if(partitions, fits);
    return found == partitions.end() ? std::nullopt : std::optional(*found);
}

std::optional<Partition> holding(const std::vector<Partition>& partitions, uint16_t content) {
    return firstOf(partitions, [=](const Partition& each) { return each.contentId == content; });
}

std::optional<Partition> FindAdditionalLanguagePartition(const std::vector<Partition>& partitions,
                                                         uint16_t target) {
    return firstOf(partitions, [=](const Partition& each) {
        return each.holdsLanguage() && each.partitionNumber != target;
    });
}

} // namespace

// --- The filter --------------------------------------------------------------------------------------------

void OTADFU::DFUFileDescriptorFilter(Plan& plan, const std::vector<BTDeviceSettingParams>& settings) {
    if (plan.empty()) return;
    LOG_INFO("Start filtering, descriptor size =  %zu", plan.size());
    bool hasFirmware = false;
    if (const wchar_t* const version = DFUParam::find(settings, DFUParam::kVersion)) {
        hasFirmware = IsSameVersion(version);
        LOG_INFO("Found version parameter, version from rules.json =  %s and its %s as device FW version",
                 utf8(version).c_str(), hasFirmware ? "same" : "NOT same");
    }
    // A short image needs the same stack. A full one fits every stack, so it stays for want of a short one.
    const bool hasShort = std::ranges::any_of(
        plan, [](const auto& each) { return each.type == DFU_FILE_HEADSET_OTA && !each.full; });
    const bool dropsFull = isSameStack(plan, settings) && (hasShort || hasFirmware);
    LOG_INFO("Removing %s KAP file", dropsFull ? "FULL " : "SHORT ");
    std::erase_if(plan, [=](const DFUFileDescriptor& each) {
        return each.type == DFU_FILE_HEADSET_OTA && (each.full != 0) == dropsFull;
    });
    LOG_INFO("Start filtering, descriptor size =  %zu", plan.size());
    const auto image = std::ranges::find(plan, DFU_FILE_HEADSET_OTA, &DFUFileDescriptor::type);
    if (DFUParam::isRecovery(settings) && image != plan.end()) image->type = DFU_FILE_USB;

    const uint16_t wanted = languageInEffect(settings);
    if (hasPack(plan, wanted))
        keepRequestedPack(plan, wanted, hasFirmware);
    else if (std::ranges::any_of(plan, isPack))
        keepFallbackPack(plan);
}

void OTADFU::keepRequestedPack(Plan& plan, uint16_t language, bool hasFirmware) {
    dropOtherPacks(plan, language);
    LOG_INFO("Removed languages not needed, descriptor size =  %zu", plan.size());
    const bool isSpoken = IsSameLanguage(language);
    if (hasFirmware && !isSpoken) {
        std::erase_if(plan, std::not_fn(isPack));
        LOG_INFO("Only language change requested. Removed KAP file, descriptor size =  %zu", plan.size());
    }
    // A run that was cut off after the mount leaves the pack installed but not selected. So an installed pack
    // is dropped only when it is selected already, or when an image's run will select it.
    if (isSpoken || std::ranges::count(plan, DFU_FILE_HEADSET_OTA, &DFUFileDescriptor::type) != 0)
        dropInstalledPack(plan);
}

void OTADFU::dropInstalledPack(Plan& plan) {
    const std::optional<Partition> installed = GetLanguageIDandVersion();
    if (!installed) return;
    std::erase_if(plan, [&](const DFUFileDescriptor& each) {
        uint16_t version = 0;
        return isPack(each) && each.languageId == installed->contentId &&
               getIntVersion(version, wide(each.version)) && version == installed->version;
    });
}

void OTADFU::keepFallbackPack(Plan& plan) {
    LOG_INFO("Requested language not found in rules.json  ");
    if (hasPack(plan, kUSEnglish)) {
        dropOtherPacks(plan, kUSEnglish);
        LOG_INFO("Removed languages except US English, descriptor size =  %zu", plan.size());
        return;
    }
    plan.erase(std::ranges::find_if(plan, isPack) + 1, plan.end());
    LOG_INFO("Removed languages except first, descriptor size =  %zu", plan.size());
}

// --- The run -----------------------------------------------------------------------------------------------

const wchar_t* OTADFU::update() {
    require(isImage() || language() != 0, "The language pack does not name its language.");
    openDevice();
    prepareTransfer([this](uint32_t handle) { m_operations->CloseFileWithCRC(handle, 0); });
    const uint16_t target = makeRoom();
    require(m_operations->setTargetPartition(target), "Set target partition failed.");
    require(TransferFile(kBlockSize, kAckEvery), kTransferFailed);
    if (isImage())
        installImage();
    else
        installLanguage(target);
    return L"Update completed.";
}

OTADFU::Partitions OTADFU::EnumeratePartitions(const char* failure) {
    Partitions partitions = readPartitions(*m_operations);
    const bool areEnough = partitions.size() >= kLeastPartitions;
    if (!areEnough) LOG_ERROR("Less than 3 partitions found on device. This is not expected.");
    require(areEnough, failure);
    return partitions;
}

std::optional<Partition> OTADFU::FindSuitablePartition(const Partitions& partitions) const {
    if (isImage()) return holding(partitions, Partition::kFirmware);
    if (const auto free = holding(partitions, Partition::kFree)) return free;
    const auto isOther = [this](const Partition& each) {
        return each.holdsLanguage() && each.contentId != language();
    };
    if (const auto other = firstOf(partitions, isOther)) return other;
    if (const auto same = firstOf(partitions, &Partition::holdsLanguage)) return same;
    LOG_INFO("Could not find suitable partition for update.");
    return std::nullopt;
}

uint16_t OTADFU::makeRoom() {
    for (std::set<uint16_t> removed;;) {
        const std::optional<Partition> chosen =
            FindSuitablePartition(EnumeratePartitions("Problem with existing partitions."));
        require(chosen.has_value(), "Could not find suitable partition for update.");
        if (!chosen->holdsLanguage()) return chosen->partitionNumber;
        const bool isFirstTry = removed.insert(chosen->contentId).second;
        require(isFirstTry && m_operations->removePartition(chosen->contentId) == DM_RESULT_SUCCESS,
                "Remove partition failed.");
        require(RebootDeviceWithSingleLock(kRestart),
                "Reboot after remove partition failedpartition failed.");
    }
}

std::optional<uint32_t> OTADFU::openForWrite() {
    for (int attempt = 0; attempt < kOpenAttempts; ++attempt) {
        char name[] = "pera.txt";
        if (uint32_t handle = 0; m_operations->OpenFileForWrite(name, 0, 0, handle) == DM_RESULT_SUCCESS)
            return handle;
        LOG_INFO("Open file for write failed. Pausing for 5 seconds");
        Platform::sleepFor(5s);
    }
    LOG_ERROR("Open file for write failed.");
    return std::nullopt;
}

bool OTADFU::TransferFile(uint32_t blockSize, uint32_t ackEvery) {
    FUNCLOG;
    const std::optional<uint32_t> handle = openForWrite();
    if (!handle) return false;
    const auto crc = static_cast<uint32_t>(m_component.csrReverseCrc32);
    HandleFile::SaveHandle(m_serialNumber, *handle, crc);
    if (!sendImage({"OTADFU", *handle, blockSize, ackEvery, &IOTADFUOperations::WriteNextBlock}))
        return false;

    uint32_t deviceSum = 0;
    if (m_operations->ChecksumFile(*handle, deviceSum)) {
        LOG_ERROR("Device checksum failed.");
        return false;
    }
    const uint32_t sum = std::accumulate(m_image.begin(), m_image.end(), uint32_t{0});
    const auto checkSums = [&] {
        if (deviceSum != sum) LOG_ERROR("Device checksum %udoes not match checksum %u", deviceSum, sum);
        return deviceSum == sum;
    };
    checkSums(); // This only logs a mismatch: a corrupt file must be closed too.
    LOG_INFO("Closing file with CRC = %u", crc);
    if (m_operations->CloseFileWithCRC(*handle, crc)) {
        LOG_ERROR("close file failed.");
        return false;
    }
    HandleFile::RemoveHandle(m_serialNumber);
    return checkSums();
}

void OTADFU::installImage() {
    uint16_t spoken = 0;
    succeeds([&] { return m_operations->getLanguage(spoken) == DM_RESULT_SUCCESS; });
    const uint16_t requested = DFUParam::languageId(m_settings) ? languageInEffect(m_settings) : spoken;
    require(RebootDeviceWithSingleLock(kRestartAndUpgrade) && hasInstalledImage(), "Upgrade reboot failed");
    Partitions packs;
    succeeds([&] { return !(packs = readPartitions(*m_operations)).empty(); });
    std::erase_if(packs, std::not_fn(&Partition::holdsLanguage));
    std::optional<Partition> chosen = holding(packs, requested);
    if (!chosen) chosen = holding(packs, spoken);
    if (!chosen && !packs.empty()) chosen = packs.front();
    if (chosen) selectLanguage(chosen->contentId);
}

void OTADFU::installLanguage(uint16_t target) {
    const Partitions partitions = EnumeratePartitions("Enumerate partitions after file transfer failed.");
    if (const std::optional<Partition> other = FindAdditionalLanguagePartition(partitions, target))
        require(m_operations->removePartition(other->contentId), "Failed to erase other language partition.");
    require(m_operations->mountPartition(target, language(), m_versionValue), "Partition mounting failed.");
    require(
        isReady(),
        "OTA DFU ready command reports device not ready after file transfer. Quit before rebooting device.");
    require(RebootDeviceWithSingleLock(kRestart), "Failed to reboot device after removing device.");
    require(selectLanguage(language()), "Set language failed");
}

bool OTADFU::selectLanguage(uint16_t id) {
    return succeeds([=, this] { return m_operations->setLanguage(id) == DM_RESULT_SUCCESS; });
}
