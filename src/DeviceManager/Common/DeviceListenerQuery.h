#pragma once

#include "DeviceManager/FirstGeneration/InterfaceQueryBase.h"
#include "DeviceManager/Interfaces/IDeviceListener.h"

/// The query object of every device listener.
class DeviceListenerQuery : public IDeviceListenerQuery, public InterfaceQueryBase<IDeviceListener> {
public:
    using InterfaceQueryBase::InterfaceQueryBase;

    bool query(IDeviceListener** out) override { return find(out); }
    bool query(IDisplayDeviceListener** out) override { return find(out); }
    bool query(ISequinListener** out) override { return find(out); }
};
