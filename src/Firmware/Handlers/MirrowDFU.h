#pragma once

#include "Api/Firmware/BaseDFU.h"
#include "Firmware/Handlers/MirrowLoader.h"

#include <string>
#include <vector>

/// Updates the Mirrow family from a file of framed records. Every stage opens the device afresh, since it
/// leaves the bus in between. A device that cannot be switched may be in its bootloader already, so only the
/// transfer and the return of the updated device decide the outcome. Missing replies do not stop the
/// transfer, but then the bootloader must have given its verdict on the whole image.
class MirrowDFU final : public BaseDFU {
public:
    MirrowDFU(std::wstring devicePath, std::wstring fileName, IDeviceManager* deviceManager);

    bool ValidateSKU(int, const wchar_t*) override { return true; }

    /// Only logs the arrival and releases the announced device.
    void onDeviceAdded(IDevice* device, const wchar_t* path) override;
    void onDeviceRemoved(const wchar_t* path) override;
    void onSystemSuspending() override {}
    void onSystemResuming() override {}

private:
    void DoUpdateThread() override;

    bool write_file();
    bool corrupt_device();
    bool find_corrupt_device();
    bool update_device(const std::vector<Mirrow::ByteView>& records, size_t totalBytes);
    bool find_updated_device();
    void report_progress(size_t done, size_t total);

    const std::wstring m_devicePath;
    const std::wstring m_fileName;
    int32_t m_lastPercentage = -1;
};
