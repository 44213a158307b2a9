#pragma once

#include "Plugins/Firmware/Common/OverTheAir/OTAHandler.h"

#include <string>
#include <vector>

/// Writes one image into a headset, which installs it when the file is closed and restarts by itself. For a
/// component without a file it writes the four pieces of the version text as the device's set id.
class TundroDFU : public OTAHandler {
public:
    TundroDFU(const wchar_t* devicePath, const wchar_t* fileName, IDeviceManager* deviceManager,
              IDeviceManagerInternal*, const AdditionalFWParams* params)
        : OTAHandler(kUloFamily, devicePath, fileName, deviceManager, params) {}

    /// Keeps a full image, a short image or a language pack, whichever is the least that the headset needs.
    void DFUFileDescriptorFilter(Plan& plan, const std::vector<BTDeviceSettingParams>& settings) override;

private:
    const wchar_t* update() override;
    bool PerformSetIDUpdate();

    /// The headset identifies its one file by its size, so the size is passed in place of a file handle.
    uint32_t size() const { return static_cast<uint32_t>(m_image.size()); }
    bool TransferFile(uint32_t blockSize);
    bool openForWrite();
    bool isDFUDeviceUSBAttached();
    bool waitForRestart();
    bool checkFile();
};
