#pragma once

#include "Protocols/CxAudioHidLib/CxAudioHidDevice.h"

#include <string_view>

namespace CxAudio {

/// The CX2070x, and the base of the later chips of its kind.
///
/// The `...ThruRegisters` operations reach the memories of a CX2070x through its registers alone (the
/// "register window"), and so also serve a chip that sits behind another one. An object from the default
/// constructor is enough for them.
class CxAudioHidDev2070x : public CxAudioHidDevice, public ICxAudioHidDevI2C {
public:
    CxAudioHidDev2070x() = default;
    explicit CxAudioHidDev2070x(const _HID_DEV_INFO& info);

    void* QueryInterface(const char* name) override;
    uint32_t AddRef() override { return CxAudioHidDevice::AddRef(); }
    uint32_t Release() override { return CxAudioHidDevice::Release(); }

    Status DeviceReset() override;
    Status DeviceGetChipCode(uint32_t* code) override;
    Status DeviceGetChipCodeString(char* buffer, uint32_t length) override;
    Status DeviceGetChipVersion(uint8_t* version) override;
    Status EepromPrepareForPatch() override;
    Status EepromPatch(uint32_t options, const char* path, void* feedback) override;

    Status I2CTunnelConfigure(int first, int second) override;
    /// A transfer has 32 bytes at most.
    Status I2CTunnelWrite(uint8_t slave, uint32_t subAddress, const void* data, uint32_t length) override;
    Status I2CTunnelRead(uint8_t slave, uint32_t subAddress, void* buffer, uint32_t length) override;
    Status I2CTunnelRegisterReadByte(uint8_t slave, uint32_t address, uint8_t* value) override;
    Status I2CTunnelRegisterWriteByte(uint8_t slave, uint32_t address, uint8_t value) override;

    /// Transfers `count` or `length` bytes, whichever is smaller. The patch callback is called after every
    /// chunk of up to 256 bytes, with the size of that chunk.
    Status MemoryOperationThruRegisters(ICxDevRegIO* registers, Operation operation, MemoryType type,
                                        uint32_t address, uint32_t count, void* buffer, uint32_t length);
    /// Reads the EEPROM. After a failure the destination is as it was.
    Status ReadMemoryThruRegisters(ICxDevRegIO* registers, uint32_t address, void* destination,
                                   uint32_t size);
    /// Applies S-records through the register window. A run that only verifies returns Ok when the largest
    /// chunk matches, and otherwise PatchVerificationFailed.
    Status MemoryPatchThruRegisters(ICxDevRegIO* registers, MemoryType type, uint32_t options,
                                    const char* path, const char* const* lines, uint32_t lineCount,
                                    _MEMOP_FEEDBACK* feedback);

protected:
    static constexpr uint32_t kControlRegister = 0x1000;

    /// Returns whether the description marks the firmware of the one customer whose chips have test marks and
    /// a CC pin.
    static bool isCustomerBuild(std::string_view description) { return description.starts_with("Huawei"); }

private:
    Status AutoConfigure();
    Status findUpperEepromHalf();
    Status noteTestMarks();
    Status checkFileType(const __S37_FILE& file);
    Status checkRevisionA(const __S37_FILE& file, const __CXHID_EEPROM_CUSTOM_INFO& header);
    Status applyPatch(uint32_t options, const char* path, const __S37_FILE& file, void* feedback);
    Status invalidateOldPatch();
    Status sendTunnelRequest(Operation operation, uint8_t slave, uint32_t subAddress, const void* data,
                             uint32_t length);

    uint8_t m_TunnelOptions = 0;
};

} // namespace CxAudio
