#pragma once

#include "Api/Devices/IDeviceListener.h"
#include "DeviceManager/Common/InterfaceQueryBase.h"

/// The query object of every device listener.
class DeviceListenerQuery : public IDeviceListenerQuery, public InterfaceQueryBase<IDeviceListener> {
public:
    using InterfaceQueryBase::InterfaceQueryBase;

    bool query(IDeviceListener** out) override { return find(out); }
    bool query(IDisplayDeviceListener** out) override { return find(out); }
    bool query(ISequinListener** out) override { return find(out); }
};
