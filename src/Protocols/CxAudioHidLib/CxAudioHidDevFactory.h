#pragma once

#include "Portico/Export.h"
#include "Protocols/CxAudioHidLib/ICxAudioHidDev.h"
#include "Protocols/CxAudioHidLib/UsbTransport.h"

#include <memory>

/// The library's front door. It keeps one current device.
///
/// Every connect first ends the connection before it. It answers the chip's object with one reference for the
/// caller, or null with SystemError and nothing left open. The status pointer may be null. Release the object
/// before the disconnect: its destructor may still talk to the chip.
namespace CxAudio {

extern "C" {

/// The chip of the lowest device type that is attached.
TESSEL_API ICxAudioHidDev* CxAudioHidDevConnect(Status* status);
TESSEL_API ICxAudioHidDev* CxAudioHidDevConnectToDevice(DeviceType type, Status* status);
TESSEL_API ICxAudioHidDev* CxAudioHidDevConnectByPnpId(uint16_t vendorId, uint16_t productId, Status* status);
/// The file descriptor of a USB node stays the caller's.
TESSEL_API ICxAudioHidDev* CxAudioHidDevConnectByFd(int file, Status* status);
/// The chip with the file's ids, or else one with the chip maker's own ids that suits the file. Another chip
/// gives DeviceNotFound, and a bad file the status of its check.
TESSEL_API ICxAudioHidDev* CxAudioHidDevConnectByPatchFile(const char* path, Status* status);
/// Only disconnects, and gives NotImplemented.
TESSEL_API ICxAudioHidDev* CxAudioHidDevOptionConnect(uint32_t option, Status* status);
TESSEL_API Status CxAudioHidDevDisconnect();

TESSEL_API bool CxAudioHidDevIsValidInterface(const ICxAudioHidDev* device);
TESSEL_API bool CxAudioHidIsDeviceConnected();
/// Returns the device without adding a reference for the caller.
TESSEL_API ICxAudioHidDev* CxAudioHidConnectedDevice();
/// Gives NotImplemented.
TESSEL_API Status CxAudioHidEnumerate();

/// Opens the transport alone, until it is closed. There are no handles: the answer is always null.
TESSEL_API void* CxAudioHidOpenConnection(uint16_t vendorId, uint16_t productId);
TESSEL_API bool CxAudioHidCloseConnection(void* handle);

/// Needs no chip. Like every check, it leaves the file's image and protected ranges for the next patch.
TESSEL_API Status CxMemoryPatchCheckFile(const char* path, __S37_FILE* file);

TESSEL_API const char* CxAudioHidGetStatusStringAscii(Status status);
TESSEL_API const wchar_t* CxAudioHidGetStatusStringUnicode(Status status);
TESSEL_API const char* CxAudioHidGetLibVersionStringAscii();
/// The name of a lock that callers may agree on. The library takes none.
TESSEL_API const char* CxAudioHidGetMutexNameAscii();
TESSEL_API const wchar_t* CxAudioHidGetMutexNameUnicode();

/// See `hotplug_register_callback`. A failure gives DeviceWriteError.
TESSEL_API Status CxSetHidDeviceArrivalCallbackRoutine(HotplugCallback callback);
TESSEL_API Status CxSetHidDeviceRemovalCallbackRoutine(HotplugCallback callback);
}

/// Connects to the chip behind a USB device that is open already.
ICxAudioHidDev* CxAudioHidDevConnectByConnection(std::unique_ptr<Platform::UsbConnection> connection,
                                                 Status* status);

} // namespace CxAudio
