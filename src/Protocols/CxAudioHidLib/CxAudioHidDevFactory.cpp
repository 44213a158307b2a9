#include "Protocols/CxAudioHidLib/CxAudioHidDevFactory.h"

#include "Protocols/CxAudioHidLib/EarlyFamilies.h"
#include "Protocols/CxAudioHidLib/Flash/CxAudioHidDev20805.h"
#include "Protocols/CxAudioHidLib/LaterFamilies.h"
#include "Protocols/CxAudioHidLib/Log.h"

#include <algorithm>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace CxAudio {
namespace {

constexpr uint16_t kChipMakerVendorId = 0x0572;

// clang-format off
constexpr const char* s_StatusStrings[kStatusCount + 1] = {
    /*  0 */ "OK",
    /*  1 */ "Operation aborted by user",
    /*  2 */ "System (OS) error",
    /*  3 */ "Device not found",
    /*  4 */ "Device not ready",
    /*  5 */ "Insufficient memory",
    /*  6 */ "Feature not implemented",
    /*  7 */ "Invalid (null) pointer",
    /*  8 */ "Invalid handle",
    /*  9 */ "Invalid interface",
    /* 10 */ "Invalid device type",
    /* 11 */ "Invalid operation",
    /* 12 */ "Invalid parameter",
    /* 13 */ "Invalid configuration",
    /* 14 */ "Invalid memory type",
    /* 15 */ "Invalid memory access",
    /* 16 */ "Invalid memory address",
    /* 17 */ "Invalid (null) buffer",
    /* 18 */ "Invalid (zero) buffer size",
    /* 19 */ "Insufficient (too small) buffer size",
    /* 20 */ "Invalid bit field",
    /* 21 */ "Invalid bit field value",
    /* 22 */ "Invalid length of USB string",
    /* 23 */ "Invalid descriptor of USB string",
    /* 24 */ "Device read error",
    /* 25 */ "Device write error",
    /* 26 */ "File open error",
    /* 27 */ "File read error",
    /* 28 */ "File write error",
    /* 29 */ "File close error",
    /* 30 */ "Invalid patch file",
    /* 31 */ "Incompatible patch file (conflict with EEPROM size)",
    /* 32 */ "Incompatible patch file (wrong device)",
    /* 33 */ "Incompatible patch file (wrong FW version)",
    /* 34 */ "Incompatible patch file (unsafe contents)",
    /* 35 */ "Patch verification failed",
    /* 36 */ "Memory is not patchable",
    /* 37 */ "Serial number is not supported",
    /* 38 */ "Serial number is not programmed",
    /* 39 */ "Serial number is already programmed",
    /* 40 */ "Serial number is too long",
    /* 41 */ "Serial number is too short",
    /* 42 */ "Serial number template is undefined",
    /* 43 */ "Invalid serial number",
    /* 44 */ "EEPROM not detected",
    /* 45 */ "EEPROM size is unknown",
    /* 46 */ "EEPROM storage area is not supported",
    /* 47 */ "OTP already programmed",
    /* 48 */ "CAPE: Firmware command returned with error",
    /* 49 */ "CAPE: Invalid Firmware image file",
    /* 50 */ "CAPE: Invalid Firmware upgrade type",
    /* 51 */ "CAPE: SPI memory write failure",
    /* 52 */ "CAPE: SPI memory invalidate failure",
    /* 53 */ "CAPE: SPI memory validate failure",
    /* 54 */ "CAPE: Corrupted file system",
    /* 55 */ "CAPE: Invalid location in file system",
    /* 56 */ "CAPE: Invalid size of file",
    /* 57 */ "CAPE: Invalid index of file",
    /* 58 */ "CAPE: Invalid name of file",
    /* 59 */ "CAPE: file is already open",
    /* 60 */ "CAPE: file not found",
    /* 61 */ "CAPE: file system is full",
    /* 62 */ "CAPE: file system table is full",
    /* 63 */ "CAPE: Attempt to read/write beyond file",
    "Invalid status",
};

/// The product ids that chips have before a product gives them its own.
struct FactoryIds {
    DeviceType type;
    uint16_t first;
    uint16_t last;
};
constexpr FactoryIds kFactoryIds[] = {
    {CXHID_DEVTYPE_CX2070x, 0x1410, 0x1410},
    {CXHID_DEVTYPE_CX2077x, 0x1430, 0x143F},
    {CXHID_DEVTYPE_CX2089x, 0x1A00, 0x1AFF},
    {CXHID_DEVTYPE_CX2198x, 0x1B00, 0x1B0F},
    {CXHID_DEVTYPE_CX2098x, 0x1A00, 0x1A0F},
    {CXHID_DEVTYPE_CX2098x, 0x1B00, 0x1B0F},
};
// clang-format on

ICxAudioHidDev* create(const _HID_DEV_INFO& record) {
    // clang-format off
    switch (record.Type) {
    case CXHID_DEVTYPE_CX20562: return new CxAudioHidDev20562(record);
    case CXHID_DEVTYPE_CX2070x: return new CxAudioHidDev2070x(record);
    case CXHID_DEVTYPE_CX2077x: return new CxAudioHidDev2077x(record);
    case CXHID_DEVTYPE_CX2076x: return new CxAudioHidDev2076x(record);
    case CXHID_DEVTYPE_CX2085x: return new CxAudioHidDev2085x(record);
    case CXHID_DEVTYPE_CX2089x: return new CxAudioHidDev2089x(record);
    case CXHID_DEVTYPE_CX2198x: return new CxAudioHidDev2198x(record);
    case CXHID_DEVTYPE_CX2098x: return new CxAudioHidDev2098x(record);
    case CXHID_DEVTYPE_CX20805: return new CxAudioHidDev20805(record);
    default:                    return nullptr;
    }
    // clang-format on
}

/// Returns the type of the open chip if it is the wanted one, and otherwise CXHID_DEVTYPE_FIRST. As `wanted`,
/// CXHID_DEVTYPE_FIRST accepts any type.
DeviceType identify(const _HID_DEV_INFO& record, DeviceType wanted, const char* withoutString) {
    std::string text;
    if (CxAudioHidLibUSBGetIndexString(kIdentificationString, text) <= 0)
        LogMessage(LogLevel::kConnection, withoutString);
    for (const _CXHID_AUDIO_DEVINFO& family : DeviceInfo) {
        const bool matches = family.identifies(text);
        if (matches && (record.UsagePage == family.UsagePage || record.UsagePage == kConsumerUsagePage) &&
            record.Usage == family.Usage && record.InputReportLength == family.InputReportLength &&
            record.OutputReportLength == family.OutputReportLength)
            LogMessage(LogLevel::kConnection, "all match");
        LogNumber(LogLevel::kConnection, "  Device signature match", matches);
        if (matches && (wanted == CXHID_DEVTYPE_FIRST || wanted == family.Type)) return family.Type;
    }
    return CXHID_DEVTYPE_FIRST;
}

ICxAudioHidDev* answer(ICxAudioHidDev* device, Status result, Status* status) {
    if (status) *status = result;
    return device;
}

class CxAudioHidDevFactory {
public:
    ICxAudioHidDev* current() const { return m_device.get(); }

    /// The object is released before the transport is closed, because its destructor may still talk to the
    /// chip.
    void Disconnect() {
        m_device.reset();
        CxAudioHidLibUSBDisconnectDevice();
    }

    ICxAudioHidDev* Connect(DeviceType type, uint16_t vendorId, uint16_t productId, Status* status) {
        Disconnect();
        _HID_DEV_INFO record;
        const bool isAny = type == CXHID_DEVTYPE_FIRST;
        if (isAny && (vendorId == 0 || productId == 0)) {
            for (const _CXHID_AUDIO_DEVINFO& family : DeviceInfo)
                if (!isKnown(record.Type) && CxAudioHidLibUSBFindConnectDevice(&family, record, 0, 0))
                    record.Type = family.Type;
        } else if (CxAudioHidLibUSBFindConnectDevice(isKnown(type) ? &DeviceInfo[type] : nullptr, record,
                                                     vendorId, productId)) {
            record.Type = identify(record, type, "String(41) is undefined");
        }
        // A search finds a chip whatever its ids are, and it may be another maker's.
        if ((vendorId != 0 && vendorId != record.VendorID) ||
            (productId != 0 && productId != record.ProductID))
            record.Type = CXHID_DEVTYPE_FIRST;
        return adopt(record, status);
    }

    ICxAudioHidDev* Connect(std::unique_ptr<Platform::UsbConnection> connection, Status* status) {
        Disconnect();
        _HID_DEV_INFO record;
        if (CxAudioHidLibUSBAdoptDescribedDevice(record, std::move(connection)))
            record.Type = identify(record, CXHID_DEVTYPE_FIRST, "String(41) is undefined");
        return adopt(record, status);
    }

    ICxAudioHidDev* ConnectByFd(int file, Status* status) {
        Disconnect();
        _HID_DEV_INFO record;
        if (CxAudioHidLibUSBConnetDevForAndroid(record, file))
            record.Type = identify(record, CXHID_DEVTYPE_FIRST, "no define string 41\n");
        else
            LogMessage(LogLevel::kError, "CxAudioHidLibUSBConnetDevForAndroid failed \n");
        if (isKnown(record.Type)) DeviceInfo[record.Type].describe(record);
        return adopt(record, status);
    }

    ICxAudioHidDev* refuse(Status reason, Status* status) {
        Disconnect();
        return answer(nullptr, reason, status);
    }

private:
    ICxAudioHidDev* adopt(const _HID_DEV_INFO& record, Status* status) {
        m_device.reset(create(record));
        if (!m_device) return refuse(Status::SystemError, status);
        m_device->AddRef();
        return answer(current(), Status::Ok, status);
    }

    Held<ICxAudioHidDev> m_device;
};

CxAudioHidDevFactory s_CxAudioHidDevFactory;

bool suits(ICxAudioHidDev& device, const __S37_FILE& file) {
    _HID_DEV_INFO chip;
    device.DeviceGetInfo(&chip);
    return chip.Type == file.DeviceType && chip.VendorID == kChipMakerVendorId &&
           std::any_of(std::begin(kFactoryIds), std::end(kFactoryIds), [&](const FactoryIds& ids) {
               return ids.type == chip.Type && chip.ProductID >= ids.first && chip.ProductID <= ids.last;
           });
}

Status watch(Platform::UsbWatch::Event event, HotplugCallback callback) {
    return hotplug_register_callback(event, callback) ? Status::Ok : Status::DeviceWriteError;
}

} // namespace

ICxAudioHidDev* CxAudioHidDevConnect(Status* status) {
    return CxAudioHidDevConnectToDevice(CXHID_DEVTYPE_FIRST, status);
}

ICxAudioHidDev* CxAudioHidDevConnectToDevice(DeviceType type, Status* status) {
    return s_CxAudioHidDevFactory.Connect(type, 0, 0, status);
}

ICxAudioHidDev* CxAudioHidDevConnectByPnpId(uint16_t vendorId, uint16_t productId, Status* status) {
    return s_CxAudioHidDevFactory.Connect(CXHID_DEVTYPE_FIRST, vendorId, productId, status);
}

ICxAudioHidDev* CxAudioHidDevConnectByFd(int file, Status* status) {
    return s_CxAudioHidDevFactory.ConnectByFd(file, status);
}

ICxAudioHidDev* CxAudioHidDevConnectByConnection(std::unique_ptr<Platform::UsbConnection> connection,
                                                 Status* status) {
    return s_CxAudioHidDevFactory.Connect(std::move(connection), status);
}

ICxAudioHidDev* CxAudioHidDevConnectByPatchFile(const char* path, Status* status) {
    __S37_FILE file;
    if (const Status checked = CxMemoryPatchCheckFile(path, &file); checked != Status::Ok)
        return s_CxAudioHidDevFactory.refuse(checked, status);
    if (file.VendorID != 0 && file.ProductID != 0)
        if (ICxAudioHidDev* named = CxAudioHidDevConnectByPnpId(file.VendorID, file.ProductID, status))
            return named;

    ICxAudioHidDev* const device = CxAudioHidDevConnect(status);
    if (!device || suits(*device, file)) return device;
    device->Release();
    return s_CxAudioHidDevFactory.refuse(Status::DeviceNotFound, status);
}

ICxAudioHidDev* CxAudioHidDevOptionConnect(uint32_t, Status* status) {
    LogMessage(LogLevel::kError, "Didn't support this method now\n");
    return s_CxAudioHidDevFactory.refuse(Status::NotImplemented, status);
}

Status CxAudioHidDevDisconnect() {
    s_CxAudioHidDevFactory.Disconnect();
    return Status::Ok;
}

bool CxAudioHidDevIsValidInterface(const ICxAudioHidDev* device) {
    return device && device == CxAudioHidConnectedDevice();
}

bool CxAudioHidIsDeviceConnected() {
    return CxAudioHidConnectedDevice() != nullptr;
}

ICxAudioHidDev* CxAudioHidConnectedDevice() {
    return s_CxAudioHidDevFactory.current();
}

Status CxAudioHidEnumerate() {
    return Status::NotImplemented;
}

void* CxAudioHidOpenConnection(uint16_t vendorId, uint16_t productId) {
    CxAudioHidLibUSBOpenConenectDevice(vendorId, productId);
    return nullptr;
}

bool CxAudioHidCloseConnection(void*) {
    CxAudioHidLibUSBDisconnectDevice();
    return true;
}

Status CxMemoryPatchCheckFile(const char* path, __S37_FILE* file) {
    return CxAudioHidDevice().MemoryPatchCheckFile(path, file);
}

const char* CxAudioHidGetStatusStringAscii(Status status) {
    return s_StatusStrings[std::min(numberOf(status), kStatusCount)];
}

const wchar_t* CxAudioHidGetStatusStringUnicode(Status status) {
    static const auto s_StatusStringsUnicode = [] {
        std::vector<std::wstring> texts;
        for (const std::string_view text : s_StatusStrings)
            texts.emplace_back(text.begin(), text.end());
        return texts;
    }();
    return s_StatusStringsUnicode[std::min(numberOf(status), kStatusCount)].c_str();
}

const char* CxAudioHidGetLibVersionStringAscii() {
    return "1.0.84.1";
}

const char* CxAudioHidGetMutexNameAscii() {
    return "CxAudioHidLib";
}

const wchar_t* CxAudioHidGetMutexNameUnicode() {
    return L"CxAudioHidLib";
}

Status CxSetHidDeviceArrivalCallbackRoutine(HotplugCallback callback) {
    return watch(Platform::UsbWatch::Event::Arrived, callback);
}

Status CxSetHidDeviceRemovalCallbackRoutine(HotplugCallback callback) {
    return watch(Platform::UsbWatch::Event::Removed, callback);
}

} // namespace CxAudio
