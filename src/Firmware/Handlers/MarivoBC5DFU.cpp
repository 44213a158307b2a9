#include "Firmware/Handlers/MarivoBC5DFU.h"

#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/ProductIds.h"
#include "Api/Firmware/HandlerReports.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Portico/Clock.h"

#include <algorithm>
#include <chrono>
#include <fstream>
#include <string>
#include <utility>

using namespace std::chrono_literals;

namespace {

constexpr uint8_t kReportId = 0x03;
constexpr size_t kReportBytes = 33;
enum Command : uint8_t { Initialize = 0x58, Finalize = 0x59, Write = 0x5A, Abort = 0x5B, Retry = 0x5C };

constexpr size_t kBlockBytes = 30;
constexpr size_t kSuffixBytes = 16; ///< the file's DFU suffix, which is not sent
constexpr int kRetries = 4;
constexpr auto kLongTimeout = 60s;
constexpr auto kShortTimeout = 5s;

/// The statuses of USB DFU 1.1, from 1 on.
constexpr const wchar_t* kStatusTexts[] = {
    L"File is not targeted for use by this device",
    L"File is for this device but fails some vendor-specific verification test",
    L"Device is unable to write memory",
    L"Memory erase function failed",
    L"Memory erase check failed",
    L"Program memory function failed",
    L"Programmed memory failed verification",
    L"Cannot program memory due to received address that is out of range",
    L"Received DFU_DNLOAD with wLength = 0, but device does not think it has all of the data yet",
    L"Device firmware is corrupt; it cannot return to run-time (non-DFU) operations",
    L"iString indicates a vendor-specific error",
    L"Device detected unexpected USB reset signaling",
    L"Device detected unexpected power on reset",
    L"Something went wrong, but the device does not know what it was",
    L"Device stalled on an unexpected request",
};

const wchar_t* textOf(uint32_t status) {
    return status >= 1 && status <= std::size(kStatusTexts) ? kStatusTexts[status - 1]
                                                            : L"Maximum retries exceeded.";
}

} // namespace

MarivoBC5DFU::MarivoBC5DFU(std::wstring devicePath, std::wstring fileName, IDeviceManager* deviceManager)
    : PipeDFU(std::move(devicePath), std::move(fileName), deviceManager, DFU_EVENT_ACK_DATA) {}

void MarivoBC5DFU::RunUpdate() {
    FUNCLOG;
    if (const wchar_t* const error = update())
        sendFailure(error);
    else
        OnProgress(HandlerReports::completed(L"BC5 firmware update completed"));
    detach_device();
}

const wchar_t* MarivoBC5DFU::update() {
    if (!process_firmware_file()) return L"File not found";
    if (!std::ifstream(utf8(m_fileName))) return L"Unable to read file";
    if (!read_file() || m_firmware.size() <= kSuffixBytes) return L"Incomplete file";
    const Device base = attach_device() ? device() : nullptr;
    if (!base) return FWUInfo::AttachFail;
    if (!ValidateSKU(productId(), m_fileName.c_str())) return FWUInfo::SKUValidationFailed;
    OnProgress(HandlerReports::started(L"BC5 firmware update started.", productId(), kPnxVendorId,
                                       DeviceDecorator(base.get()).getProductName(), m_fileName));

    if (update_firmware({m_firmware.data(), m_firmware.size() - kSuffixBytes})) return nullptr;
    dfu_abort();
    LOG_DEBUG("BC5 DFU: maximum retries exceeded. Status: %u", m_status);
    return textOf(m_status);
}

bool MarivoBC5DFU::update_firmware(std::span<const uint8_t> image) {
    OnProgress(makeFWUEventArgs(0, FWUInfo::Writing, DFU_PHASE_WRITING));
    if (!exchange({Initialize, 0x1E, 0x08}, kLongTimeout)) return false;
    int32_t lastPercentage = -1;
    for (size_t offset = 0; offset < image.size(); offset += kBlockBytes) {
        const auto block = image.subspan(offset, std::min(kBlockBytes, image.size() - offset));
        const auto percentage = static_cast<int32_t>((offset + block.size()) * 100 / image.size());
        if (std::exchange(lastPercentage, percentage) != percentage) {
            LOG_DEBUG("BC5 current percent: %d", percentage);
            OnProgress(makeFWUEventArgs(percentage, FWUInfo::Writing, DFU_PHASE_WRITING));
        }
        Report command{Write, static_cast<uint8_t>(block.size())};
        std::ranges::copy(block, std::back_inserter(command));
        if (!exchange(std::move(command), kShortTimeout)) return false;
    }
    return finalize();
}

bool MarivoBC5DFU::exchange(Report command, std::chrono::milliseconds timeout) {
    for (int retry = 0;; ++retry) {
        // What was never sent cannot be retried: the base would acknowledge the block before it.
        if (!write(std::exchange(command, {Retry}))) return false;
        const bool isGood = isAcknowledged(std::exchange(timeout, kShortTimeout), m_lostAnswers);
        if (isGood) m_lostAnswers = m_unanswered;
        if (isGood || retry == kRetries) return isGood;
        LOG_DEBUG("Retry number: %d", retry);
    }
}

/// Acknowledges that were taken for lost may still come, and must not pass for the verdict. Nor must that of
/// a report which the HID layer has written again after a time-out, though the base had taken it.
bool MarivoBC5DFU::finalize() {
    isAcknowledged(kLongTimeout, 0);
    if (m_status != 0) return false;
    const Platform::TimePoint deadline = Platform::deadlineAfter(kLongTimeout);
    while (Platform::now() < deadline && awaitAnswer(kShortTimeout))
        continue;
    m_unanswered = 0;
    return write({Finalize}) && isAcknowledged(kLongTimeout, 0);
}

bool MarivoBC5DFU::isAcknowledged(std::chrono::milliseconds timeout, int lost) {
    bool isGood = false;
    m_status = 0;
    while (m_unanswered > lost) {
        const auto acknowledge = awaitAnswer(timeout);
        if (!acknowledge) break;
        --m_unanswered;
        m_status = acknowledge->getEventStatus();
        isGood = m_status == 0;
        LOG_DEBUG("DFU_EVENT_ACK_DATA. State: %u Status: %u", acknowledge->getEventState(), m_status);
    }
    return isGood;
}

bool MarivoBC5DFU::write(Report command) {
    command.insert(command.begin(), kReportId);
    command.resize(kReportBytes);
    if (m_unanswered++ == 0) forgetAnswers();
    return send(CUSTOM_DATA_RAW_WRITE, command);
}

void MarivoBC5DFU::dfu_abort() {
    write({Abort});
    OnProgress(HandlerReports::failed(L"Terminating", L""));
}
