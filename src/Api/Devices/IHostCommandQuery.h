#pragma once

class IATDCommand;
class IAdvanceSettings;
class IAdvanceSettingsExt;
class IAudioSense;
class IDeviceExtendedInfo;
class IDeviceSettings;
class IDeviceSettingsExt;
class IDisplayDeviceCommand;
class IExtendedVersion;
class IHostCommand;
class IHostCommandExt;
class IHostCommandOption;
class IMOCCommand;
class IMOCCommandExt;
class IOstrelCommand;
class IVOIPCall;
class IWQCommandInternal;

/// Hands out the interfaces of one host command. Each overload stores the interface and returns true, or
/// stores null and returns false when the object does not implement it.
class IHostCommandQuery {
public:
    virtual bool query(IHostCommand** out) = 0;
    virtual bool query(IExtendedVersion** out) = 0;
    virtual bool query(IDisplayDeviceCommand** out) = 0;
    virtual bool query(IHostCommandExt** out) = 0;
    virtual bool query(IDeviceSettings** out) = 0;
    virtual bool query(IAdvanceSettings** out) = 0;
    virtual bool query(IMOCCommand** out) = 0;
    virtual bool query(IMOCCommandExt** out) = 0;
    virtual bool query(IOstrelCommand** out) = 0;
    virtual bool query(IATDCommand** out) = 0;
    virtual bool query(IVOIPCall** out) = 0;
    virtual bool query(IAudioSense** out) = 0;
    virtual bool query(IDeviceSettingsExt** out) = 0;
    virtual bool query(IDeviceExtendedInfo** out) = 0;
    virtual bool query(IHostCommandOption** out) = 0;
    virtual bool query(IAdvanceSettingsExt** out) = 0;
    virtual bool query(IWQCommandInternal** out) = 0;

protected:
    virtual ~IHostCommandQuery() = default;
};
