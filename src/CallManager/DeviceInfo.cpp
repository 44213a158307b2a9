#include "CallManager/DeviceInfo.h"

#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceExt.h"
#include "Api/Devices/IDeviceListener.h"
#include "Api/Devices/IDeviceManager.h"

namespace Corvex {

IDeviceListener* listenerOf(IDevice* device) {
    IDeviceListener* listener = nullptr;
    if (device) device->getDeviceListener(&listener);
    return listener;
}

IHostCommand* hostCommandOf(IDevice* device) {
    IHostCommand* command = nullptr;
    if (device) device->getHostCommand(&command);
    return command;
}

IDeviceExt* extensionOf(IDevice* device) {
    IDeviceManager* const manager = device ? device->getDeviceManager() : nullptr;
    return manager ? dynamic_cast<IDeviceExt*>(manager->getDeviceExtension(device, false)) : nullptr;
}

void DeviceInfo::endHold() const {
    IDeviceListener* const lines = listener();
    if (!lines) return;
    lines->hold(LINE_TYPE_VOIP, false);
    if (m_isMultiInterface) Platform::sleepFor(kAfterUnholding);
}

} // namespace Corvex
