#pragma once

#include "Plugins/Firmware/Common/ByCable/CsrFamilyDFU.h"

#include <string>
#include <vector>

/// The Vireo family takes a language pack only when it holds that language in an older version, or has not
/// copied the pack yet. An update whose need cannot be judged, or that finds the battery low, fails before
/// the device is changed.
class VireoDFU : public CsrHandlerOf<CsrFamilies::kVireo> {
public:
    using CsrHandlerOf::CsrHandlerOf;

    /// Keeps the first component, and those of the others that the device is known to need. Without the
    /// device the plan stays as it is.
    void DFUFileDescriptorFilter(std::vector<DFUFileDescriptor>& plan,
                                 const std::vector<BTDeviceSettingParams>& settings) override;

protected:
    void DoUpdateThread() override;
    /// Throws when it cannot tell or the battery is low. `DFUFileDescriptorFilter` and `DoUpdateThread` catch
    /// that.
    bool is_update_acceptable(IDevice* device, unsigned int languageId, std::wstring version) override;
};
