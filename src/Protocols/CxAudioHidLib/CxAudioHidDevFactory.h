#pragma once

#include "Portico/Export.h"
#include "Protocols/CxAudioHidLib/ICxAudioHidDev.h"
#include "Protocols/CxAudioHidLib/UsbTransport.h"

#include <memory>

/// The library's entry points. The library is connected to one device at a time.
///
/// Every connect first ends the previous connection. It returns the chip's object with one reference for the
/// caller. On a failure it returns null, sets the status to SystemError and leaves nothing open. The status
/// pointer may be null. Release the object before the disconnect, because its destructor may still talk to
/// the chip.
namespace CxAudio {

extern "C" {

/// Connects to the attached chip that has the lowest device type.
TESSEL_API ICxAudioHidDev* CxAudioHidDevConnect(Status* status);
TESSEL_API ICxAudioHidDev* CxAudioHidDevConnectToDevice(DeviceType type, Status* status);
TESSEL_API ICxAudioHidDev* CxAudioHidDevConnectByPnpId(uint16_t vendorId, uint16_t productId, Status* status);
/// Connects through the file descriptor of a USB device node, which the caller still owns afterwards.
TESSEL_API ICxAudioHidDev* CxAudioHidDevConnectByFd(int file, Status* status);
/// Connects to the chip with the file's ids, or else to one that still has the chip maker's ids and suits the
/// file. The status is DeviceNotFound for any other chip, and that of the file's check for a bad file.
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

/// Opens the transport alone, until it is closed. The library has no handles, so this always returns null.
TESSEL_API void* CxAudioHidOpenConnection(uint16_t vendorId, uint16_t productId);
TESSEL_API bool CxAudioHidCloseConnection(void* handle);

/// Checks a patch file, and needs no chip. Like every check, it stores the file's image and protected ranges
/// in `patchState` for the next patch.
TESSEL_API Status CxMemoryPatchCheckFile(const char* path, __S37_FILE* file);

TESSEL_API const char* CxAudioHidGetStatusStringAscii(Status status);
TESSEL_API const wchar_t* CxAudioHidGetStatusStringUnicode(Status status);
TESSEL_API const char* CxAudioHidGetLibVersionStringAscii();
/// Returns the name of a lock that callers may share among themselves. The library takes no lock.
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
