#pragma once

#include "Api/Devices/ProductRange.h"
#include "Firmware/Handlers/Dect/DectDFU.h"

#include <atomic>
#include <optional>
#include <string>

namespace Dect {

/// Updates a device of the Venlo family. Most products leave the bus when the update is granted, come back as
/// a vendor interface that takes the image, and restart once more; one product takes it in its running
/// firmware and restarts afterwards. The update has succeeded when the device then shows the image's date, or
/// shows none but has said before that the image is complete.
class VenloDFU final : public DectDFU {
public:
    VenloDFU(std::wstring devicePath, std::wstring fileName, IDeviceManager* deviceManager)
        : DectDFU(std::move(devicePath), std::move(fileName), deviceManager) {}

    bool ValidateSKU(int pid, const wchar_t* fileName) override;
    void onDFUEventReceived(const DFUEventArgs& event) override;

private:
    void RunUpdate() override;
    void FirmwareUpdate();
    /// Attaches the first device of this vendor at the port of `m_devicePath` for which `isWanted` returns
    /// true.
    template <typename IsWanted>
    bool attachAtPort(eVendorID vendorId, IsWanted isWanted);
    bool attach_vendor_device();
    void onDeviceGone() override;
    void onTick() override;
    void lookForDevice();
    bool attachReturned();
    void onTimeLimit() override;
    void succeed();
    void fail(const wchar_t* reason);

    unsigned StartTimer(unsigned milliseconds) override;
    void Status(unsigned deviceNr, ApiFwuModeIdType mode, DeviceStatusType status) override;
    void Progress(unsigned deviceNr, ApiFwuModeIdType mode, DeviceProgressType kind,
                  unsigned percent) override;
    void TxMessage(ByteView mail) override;
    void TxReport(ByteView report) override;

    // Only the worker changes these.
    bool m_updatesInPlace = false;
    bool m_isVendorAttached = false;
    bool m_isCheckingResult = false;
    std::optional<Platform::TimePoint> m_awaitedUntil; ///< while the device is away or has to show its date

    std::atomic<bool> m_hasLeft = false;
    unsigned m_timerCount = 0;
};

} // namespace Dect
