#include "Protocols/CxAudioHidLib/Flash/SfsImage.h"

#include "Protocols/CxAudioHidLib/Log.h"
#include "Protocols/CxAudioHidLib/Utils.h"

#include <algorithm>
#include <string>

namespace CxAudio {
namespace {

using LogLevel::kFileSystem;
constexpr uint32_t kFileError = kFileSystem | LogLevel::kSystemError;
constexpr uint16_t kFewestBlocks = 4;

/// An id holds four characters of six bits.
std::string textOfFileId(uint32_t id) {
    std::string text;
    for (const int shift : {8, 14, 20, 26})
        text += static_cast<char>((id >> shift & 0x3F) + ' ');
    return text;
}

class ImageReader {
public:
    ImageReader(std::FILE* file, uint32_t blocks, sfs_info_s& info)
        : m_file(file), m_blocks(blocks), m_info(info) {}

    Status read() {
        CX_TRY(readHeaders());
        const sfs_header_u& header = m_info.partition[0].header;
        CX_TRY(GenerateCombinedSfsInfo(&header, &m_info.summary));
        findShape(header);
        if (header.nxthdr != 1 && header.nxthdr != kSfsNoBlock) return Status::InvalidImageFile;
        while (m_block < m_blocks)
            CX_TRY(readRegion());
        return Status::Ok;
    }

private:
    Status readHeaders() {
        for (uint32_t index = 0; index < kSfsHeaderBlocks; ++index) {
            SfsBlock block;
            CX_TRY(ReadImageFileBlock(m_file, index, block.data(), SFS_BLOCKSIZE));
            const auto header = beginningOf<sfs_header_u>(block);
            if (header.magic == SfsMagic::Erased) continue;
            if (header.magic != SfsMagic::Header) return Status::InvalidImageFile;
            LogMessage(kFileSystem, "HandleImageFile: HEADER block");
            if (header.asize != 1 || header.sfssize < kFewestBlocks || header.sfssize > kSfsMostBlocks)
                return Status::InvalidImageFile;
            m_info.partition[index].header = header;
            ++m_info.base.n_partitions;
        }
        return Status::Ok;
    }

    void findShape(const sfs_header_u& header) {
        SfsShape& shape = m_info.base;
        shape.version = m_info.summary.version;
        shape.sfsSize = shape.partitionSize = header.sfssize;
        if (shape.isPartitioned()) {
            shape.layout = shape.n_partitions;
            shape.partitionSize = static_cast<uint16_t>(header.partitionedBlocks() / shape.n_partitions);
        }
        m_info.is_hudson = m_info.summary.is_hudson != 0;
        m_info.is_reno = m_info.summary.is_reno != 0;
        m_info.is_full = shape.sfsSize == m_blocks;
        m_info.is_complete = !m_info.is_full && !shape.isPartitioned();
        m_info.is_partial = !m_info.is_full && shape.isPartitioned();

        LogNumber(kFileSystem, "HandleImageFile: version", shape.version);
        LogNumber(kFileSystem, "HandleImageFile: SFS size", shape.sfsSize);
        LogNumber(kFileSystem, "HandleImageFile: # of partitions", shape.n_partitions);
        LogNumber(kFileSystem, "HandleImageFile: partition size", shape.partitionSize);
        LogNumber(kFileSystem, "HandleImageFile: is full", m_info.is_full);
        LogNumber(kFileSystem, "HandleImageFile: is complete", m_info.is_complete);
        LogNumber(kFileSystem, "HandleImageFile: is partial", m_info.is_partial);
    }

    /// Notes the region at the current block and steps behind it.
    Status readRegion() {
        SfsBlock block;
        CX_TRY(ReadImageFileBlock(m_file, m_block, block.data(), SFS_BLOCKSIZE));
        const auto record = beginningOf<SfsRecord>(block);
        const SfsRegion region{static_cast<uint16_t>(m_block), record.asize};
        uint32_t step = record.asize;
        switch (record.magic) {
        case SfsMagic::Erased:
            ++m_block;
            return Status::Ok;
        case SfsMagic::End:
            LogMessage(kFileSystem, "  HandleImageFile: END block");
            partition().end = m_info.partition[0].end = {region.start, 1};
            ++m_block;
            return Status::Ok;
        case SfsMagic::File:
            noteFile(region, record.fileId);
            break;
        case SfsMagic::Boot:
            noteBootLoader(region);
            break;
        case SfsMagic::Chunk:
            note("  HandleImageFile: CHUNK block", &SfsPartition::chunk, region);
            break;
        case SfsMagic::Image:
            note("  HandleImageFile: IMAGE block", &SfsPartition::image, region);
            break;
        case SfsMagic::Padding:
            note("  HandleImageFile: PADDING block", &SfsPartition::padding, region);
            step = m_info.is_partial ? 1 : step;
            m_partition = 1;
            break;
        case SfsMagic::Encapsulation:
            note("  HandleImageFile: ENCAPSULATION block", &SfsPartition::encapsulation, region);
            partition().files = 0;
            step = 1;
            break;
        case SfsMagic::Free:
        case SfsMagic::TemporaryRenoHeader:
        case SfsMagic::Invalid:
        case SfsMagic::NewFile:
            LogNumber(kFileSystem | LogLevel::kError, "HandleImageFile: Unexpected header found",
                      record.asize);
            LogString(kFileSystem, "  HandleImageFile: MAGIC", std::string(block.begin(), block.begin() + 4));
            return Status::InvalidImageFile;
        default:
            return Status::InvalidImageFile;
        }
        m_block += step;
        return region.size == 0 ? Status::InvalidImageFile : Status::Ok;
    }

    void note(const char* label, SfsRegion SfsPartition::*kind, SfsRegion region) {
        LogNumber(kFileSystem, label, region.size);
        partition().*kind = region;
    }

    void noteFile(SfsRegion region, uint32_t id) {
        const bool isPartitioned = m_info.base.isPartitioned();
        const SfsPartition& last = m_info.partition[m_info.is_full ? m_info.base.n_partitions - 1 : 0];
        if (isPartitioned && last.padding.start != 0) {
            LogNumber(kFileSystem, "  HandleImageFile: Protected FILE block", region.size);
            ++m_info.protectedFiles;
            if (m_info.storage.start == 0) m_info.storage.start = region.start;
            m_info.storage.size += region.size;
        } else {
            LogNumber(kFileSystem,
                      isPartitioned ? "  HandleImageFile: Encapsulated FILE block"
                                    : "  HandleImageFile: FILE block",
                      region.size);
            ++partition().files;
        }
        LogString(kFileSystem, "  HandleImageFile: FILE ID", textOfFileId(id));
    }

    void noteBootLoader(SfsRegion region) {
        LogNumber(kFileSystem, "  HandleImageFile: BOOT block", region.size);
        const auto& blocks = m_info.summary.blocks;
        if (region.start == blocks[sfs_header_combined_s::kI2cBootBlock])
            note("  HandleImageFile: I2C bootloader", &SfsPartition::i2cBoot, region);
        else if (region.start == blocks[sfs_header_combined_s::kUartBootBlock])
            note("  HandleImageFile: UART bootloader", &SfsPartition::uartBoot, region);
        else if (m_info.is_hudson)
            note("  HandleImageFile: ROM bootloader", &SfsPartition::romBoot, region);
        else
            LogNumber(kFileSystem, "  HandleImageFile: Other Reno bootloader", region.size);
    }

    SfsPartition& partition() { return m_info.partition[m_partition]; }

    std::FILE* const m_file;
    const uint32_t m_blocks;
    sfs_info_s& m_info;
    uint32_t m_block = kSfsHeaderBlocks;
    size_t m_partition = 0;
};

/// An image that is not full holds one partition, which is meant for both places.
void deriveSecondPartition(sfs_info_s& info) {
    using P = SfsPartition;
    auto& [first, second] = info.partition;
    for (const auto kind :
         {&P::romBoot, &P::image, &P::chunk, &P::uartBoot, &P::i2cBoot, &P::encapsulation, &P::padding}) {
        second.*kind = first.*kind;
        if ((first.*kind).start != 0) (second.*kind).start += info.base.partitionSize;
    }
    second.files = first.files;
}

Status summarise(const char* path, sfs_info_s& info) {
    const uint64_t size = path ? CxUtilsFileSize(path) : 0;
    const auto blocks =
        static_cast<uint32_t>(std::min<uint64_t>((size + SFS_BLOCKSIZE - 1) / SFS_BLOCKSIZE, UINT32_MAX));
    LogNumber(kFileSystem, "HandleImageFile: file size", size);
    LogNumber(kFileSystem, "HandleImageFile: # of blocks", blocks);
    if (size == 0 || size % SFS_BLOCKSIZE != 0) return Status::PatchConflictsWithEepromSize;

    LogMessage(kFileSystem, "HandleImageFile: ====== opening file =========");
    OpenFile file(std::fopen(path, "rbe"));
    if (!file) {
        LogMessage(kFileError, "HandleImageFile::fopen");
        return Status::FileOpenError;
    }
    Status status = ImageReader(file.get(), blocks, info).read();
    if (std::fclose(file.release()) != 0) {
        LogMessage(kFileError, "HandleImageFile::fclose");
        status = Status::FileCloseError;
    }
    if (info.base.n_partitions == 2 && !info.is_full) deriveSecondPartition(info);
    return status;
}

} // namespace

Status HandleImageFile(const char* path, sfs_info_s* info) {
    sfs_info_s found{};
    const Status status = summarise(path, found);
    if (info) *info = found;
    return status;
}

Status ReadImageFileBlock(std::FILE* file, uint32_t block, void* buffer, uint32_t size) {
    if (!file || !buffer || block >= kSfsMostBlocks || size < SFS_BLOCKSIZE) return Status::InvalidParameter;
    const uint32_t offset = block * SFS_BLOCKSIZE;
    LogNumber2(kFileSystem, "Reading block at offset", block, offset);
    if (std::fseek(file, offset, SEEK_SET) != 0) {
        LogMessage(kFileError, "ReadImageFileBlock::fseek");
        return Status::FileReadError;
    }
    if (const size_t count = std::fread(buffer, 1, SFS_BLOCKSIZE, file); count != SFS_BLOCKSIZE) {
        LogNumber(kFileError, "ReadImageFileBlock::fread bytes read", count);
        return Status::FileReadError;
    }
    return Status::Ok;
}

} // namespace CxAudio
