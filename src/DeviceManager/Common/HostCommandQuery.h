#pragma once

#include "Api/Devices/IHostCommand.h"
#include "DeviceManager/Common/InterfaceQueryBase.h"

/// The query object of every host command.
class HostCommandQuery : public IHostCommandQuery, public InterfaceQueryBase<IHostCommand> {
public:
    using InterfaceQueryBase::InterfaceQueryBase;

    bool query(IHostCommand** out) override;
    bool query(IExtendedVersion** out) override;
    bool query(IDisplayDeviceCommand** out) override;
    bool query(IHostCommandExt** out) override;
    bool query(IDeviceSettings** out) override;
    bool query(IAdvanceSettings** out) override;
    bool query(IMOCCommand** out) override;
    bool query(IMOCCommandExt** out) override;
    bool query(IOstrelCommand** out) override;
    bool query(IATDCommand** out) override;
    bool query(IVOIPCall** out) override;
    bool query(IAudioSense** out) override;
    bool query(IDeviceSettingsExt** out) override;
    bool query(IDeviceExtendedInfo** out) override;
    bool query(IHostCommandOption** out) override;
    bool query(IAdvanceSettingsExt** out) override;
    bool query(IWQCommandInternal** out) override;
};
