#pragma once

#include "Platform/Usb.h"
#include "Protocols/CxAudioHidLib/ChipTables.h"

#include <memory>
#include <string>

/// The process's one connection to a chip: HID reports over the control endpoint, without retries.
///
/// Every open first closes what is open, and claims the chip's HID interface; so the headset's HID device
/// leaves the system until the close. An open that fails leaves nothing open.
namespace CxAudio {

constexpr uint8_t kIdentificationString = 41;
constexpr uint8_t kCapabilitiesString = 50;

/// When neither id is 0, it opens the first device that has them, and takes usage and report lengths from its
/// report descriptor. Otherwise it searches for a chip of `family`.
bool CxAudioHidLibUSBFindConnectDevice(const _CXHID_AUDIO_DEVINFO* family, _HID_DEV_INFO& record,
                                       uint16_t vendorId, uint16_t productId);
/// Opens the device behind a file descriptor, which stays the caller's. The record gets only the ids.
bool CxAudioHidLibUSBConnetDevForAndroid(_HID_DEV_INFO& record, int file);
/// Takes over a device that is open already. The record gets only the ids.
bool CxAudioHidLibUSBAdoptDevice(_HID_DEV_INFO& record, std::unique_ptr<Platform::UsbConnection> connection);
/// The same, but usage and report lengths come from the device's report descriptor.
bool CxAudioHidLibUSBAdoptDescribedDevice(_HID_DEV_INFO& record,
                                          std::unique_ptr<Platform::UsbConnection> connection);
bool CxAudioHidLibUSBOpenConenectDevice(uint16_t vendorId, uint16_t productId);
/// Gives the interface back to the kernel and closes.
void CxAudioHidLibUSBDisconnectDevice();

// The functions below return a length, or a Platform::UsbError. Reports begin with their id.

int CxAudioHidLibUSBWriteOutputReport(const uint8_t* report, uint32_t length);
/// Zeroes the buffer first.
int CxAudioHidLibUSBReadInputReport(uint8_t reportId, uint8_t* buffer, uint32_t length);

/// The four functions that read a string return 0 while nothing is open.
int CxAudioHidLibUSBGetIndexString(uint8_t index, std::string& text);
int CxAudioHidLibUSBGetManufacturerString(std::string& text);
int CxAudioHidLibUSBGetProductString(std::string& text);
int CxAudioHidLibUSBGetSerialNumberString(std::string& text);

// The transport keeps no ids, which are in the device's record, and opens no audio interface.
// clang-format off
inline uint16_t CxAudioHidLibUSBGetVendorID()  { return 0; }
inline uint16_t CxAudioHidLibUSBGetProductID() { return 0; }
inline uint16_t CxAudioHidLibUSBGetBcdDevice() { return 0; }
inline bool CxAudioHidLibUSBIsAudioInterface() { return false; }
// clang-format on

using HotplugCallback = void (*)(const Platform::UsbDeviceInfo& device);

/// Tells of HID devices for the rest of the process, on a thread of its own; a callback for arrivals first
/// gets those that are there. Returns false when the system cannot watch the bus.
bool hotplug_register_callback(Platform::UsbWatch::Event event, HotplugCallback callback);

} // namespace CxAudio
