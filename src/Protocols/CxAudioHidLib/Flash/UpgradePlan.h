#pragma once

#include "Protocols/CxAudioHidLib/Flash/SfsImage.h"

#include <array>

namespace CxAudio {

constexpr uint32_t SFS_UPGRADE_TYPE_FIRST = 1;
constexpr uint32_t SFS_UPGRADE_TYPE_LAST = 10;

// An action is one operation and one target.
constexpr uint32_t SFS_ACT_NONE = 0;
constexpr uint32_t SFS_ACT_VERIFY = 0x100;
constexpr uint32_t SFS_ACT_WRITE = 0x200;
constexpr uint32_t SFS_ACT_VALIDATE = 0x300;   ///< writes the image's header as it is
constexpr uint32_t SFS_ACT_INVALIDATE = 0x400; ///< writes it as a temporary one, if the other is valid
constexpr uint32_t SFS_ACT_OPERATION_MASK = 0xF00;
constexpr uint32_t SFS_TARGET_A = 0x000;   ///< with header 0
constexpr uint32_t SFS_TARGET_B = 0x010;   ///< with header 1
constexpr uint32_t SFS_TARGET_ALL = 0x020; ///< a flash without partitions; it counts as A

/// Blocks of the image and their places in partition A and B. A destination of size 0 is unused.
struct SfsCopy {
    SfsRegion source;
    std::array<SfsRegion, 2> destination;
};

struct sfs_upgrade_info_s {
    static constexpr uint16_t kAlternates = 1; ///< a flag: only the partition that is not active is written

    uint32_t type;
    uint32_t actionCount;
    std::array<uint32_t, 8> action;
    uint32_t copyCount;
    std::array<SfsCopy, 5> copies;
    /// The number of blocks written plus the number verified. An update's progress counts up to this many
    /// times SFS_BLOCKSIZE.
    uint16_t totalBlocks;
    uint16_t flags;
};

/// Plans how the image gets into the flash, with PatchOption's kWrite and kVerify. `plan` must be zeroed. An
/// image that does not suit the flash, or lacks a region or a header that the plan needs, gives
/// InvalidUpgradeType.
Status GenerateUpgradeInfo(uint32_t options, const sfs_info_s* image, const sfs_flash_info_s* flash,
                           sfs_upgrade_info_s* plan);

} // namespace CxAudio
