#include "Protocols/CxAudioHidLib/Flash/SecondaryChip.h"

#include "Protocols/CxAudioHidLib/Log.h"
#include "Protocols/CxAudioHidLib/Utils.h"

#include <array>
#include <memory>

namespace CxAudio {
namespace {

using LogLevel::kConnection;

constexpr uint8_t possibleSlaveAddresses[] = {0x14, 0x54};
constexpr uint32_t kBusSpeed = 400000;
constexpr uint32_t kLongestText = 100;
constexpr uint32_t kProductTextOffset = 46;

// clang-format off
/// A CX2070x is recognised by the values of these registers, which must lie in these ranges.
constexpr struct {
    uint32_t address;
    uint8_t lowest;
    uint8_t highest;
} matchupTable[] = {
    {0x1000, 1, 5},
    {0x1001, 2, 2},
    {0x1002, 5, 5},
    {0x1005, 1, 9},
};
// clang-format on

} // namespace

std::unique_ptr<SecondaryChip> SecondaryChip::EnumerateSecondaryCx2070xDevice(I2CTunnel& tunnel) {
    for (const uint8_t slave : possibleSlaveAddresses) {
        tunnel.I2CTunnelConfigure({CXHID_OPERATION_READ, 0, 2, 1, slave, 0, 2, kBusSpeed});
        tunnel.I2CTunnelConfigure({CXHID_OPERATION_WRITE, 0, 3, 0, slave, 0, 2, kBusSpeed});
        LogNumber(kConnection, "CxAudioHidDev20805::AutoConfigure(I2C-address)", slave);
        bool matches = true;
        for (const auto& row : matchupTable) {
            uint8_t value = 0;
            if (tunnel.I2CTunnelRegisterReadByte(slave, row.address, &value) != Status::Ok) return nullptr;
            LogNumber2(kConnection, "CxAudioHidDev20805::AutoConfigure(I2C-register)", row.address, value);
            matches = matches && value >= row.lowest && value <= row.highest;
        }
        if (matches) {
            LogNumber(kConnection, "CxAudioHidDev20805::AutoConfigure(I2C-address-final)", slave);
            return std::make_unique<SecondaryChip>(tunnel, slave);
        }
    }
    return nullptr;
}

Status SecondaryChip::readVersion(_HID_DEV_VERSION* version, std::initializer_list<uint32_t> registers) {
    CX_TRY(CheckAndZeroBuffer(version, sizeof *version, sizeof *version));
    std::array<uint8_t, 3> numbers{};
    uint8_t* next = numbers.data();
    for (const uint32_t address : registers)
        CX_TRY(m_tunnel.I2CTunnelRegisterReadByte(m_address, address, next++));
    *version = {numbers[0], numbers[1], numbers[2], 0};
    return Status::Ok;
}

Status SecondaryChip::DeviceGetFirmwareVersionCx2070x(_HID_DEV_VERSION* version) {
    return readVersion(version, {0x1002, 0x1001});
}

Status SecondaryChip::DeviceGetPatchVersionCx2070x(_HID_DEV_VERSION* version) {
    return readVersion(version, {0x1584, 0x1585, 0x1586});
}

Status SecondaryChip::readText(uint32_t address, std::string& text) {
    char bytes[kLongestText + 1] = {};
    CX_TRY(m_Device.ReadMemoryThruRegisters(&m_tunnel, address, bytes, kLongestText));
    text = bytes;
    return Status::Ok;
}

Status SecondaryChip::DeviceGetDescriptionCx2070x(char* buffer, uint32_t length) {
    CX_TRY(CheckAndZeroBuffer(buffer, length, 1));
    uint16_t pointer = 0;
    CX_TRY(m_Device.ReadMemoryThruRegisters(&m_tunnel, Eeprom::kHeader, &pointer, sizeof pointer));
    std::string text;
    CX_TRY(readText(pointer, text));
    return DeviceCopyString(buffer, length, text + ".ptc");
}

Status SecondaryChip::DeviceGetProductStringCx2070x(char* buffer, uint32_t length) {
    CX_TRY(CheckAndZeroBuffer(buffer, length, 1));
    std::string text;
    CX_TRY(readText(m_address + kProductTextOffset, text));
    const size_t lastBlank = text.rfind(' ');
    return lastBlank == text.npos ? Status::Ok : DeviceCopyString(buffer, length, text.substr(0, lastBlank));
}

Status SecondaryChip::patchEeprom(uint32_t options, const char* path, void* feedback, void* context,
                                  ProgressCallback callback) {
    const ProgressCallback previous = m_Device.SetPatchCallbackRoutine(context, callback);
    const Status status = m_Device.MemoryPatchThruRegisters(
        &m_tunnel, CXHID_MEMTYPE_EEPROM, options, path, nullptr, 0, static_cast<_MEMOP_FEEDBACK*>(feedback));
    m_Device.SetPatchCallbackRoutine(nullptr, previous);
    return status;
}

} // namespace CxAudio
