#include "DeviceManager/FirstGeneration/VideoBaseDeviceEvents.h"

#include "DeviceManager/FirstGeneration/UsageChanges.h"
#include "DeviceManager/Interfaces/DevMgrExc.h"
#include "DeviceManager/Interfaces/IDevice.h"
#include "DeviceManager/Interfaces/IDeviceAttributes.h"

DMResult VideoBaseDeviceEvents::setInputReport(const uint8_t* report, int32_t length) {
    FUNCLOG;
    if (!report || length < 1) return DM_RESULT_FAIL;
    return xcptnet(DM_RESULT_FAIL, [&] {
        IDeviceAttributes* attributes = nullptr;
        m_device->getDeviceAttributes(&attributes);
        const std::unique_ptr<IDeviceUsage, IDisposableDeleter> input(
            attributes ? attributes->GetDeviceUsage(ReportTypeInput) : nullptr);
        if (!input) return DM_RESULT_FAIL;
        std::optional<UsageChanges> changes;
        try {
            changes = readUsageChanges(*input, m_previousUsages, report, length);
        } catch (const DevMgrExc&) {
            LOG_WARN("Fetching usages from report buffer failed. Not able to parse input report");
            return DM_RESULT_FAIL;
        }
        if (!changes) {
            LOG_WARN("GetMaxUsageListLength() returned 0. Not able to parse input report");
            return DM_RESULT_FAIL;
        }
        for (size_t i = 0; i < changes->made.size(); ++i)
            m_deviceEvents.fire(&IDeviceEventsCallback::onButtonPressed, DeviceEventArgs{});
        m_previousUsages = std::move(changes->active);
        return DM_RESULT_SUCCESS;
    });
}
