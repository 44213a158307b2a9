#include "Protocols/CxAudioHidLib/Flash/SpiFlash.h"

#include "Protocols/CxAudioHidLib/Log.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

namespace CxAudio {
namespace {

using LogLevel::kConnection;
using LogLevel::kFileSystem;

constexpr uint32_t kWordSize = 4;
constexpr uint32_t kDefaultBufferSize = 64;
constexpr uint32_t kBytesPerRead = CAPE_FW_FULL_COMMAND::kWords * kWordSize;
constexpr uint32_t kBytesPerWrite = kBytesPerRead - kWordSize;
constexpr uint32_t kPartitionedLayout = 2;

// clang-format off
constexpr struct { uint32_t id; uint32_t size; } kFlashSizes[] = {
    {0x01441F, 0x080000}, {0x1320C2, 0x080000},
    {0x1440C8, 0x100000},
    {0x00861F, 0x200000}, {0x4125BF, 0x200000},
    {0x00871F, 0x400000}, {0x01471F, 0x400000}, {0x150201, 0x400000}, {0x1620C2, 0x400000}, {0x1640C8, 0x400000},
    {0x00481F, 0x800000}, {0x1720C2, 0x800000},
};
// clang-format on

using Headers = std::array<sfs_header_u, kSfsHeaderBlocks>;

Status describePartitions(const Headers& headers, sfs_flash_info_s& info) {
    const sfs_header_u& header = headers[info.active_partition];
    SfsShape& shape = info.base;
    shape.sfsSize = header.sfssize;
    if (!shape.isPartitioned()) {
        shape.n_partitions = headers[0].nxthdr == 1 ? 2 : 1;
        shape.partitionSize = header.sfssize;
        info.populated = {kSfsHeaderBlocks, kSfsNoBlock};
        info.storage = {kSfsNoBlock, 0};
        return Status::Ok;
    }
    if (header.sfsend >= header.sfssize) return Status::CorruptedFileSystem;
    shape.layout = kPartitionedLayout;
    shape.n_partitions = 2;
    // Header 0 spans both partitions, and header 1 only its own.
    shape.partitionSize = header.partitionedBlocks() / (info.active_partition == 0 ? 2 : 1);
    info.populated = {header.populatedStart, kSfsNoBlock};
    info.storage = {header.sfsend, static_cast<uint16_t>(header.sfssize - 1 - header.sfsend)};
    return Status::Ok;
}

void logInfo(const sfs_flash_info_s& info) {
    LogNumber(kFileSystem, "SpimemInfo: version", info.base.version);
    LogNumber(kFileSystem, "SpimemInfo: SFS size", info.base.sfsSize);
    LogNumber(kFileSystem, "SpimemInfo: # of partitions", info.base.n_partitions);
    LogNumber(kFileSystem, "SpimemInfo: active partition", info.active_partition);
    LogNumber(kFileSystem, "SpimemInfo: partition size", info.base.partitionSize);
    LogNumber(kFileSystem, "SpimemInfo: Populated start", info.populated.start);
    LogNumber(kFileSystem, "SpimemInfo: Populated size", info.populated.size);
    LogNumber(kFileSystem, "SpimemInfo: Files start", info.files.start);
    LogNumber(kFileSystem, "SpimemInfo: Files size", info.files.size);
    LogNumber(kFileSystem, "SpimemInfo: Storage start", info.storage.start);
    LogNumber(kFileSystem, "SpimemInfo: Storage size", info.storage.size);
}

} // namespace

uint32_t SpiFlash::probe() {
    m_isAvailable = m_channel.knows(CommandId::SpiConfigure);
    if (!m_isAvailable) return kUnknown;
    uint32_t size = SpimemSize();
    if (size == kUnknown) size = sizeInHeader();
    SpimemClose();
    return size;
}

uint32_t SpiFlash::sizeInHeader() {
    sfs_header_u header{};
    for (uint32_t block = 0; block < kSfsHeaderBlocks && readRecord(block, header) == Status::Ok; ++block) {
        if (header.magic == SfsMagic::Header) {
            LogNumber(kConnection, "CxAudioHidDev20805::AutoConfigure(sfssize)", header.sfssize);
            return header.sfssize * SFS_BLOCKSIZE;
        }
    }
    return kUnknown;
}

Status SpiFlash::SpimemOpen(uint32_t* size, uint32_t step) {
    uint32_t wanted = size ? std::exchange(*size, 0) : kDefaultBufferSize;
    if (!m_isAvailable || (isOpen() && SpimemClose() != Status::Ok)) return Status::CommandFailed;

    const uint32_t decrement = std::max(step == 0 ? wanted / 4 : step, 1u);
    for (; wanted > 0; wanted -= std::min(decrement, wanted)) {
        LogNumber(kConnection, "CxAudioHidDev20805::SpimemOpen(bufferSize)", wanted);
        const auto answer = m_channel.ask(CommandId::SpiConfigure, {0, 1, wanted, wanted, 0});
        if (answer.status == Status::Ok) m_bufferSize = wanted;
        if (answer.code != ReturnCode::kBufferTooLarge) break;
    }
    if (size) *size = m_bufferSize;
    return isOpen() ? Status::Ok : Status::CommandFailed;
}

Status SpiFlash::SpimemClose() {
    if (!m_isAvailable) return Status::InvalidOperation;
    CX_TRY(m_channel.send(CommandId::SpiConfigure, {0, 1, 0, 0, 0}));
    LogMessage(kConnection, "CxAudioHidDev20805::SpimemClose()");
    m_bufferSize = 0;
    return Status::Ok;
}

Status SpiFlash::ensureOpen() {
    if (!m_isAvailable) return Status::InvalidOperation;
    return isOpen() ? Status::Ok : SpimemOpen(nullptr, 0);
}

template <typename Byte>
Status SpiFlash::transfer(Status (SpiFlash::*moveChunk)(uint32_t, Byte*, uint32_t), uint32_t address,
                          Byte* buffer, uint32_t count) {
    CX_TRY(ensureOpen());
    if (!buffer) return Status::InvalidBuffer;
    // Only whole words travel. The chip would fill the rest of a chunk with what its buffer held before.
    const uint32_t total = count - count % kWordSize;
    const uint32_t largestChunk = m_bufferSize - m_bufferSize % kWordSize;
    if (largestChunk == 0) return Status::InvalidConfiguration;
    for (uint32_t done = 0; done < total;) {
        const uint32_t chunk = std::min(largestChunk, total - done);
        CX_TRY((this->*moveChunk)(address + done, buffer + done, chunk));
        done += chunk;
    }
    return Status::Ok;
}

Status SpiFlash::readChunk(uint32_t address, uint8_t* bytes, uint32_t count) {
    CX_TRY(m_channel.send(CommandId::SpiRead, {0, address, count}));
    CAPE_FW_FULL_COMMAND command = makeCommand(CommandId::SpiGetData, {0, kBytesPerRead});
    command.num_32b_words = CAPE_FW_FULL_COMMAND::kWords;
    for (uint32_t done = 0; done < count;) {
        const auto answer = m_channel.ask(command);
        CX_TRY(answer.status);
        const uint32_t got = answer.reply.num_32b_words * kWordSize;
        if (got == 0 || got > std::min(kBytesPerRead, count - done)) return Status::DeviceReadError;
        std::memcpy(bytes + done, answer.reply.data.data(), got);
        done += got;
    }
    return Status::Ok;
}

Status SpiFlash::writeChunk(uint32_t address, const uint8_t* bytes, uint32_t count) {
    for (uint32_t done = 0; done < count; done += kBytesPerWrite) {
        const uint32_t size = std::min(kBytesPerWrite, count - done);
        CAPE_FW_FULL_COMMAND command = makeCommand(CommandId::SpiSetData, {0});
        command.num_32b_words += size / kWordSize;
        std::memcpy(command.data.data() + 1, bytes + done, size);
        CX_TRY(m_channel.ask(command).status);
    }
    return m_channel.send(CommandId::SpiWrite, {0, address, count});
}

Status SpiFlash::SpimemRead(uint32_t address, uint32_t count, void* buffer, uint32_t length,
                            _MEMOP_FEEDBACK*) {
    return transfer(&SpiFlash::readChunk, address, static_cast<uint8_t*>(buffer), std::min(count, length));
}

Status SpiFlash::SpimemWrite(uint32_t address, uint32_t count, const void* buffer, uint32_t length,
                             _MEMOP_FEEDBACK*) {
    return transfer(&SpiFlash::writeChunk, address, static_cast<const uint8_t*>(buffer),
                    std::min(count, length));
}

Status SpiFlash::SpimemReadBlock(uint32_t block, void* buffer, uint32_t length, _MEMOP_FEEDBACK* feedback) {
    return SpimemRead(block * SFS_BLOCKSIZE, SFS_BLOCKSIZE, buffer, length, feedback);
}

Status SpiFlash::SpimemWriteBlock(uint32_t block, const void* buffer, uint32_t length,
                                  _MEMOP_FEEDBACK* feedback) {
    CX_TRY(SpimemEraseBlock(block));
    return SpimemWrite(block * SFS_BLOCKSIZE, SFS_BLOCKSIZE, buffer, length, feedback);
}

Status SpiFlash::SpimemEraseBlock(uint32_t block) {
    if (!m_isAvailable) return Status::InvalidOperation;
    const auto answer = m_channel.ask(CommandId::SpiErase, {0, block * SFS_BLOCKSIZE});
    if (answer.code != ReturnCode::kEraseFailed) return answer.status;

    // The firmware reports a failure for some erases that have worked, so the block is read to find out.
    LogNumber(kConnection, "CxAudioHidDev20805::SpimemEraseBlock() failed, trying to recover",
              static_cast<uint16_t>(answer.code));
    SfsBlock bytes{};
    const bool isErased = SpimemReadBlock(block, bytes.data(), SFS_BLOCKSIZE, nullptr) == Status::Ok &&
                          std::all_of(bytes.begin(), bytes.end(), [](uint8_t byte) { return byte == 0xFF; });
    return isErased ? Status::Ok : answer.status;
}

Status SpiFlash::SpimemProtect(bool on) {
    CX_TRY(ensureOpen());
    return m_channel.send(CommandId::SpiProtect, {0, on});
}

uint32_t SpiFlash::SpimemSize() {
    uint32_t id = 0;
    if (ensureOpen() != Status::Ok || m_channel.get(CommandId::SpiId, {0, 0}, &id) != Status::Ok)
        return kUnknown;
    LogNumber(kConnection, "CxAudioHidDev20805::SpimemSize(spimemId)", id);
    for (const auto& flash : kFlashSizes) {
        if (flash.id == id) return flash.size;
    }
    LogMessage(kFileSystem, "CxAudioHidDev20805::SpimemSize: unsupported flash");
    return kUnknown;
}

Status SpiFlash::SpimemInfo(sfs_flash_info_s* info) {
    const Status status = m_info ? Status::Ok : readInfo();
    if (status == Status::Ok && info) *info = *m_info;
    logInfo(m_info.value_or(sfs_flash_info_s{}));
    return status;
}

Status SpiFlash::readInfo() {
    Headers headers{};
    Status status = readRecord(0, headers[0]);
    if (status == Status::Ok) status = readRecord(1, headers[1]);
    SpimemClose();
    CX_TRY(status);

    sfs_flash_info_s info{};
    info.active_partition = headers[0].magic == SfsMagic::Header ? 0 : 1;
    const sfs_header_u& header = headers[info.active_partition];
    if (header.magic != SfsMagic::Header) return Status::CorruptedFileSystem;
    sfs_header_combined_s summary;
    CX_TRY(GenerateCombinedSfsInfo(&header, &summary));
    info.base.version = summary.version;
    CX_TRY(describePartitions(headers, info));

    // The files follow the last region that the header names.
    uint16_t last = info.populated.start;
    for (const uint16_t block : summary.blocks) {
        if (block != kSfsNoBlock) last = std::max(last, block);
    }
    SfsRecord record{};
    CX_TRY(readRecord(last, record, offsetof(SfsRecord, fileId)));
    info.files = {static_cast<uint16_t>(last + record.asize), kSfsNoBlock};
    m_info = info;
    return Status::Ok;
}

} // namespace CxAudio
