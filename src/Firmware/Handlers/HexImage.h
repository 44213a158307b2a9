#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

/// The firmware of a Tavik device, read from Intel HEX records.
struct HexImage {
    struct FLASH_LINE {
        uint32_t address = 0;
        std::vector<uint8_t> data;
    };

    /// The bootloader checks what it has received against this.
    struct IMAGE_HEADER {
        uint32_t magic = 0xCAFEBABE;
        uint32_t checksum = 0;     ///< the sum of the bytes of the other four fields
        uint32_t startAddress = 0; ///< of the first line whose address is not 0
        uint32_t length = 0;       ///< of all data
        uint32_t dataSum = 0;
    };

    /// Returns nothing for a text that has no data, a record type above 5, or a line that is too long or
    /// shorter than its count says. The checksums of the lines are not looked at.
    static std::optional<HexImage> parse(std::string_view text);

    IMAGE_HEADER header;
    std::vector<FLASH_LINE> lines; ///< the data records, in the file's order
    /// For each line of the text, the offset of its end. The offsets measure the progress of reading the
    /// file.
    std::vector<size_t> lineEnds;
};
