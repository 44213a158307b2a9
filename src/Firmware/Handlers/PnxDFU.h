#pragma once

#include "Firmware/Handlers/CommonDFU.h"

#include <array>
#include <string>

/// Updates the devices with a PNX chip. It makes the device come back as its loader, which has a vendor id of
/// its own, and sends the image block by block as the loader's state asks for it. Once the loader has
/// confirmed the image the update is completed, also when the device does not return, but not when it comes
/// back as its loader.
class PnxDFU final : public CommonDFU {
public:
    PnxDFU(std::wstring devicePath, std::wstring fileName, IDeviceManager* deviceManager);

private:
    using InputReport = std::array<uint8_t, 256>;

    void RunUpdate() override;

    /// Returns the error's text, or null after a success.
    const wchar_t* update();
    /// Also attaches the firmware that has started in place of the loader at the path.
    bool attach_device() override;
    /// Attaches the firmware that runs at the device's port.
    bool attach_firmware();
    /// Tries for a minute.
    bool attach_device_wait(bool (PnxDFU::*attach)() = &PnxDFU::attach_device);
    bool isInLoader() const;
    /// Whether a loader waits for the next block of an earlier attempt.
    bool isLoaderBusy();
    bool find_vendor_device();
    bool find_vendor_device_wait();
    bool write_firmware();
    /// Sends the next block, or the closing report after the last one.
    bool write_next();
    bool is_image_confirmed();
    bool get_input_report(uint8_t id, InputReport& report);
    void reset_device();
    bool isLeftInLoader();

    size_t m_sentBytes = 0;
    bool m_isClosed = false; ///< the closing report has been sent
};
