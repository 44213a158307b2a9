#pragma once

#include "Protocols/CxAudioHidLib/SRecords.h"

#include <array>
#include <optional>
#include <vector>

namespace CxAudio {

/// What a check of a patch file leaves for the write run after it. There is one for the process.
struct PatchState {
    struct Range {
        uint64_t first;
        uint64_t last;
    };

    /// The data of the records read, as far as the layout's 16-bit pointers reach.
    std::array<uint8_t, 0x10000> s_EepromShadow = {};
    /// Where these records go. Records that follow each other share a range.
    std::vector<Range> s_WrittenRanges;
    /// The address ranges that a patch must leave unchanged in the chip. There are ten at most.
    std::vector<Range> s_IgnoreRanges;
    /// Lets every later check protect the test marks too. Nothing clears it.
    bool bShouldProtectTestMark = false;

    __CXHID_EEPROM_CUSTOM_INFO header() const;
    void clear();
    void add(const SRecord& record);
    /// Finds `size` bytes that the patch writes anyway, behind the fixed fields and apart from the strings of
    /// that size at the two addresses.
    std::optional<uint16_t> findRoom(uint32_t size, uint32_t one, uint32_t other) const;
    void AddToIgnoreList(uint32_t first, uint32_t length);
    bool ShouldPartOfRangeBeIgnored(uint32_t address, uint32_t size) const;
    /// Protects the boot bytes of a file with a layout, and `serialNumberSize` bytes at the address where the
    /// file has its serial number. With 0 the file's own are written. The former ranges are forgotten.
    void protect(const __S37_FILE& file, uint32_t serialNumberSize);
};

PatchState& patchState();

/// Sums a patch file up while it is read, and fills the image of `patchState`.
class PatchFile {
public:
    void add(const SRecord& record);
    uint32_t payloadBytes() const { return m_summary.PayloadBytes; }
    /// Finds out which chip the file is for.
    __S37_FILE classify() const;

private:
    void applySignature(__S37_FILE& file) const;

    __S37_FILE m_summary;
    std::vector<uint8_t> m_last;
    std::vector<uint8_t> m_beforeLast;
};

} // namespace CxAudio
