#pragma once

#include "Api/Devices/DMEvent.h"
#include "Api/Devices/IDeviceListener.h"

#include <string>

class IHostCommandInternal;

/// Process-wide registry of who receives the keys dialled on a device, by device path.
/// May be used from any thread.
class DialKeyHandler {
public:
    static void Register(const std::wstring& path, IDialedKeyReceiver* receiver);
    /// Returns DM_RESULT_FAIL for a path without a registration, and DM_RESULT_NOT_FOUND for an unknown
    /// receiver.
    static DMResult UnRegister(const std::wstring& path, IDialedKeyReceiver* receiver);
    /// Reads the dialled key from the device and hands it to all receivers of the path, on this thread.
    /// A failed read, or one without a key, is dropped.
    static void DialedKeyArrival(const std::wstring& path, IHostCommandInternal* command);
};
