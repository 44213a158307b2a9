#include "Protocols/UsbDfu/DfuDriver.h"

#include "Portico/Clock.h"
#include "Protocols/UsbDfu/Endian.h"
#include "Protocols/UsbDfu/Log.h"

#include <algorithm>
#include <chrono>
#include <functional>
#include <memory>
#include <utility>
#include <vector>

using namespace std::chrono_literals;
using Platform::now;
using Platform::sleepFor;
using std::chrono::milliseconds;

namespace xj {
namespace {

constexpr uint16_t kPermittedVendor = 0x047F;
constexpr uint8_t kClassRequestIn = 0xA1;
constexpr uint8_t kClassRequestOut = 0x21;
constexpr uint8_t kDefaultConfiguration = 1;
constexpr uint16_t kLongestDetachMs = 5000;
constexpr uint32_t kShortestReturnMs = 1000;
constexpr uint32_t kLongestIoTimeoutMs = 600000;
constexpr int kClearAttempts = 3;
/// The time that a device may be busy with one block or with the whole image. The slowest flash is erased in
/// less.
constexpr auto kLongestWork = 2min;
/// A device that announces a longer pause is believed up to here.
constexpr auto kLongestPause = 5min;
constexpr auto kRetryInterval = 200ms;
constexpr auto kPause = 50ms;

} // namespace

/// Logs a failure by `format`, which takes its name, and returns from the function with it.
#define RETURN_ON_FAILURE(step, format)                                                                      \
    do {                                                                                                     \
        if (const DfuResult failure = (step)) {                                                              \
            XJ_ERROR(format, xj_DfuResultName(failure));                                                     \
            return failure;                                                                                  \
        }                                                                                                    \
    } while (false)

bool isDevicePermitted(uint16_t vendorId, uint16_t) {
    return vendorId == kPermittedVendor;
}

void DfuDriver::setTimeout(uint32_t ioTimeoutMs, uint32_t openTimeoutMs) {
    m_ioTimeoutMs = ioTimeoutMs;
    m_openTimeoutMs = openTimeoutMs;
}

void DfuDriver::setIoDelay(uint32_t inFrames, uint32_t outFrames) {
    m_ioDelayIn = inFrames;
    m_ioDelayOut = outFrames;
}

// --- Operations --------------------------------------------------------------------------------------------

DfuResult DfuDriver::probe(DfuEngine::DeviceInfo& info, uint32_t locationId, uint32_t timeoutMs) const {
    info = {};
    const auto deadline = Platform::deadlineAfter(milliseconds(timeoutMs));
    UsbDfuConfiguration found;
    while (found.load(locationId, kDefaultConfiguration) != kIOReturnSuccess) {
        if (now() > deadline || shouldAbort()) return kDfuResultErrorIo;
        sleepFor(kRetryInterval);
    }
    info = {.vendorId = found.idVendor(),
            .productId = found.idProduct(),
            .deviceRelease = found.bcdDevice(),
            .locationId = locationId,
            .runMode = found.isRunMode(),
            .dfuMode = found.isDfuMode(),
            .manifestationTolerant = found.isManifestationTolerant(),
            .uploadCapable = found.isUploadCapable(),
            .downloadCapable = found.isDownloadCapable()};
    return isDevicePermitted(info.vendorId, info.productId) ? kDfuResultOk : kDfuResultErrorNotSupported;
}

DfuResult DfuDriver::detach(uint32_t locationId, uint32_t) {
    RETURN_ON_FAILURE(withDevice(locationId, [&] { return enterDfuMode(locationId); }),
                      "Error %s from detach");
    return kDfuResultOk;
}

DfuResult DfuDriver::restart(uint32_t locationId, uint32_t) {
    const auto reset = [&] { return reEnumerate(locationId, m_openTimeoutMs); };
    RETURN_ON_FAILURE(withDevice(locationId, reset), "error %s from restart");
    return kDfuResultOk;
}

DfuResult DfuDriver::upload(DfuFirmware& firmware, uint32_t locationId, uint32_t) {
    const auto read = [&] {
        if (const DfuResult refusal = checkTransfer(m_configuration.isUploadCapable())) return refusal;
        firmware.clear();
        firmware.setVendorId(m_configuration.idVendor());
        firmware.setProductId(m_configuration.idProduct());
        firmware.setDeviceRelease(m_configuration.bcdDevice());
        deviceClearState();
        const DfuResult result = readBlocks(firmware);
        deviceClearState();
        return result;
    };
    RETURN_ON_FAILURE(withDevice(locationId, read), "error %s from upload");
    return kDfuResultOk;
}

DfuResult DfuDriver::download(const DfuFirmware& firmware, uint32_t locationId, uint32_t) {
    const auto write = [&] {
        if (const DfuResult refusal = checkTransfer(m_configuration.isDownloadCapable())) return refusal;
        const uint32_t ioTimeoutMs = m_ioTimeoutMs;
        deviceClearState();
        const DfuResult result = writeBlocks(firmware);
        deviceClearState();
        m_ioTimeoutMs = ioTimeoutMs;
        return result;
    };
    RETURN_ON_FAILURE(withDevice(locationId, write), "Error %s from download");
    return kDfuResultOk;
}

DfuResult DfuDriver::verify(const DfuFirmware& firmware, uint32_t locationId, uint32_t options) {
    DfuFirmware read;
    DfuResult result = upload(read, locationId, options);
    if (result == kDfuResultOk && (options & kDfuOptionCompare) &&
        !std::equal(read.data(), read.data() + read.size(), firmware.data(),
                    firmware.data() + firmware.size()))
        result = kDfuResultErrorVerify;
    RETURN_ON_FAILURE(result, "Error %s from verify");
    return kDfuResultOk;
}

DfuResult DfuDriver::withDevice(uint32_t locationId, const std::function<DfuResult()>& work) {
    RETURN_ON_FAILURE(shouldAbort() ? kDfuResultErrorAbort : deviceOpen(locationId, m_openTimeoutMs),
                      "failed to open device: %s");
    const std::shared_ptr<void> closer(nullptr, [this](void*) { deviceClose(false); });
    return work();
}

DfuResult DfuDriver::checkTransfer(bool isCapable) const {
    if (!m_configuration.isDfuMode()) return kDfuResultErrorProtocol;
    if (!isCapable) return kDfuResultErrorNotSupported;
    return m_configuration.transferSize() == 0 ? kDfuResultErrorProtocol : kDfuResultOk;
}

DfuResult DfuDriver::enterDfuMode(uint32_t locationId) {
    if (!m_configuration.isDfuCapable()) {
        XJ_ERROR("device did not present a DFU capable interface");
        return kDfuResultErrorProtocol;
    }
    if (m_configuration.isDfuMode()) return kDfuResultOk;

    const uint16_t timeoutMs = std::min(m_configuration.wDetachTimeOut(), kLongestDetachMs);
    RETURN_ON_FAILURE(deviceRequestOut(kDetach, timeoutMs), "request for device detach failed: %s");
    if (const DfuResult failure = reEnumerate(locationId, std::max<uint32_t>(timeoutMs, kShortestReturnMs)))
        return failure;
    if (!m_configuration.isDfuMode()) {
        XJ_ERROR("device failed to enter DFU mode");
        return kDfuResultErrorProtocol;
    }
    if (const DfuResult failure = deviceClearState())
        XJ_ERROR("Unable to return DFU device to idle: %s - will ignore error", xj_DfuResultName(failure));
    return kDfuResultOk;
}

/// A device may go on for a while after the reset, as if nothing had happened.
DfuResult DfuDriver::reEnumerate(uint32_t locationId, uint32_t timeoutMs) {
    const auto isUnchanged = [locationId, address = m_device.service().address, before = m_configuration] {
        UsbDevice device;
        UsbDfuConfiguration shown;
        return device.bindLocation(locationId) == kIOReturnSuccess && device.service().address == address &&
               shown.load(device, kDefaultConfiguration) == kIOReturnSuccess &&
               shown.isDfuMode() == before.isDfuMode() && shown.isRunMode() == before.isRunMode();
    };
    sleepFor(kPause);
    deviceClose(true);
    const auto deadline = Platform::deadlineAfter(milliseconds(timeoutMs));
    do
        sleepFor(kPause);
    while (isUnchanged() && !shouldAbort() && now() < deadline);
    RETURN_ON_FAILURE(deviceOpen(locationId, timeoutMs), "device failed re-appear after detach: %s");
    return kDfuResultOk;
}

DfuResult DfuDriver::readBlocks(DfuFirmware& firmware) {
    std::vector<uint8_t> buffer(m_configuration.transferSize());
    for (uint16_t block = 0; firmware.size() <= DfuFirmware::kMaxSize; ++block) {
        if (shouldAbort()) return kDfuResultErrorAbort;
        size_t received = 0;
        if (const DfuResult failure = deviceRequestIn(kUpload, block, buffer, &received)) return failure;
        firmware.append(buffer.data(), received);
        if (const uint32_t length = firmware.csrLength())
            notifyUpdate(100.0 * firmware.size() / length, -1, 0);
        else
            notifyUpdate();

        if (received == buffer.size()) continue;
        if (received == 0 || firmware.hasCsrHeader()) return kDfuResultOk;
        // Some devices go on after a short block. One that is idle would start over.
        DfuDeviceState state = kDfuStateUnknown;
        if (const DfuResult failure = deviceDfuGetState(state)) return failure;
        if (state == kDfuStateIdle) return kDfuResultOk;
    }
    return kDfuResultErrorProtocol;
}

struct DfuDriver::Download {
    const DfuFirmware& firmware;
    size_t sent = 0;
    uint16_t block = 0;
    bool hasSentLastBlock = false;
    Platform::TimePoint workLimit = Platform::deadlineAfter(kLongestWork);

    double progress() const { return 100.0 * sent / firmware.size(); }
};

DfuResult DfuDriver::writeBlocks(const DfuFirmware& firmware) {
    Download download{firmware};
    for (;;) {
        Status status;
        if (const DfuResult failure = deviceDfuGetStatus(status)) return failure;
        if (m_options & kDfuOptionAdaptTimeout) adaptTimeout(status.pollTimeoutMs);

        if (status.state == kDfuStateDownloadIdle || (status.state == kDfuStateIdle && download.sent == 0)) {
            if (const DfuResult failure = writeBlock(download, status.pollTimeoutMs)) return failure;
        } else if (status.state == kDfuStateDownloadBusy || status.state == kDfuStateManifest) {
            if (now() > download.workLimit) return kDfuResultErrorBusy;
            notifyUpdate(download.progress(), status.pollTimeoutMs / 1000.0, 0);
            if (const DfuResult failure = devicePollWait(status.pollTimeoutMs)) return failure;
        } else {
            // Only a device that has had the empty last block knows that the image is complete.
            const bool hasEnded = status.state == kDfuStateIdle || status.state == kDfuStateManifestWaitReset;
            return hasEnded && download.hasSentLastBlock ? kDfuResultOk : kDfuResultErrorProtocol;
        }
    }
}

DfuResult DfuDriver::writeBlock(Download& download, uint32_t pollTimeoutMs) {
    if (download.hasSentLastBlock) return kDfuResultErrorProtocol;
    const size_t size =
        std::min<size_t>(m_configuration.transferSize(), download.firmware.size() - download.sent);
    if (const DfuResult failure =
            deviceRequestOut(kDnload, download.block++, {download.firmware.data() + download.sent, size}))
        return failure;
    download.sent += size;
    download.workLimit = Platform::deadlineAfter(kLongestWork);
    const bool isLast = download.hasSentLastBlock = size == 0;

    const bool waits =
        (m_options & kDfuOptionWaitAfterEveryBlock) || (isLast && (m_options & kDfuOptionWaitAfterLastBlock));
    const uint32_t waitMs = waits ? pollTimeoutMs : 0;
    notifyUpdate(download.progress(), (isLast && waitMs == 0 ? m_ioTimeoutMs : waitMs) / 1000.0,
                 isLast ? kDfuFlagManifesting : 0);
    return waitMs == 0 ? kDfuResultOk : devicePollWait(waitMs);
}

void DfuDriver::adaptTimeout(uint32_t pollTimeoutMs) {
    const uint32_t aSecondMore = (pollTimeoutMs + 1999) / 1000 * 1000;
    if (aSecondMore < kLongestIoTimeoutMs) m_ioTimeoutMs = std::max(m_ioTimeoutMs, aSecondMore);
}

// --- The device --------------------------------------------------------------------------------------------

DfuResult DfuDriver::deviceOpen(uint32_t locationId, uint32_t timeoutMs) {
    RETURN_ON_FAILURE(waitForDevice(locationId, timeoutMs), "deviceOpen error %s");
    m_configuration.load(m_device, kDefaultConfiguration);
    // Claiming any other interface would take the headset's sound or buttons away.
    if (m_configuration.isDfuCapable())
        m_interface.open(m_device, m_configuration.bInterfaceNumber(), UsbInterface::kAny, UsbInterface::kAny,
                         UsbInterface::kAny);
    return kDfuResultOk;
}

DfuResult DfuDriver::waitForDevice(uint32_t locationId, uint32_t timeoutMs) {
    const auto deadline = Platform::deadlineAfter(milliseconds(timeoutMs));
    do {
        if (m_device.bindLocation(locationId) == kIOReturnSuccess) {
            const Platform::UsbDeviceInfo& info = m_device.service();
            if (!isDevicePermitted(info.vendorId, info.productId)) {
                XJ_ERROR("device %04x/%04x is not supported by this SDK build", info.vendorId,
                         info.productId);
                m_device.close();
                return kDfuResultErrorNotSupported;
            }
            if (m_device.USBDeviceOpen() == kIOReturnSuccess && configure()) return kDfuResultOk;
            m_device.close();
        }
        if (shouldAbort()) return kDfuResultErrorAbort;
        sleepFor(kPause);
    } while (now() <= deadline);
    return kDfuResultErrorTimeout;
}

bool DfuDriver::configure() {
    const auto& configurations = m_device.service().configurations;
    if (!m_device.isConfigured())
        m_device.SetConfiguration(configurations.empty() ? kDefaultConfiguration : configurations[0].value);
    return m_device.isConfigured();
}

void DfuDriver::deviceClose(bool reEnumerate) {
    m_interface.close();
    m_configuration.invalidate();
    if (reEnumerate && m_device.USBDeviceReEnumerate() == kIOReturnSuccess) sleepFor(100ms);
    m_device.close();
}

/// Brings the device to dfuIDLE. `last` receives the last status read, which names the error that was
/// cleared.
DfuResult DfuDriver::deviceClearState(Status* last) {
    Status status;
    DfuResult result = kDfuResultErrorNotOpen;
    m_isClearingState = true;
    for (int attempt = 0; attempt < kClearAttempts && !tryToClearState(status, result); ++attempt)
        sleepFor(kPause);
    m_isClearingState = false;
    if (last) *last = status;
    return result;
}

/// Makes one attempt, and returns true when no further one is needed. `result` is that of the last request
/// other than DFU_ABORT.
bool DfuDriver::tryToClearState(Status& status, DfuResult& result) {
    if ((result = deviceDfuGetState(status.state))) return false;
    const DfuDeviceState state = status.state;
    if (state != kDfuStateIdle && state != kDfuStateError) {
        deviceRequestOut(kAbort);
        return false;
    }
    if ((result = deviceDfuGetStatus(status))) return false;
    if (state == kDfuStateIdle) return status.state == kDfuStateIdle;
    result = deviceRequestOut(kClrStatus);
    return result == kDfuResultOk;
}

DfuResult DfuDriver::deviceMapReturnCode(IOReturn code, Request request) {
    if (code == kIOReturnSuccess) return kDfuResultOk;
    if (code == kIOReturnTimeout) return kDfuResultErrorTimeout;
    Status last;
    if (code != kIOUSBPipeStalled || m_isClearingState || deviceClearState(&last) != kDfuResultOk)
        return kDfuResultErrorIo;
    // A block that stalled was not written, whatever the device says.
    if (request == kDnload && last.status <= kDfuStatusOk) return kDfuResultErrorIo;
    return static_cast<DfuResult>(last.status);
}

void DfuDriver::deviceIoDelay(uint32_t frames) const {
    if (frames == 0) return;
    if (const DfuResult failure = devicePollWait(frames))
        XJ_ERROR("ioDelay error %s", xj_DfuResultName(failure));
}

DfuResult DfuDriver::devicePollWait(uint32_t waitMs) const {
    const auto end = now() + std::min<Platform::Duration>(milliseconds(waitMs), kLongestPause);
    while (!shouldAbort()) {
        const Platform::Duration remaining = end - now();
        if (remaining <= 0ms) return kDfuResultOk;
        sleepFor(std::min<Platform::Duration>(remaining, kPause));
    }
    return kDfuResultErrorAbort;
}

DfuResult DfuDriver::deviceRequestIn(Request request, uint16_t value, std::span<uint8_t> data,
                                     size_t* actual) {
    deviceIoDelay(m_ioDelayIn);
    const uint8_t index = m_configuration.bInterfaceNumber();
    size_t done = 0;
    const IOReturn code =
        m_device.DeviceRequestTO({kClassRequestIn, request, value, index}, data, m_ioTimeoutMs, &done);
    if (actual) *actual = done;
    const DfuResult result = deviceMapReturnCode(code, request);
    if (result != kDfuResultOk)
        XJ_ERROR("Error %s (%08x)  bRequest %02x, wValue %04x, wIndex %04x, requested len %zu, actual %zu",
                 xj_DfuResultName(result), code, request, value, index, data.size(), done);
    return result;
}

DfuResult DfuDriver::deviceRequestOut(Request request, uint16_t value, std::span<const uint8_t> data) {
    deviceIoDelay(m_ioDelayOut);
    const uint8_t index = m_configuration.bInterfaceNumber();
    std::vector<uint8_t> bytes(data.begin(), data.end());
    const IOReturn code =
        m_device.DeviceRequestTO({kClassRequestOut, request, value, index}, bytes, m_ioTimeoutMs);
    const DfuResult result = deviceMapReturnCode(code, request);
    if (result != kDfuResultOk)
        XJ_ERROR("Result %s (%08x)  bRequest %02x, wValue %04x, wIndex %04x, requested len %zu",
                 xj_DfuResultName(result), code, request, value, index, data.size());
    return result;
}

DfuResult DfuDriver::deviceDfuGetStatus(Status& status) {
    status = {};
    uint8_t answer[] = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
    if (const DfuResult failure = deviceRequestIn(kGetStatus, 0, answer)) return failure;
    status = {.state = static_cast<DfuDeviceState>(answer[4]),
              .status = static_cast<DfuDeviceStatus>(answer[0]),
              .pollTimeoutMs = xj_EndianReadLittleU32(answer, 0) >> 8};
    return kDfuResultOk;
}

DfuResult DfuDriver::deviceDfuGetState(DfuDeviceState& state) {
    if (m_options & kDfuOptionStateFromStatus) {
        Status status;
        const DfuResult result = deviceDfuGetStatus(status);
        state = status.state;
        return result;
    }
    uint8_t answer[] = {0xFF};
    const DfuResult result = deviceRequestIn(kGetState, 0, answer);
    state = result == kDfuResultOk ? static_cast<DfuDeviceState>(answer[0]) : kDfuStateUnknown;
    return result;
}

// --- Notifications -----------------------------------------------------------------------------------------

void DfuDriver::notifyStart(DfuOperation operation, double expectedSeconds) {
    m_startTime = now();
    m_expectedSeconds = expectedSeconds;
    xj_DfuNotificationInit(&m_notification, operation, kDfuActionStart, kDfuResultOk, 0, expectedSeconds);
    m_notificationActive = true;
    if (m_callback) m_callback(&m_notification);
}

void DfuDriver::notifyUpdate(double progress, double seconds, uint32_t flags) {
    if (!m_notificationActive) return;
    m_notification = {m_notification.operation, kDfuActionUpdate, kDfuResultOk, progress, seconds, flags};
    if (m_callback) m_callback(&m_notification);
}

void DfuDriver::notifyUpdate() {
    const double elapsed = std::chrono::duration<double>(now() - m_startTime).count();
    notifyUpdate(m_expectedSeconds <= 0 ? -1 : std::min(elapsed / m_expectedSeconds * 100, 100.0), -1, 0);
}

std::function<void()> DfuDriver::recordEnd(DfuResult result) {
    if (!std::exchange(m_notificationActive, false)) return [] {};
    m_notification = {m_notification.operation, kDfuActionEnd, result, 100, 0, m_notification.flags};
    return [callback = m_callback, end = m_notification] {
        if (callback) callback(&end);
    };
}

} // namespace xj
