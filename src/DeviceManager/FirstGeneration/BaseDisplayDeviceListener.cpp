#include "DeviceManager/FirstGeneration/BaseDisplayDeviceListener.h"

#include "Api/Devices/ReportCaps.h"
#include "Base/Trace.h"

BaseDisplayDeviceListener::BaseDisplayDeviceListener(IDevice* device) : DisplayListener(device, kVendorPage) {
    FUNCLOG;
    subscribe();
}
