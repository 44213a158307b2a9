#pragma once

#include "Api/Devices/ReportDataEventArgs.h"

#include <string>

/// Receives every raw input report of a device, on the thread that reads it. It must not wait for an answer
/// from the same device.
class IDeviceCallback {
public:
    virtual void onDataReceived(const ReportDataEventArgs& args) = 0;

protected:
    ~IDeviceCallback() = default;
};

/// An `IDeviceCallback` that implements this too is subscribed to both. The same thread and rule hold.
class IDeviceAnswerCallback {
public:
    /// The device with this path has been silent for a while, and answers again, or it has refused a request.
    /// It may have missed what it was told, or take it only now, so tell it what is true.
    virtual void onAnswersAgain(const std::wstring& path) = 0;

protected:
    ~IDeviceAnswerCallback() = default;
};
