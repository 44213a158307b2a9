#pragma once

#include "Plugins/Softphones/Zoom/ZoomClientSdk.h"
#include "Utility/Installation/SharedLibrary.h"

#include <memory>
#include <string>

namespace Zoom {

class ZoomAPIConnectorListener {
public:
    /// Runs on the SDK's thread. What it throws is logged.
    virtual void audioCommandCallback(ZMAudioCmdData command) = 0;

protected:
    ~ZoomAPIConnectorListener() = default;
};

/// The loaded Zoom SDK. One thread uses it.
class ZoomAPIConnector {
public:
    /// Loads the SDK from "Versions/A/Frameworks/ZoomClientSdk.framework" in the product's framework. Logs a
    /// line and returns null when it is not there or lacks a function.
    static std::unique_ptr<ZoomAPIConnector> setup(ZoomAPIConnectorListener& delegate);
    /// Withdraws the devices, waits for a running callback and unloads the SDK.
    ~ZoomAPIConnector();
    ZoomAPIConnector(const ZoomAPIConnector&) = delete;
    ZoomAPIConnector& operator=(const ZoomAPIConnector&) = delete;

    /// Starts the callbacks. Until then `setDevice` and `sendCommand` do nothing.
    void attach();
    /// Returns whether Zoom took the device.
    bool setDevice(const std::wstring& name, const std::string& productId);
    /// A failure is only logged.
    void sendCommand(ZMAudioCmdData command, int32_t productId);

private:
    ZoomAPIConnector(ZoomAPIConnectorListener& delegate, SharedLibrary* library);
    static void zmSdkAudioInfo(void* connector, ZMAudioData_s data);

    ZoomAPIConnectorListener& m_delegate;
    SharedLibrary* const m_library;
    zmSdkSetDelegate_t* const m_setDelegate;
    zmSdkRegisterAudioDevice_t* const m_registerAudioDevice;
    zmSdkSetAudioCmd_t* const m_setAudioCmd;
    zmSdkCleanupAudioDevices_t* const m_cleanupAudioDevices;
    bool m_isAttached = false;
    std::string m_deviceName; ///< the last one registered
};

} // namespace Zoom
