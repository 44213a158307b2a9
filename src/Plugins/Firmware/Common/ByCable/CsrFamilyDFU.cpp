#include "Plugins/Firmware/Common/ByCable/CsrFamilyDFU.h"

#include "Api/Devices/IDevice.h"
#include "Api/Devices/ReportCaps.h"
#include "Base/Trace.h"

#include <string>
#include <vector>

constexpr uint16_t kDriverlessDFUOnVendorPage = 0x57;

void CsrFamilyDFU::DFUFileDescriptorFilter(std::vector<DFUFileDescriptor>& plan,
                                           const std::vector<BTDeviceSettingParams>& settings) {
    if (m_family.filter) m_family.filter(plan, DFUParam::languageId(settings));
}

bool CsrFamilyDFU::switch_to_driverless_dfu(IDevice* device) {
    FUNCLOG;
    return m_family.switchesOnVendorPage ? write_usage(device, kVendorPage, kDriverlessDFUOnVendorPage)
                                         : CsrHidDFU::switch_to_driverless_dfu(device);
}

bool CsrFamilyDFU::is_update_acceptable(IDevice* device, unsigned int, std::wstring) {
    FUNCLOG;
    return m_family.products.empty() || (device && isIn(m_family.products, device->getProductID()));
}

bool CsrFamilyDFU::wait_for_any_target_device(HID_VIDPID& found) {
    FUNCLOG;
    int pid = m_targetPid;
    return do_wait_for_any_target_device(found, &pid, 1);
}
