#include "Protocols/CxAudioHidLib/UsbTransport.h"

#include "Protocols/CxAudioHidLib/Log.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

namespace CxAudio {
namespace {

using namespace std::chrono_literals;
using Platform::UsbConnection;
using Platform::UsbDeviceInfo;

constexpr uint8_t kHidClass = 3;
constexpr auto kReportTimeout = 2000ms;
constexpr auto kDescriptorTimeout = 5000ms;

struct OpenChip {
    std::unique_ptr<UsbConnection> connection;
    uint8_t interface = 0;
};

/// It is never destroyed, because the current device still talks to its chip at the end of the process.
OpenChip& hidDev() {
    static OpenChip& chip = *new OpenChip;
    return chip;
}

std::vector<uint8_t> hidInterfacesOf(const UsbDeviceInfo& device) {
    const auto* configuration = device.activeConfiguration();
    if (!configuration && device.configurations.empty()) return {};
    std::vector<uint8_t> numbers;
    for (const auto& interface : (configuration ? *configuration : device.configurations.front()).interfaces)
        if (interface.interfaceClass == kHidClass) numbers.push_back(interface.number);
    return numbers;
}

bool claim(std::unique_ptr<UsbConnection> connection, uint8_t interface, _HID_DEV_INFO& record) {
    if (const int error = connection->claim(interface); error < 0) {
        LogNumberInt(LogLevel::kError, "libusb_claim_interface return error: ", error);
        return false;
    }
    LogMessage(LogLevel::kNote, "claim interface OK");
    record.VendorID = connection->info().vendorId;
    record.ProductID = connection->info().productId;
    hidDev() = {std::move(connection), interface};
    return true;
}

/// Takes the first usage page and usage that are written as one byte.
void scanUsage(std::span<const uint8_t> descriptor, _HID_DEV_INFO& record) {
    bool hasPage = false, hasUsage = false;
    for (size_t at = 0; at + 1 < descriptor.size() && !(hasPage && hasUsage);) {
        const uint8_t prefix = descriptor[at], next = descriptor[at + 1];
        if (prefix == 0x05) {
            record.UsagePage = next;
            hasPage = true;
        } else if (prefix == 0x09) {
            record.Usage = next;
            hasUsage = true;
        }
        constexpr size_t kDataSizes[] = {0, 1, 2, 4};
        at += prefix >= 0xF0 ? 3 + next : 1 + kDataSizes[prefix & 3];
    }
}

/// Takes the largest input and output item. It goes byte by byte, which the chips' descriptors allow.
void scanReportLengths(std::span<const uint8_t> descriptor, _HID_DEV_INFO& record) {
    int size = 0, count = 0, input = 0, output = 0;
    for (size_t at = 0; at < descriptor.size(); ++at) {
        const uint8_t byte = descriptor[at];
        if ((byte == 0x75 || byte == 0x95) && at + 1 < descriptor.size()) {
            (byte == 0x75 ? size : count) = descriptor[++at];
        } else if (byte == 0x81 || byte == 0x91) {
            int& largest = byte == 0x81 ? input : output;
            largest = std::max(largest, size * count / 8);
            size = 8;
        }
    }
    record.InputReportLength = static_cast<uint16_t>(input + 1);
    record.OutputReportLength = static_cast<uint16_t>(output ? output + 1 : 0);
}

bool readReportDescriptor(_HID_DEV_INFO& record) {
    std::array<uint8_t, 256> descriptor = {};
    const int length =
        hidDev().connection->control({0x81, 6, 0x2200, hidDev().interface}, descriptor, kDescriptorTimeout);
    if (length <= 0) {
        LogMessage(LogLevel::kError, "Get HID descriptor failed \n");
        return false;
    }
    scanUsage(std::span(descriptor).first(length), record);
    scanReportLengths(std::span(descriptor).first(length), record);
    return true;
}

bool openDeviceWithPidVid(_HID_DEV_INFO& record, uint16_t vendorId, uint16_t productId) {
    std::unique_ptr<UsbConnection> connection;
    for (const auto& device : Platform::usbDevices())
        if (!connection && device.vendorId == vendorId && device.productId == productId)
            connection = Platform::openUsbDevice(device);
    if (!connection) LogMessage(LogLevel::kError, "Open HID device with pid vid failed \n");
    return CxAudioHidLibUSBAdoptDescribedDevice(record, std::move(connection));
}

bool searchByIdentification(const _CXHID_AUDIO_DEVINFO& family, _HID_DEV_INFO& record) {
    for (const auto& device : Platform::usbDevices()) {
        const auto interfaces = hidInterfacesOf(device);
        auto connection = interfaces.empty() ? nullptr : Platform::openUsbDevice(device);
        std::string text;
        if (!connection || connection->readString(kIdentificationString, text) <= 0 ||
            !family.identifies(text))
            continue;
        family.describe(record);
        return claim(std::move(connection), interfaces.front(), record);
    }
    return false;
}

int transferReport(Platform::UsbSetup setup, std::span<uint8_t> report, const char* failure) {
    if (!hidDev().connection) {
        LogMessage(LogLevel::kError, "the hidDev or the handle is null");
        return Platform::UsbError::kIo;
    }
    setup.index = hidDev().interface;
    const int result = hidDev().connection->control(setup, report, kReportTimeout);
    if (result < 0) LogNumberInt(LogLevel::kError, failure, result);
    return result;
}

int readNamedString(uint8_t UsbDeviceInfo::*index, std::string& text, const char* failure) {
    const auto& connection = hidDev().connection;
    const int result = CxAudioHidLibUSBGetIndexString(connection ? connection->info().*index : 0, text);
    if (result < 0 && failure) LogNumberInt(LogLevel::kError, failure, result);
    return result;
}

} // namespace

bool CxAudioHidLibUSBFindConnectDevice(const _CXHID_AUDIO_DEVINFO* family, _HID_DEV_INFO& record,
                                       uint16_t vendorId, uint16_t productId) {
    CxAudioHidLibUSBDisconnectDevice();
    if (vendorId == 0 || productId == 0) return family && searchByIdentification(*family, record);
    if (openDeviceWithPidVid(record, vendorId, productId)) return true;
    LogMessage(LogLevel::kError, "connect device with pid vid failed \n");
    return false;
}

bool CxAudioHidLibUSBConnetDevForAndroid(_HID_DEV_INFO& record, int file) {
    if (file < 0) return false;
    if (hidDev().connection)
        LogMessage(LogLevel::kNote, "haven't release the source for last time and make disconnection");
    CxAudioHidLibUSBDisconnectDevice();
    LogNumberInt(LogLevel::kNote, "CxAudioHidDevLibUSB CxAudioHidLibUSBConnetDevForAndroid fd:", file);
    if (file == 0) {
        LogMessage(LogLevel::kError, "File descriptor < 0 \n");
        return false;
    }
    return CxAudioHidLibUSBAdoptDevice(record, Platform::openUsbDevice(file));
}

bool CxAudioHidLibUSBAdoptDevice(_HID_DEV_INFO& record, std::unique_ptr<UsbConnection> connection) {
    CxAudioHidLibUSBDisconnectDevice();
    if (!connection) return false;
    const auto interfaces = hidInterfacesOf(connection->info());
    return !interfaces.empty() && claim(std::move(connection), interfaces.back(), record);
}

bool CxAudioHidLibUSBAdoptDescribedDevice(_HID_DEV_INFO& record, std::unique_ptr<UsbConnection> connection) {
    if (CxAudioHidLibUSBAdoptDevice(record, std::move(connection)) && readReportDescriptor(record))
        return true;
    CxAudioHidLibUSBDisconnectDevice();
    return false;
}

bool CxAudioHidLibUSBOpenConenectDevice(uint16_t vendorId, uint16_t productId) {
    CxAudioHidLibUSBDisconnectDevice();
    _HID_DEV_INFO unused;
    if (openDeviceWithPidVid(unused, vendorId, productId)) return true;
    LogMessage(LogLevel::kError, "Open device with pid vid failed \n");
    return false;
}

void CxAudioHidLibUSBDisconnectDevice() {
    const auto connection = std::move(hidDev().connection);
    if (!connection) return;
    LogMessage(LogLevel::kNote, "CxAudioHidLibUSBReleaseHidInterface release interface OK");
    if (const int error = connection->release(hidDev().interface); error < 0)
        LogNumberInt(LogLevel::kError, "libusb_release_interface return:", error);
    else
        LogMessage(LogLevel::kNote, "release interface OK");
}

int CxAudioHidLibUSBWriteOutputReport(const uint8_t* report, uint32_t length) {
    if (!report || length == 0) return Platform::UsbError::kInvalidParameter;
    std::vector<uint8_t> sent(report + (report[0] == 0 ? 1 : 0), report + length);
    const int result = transferReport({0x21, 9, static_cast<uint16_t>(0x0200 | report[0])}, sent,
                                      "WriteOutputReport return :");
    return result < 0 ? result : static_cast<int>(length);
}

int CxAudioHidLibUSBReadInputReport(uint8_t reportId, uint8_t* buffer, uint32_t length) {
    if (!buffer) return Platform::UsbError::kInvalidParameter;
    std::memset(buffer, 0, length);
    return transferReport({0xA1, 1, static_cast<uint16_t>(0x0100 | reportId)}, {buffer, length},
                          "CxAudioHidLibUSBReadInputReport return");
}

int CxAudioHidLibUSBGetIndexString(uint8_t index, std::string& text) {
    text.clear();
    return hidDev().connection ? hidDev().connection->readString(index, text) : 0;
}

int CxAudioHidLibUSBGetManufacturerString(std::string& text) {
    return readNamedString(&UsbDeviceInfo::manufacturerIndex, text,
                           "into CxAudioHidLibUSBGetManufacturerString");
}

int CxAudioHidLibUSBGetProductString(std::string& text) {
    return readNamedString(&UsbDeviceInfo::productIndex, text, nullptr);
}

int CxAudioHidLibUSBGetSerialNumberString(std::string& text) {
    return readNamedString(&UsbDeviceInfo::serialNumberIndex, text,
                           "CxAudioHidLibUSBGetSerialNumberString return");
}

bool hotplug_register_callback(Platform::UsbWatch::Event event, HotplugCallback callback) {
    using Event = Platform::UsbWatch::Event;
    static std::vector<std::unique_ptr<Platform::UsbWatch>> watches;

    const auto tell = [=](Event happened, const UsbDeviceInfo& device) {
        const bool isHid = device.deviceClass == kHidClass || !hidInterfacesOf(device).empty();
        if (isHid && (happened == Event::Removed) == (event == Event::Removed)) callback(device);
    };
    auto watch = callback ? Platform::UsbWatch::start("AudioChipWatch", tell) : nullptr;
    if (!watch) {
        LogMessage(LogLevel::kError, "libusb_hotplug_register_callback failed \n");
        return false;
    }
    watches.push_back(std::move(watch));
    return true;
}

} // namespace CxAudio
