#pragma once

#include "Protocols/CxAudioHidLib/Types.h"

#include <array>
#include <string_view>

namespace CxAudio {

constexpr uint16_t kChipUsagePage = 0xFF53;
constexpr uint16_t kConsumerUsagePage = 0x000C;
constexpr uint16_t kChipUsage = 1;

/// One memory of a chip, and how its bytes travel in reports.
struct _CXHID_MEMORY_INFO {
    static constexpr uint32_t kReadable = 1;
    static constexpr uint32_t kWritable = 2;
    static constexpr uint32_t kNoAddress = 4;

    uint32_t Type;
    uint32_t AccessFlags; ///< 0 when the chip does not have this memory
    uint32_t StartAddress;
    uint32_t EndAddress;
    uint32_t Size;
    uint32_t LimitAddress; ///< the highest that an operation may reach
    uint8_t OutReportId;
    uint8_t InReportId;
    uint8_t WordSize;
    uint8_t MaxPayload;
    uint8_t OutDataOffset;
    uint8_t InDataOffset;
    std::array<uint32_t, 2> WriteTiming = {};
};
using MemoryTable = std::array<_CXHID_MEMORY_INFO, CXHID_MEMTYPE_COUNT>;

/// How a chip family is recognised and addressed.
struct _CXHID_AUDIO_DEVINFO {
    /// These option bits hold the address mode: 0 for 13-bit addresses, 1 for a length and a 16-bit address.
    static constexpr uint32_t kAddressModeMask = 0x0F;
    static constexpr uint32_t kAnswersEveryWrite = 0x10;
    static constexpr uint32_t kNeedsChecksum = 0x20;

    DeviceType Type;
    uint32_t ReportOptions;
    const MemoryTable* MemoryInfo; ///< null for a chip with a command channel
    uint8_t WriteFlag;
    uint8_t MemType3Flag;
    uint8_t EepromFlag;
    uint8_t OtpFlag;
    uint16_t UsagePage;
    uint16_t Usage;
    uint16_t InputReportLength;
    uint16_t OutputReportLength;
    std::string_view IdentificationString; ///< the beginning of the chip's string 41

    bool identifies(std::string_view text) const { return text.starts_with(IdentificationString); }
    /// Gives the record this family's usage and report lengths.
    void describe(_HID_DEV_INFO& record) const;
};

/// The families, indexed by device type. They must be tried in this order.
extern const std::array<_CXHID_AUDIO_DEVINFO, CXHID_DEVTYPE_LAST> DeviceInfo;

/// Returns the initial value of a property, or kUnknown for a type or an index that does not exist.
uint32_t GetDeviceProperty(DeviceType type, uint32_t index);

/// Timing values. The first bounds how often a read of the I2C tunnel is repeated.
constexpr std::array<uint32_t, 5> DeviceDefaultConfiguration = {1000, 100, 100, 5, 1};

} // namespace CxAudio
