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

bool DeviceInfo::isMuted() const {
    bool muted = false;
    if (const IDeviceListener* const own = listener()) own->getMute(muted);
    return muted;
}

void DeviceInfo::closeLine(LineType line) const {
    /// The time that a base needs after taking a line off hold before it can close the line.
    constexpr auto kAfterUnholding = std::chrono::milliseconds(200);
    IDeviceListener* const lines = listener();
    if (!lines) return;
    bool isHeld = false;
    lines->getHoldState(line, isHeld);
    if (isHeld) {
        lines->hold(line, false);
        Platform::sleepFor(kAfterUnholding);
    }
    lines->setActiveLink(line, false);
}

} // namespace Corvex
