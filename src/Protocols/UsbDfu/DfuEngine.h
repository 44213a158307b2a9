#pragma once

#include "Protocols/UsbDfu/DfuFirmware.h"
#include "Protocols/UsbDfu/DfuTypes.h"

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>

namespace xj {

class DfuDriver;

/// Updates the USB device at one location by USB DFU 1.1. Opening only records the location: every operation
/// opens the device, works on the caller's thread, and closes it again.
///
/// An operation gives kDfuResultErrorNotOpen on a closed engine and kDfuResultErrorBusy while another one
/// runs, without a notification. Otherwise the callback gets one START, any UPDATEs and one END on the same
/// thread, and may start the next operation from the END. DfuDriver.h lists the other results. `abort` and
/// `probe` may be called from any thread at any time; the setters only between operations.
class DfuEngine {
public:
    /// The record is valid only during the call.
    using Callback = std::function<void(const DfuNotification*)>;

    struct DeviceInfo {
        uint16_t vendorId = 0;
        uint16_t productId = 0;
        uint16_t deviceRelease = 0;
        uint32_t locationId = 0;
        bool runMode = false; ///< it runs its firmware and has a DFU interface
        bool dfuMode = false;
        bool manifestationTolerant = false;
        bool uploadCapable = false;
        bool downloadCapable = false;
    };

    DfuEngine();
    /// Destroying the engine while an operation runs aborts the process. Call `abort` and wait for the
    /// operation to return first.
    virtual ~DfuEngine();
    DfuEngine(const DfuEngine&) = delete;
    DfuEngine& operator=(const DfuEngine&) = delete;

    /// An engine that is already open returns kDfuResultErrorAlreadyOpen and keeps its location.
    DfuResult open(uint32_t locationId);
    DfuResult open(uint32_t locationId, uint32_t options);
    /// Closing a closed engine succeeds.
    DfuResult close();

    DfuResult detach();
    DfuResult restart();
    DfuResult upload(DfuFirmware& firmware);
    /// An empty image gives kDfuResultErrorBadArgument.
    DfuResult download(const DfuFirmware& firmware);
    DfuResult verify(const DfuFirmware& firmware);
    /// Returns at once; the running operation ends with kDfuResultErrorAbort. The next one forgets the
    /// request.
    DfuResult abort();
    /// Waits `timeoutMs` at most for a device at the location. Without one it returns kDfuResultErrorIo and
    /// zeroes `info`. Another vendor's device gives kDfuResultErrorNotSupported and its `info`.
    DfuResult probe(DeviceInfo& info, uint32_t timeoutMs);

    /// `options` is a combination of DfuOption bits.
    void setOptions(uint32_t options);
    void setCallback(Callback callback);
    template <typename T>
    void setCallback(T& object, void (T::*function)(const DfuNotification*)) {
        setCallback(std::bind_front(function, &object));
    }
    void clearCallback() { setCallback(nullptr); }
    /// Sets how long a request may take (60 s by default) and how long the device may take to appear (10 s by
    /// default).
    void setTimeout(uint32_t ioTimeoutMs, uint32_t openTimeoutMs);
    /// Sets the pauses before each IN and each OUT request, in bus frames of one millisecond.
    void setIoDelay(uint32_t inFrames, uint32_t outFrames);

protected:
    /// The steps themselves. All but performAbort run while the engine is busy.
    virtual DfuResult performOpen() { return kDfuResultOk; }
    virtual DfuResult performClose() { return kDfuResultOk; }
    virtual DfuResult performAbort();
    virtual DfuResult performDetach();
    virtual DfuResult performRestart();
    virtual DfuResult performUpload(DfuFirmware& firmware);
    virtual DfuResult performDownload(const DfuFirmware& firmware);
    virtual DfuResult performVerify(const DfuFirmware& firmware);

    /// Returns 0 while the engine is closed.
    uint32_t locationId() const { return m_locationId; }

private:
    /// Marks the engine as busy if it is idle and its open state equals `mustBeOpen`. Otherwise returns the
    /// reason for the refusal.
    DfuResult begin(bool mustBeOpen);
    void endOpenOrClose(bool isOpen);
    DfuResult run(DfuOperation operation, const std::function<DfuResult()>& hook);
    void endOperation(DfuResult result);

    const std::unique_ptr<DfuDriver> m_driver;
    std::atomic<uint32_t> m_locationId = 0;
    uint32_t m_options = 0;

    std::mutex m_flagMutex;
    bool m_busy = false;
    std::atomic<bool> m_open = false;
};

} // namespace xj
