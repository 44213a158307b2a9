#pragma once

#include "Firmware/Handlers/Dect/FwuCommonDFU.h"

#include <string>
#include <vector>

namespace Dect {

class OrrinBaseDFU final : public FwuCommonDFU {
public:
    OrrinBaseDFU(std::wstring devicePath, std::wstring fileName, IDeviceManager* deviceManager,
                 const AdditionalFWParams* params = nullptr)
        : FwuCommonDFU(std::move(devicePath), std::move(fileName), 180000, deviceManager, params) {}

    bool ValidateSKU(int pid, const wchar_t* fileName) override;
    /// Drops the firmware and tunings of other headsets, or of all while the base is in its bootloader.
    /// Throws DevMgrExc when the base is not there.
    void DFUFileDescriptorFilter(std::vector<DFUFileDescriptor>& plan,
                                 const std::vector<BTDeviceSettingParams>& settings) override;
};

class MarivoBaseDFU final : public FwuCommonDFU {
public:
    MarivoBaseDFU(std::wstring devicePath, std::wstring fileName, IDeviceManager* deviceManager,
                  const AdditionalFWParams* params = nullptr)
        : FwuCommonDFU(std::move(devicePath), std::move(fileName), 300000, deviceManager, params) {}

    bool ValidateSKU(int pid, const wchar_t* fileName) override;
    /// Drops the components for other headsets, and all languages but one: the requested language, or the
    /// device's own if none is requested.
    void DFUFileDescriptorFilter(std::vector<DFUFileDescriptor>& plan,
                                 const std::vector<BTDeviceSettingParams>& settings) override;

private:
    int32_t readLanguage();
};

} // namespace Dect
