#pragma once

#include "Protocols/UsbDfu/DfuEngine.h"
#include "Protocols/UsbDfu/UsbDfuConfiguration.h"

#include <atomic>
#include <functional>

namespace xj {

/// Whether the library may update such a device: only Corvex's own.
bool isDevicePermitted(uint16_t vendorId, uint16_t productId);

/// The USB work behind a DfuEngine. Every operation opens the device at the location and closes it again.
/// Only one thread may use it at a time, except for the abort flag and `probe`.
///
/// Operations fail with
/// - kDfuResultErrorTimeout when the device does not appear, cannot be opened or does not answer;
/// - kDfuResultErrorBusy when it stays busy with what it has got;
/// - kDfuResultErrorNotSupported for another vendor's device, or one that cannot transfer that way;
/// - kDfuResultErrorProtocol in the wrong mode and in a state that the step does not expect;
/// - the device's own status, 1 to 15, when it stalls a request;
/// - kDfuResultErrorAbort, and kDfuResultErrorIo for everything else.
class DfuDriver {
public:
    DfuDriver(uint32_t ioTimeoutMs, uint32_t openTimeoutMs) { setTimeout(ioTimeoutMs, openTimeoutMs); }

    void setCallback(DfuEngine::Callback callback) { m_callback = std::move(callback); }
    void setTimeout(uint32_t ioTimeoutMs, uint32_t openTimeoutMs);
    void setIoDelay(uint32_t inFrames, uint32_t outFrames);
    void setOptions(uint32_t options) { m_options = options; }
    void setAbort() { m_abortRequested = true; }
    void clearAbort() { m_abortRequested = false; }
    bool shouldAbort() const { return m_abortRequested; }

    DfuResult probe(DfuEngine::DeviceInfo& info, uint32_t locationId, uint32_t timeoutMs) const;

    /// Brings the device into DFU mode. Only `verify` uses its `options` argument, for kDfuOptionCompare; all
    /// other options come from `setOptions`.
    DfuResult detach(uint32_t locationId, uint32_t options);
    /// Resets the device and waits for its return, in whichever mode. When it shows no change until the
    /// time-out, it counts as returned.
    DfuResult restart(uint32_t locationId, uint32_t options);
    DfuResult upload(DfuFirmware& firmware, uint32_t locationId, uint32_t options);
    DfuResult download(const DfuFirmware& firmware, uint32_t locationId, uint32_t options);
    DfuResult verify(const DfuFirmware& firmware, uint32_t locationId, uint32_t options);

    /// `notifyUpdate` and `notifyEnd` do nothing unless an operation has been started with `notifyStart` and
    /// has not ended.
    void notifyStart(DfuOperation operation, double expectedSeconds);
    void notifyUpdate(double progress, double seconds, uint32_t flags);
    /// Reports the elapsed part of the expected time as the progress.
    void notifyUpdate();
    void notifyEnd(DfuResult result) { recordEnd(result)(); }
    /// Records the end and returns a function that delivers the END. That function does not need the driver.
    std::function<void()> recordEnd(DfuResult result);

private:
    struct Status {
        DfuDeviceState state = kDfuStateUnknown;
        DfuDeviceStatus status = kDfuStatusUnknown;
        uint32_t pollTimeoutMs = 0;
    };
    struct Download;
    enum Request : uint8_t { kDetach, kDnload, kUpload, kGetStatus, kClrStatus, kGetState, kAbort };

    DfuResult withDevice(uint32_t locationId, const std::function<DfuResult()>& work);
    DfuResult checkTransfer(bool isCapable) const;
    DfuResult enterDfuMode(uint32_t locationId);
    DfuResult reEnumerate(uint32_t locationId, uint32_t timeoutMs);
    DfuResult readBlocks(DfuFirmware& firmware);
    DfuResult writeBlocks(const DfuFirmware& firmware);
    DfuResult writeBlock(Download& download, uint32_t pollTimeoutMs);
    void adaptTimeout(uint32_t pollTimeoutMs);

    DfuResult deviceOpen(uint32_t locationId, uint32_t timeoutMs);
    DfuResult waitForDevice(uint32_t locationId, uint32_t timeoutMs);
    bool configure();
    void deviceClose(bool reEnumerate);
    DfuResult deviceClearState(Status* last = nullptr);
    bool tryToClearState(Status& status, DfuResult& result);
    DfuResult deviceMapReturnCode(IOReturn code, Request request);
    void deviceIoDelay(uint32_t frames) const;
    DfuResult devicePollWait(uint32_t milliseconds) const;
    DfuResult deviceRequestIn(Request request, uint16_t value, std::span<uint8_t> data,
                              size_t* actual = nullptr);
    DfuResult deviceRequestOut(Request request, uint16_t value = 0, std::span<const uint8_t> data = {});
    DfuResult deviceDfuGetStatus(Status& status);
    DfuResult deviceDfuGetState(DfuDeviceState& state);

    DfuEngine::Callback m_callback;
    DfuNotification m_notification{kDfuOperationNone, kDfuInvalidAction, kDfuResultErrorInternal, -1, -1, 0};
    bool m_notificationActive = false;
    Platform::TimePoint m_startTime;
    double m_expectedSeconds = 0;
    std::atomic<bool> m_abortRequested = false;

    UsbDevice m_device;
    UsbInterface m_interface;
    UsbDfuConfiguration m_configuration;
    bool m_isClearingState = false;

    uint32_t m_ioTimeoutMs = 0;
    uint32_t m_openTimeoutMs = 0;
    uint32_t m_ioDelayIn = 0;
    uint32_t m_ioDelayOut = 0;
    uint32_t m_options = 0;
};

} // namespace xj
