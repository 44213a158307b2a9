#pragma once

#include "Protocols/CxAudioHidLib/Flash/Sfs.h"

#include <array>
#include <cstdio>
#include <memory>

/// Image files, whose block n is meant for block n of the flash.
namespace CxAudio {

/// The regions of one partition. One that starts at 0 was not found.
struct SfsPartition {
    sfs_header_u header; ///< zeros when its block is erased
    SfsRegion romBoot;
    SfsRegion image;
    SfsRegion chunk;
    SfsRegion uartBoot;
    SfsRegion i2cBoot;
    SfsRegion encapsulation;
    SfsRegion padding;
    SfsRegion end;
    uint32_t files;
};

struct sfs_info_s {
    uint32_t is_complete : 1; ///< without partitions, and shorter than the flash
    uint32_t is_partial : 1;  ///< with partitions, and shorter than the flash: one stands for both
    uint32_t is_full : 1;     ///< as long as its header says the flash is
    uint32_t is_hudson : 1;
    uint32_t is_reno : 1;
    SfsShape base;
    std::array<SfsPartition, 2> partition;
    sfs_header_combined_s summary; ///< of header 0
    SfsRegion storage;
    uint32_t protectedFiles;
};
static_assert(sizeof(sfs_info_s) == 256 && offsetof(sfs_info_s, summary) == 0xDC);

/// Checks and summarises an image. A file that is missing or not made of whole blocks gives
/// PatchConflictsWithEepromSize, and wrong contents InvalidImageFile. `info` is optional, and gets what was
/// learnt after a failure too.
Status HandleImageFile(const char* path, sfs_info_s* info);

Status ReadImageFileBlock(std::FILE* file, uint32_t block, void* buffer, uint32_t size);

struct FileCloser {
    void operator()(std::FILE* file) const { std::fclose(file); }
};
using OpenFile = std::unique_ptr<std::FILE, FileCloser>;

} // namespace CxAudio
