#pragma once

#include "Api/Devices/IDeviceEvents.h"
#include "DeviceManager/Common/InterfaceQueryBase.h"

/// The query object of every events object.
class DeviceEventsQuery : public IDeviceEventsQuery, public InterfaceQueryBase<IDeviceEvents> {
public:
    using InterfaceQueryBase::InterfaceQueryBase;

    bool query(IDeviceEvents** out) override { return find(out); }
    bool query(IDeviceEventsExt** out) override { return find(out); }
    bool query(IBaseEvents** out) override { return find(out); }
    bool query(IHIDPipeEvents** out) override { return find(out); }
    bool query(IMobilePresenceEvents** out) override { return find(out); }
    bool query(IMOCEventsCallback** out) override { return find(out); }
    bool query(IMOCEvents** out) override { return find(out); }
    bool query(IMOCEventsExtCallback** out) override { return find(out); }
    bool query(IMOCEventsExt** out) override { return find(out); }
    bool query(IAudioSenseEventsCallback** out) override { return find(out); }
    bool query(IAudioSenseEvents** out) override { return find(out); }
    bool query(IAudioIntelligenceEventsCallback** out) override { return find(out); }
    bool query(IAudioIntelligenceEvents** out) override { return find(out); }
    bool query(ILinkQualityEventsCallback** out) override { return find(out); }
    bool query(ILinkQualityEvents** out) override { return find(out); }
};
