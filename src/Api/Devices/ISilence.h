#pragma once

/// Tells a device that does not answer from one that refuses, because operations fail alike for both. Find it
/// with a dynamic cast in an `IDevice`, an `IHostCommand` or an `IConnectedDeviceSettings`; each knows of the
/// silence that it meets itself.
class ISilence {
public:
    /// Whether the device has left questions unanswered and sent nothing since, or is gone. Questions then
    /// fail at once, except for one now and then that finds out whether it answers again.
    virtual bool isSilent() = 0;

protected:
    ~ISilence() = default;
};
