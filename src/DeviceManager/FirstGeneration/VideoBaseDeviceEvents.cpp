#include "DeviceManager/FirstGeneration/VideoBaseDeviceEvents.h"

#include "Api/Devices/ReportCaps.h"
#include "Base/Trace.h"

DMResult VideoBaseDeviceEvents::setInputReport(const uint8_t* report, int32_t length) {
    FUNCLOG;
    if (const auto input = inputUsage(); input && input->GetMaxUsageListLength(kVendorPage) == 0) {
        LOG_WARN("GetMaxUsageListLength() returned 0. Not able to parse input report");
        return DM_RESULT_FAIL;
    }
    const DMResult result = SimpleDeviceEvents::setInputReport(report, length);
    if (result != DM_RESULT_SUCCESS)
        LOG_WARN("Fetching usages from report buffer failed. Not able to parse input report");
    return result;
}
