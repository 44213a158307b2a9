#pragma once

#include "Protocols/CxAudioHidLib/CxAudioHidDevice.h"

namespace CxAudio {

/// What the two chips with 13-bit addresses share: their EEPROM is marked invalid while it is patched.
class CxAudioHidEarlyDevice : public CxAudioHidDevice {
protected:
    /// Writes or verifies a patch file that has already been checked.
    Status applyPatch(uint32_t options, const char* path, const __S37_FILE& file, void* feedback);
};

/// The EEPROM of a CX20562 can be written only by an upgrader in its RAM. The library has no more than a
/// placeholder for that code, so a real chip answers MemoryNotPatchable before its EEPROM is touched.
class CxAudioHidDev20562 final : public CxAudioHidEarlyDevice {
public:
    explicit CxAudioHidDev20562(const _HID_DEV_INFO& info);

    Status DeviceReset() override;
    Status DeviceGetFirmwareVersion(_HID_DEV_VERSION* version) override;
    Status DeviceGetChipVersion(uint8_t* version) override;
    Status DeviceGetChipCode(uint32_t* code) override;
    /// Loads and starts the upgrader, once. The patch callback is not called for that.
    Status EepromPrepareForPatch() override;
    Status EepromPatch(uint32_t options, const char* path, void* feedback) override;

private:
    Status fillAndCompare(uint32_t address, uint32_t count, uint8_t value);
    Status loadUpgrader();
    Status waitForEepromSize();
    Status detectEeprom();
};

class CxAudioHidDev2076x final : public CxAudioHidEarlyDevice {
public:
    explicit CxAudioHidDev2076x(const _HID_DEV_INFO& info);

    Status DeviceGetChipVersion(uint8_t* version) override;
    Status DeviceGetChipCode(uint32_t* code) override;
    Status EepromPatch(uint32_t options, const char* path, void* feedback) override;
};

} // namespace CxAudio
