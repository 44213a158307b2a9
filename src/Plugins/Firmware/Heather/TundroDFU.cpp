#include "Plugins/Firmware/Heather/TundroDFU.h"

#include "Api/Devices/FirmwareProducts.h"
#include "Base/Tokenizer.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Plugins/Firmware/Common/OverTheAir/HandleFile.h"
#include "Portico/Clock.h"

#include <algorithm>
#include <chrono>
#include <string>
#include <vector>

using namespace std::chrono_literals;

namespace {

constexpr uint32_t kBlockSize = 400;
constexpr int kOpenAttempts = 3;
constexpr int kReopenRetries = 3;
constexpr auto kInstallTime = 90s;
constexpr int kReturnSeconds = 60;

/// Logs the reason and returns false.
bool fail(const char* reason) {
    LOG_ERROR(reason);
    return false;
}

/// What remains of the images and language packs of a plan.
struct Choice {
    enum Kind { FullImage, ShortImage, Pack };

    bool drops(const DFUFileDescriptor& component) const {
        const bool isPack = component.type == DFU_FILE_LANGUAGE_OTA;
        if (!isPack && component.type != DFU_FILE_HEADSET_OTA) return false;
        const Kind its = isPack ? Pack : component.full ? FullImage : ShortImage;
        return its != kind ||
               (component.languageId != language && !(keepsNeutral && component.languageId == 0));
    }

    Kind kind;
    uint16_t language;
    bool keepsNeutral; ///< components for no language in particular
    std::string logText;
};

} // namespace

void TundroDFU::DFUFileDescriptorFilter(Plan& plan, const std::vector<BTDeviceSettingParams>& settings) {
    if (plan.empty()) return;
    LOG_INFO("Start filtering, descriptor size =  %zu", plan.size());
    const bool hasStack = isSameStack(plan, settings);
    const auto versioned = std::ranges::find_if(plan, [](const auto& each) { return !each.version.empty(); });
    const bool hasFirmware = versioned != plan.end() && IsSameVersion(wide(versioned->version));
    const uint16_t language = languageInEffect(settings);
    const bool isRequested = DFUParam::languageId(settings).has_value();
    const std::string id = std::to_string(language);
    const bool hasShort = std::ranges::any_of(plan, [=](const DFUFileDescriptor& each) {
        return each.type == DFU_FILE_HEADSET_OTA && !each.full &&
               (each.languageId == 0 || each.languageId == language);
    });

    // clang-format off
    const std::pair<bool, Choice> rules[] = {
        {DFUParam::isRecovery(settings), {Choice::FullImage,  kUSEnglish, true,  "[recovery]: Full ENG KAP file"}},
        {!hasStack && !hasFirmware,      {Choice::FullImage,  language,   true,  "[DIFF CSR version | DIFF FW version]: Full KAP file, langId = " + id}},
        {!hasFirmware && hasShort,       {Choice::ShortImage, language,   true,  "[SAME CSR version | DIFF FW version]: Short KAP file, langId = " + id}},
        {!hasFirmware,                   {Choice::FullImage,  language,   true,  "[SAME CSR version | DIFF FW version]: Full KAP file for want of a short one, langId = " + id}},
        {hasStack && isRequested,        {Choice::Pack,       language,   false, "[SAME CSR version | SAME FW version | isLanguage(true)]: Lang file, langId = " + id}},
        {true,                           {Choice::FullImage,  kUSEnglish, false, "[unspecified case]: Full ENG KAP file"}},
    };
    // clang-format on
    const Choice& choice = std::ranges::find(rules, true, &std::pair<bool, Choice>::first)->second;
    LOG_INFO("Filter result for - " + choice.logText);
    std::erase_if(plan, [&](const DFUFileDescriptor& component) { return choice.drops(component); });

    LOG_INFO("Filtering complete, descriptor size =  %zu\n descriptor contents:", plan.size());
    for (const DFUFileDescriptor& component : plan)
        LOG_INFO("Component filename =  " + component.file);
}

const wchar_t* TundroDFU::update() {
    openDevice();
    if (m_fileName.empty()) {
        require(PerformSetIDUpdate(), "SetID setting failed.");
        return L"SetID update succeeded.";
    }
    prepareTransfer([this](uint32_t) { m_operations->CloseUloFile(size()); });
    LOG_INFO("maxBlockSize: %u", kBlockSize);
    require(TransferFile(kBlockSize), kTransferFailed);
    return L"Update completed.";
}

bool TundroDFU::PerformSetIDUpdate() {
    LOG_INFO("Setting SetID");
    const std::vector<std::wstring> pieces = Tokenize(m_component.version, L".");
    if (pieces.size() != 4) return fail("Failed to get setID components.");
    const auto piece = [&](size_t index) { return ConvertTo<uint16_t>::From(pieces[index], base::hex); };
    if (m_operations->SetSetIdWriteMode(true)) return fail("Failed to enable Write SetID,");
    if (m_operations->SetSetId(piece(0), piece(1), piece(2), piece(3))) return fail("Failed to set setID.");
    if (m_operations->SetSetIdWriteMode(false)) return fail("Failed to disable Write SetID,");
    LOG_DEBUG("ULODFU: Successfully finished");
    return true;
}

// --- The transfer ------------------------------------------------------------------------------------------

bool TundroDFU::TransferFile(uint32_t blockSize) {
    FUNCLOG;
    if (!openForWrite()) return false;
    if (!sendImage({"ULODFU", size(), blockSize, 1, &IOTADFUOperations::WriteNextUloBlock})) return false;

    LOG_INFO("Sleeping... ");
    Platform::sleepFor(10s);
    LOG_INFO("UloDFU file transfer complete - closing file... ");
    if (m_operations->CloseUloFile(size())) return fail("Close file failed after completed file transfer.");
    LOG_INFO("Close file successful. Proceed to wait for device disconnect.");
    if (!waitForRestart()) return false;

    int version = 0;
    if (m_operations->getVersion(version)) LOG_ERROR("Failed to get version after reboot.");
    LOG_INFO("FW ver: %d", version);
    if (!checkFile()) return false;
    HandleFile::RemoveHandle(m_serialNumber);
    LOG_INFO("UloDFU Component update: SUCCESSFUL.");
    return true;
}

bool TundroDFU::openForWrite() {
    for (int attempt = 0; attempt < kOpenAttempts; ++attempt) {
        char noName[] = "";
        if (uint32_t handle = 0;
            m_operations->OpenUloFileForWrite(noName, 0, size(), handle) == DM_RESULT_SUCCESS) {
            HandleFile::SaveHandle(m_serialNumber, handle,
                                   static_cast<uint32_t>(m_component.csrReverseCrc32));
            return true;
        }
        LOG_INFO("Open file for write failed. Closing File & Pausing for 5 seconds");
        m_operations->CloseUloFile(size());
        Platform::sleepFor(5s);
    }
    return fail("Open file for write failed.");
}

bool TundroDFU::isDFUDeviceUSBAttached() {
    int child = 0;
    return isIn(m_family.adapters, m_component.pid) || m_operations->GetConnectedDevicePid(child) ||
           child == 0;
}

bool TundroDFU::waitForRestart() {
    if (!isDFUDeviceUSBAttached()) {
        LOG_INFO("Sleeping before searching for BT device... ");
        const Platform::TimePoint installed = Platform::now() + kInstallTime;
        waitForDeparture(kInstallTime);
        Platform::sleepFor(installed - Platform::now());
        LOG_INFO("Searching for BT connected Ulo device");
        return findOverTheAir(kReturnSeconds) && hasInstalledImage();
    }
    LOG_INFO("Waiting for USB Ulo device to dissappear");
    if (!waitForDisconnect()) return false;
    LOG_INFO("Device disconnected. Proceed to wait for device to reappear.");
    LOG_INFO("Sleeping before searching for USB device... ");
    Platform::sleepFor(kInstallTime);
    if (!findByCable(kReturnSeconds)) return fail("Device NOT FOUND after reset.");
    LOG_INFO("Device FOUND");
    return hasInstalledImage();
}

/// Checks that the headset has accepted the file: only then can it open the file for reading.
bool TundroDFU::checkFile() {
    const auto opens = [this] {
        char noName[] = "";
        uint32_t handle = 0;
        return m_operations->OpenUloFileForRead(noName, 0, size(), handle) == DM_RESULT_SUCCESS;
    };
    LOG_INFO("Opening file after file transfer and device reset... ");
    int retries = 0;
    while (!opens()) {
        if (retries == 0)
            LOG_ERROR("Open File after completed transfer and device reset FAILED. Starting retries.");
        if (retries == kReopenRetries)
            return fail("Open File after completed transfer and device reset FAILED DEFINITELY.");
        m_operations->CloseUloFile(size());
        Platform::sleepFor(1s);
        ++retries;
        LOG_ERROR("Opening file retry: %d/%d", retries, kReopenRetries);
    }
    if (retries > 0)
        LOG_ERROR("Open File after completed transfer and device reset SUCCESSFUL after %d retries.",
                  retries);

    LOG_INFO("Close File after successful open for read.");
    if (m_operations->CloseUloFile(size())) return fail("Close file after open for read failed.");
    LOG_INFO("Close file after open for read succeeded.");
    return true;
}
