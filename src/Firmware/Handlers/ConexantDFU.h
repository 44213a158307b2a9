#pragma once

#include "Api/Firmware/BaseDFU.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// Updates a headset whose firmware lies in its audio chip, from a patch file (".ptc") or a flash image
/// (".sfs"). The audio-chip library does the work over raw USB, so the headset's HID device leaves when an
/// update starts and returns when it ends. A device object is held only for a moment, by the thread that
/// looked it up.
class ConexantDFU final : public BaseDFU {
public:
    ConexantDFU(std::wstring devicePath, std::wstring fileName, IDeviceManager* deviceManager);

    /// For the products that have one image for each language, keeps only the one that the request names, or
    /// else the one that the headset speaks.
    void DFUFileDescriptorFilter(std::vector<DFUFileDescriptor>& plan,
                                 const std::vector<BTDeviceSettingParams>& settings) override;

    void onDeviceAdded(IDevice* device, const wchar_t* path) override;
    void onDeviceRemoved(const wchar_t*) override {}
    void onSystemSuspending() override {}
    void onSystemResuming() override {}

private:
    void DoUpdateThread() override;

    /// Returns null when the device manager knows no device at the path, working or in its bootloader.
    OwnedDevice attach_device() const;
    bool isKtlVoltraOrvanecomDevice() const;
    /// Returns the ids of the device to update and sets `m_productName`. On a failure it reports the error
    /// and returns nothing.
    std::optional<HID_VIDPID> identify();
    /// Returns the audio-chip library's status as a number, which is 0 for success.
    uint32_t update_device(HID_VIDPID ids);

    void report(FWUEventArgs event, std::wstring_view text);
    void report_error(std::wstring_view text);
    void report_progress(uint32_t bytesWritten);

    const std::wstring m_devicePath;
    const std::wstring m_fileName;
    std::wstring m_productName;
    uint32_t m_totalBytes = 0;
};
