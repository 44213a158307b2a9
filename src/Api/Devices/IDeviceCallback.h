#pragma once

#include "Api/Devices/ReportDataEventArgs.h"

/// Receives every raw input report of a device, on the thread that reads it. It must not wait for an answer
/// from the same device.
class IDeviceCallback {
public:
    virtual void onDataReceived(const ReportDataEventArgs& args) = 0;

protected:
    ~IDeviceCallback() = default;
};
