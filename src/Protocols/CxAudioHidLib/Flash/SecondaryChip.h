#pragma once

#include "Protocols/CxAudioHidLib/CxAudioHidDev2070x.h"
#include "Protocols/CxAudioHidLib/Flash/I2CTunnel.h"

#include <memory>
#include <string>

namespace CxAudio {

/// A CX2070x on the I2C bus of a flash chip.
class SecondaryChip {
public:
    /// Searches the bus, and leaves the tunnel configured for the chip. Returns null when there is none; the
    /// first read that fails ends the search.
    static std::unique_ptr<SecondaryChip> EnumerateSecondaryCx2070xDevice(I2CTunnel& tunnel);

    SecondaryChip(I2CTunnel& tunnel, uint8_t address) : m_tunnel(tunnel), m_address(address) {}

    Status DeviceGetFirmwareVersionCx2070x(_HID_DEV_VERSION* version);
    Status DeviceGetPatchVersionCx2070x(_HID_DEV_VERSION* version);
    /// Returns the name of the chip's patch file.
    Status DeviceGetDescriptionCx2070x(char* buffer, uint32_t length);
    Status DeviceGetProductStringCx2070x(char* buffer, uint32_t length);
    Status patchEeprom(uint32_t options, const char* path, void* feedback, void* context,
                       ProgressCallback callback);

private:
    Status readVersion(_HID_DEV_VERSION* version, std::initializer_list<uint32_t> registers);
    Status readText(uint32_t address, std::string& text);

    I2CTunnel& m_tunnel;
    const uint8_t m_address;
    CxAudioHidDev2070x m_Device; ///< has no connection, and only lends its register window
};

} // namespace CxAudio
