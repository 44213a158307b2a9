#pragma once

#include "Protocols/CxAudioHidLib/Flash/SecondaryChip.h"
#include "Protocols/CxAudioHidLib/Flash/SfsFiles.h"

#include <memory>

namespace CxAudio {

/// The chip that keeps its firmware in an SPI flash, which stands for its "EEPROM". Everything is a command
/// to the running firmware. It offers the facets of the I2C tunnel and of the flash when that firmware has
/// them.
///
/// Once `IsSecondaryCx2070xDeviceConnected` has found a second chip, the texts for firmware version, patch
/// version, description and product are that chip's.
class CxAudioHidDev20805 final : public CxAudioHidDevice {
public:
    explicit CxAudioHidDev20805(const _HID_DEV_INFO& info);
    /// Closes the flash, so the transport must still be open.
    ~CxAudioHidDev20805() override;

    void* QueryInterface(const char* name) override;

    Status DeviceGetFirmwareVersion(_HID_DEV_VERSION* version) override;
    Status DeviceGetFirmwareVersionString(char* buffer, uint32_t length) override;
    Status DeviceGetRomVersionString(char* buffer, uint32_t length) override;
    Status DeviceGetPatchVersion(_HID_DEV_VERSION* version) override;
    Status DeviceGetPatchVersionString(char* buffer, uint32_t length) override;
    Status DeviceGetChipCode(uint32_t* code) override;
    Status DeviceGetChipCodeString(char* buffer, uint32_t length) override;
    Status DeviceGetChipVersion(uint8_t* version) override;
    using CxAudioHidDevice::DeviceGetDescriptionString;
    Status DeviceGetDescriptionString(char* buffer, uint32_t length) override;
    Status DeviceGetProductString(char* buffer, uint32_t length) override;
    /// Returns only a failure to read the second value. A chip that has no second CRC leaves `second`
    /// unchanged and returns Ok.
    Status DeviceGetCRCValue(uint32_t* first, uint32_t* second) override;
    Status DeviceGetActivePartition(uint8_t* partition) override;
    Status GetDeviceLockStatus(uint32_t* value) override;
    /// Locks the device, whatever `value` is.
    Status SetDeviceLockStatus(uint32_t value) override;
    Status StartMonitorButtonReportThread(InputReportCallback callback) override;
    Status StopMonitorButtonReportThread() override { return Status::Ok; }

    uint32_t SpimemMemorySize() const { return m_EepromSize; }
    Status EepromRead(uint32_t address, uint32_t count, void* buffer, uint32_t length,
                      _MEMOP_FEEDBACK* feedback) override;
    Status EepromWrite(uint32_t address, uint32_t count, const void* buffer, uint32_t length,
                       _MEMOP_FEEDBACK* feedback) override;
    bool IsMemoryWritable(MemoryType type) override;
    Status EepromPrepareForPatch() override;
    /// Updates the flash from a ".hid" file, for which the options are ignored, or else from an image; see
    /// FlashUpdate.h.
    Status EepromPatch(uint32_t options, const char* path, void* feedback) override;
    bool IsSecondaryCx2070xDeviceConnected() override;
    Status Cx2070xEepromPatch(uint32_t options, const char* path, void* feedback) override;

    Status EepromReadSerialNumber(void* buffer, uint32_t length) override;
    /// A serial number of more than 74 bytes gives SerialTooLong.
    Status EepromWriteSerialNumber(const void* serial, uint32_t length, const __S37_FILE* file) override;
    Status EepromEraseSerialNumber() override;
    Status SetSerialNumber(uint32_t value);
    Status GetSerialNumber(uint32_t* value);

    bool IsSoftwareResetSupported() override;
    Status DeviceReset() override;
    Status FirmwareSoftwareReset();
    Status FirmwareMCUSoftReset() { return m_channel.send(CommandId::McuReset); }
    Status FirmwareStellanSoftReset() { return m_channel.send(CommandId::StellanReset); }
    Status FirmwareStreamerAppReset() { return m_channel.send(CommandId::StreamerReset); }
    Status FirmwareSetAppPriority(uint32_t first, uint32_t second);
    Status FirmwareProtectHardware();
    Status FirmwareUnprotectHardware();

    /// The memory type must be CXHID_MEMTYPE_EEPROM or CXHID_MEMTYPE_REGISTERS.
    Status MemoryReadDword(MemoryType type, uint32_t address, uint32_t* value);
    Status MemoryWriteDword(MemoryType type, uint32_t address, uint32_t value, uint32_t mask);

private:
    void AutoConfigure();
    Status askVersion(uint32_t kind, _HID_DEV_VERSION& words);
    Status writeSequence(std::initializer_list<std::pair<uint32_t, uint32_t>> writeSeq);
    /// The offset counts words here, and bytes in `GetUSBString`.
    Status SetUSBString(uint32_t offset, const uint8_t* bytes, uint32_t length);
    /// The destination must hold the data of a whole reply.
    Status GetUSBString(uint32_t offset, uint32_t length, uint8_t* destination);

    CommandChannel m_channel{*this};
    SpiFlash m_flash{*this, m_channel};
    SfsFiles m_files{*this, m_flash};
    I2CTunnel m_tunnel;
    std::unique_ptr<SecondaryChip> m_Cx2070x;
};

} // namespace CxAudio
