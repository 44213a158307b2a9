#pragma once

#include "Protocols/CxAudioHidLib/Types.h"

#include <array>
#include <cstring>

/// The layout of a flash and of an image file: blocks, of which the first two are headers, and regions that
/// each begin with a record.
namespace CxAudio {

constexpr uint32_t SFS_BLOCKSIZE = 4096;
constexpr uint32_t kSfsMostBlocks = 4096;
constexpr uint16_t kSfsHeaderBlocks = 2;
constexpr uint16_t kSfsNoBlock = 0xFFFF;
/// From this version on there are partitions.
constexpr uint32_t kSfsPartitionedVersion = 0x00030000;

using SfsBlock = std::array<uint8_t, SFS_BLOCKSIZE>;

constexpr uint32_t sfsMagic(uint8_t letter) {
    return 0x00534653u | uint32_t{letter} << 24;
}

/// A magic number is "SFS" and a letter. A record can be changed to some other kinds by only clearing bits,
/// which needs no erase.
enum class SfsMagic : uint32_t {
    Erased = 0xFFFFFFFF,
    Free = sfsMagic('@'), ///< also a temporary header of the layout Hudson
    TemporaryRenoHeader = sfsMagic('A'),
    Header = sfsMagic('E'),
    File = sfsMagic('F'),
    Invalid = sfsMagic('G'),
    Chunk = sfsMagic('H'),
    Image = sfsMagic('J'),
    Padding = sfsMagic('K'),
    Boot = sfsMagic('L'),
    Encapsulation = sfsMagic('M'),
    NewFile = sfsMagic('N'),
    End = sfsMagic('O'),
};

struct SfsRecord {
    SfsMagic magic;
    uint16_t asize; ///< of the region, in blocks
    uint16_t reserved;
    uint32_t fileId;
};

/// The start and the size of a region, both counted in blocks.
struct SfsRegion {
    uint16_t start;
    uint16_t size;
};

struct sfs_header_u {
    struct Hudson {
        uint16_t word0;
        uint16_t reserved;
        uint32_t version;
        uint32_t mark;
        uint16_t uartBootBlock;
        uint16_t i2cBootBlock;
    };
    struct Reno {
        std::array<uint16_t, 8> words;
        uint32_t version;
        uint32_t mark;
    };

    SfsMagic magic;
    uint16_t asize;
    uint16_t sfssize;
    uint16_t nxthdr; ///< 1 when a second header follows, else kSfsNoBlock
    uint16_t hudsonWord1;
    union {
        Reno reno;
        Hudson hudson;
    };
    uint8_t reserved[8];
    /// The first block of the partitions; `sfsend` is their last. Header 1 spans only its own partition.
    uint16_t populatedStart;
    uint16_t sfsend;
    uint8_t reserved2[16];

    uint16_t partitionedBlocks() const { return static_cast<uint16_t>(sfsend + 1 - populatedStart); }
};
static_assert(sizeof(sfs_header_u) == 64 && offsetof(sfs_header_u, populatedStart) == 0x2C);

/// What a header says, whichever its layout.
struct sfs_header_combined_s {
    static constexpr size_t kUartBootBlock = 2;
    static constexpr size_t kI2cBootBlock = 3;

    uint32_t version;
    uint32_t is_hudson;
    uint32_t is_reno;
    std::array<uint16_t, 8> blocks;
};
static_assert(sizeof(sfs_header_combined_s) == 28);

/// The properties in which an image is compared with a flash.
struct SfsShape {
    uint32_t version;
    uint32_t layout; ///< 0 without partitions
    uint32_t n_partitions;
    uint16_t partitionSize;
    uint16_t sfsSize;

    bool isPartitioned() const { return version >= kSfsPartitionedVersion; }
};

struct sfs_flash_info_s {
    SfsShape base;
    uint32_t active_partition;
    SfsRegion populated; ///< its size and that of `files` are not known, and are kSfsNoBlock
    SfsRegion files;
    SfsRegion storage;
};
static_assert(sizeof(sfs_flash_info_s) == 32);

/// Gives InvalidImageFile for a header that is not valid, of no known layout or too old.
Status GenerateCombinedSfsInfo(const sfs_header_u* header, sfs_header_combined_s* summary);

/// The record or header at the beginning of a block.
template <typename Record>
Record beginningOf(const SfsBlock& block) {
    Record record;
    std::memcpy(&record, block.data(), sizeof record);
    return record;
}

} // namespace CxAudio
