#pragma once

#include "Api/Devices/ReportDataEventArgs.h"

/// Told of every raw input report of a device, on the thread that reads it. Nothing here may wait for an
/// answer of the same device.
class IDeviceCallback {
public:
    virtual void onDataReceived(const ReportDataEventArgs& args) = 0;

protected:
    ~IDeviceCallback() = default;
};
